"""Tests the reports on how much data the cluster must still resynchronize, and how long that will take."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import deletion, kernel_state, pool_disks, provider

CLUSTER = "0c000000-0000-0000-0000-000000000001"
SOCKET = "/var/run/orvanta/pexamgmtd.sock"
MB = 10**6


def object_uuid(number):
    return f"0e000000-0000-0000-0000-{number:012}"


def add_object(number, bytes_to_sync, status="active", reason="repair", size=2**30):
    """Adds an object that has a complete copy on the neighbor host b. In its other copy, on the disk h1,
    `bytes_to_sync` bytes are missing."""
    control("addObject", uuid=object_uuid(number), on="b h1", size=size)
    for field, value in ("reason", reason), ("status", status), ("bytesToSync", bytes_to_sync):
        control("setCopy", uuid=object_uuid(number), on="h1", field=field, value=value)


def filter(**fields):
    return types.Kor.Cluster.PexaSyncingObjectFilter(**fields)


def summary(query=provider.QuerySyncingPexaObjectsSummary, **fields):
    """Returns (number of objects, bytes to resynchronize, seconds that this will take, uuids of the listed objects)."""
    found = query(filter(**fields))
    return (found.totalObjectsToSync, found.totalBytesToSync, found.totalRecoveryETA,
            [object.uuid for object in found.objects or []])


class Resync(scenario.Scenario):
    def setUp(self):
        control("set", name="personality", value=2)
        provider.JoinCluster(CLUSTER, 0, "", 0)
        control("addNode", cluster=CLUSTER, name="b", disks=1, gb=1000)
        self.add_disk("h1")
        control("set", name="resyncRate", value=MB)

    def add_disk(self, name):
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks(name)))[1])

    def tearDown(self):
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        pool = deletion(*[disk["storageUuid"] for disk in kernel_state()["disks"] if disk["pool"]])
        self.assertIsNone(self.run_task(lambda task: provider.DeleteStoragePoolDisk(task, pool, 0))[1])
        control("removeNode", name="b")
        provider.LeaveCluster()
        control("set", name="personality", value=0)

    def test_summarizes_all_resynchronizing_objects(self):
        add_object(1, 3 * MB)
        add_object(2, MB, "queued")
        add_object(3, MB, "queued")
        self.assertEqual(summary(numberOfObjects=10), (3, 5 * MB, 13, [object_uuid(1)]))
        found = provider.QuerySyncingPexaObjectsSummary(filter(numberOfObjects=1))
        component, = found.objects[0].components
        self.assertEqual((component.bytesToSync, component.reasons, component.hostUuid),
                         (3 * MB, ["repair"], kernel_state()["nodeUuid"]))
        self.assertEqual(found.syncingObjectRecoveryDetails.activelySyncingObjectRecoveryETA, 3)
        self.assertEqual(summary(resyncStatus="queued")[:2], (2, 2 * MB))
        self.assertEqual(summary(resyncType="evacuate")[:2], (0, 0))
        client = ardelbridge.connect(SOCKET, user="root")
        self.assertEqual(summary(lambda given: client.call("pexa-object-system", "QuerySyncingPexaObjectsSummary",
                                                           ardelbridge.MoRef(types.Kor.ComputeResource, "ha-compute-res"),
                                                           given), numberOfObjects=10), (3, 5 * MB, 13, [object_uuid(1)]))
        for refused in {"numberOfObjects": 201}, {"numberOfObjects": -1}, {"offset": -1}:
            with self.assertRaises(types.Ardel.Fault.InvalidArgument):
                summary(**refused)

    def test_lists_objects_in_pages(self):
        for number in range(1, 8):
            add_object(number, MB)
        pages = [summary(offset=offset, numberOfObjects=3) for offset in (0, 3, 6, 9)]
        self.assertEqual([page[:2] for page in pages], [(7, 7 * MB)] * 4)
        self.assertEqual([len(page[3]) for page in pages], [3, 3, 1, 0])
        self.assertEqual(sorted(found for page in pages for found in page[3]), [object_uuid(number) for number in range(1, 8)])

    def test_an_object_is_listed_all_the_time_after_a_host_died(self):
        control("addNode", cluster=CLUSTER, name="d", disks=1, gb=1000)
        self.addCleanup(control, "removeNode", name="d")
        control("set", name="moveSeconds", value=10)
        self.addCleanup(control, "set", name="moveSeconds", value=1)
        control("addObject", uuid=object_uuid(1), on="b d h1", size=2**30)
        control("setCopy", uuid=object_uuid(1), on="h1", field="bytesToSync", value=15 * MB)
        control("setNode", name="b", field="alive", value=False)
        client = ardelbridge.connect(SOCKET, user="root")
        left = []
        for second in range(15):
            left.append(summary()[0])
            self.assertEqual(client.call("pexaSystemEx", "QuerySyncingPexaObjects", None, None, None, None).totalObjectsToSync,
                             left[-1])
            ardelbridge.advance_time(1)
        self.assertEqual(left, [1] * 15)
        ardelbridge.advance_time(1)
        self.assertEqual(summary()[0], 0)
        control("setNode", name="b", field="alive", value=True)

    def test_changes_the_policy_of_an_object(self):
        def policy():
            return kernel_state()["objects"][0]["policy"]

        add_object(1, 0)
        provider.SetPexaObjectPolicy(object_uuid(1), '(("hostFailuresToTolerate" i2))')
        self.assertEqual(policy(), '(("hostFailuresToTolerate" i2))')
        with self.assertRaises(types.Ardel.Fault.SystemError) as caught:
            provider.SetPexaObjectPolicy(object_uuid(1), '(("hostFailuresToTolerate" i2)')
        self.assertTrue(caught.exception.reason)
        with self.assertRaises(types.Ardel.Fault.InvalidArgument):
            provider.SetPexaObjectPolicy(object_uuid(1) + "/x", '(("hostFailuresToTolerate" i1))')
        self.assertEqual(policy(), '(("hostFailuresToTolerate" i2))')

    def test_free_space_is_reclaimed_in_ten_namespaces(self):
        def set_namespace(name, **fields):
            control("setNamespace", datastore="0c00000000000000-0000000000000001", name=name, **fields)

        def enabled_namespaces():
            return {found["name"] for found in kernel_state()["namespaces"] if found["autoUnmap"]}

        for number in range(11):
            set_namespace(f"n{number}", reclaimable=100 + number, figure=6)
        set_namespace("n3", reclaimable=5 * 10**9)
        set_namespace("small", reclaimable=10**9, figure=5)
        control("set", name="IsPexaNSUnmapFssEnabled", value=True)
        self.addCleanup(control, "set", name="IsPexaNSUnmapFssEnabled", value=False)
        control("fail", call="PexaUtil.EnableNamespaceAutoUnmap", disk="n4", what=0xbad0001)
        control("fail", call="PexaUtil.EnableNamespaceAutoUnmap", disk="n5", what="PexaCtlException")
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(1)
        # The first attempt to enable the namespaces ends with n5, which throws an exception. The failure of n4 affects
        # only this namespace.
        for missing in {1, 2, 4, 5}, {4}, set():
            ardelbridge.advance_time(300)
            self.assertEqual(enabled_namespaces(), {f"n{number}" for number in set(range(1, 11)) - missing})

        set_namespace("n0", reclaimable=1000)
        control("fail", call="PexaUtil.DisableNamespaceAutoUnmap", disk="n1", what=0xbad0001)
        ardelbridge.advance_time(300)
        self.assertEqual(enabled_namespaces(), {f"n{number}" for number in range(11)})
        ardelbridge.advance_time(300)
        self.assertEqual(enabled_namespaces(), {f"n{number}" for number in range(11) if number != 1})
        control("fail", call="PexaUtil.DisableNamespaceAutoUnmap", disk="n6", what="PexaCtlException", times=9)
        for unmounted in "n5", "n6":
            set_namespace(unmounted, mounted=False)
        ardelbridge.advance_time(600)
        self.assertEqual(enabled_namespaces(), {f"n{number}" for number in range(11) if number != 5},
                         "n6 isn't mounted, so the daemon must not try again to disable it")

    def test_a_lost_disk_has_no_objects_to_resynchronize(self):
        add_object(1, MB)
        control("pullDisk", name="h1")
        self.assertEqual(summary(numberOfObjects=5)[3], [])
        control("returnDisk", name="h1")
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(150)

    def test_updates_the_kernels_statistics_of_each_disk(self):
        control("set", name="IsPexa2ResyncEtaMonitorVornelEnabled", value=True)
        self.addCleanup(control, "set", name="IsPexa2ResyncEtaMonitorVornelEnabled", value=False)
        control("set", name="resyncRate", value=2 * MB)

        def figures(name):
            return [disk[name] for disk in kernel_state()["resyncStats"]["disks"]]

        def weighted_rate():
            return figures("weightedAvgRecWriteBytesPerSec")

        provider.RefreshPexaSystem()
        ardelbridge.advance_time(130)
        self.assertEqual(weighted_rate(), [])
        add_object(1, 1000 * MB)
        ardelbridge.advance_time(0)
        self.assertEqual(weighted_rate(), [200000])
        ardelbridge.advance_time(300)
        self.assertEqual(weighted_rate(), [380000])

        self.add_disk("h2")
        control("removeObject", uuid=object_uuid(1))
        control("addObject", uuid=object_uuid(2), on="b h1 h2")
        for name in "h1", "h2":
            control("setCopy", uuid=object_uuid(2), on=name, field="bytesToSync", value=1000 * MB)
        ardelbridge.advance_time(300)
        self.assertEqual(sorted(figures("activeObjects")), [0, 1])  # an object on two disks is counted only once


if __name__ == "__main__":
    scenario.main()
