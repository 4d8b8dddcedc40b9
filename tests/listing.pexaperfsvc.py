"""Tests what API clients can read about a host's objects, its clusters and the cluster's directory."""
import base64
import gzip
import json

import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, entries, evacuation, kernel_state, pool_disks, provider

C = "0c000000-0000-0000-0000-000000000001"
O1, O2, O3 = (f"0e000000-0000-0000-0000-00000000000{number}" for number in (1, 2, 3))
STORE = "0d000000-0000-0000-0000-000000000001"
NO_OWNER = "00000000-0000-0000-0000-000000000000"
SOCKET = "/var/run/orvanta/pexamgmtd.sock"
client = ardelbridge.connect(SOCKET, user="root")


def call(name, *arguments):
    return client.call("pexaSystemEx", name, *arguments)


def dump_text(*items):
    """Queries directory entries, and returns the response as text. Each item is a type, a (type, owner) pair, or an
    option such as "limit:1"."""
    queries = []
    for item in items:
        type, owner = item if isinstance(item, tuple) else (item, None)
        queries.append(types.Kor.Host.PexaInternalSystem.QuilmQuery(type=type, owner=owner))
    return client.call("ha-pexa-internal-system", "QueryQuilm", queries)


def dump(*items):
    """Like dump_text(), but returns (number of returned entries, number of remaining entries, total number,
    entries)."""
    answer = json.loads(dump_text(*items))
    assert len(answer["result"]) == answer["entriesReturned"]
    return answer["entriesReturned"], answer["entriesLeft"], answer["totalCount"], answer["result"]


class Listing(scenario.Scenario):
    """The host is in cluster C, together with the neighbor host b. It has a disk group of three disks."""

    def setUp(self):
        provider.JoinCluster(C, 0, "", 0)
        control("addNode", cluster=C, name="b", disks=0)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        ardelbridge.advance_time(60)

    def tearDown(self):
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        control("removeNode", name="b")
        provider.LeaveCluster()
        ardelbridge.advance_time(60)
        super().tearDown()

    def test_the_directory_can_be_queried(self):
        self.assertEqual(dump("DISK", "NODE", "offset:2")[:3], (3, 0, 5))
        self.assertEqual(dump("limit:1", "4 and more", "NODE", "offset:2", "offset:x", "disk")[:3], (1, 2, 5))
        self.assertEqual(dump("DISK", "limit:0")[:3], (0, 3, 3))
        self.assertEqual(dump_text(), '{"result":[], "entriesReturned": 0, "entriesLeft": 0, "totalCount": 0}')
        self.assertEqual(gzip.decompress(base64.b64decode(dump_text("DISK", "GZIP"))).decode(), dump_text("DISK"))
        disk, *_ = dump("DISK")[3]
        known, *_ = entries("DISK")
        self.assertEqual((disk["uuid"], disk["type"], disk["health"]), (known["uuid"], "DISK", "Healthy"))
        self.assertEqual(disk["content"], {name: known[name] for name in disk["content"]})

    def test_the_directory_shows_that_the_host_is_in_maintenance_mode(self):
        call("PexaEnterMaintenanceMode", evacuation("noAction"), None)
        ardelbridge.advance_time(10)
        (entry,) = dump(("NODE_DECOM_STATE", "PEXA_UUID_SELF"))[3]
        self.assertEqual((entry["owner"], entry["content"]["decomState"]), (kernel_state()["nodeUuid"], 6))
        call("PexaExitMaintenanceMode", None)
        ardelbridge.advance_time(10)

    def test_lists_its_objects_and_their_io_statistics(self):
        control("addObject", uuid=O1, on="h1")
        control("addObject", uuid=O2, on="h2", owner="b")
        self.assertEqual(call("GetDobmObjects"), [O1])
        control("setStats", object=O1, readCount=7)
        stats = call("GetDobmObjectStats", O1)
        names = [pair.key for pair in stats]
        self.assertEqual((len(names), names), (26, sorted(names)))
        self.assertEqual({pair.key: pair.value for pair in stats if pair.value != "0"}, {"readCount": "7"})
        self.assertEqual({pair.value for pair in call("GetDobmClientRoleStats")}, {"0"})
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "nope"):
            call("GetDobmObjectStats", "nope")

    def test_lists_objects_that_need_an_upgrade(self):
        for uuid, version in (O1, 10), (O2, 15), (O3, 20):
            control("addObject", uuid=uuid, on="h1", version=version)

        def old(version=99, limit=None, cluster=None):
            return call("QueryObjectsNeedUpgrade", version, limit, cluster)

        self.assertEqual((old(), old(limit=1), old(limit=0), old(limit=-1)), ([O1, O2, O3], [O1], [], [O1, O2, O3]))
        self.assertEqual((old(0), old(16), old(cluster=C), old(cluster=STORE)), ([], [O1, O2], [O1, O2, O3], []))
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "nope"):
            old(cluster="nope")

        control("setObject", uuid=O1, field="owner", value=NO_OWNER)
        self.assertEqual(sorted(old(16)), [O1, O2], "This host has a copy of O1, which has no owner")
        control("pullDisk", name="h1")
        self.assertEqual(old(16), [O2])
        control("returnDisk", name="h1")

        control("fail", call="QUILM_FindFullEntryByQueryForCluster", what=0xbad0014, skip=1)
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "Out of memory"):
            old()

    def test_counts_the_components_in_each_cluster(self):
        control("addObject", uuid=O1, on="h1")
        control("addObject", uuid=O2, on="h1")
        (cluster,) = call("QueryClusterRuntimeInfo", None)
        self.assertEqual((cluster.clusterUuid, cluster.totalComponentsCount), (C, 2))
        self.assertEqual(provider.QueryClusterRuntimeInfo(), [cluster])
        (other,) = call("QueryClusterRuntimeInfo", [STORE])
        self.assertEqual((other.clusterUuid, other.totalComponentsCount), (STORE, 0))
        control("fail", call="QUILM_FindFullEntryByQueryForCluster", what=0xbad0014)
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "Out of memory"):
            call("QueryClusterRuntimeInfo", [])

    def test_the_host_returns_its_status_in_the_cluster(self):
        (status,) = call("QueryHostStatusEx", None)
        self.assertEqual((status.clusterUuid, len(status.memberUuids)), (C, 2))
        self.assertEqual(len(call("GetPexaRuntimeInfo").membershipList), 2)
        call("RefreshPexaSystem")
        provider.UpdateConfigGeneration(types.Kor.Cluster.PexaConfigGeneration(saldUuid="5a1d", genNum=-7, genTime=3), C)
        stats = call("GetRuntimeStats", None, C)
        self.assertEqual((stats.configGeneration.genNum, stats.supportedClusterSize), (-7, provider.GetPexaMaxClusterSize()))
        self.assertIsNotNone(stats.resyncIopsInfo)
        self.assertIsNone(call("GetRuntimeStats", ["supportedClusterSize", "unknown"], None).configGeneration)

        task = call("UnmountDiskMappingEx", [scenario.mapping("s1 h1 h2")], evacuation("noAction"), None, "a test")
        ardelbridge.advance_time(0)
        self.assertEqual(client.call(task, "GetInfo").state, scenario.SUCCESS)

    def test_returns_secrets_without_logging_or_saving_them(self):
        names = "sharedSecret", "accessKeyId", "secretAccessKey", "sessionToken", "region"
        with self.assertRaises(types.Ardel.MethodFault):
            client.call("pexaSystem", "FetchPexaSharedSecret")
        for name in names:
            control("setSecret", name=name, value=f"the {name}")
        self.assertEqual(client.call("pexaSystem", "FetchPexaSharedSecret"), "the sharedSecret")
        credentials = call("QueryPexaAwsCredentials")
        self.assertEqual([getattr(credentials, name) for name in names[1:]], [f"the {name}" for name in names[1:]])
        self.assertNotIn("the s", repr(credentials))
        for path in "/var/log/pexamgmtd.log", "/etc/orvanta/simulated_host.json":
            with open(ardelbridge.real_path(path)) as file:
                self.assertNotRegex(file.read(), "the (sharedSecret|accessKeyId|secretAccessKey)")
        self.assertNotIn("the sharedSecret", " ".join(control("calls")))


class DedupStores(scenario.Scenario):
    """The host has a storage pool, which deduplication needs."""

    def tearDown(self):
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        specification = scenario.deletion(scenario.uuid("h1"))
        self.assertIsNone(self.run_task(lambda task: provider.DeleteStoragePoolDisk(task, specification, 0))[1])
        control("removeNode", name="b")
        provider.LeaveCluster()
        control("set", name="personality", value=0)
        ardelbridge.advance_time(60)

    def view(self, *uuids, **options):
        options = types.Kor.Pexa.DedupInfoQueryOptions(**options)
        return client.call("pexa-object-system", "GetDedupStoreView", None, list(uuids), options)

    def test_returns_a_deduplication_store_with_its_objects(self):
        self.assertFalse(self.view(), "A host outside any cluster must have no stores")
        control("set", name="IsPexa2GlobalDedupFssEnabled", value=True)
        control("set", name="personality", value=2)
        provider.JoinCluster(C, 0, "", 0)
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1")))[1])
        control("addNode", cluster=C, name="b", disks=1, gb=1000)
        self.assertFalse(self.view(), "A new cluster must have no stores")
        task = call("CreateDedupStore", STORE)
        ardelbridge.advance_time(0)
        self.assertEqual(client.call(task, "GetInfo").state, scenario.SUCCESS)

        (store,) = self.view()
        self.assertEqual((store.dedupStoreUuid, store.configuredChunkObjNum, store.configuredHashObjNum, store.detail),
                         (STORE, 2, 1, None))
        uuids = [object.uuid for object in store.chunkObjects + store.hashObjects]
        self.assertEqual(uuids, call("GetDobmObjects"))
        self.assertFalse(self.view(O1))

        (store,) = self.view(STORE, includeResyncInfo=True)
        self.assertEqual((store.detail.resyncInfo.totalBytesToSync, store.detail.resyncInfo.objects), (None, None))
        control("set", name="resyncRate", value=1)
        control("setCopy", uuid=uuids[1], on="h1", field="bytesToSync", value=5)
        (store,) = self.view(STORE, includeResyncInfo=True)
        self.assertEqual(store.detail.resyncInfo.totalBytesToSync, 5)

        control("fail", call="PexaUtilDataEfficiency.GetDedupStoreView", what="PexaCtlException")
        with self.assertRaises(types.Kor.Fault.PexaFault) as refused:
            self.view()
        self.assertEqual(scenario.messages(refused.exception),
                         ["orvanta.pexa.objectsystem.msg.getdedupstoreviewfailed("
                          "Injected failure of PexaUtilDataEfficiency.GetDedupStoreView)"])


if __name__ == "__main__":
    scenario.main()
