"""Tests how a host joins and leaves a cluster, and how it reacts to changes in the cluster. Checks the results that
scripts get, and the directory entries that neighbor hosts read."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import agent_state, disks, entries, kernel_state, mapping, provider

C = "0c000000-0000-0000-0000-000000000001"
D = "0c000000-0000-0000-0000-000000000002"
GB = 10**9
A = kernel_state()["nodeUuid"]


def owned(type):
    """Returns the directory entry of this type that this host owns, or None."""
    return next((entry for entry in entries(type) if entry["owner"] == A), None)


def status():
    """Returns (cluster, health, role, members)."""
    found = provider.QueryHostStatus()
    return found.clusterUuid, found.health, found.nodeState.state, found.memberUuids


def capacity():
    """Returns the datastore's total and used capacity in GB."""
    return tuple(value / GB for value in provider.GetPexaDatastoreCapacity())


def neighbors():
    return [node["name"] for cluster in kernel_state()["clusters"] for node in cluster["nodes"] if node["uuid"] != A]


def agent_members():
    """Returns (uuid, name) for each cluster member that the host agent knows."""
    members = agent_state("updates")["runtime.pexaRuntimeInfo"].membershipList or []
    return [(member.nodeUuid, member.hostname) for member in members]


def datastore_info():
    """Returns the properties of the cluster's datastore that the host agent knows."""
    info, = agent_state("updates")["datastore.info"]
    return {property.name: property.value for property in info.value}


class Clustering(scenario.Scenario):
    def setUp(self):
        ardelbridge.advance_time(60)  # lets the daemon finish its work for the previous test

    def tearDown(self):
        for name in neighbors():
            control("removeNode", name=name)
        if provider.QueryHostStatus().clusterUuid:
            provider.LeaveCluster()
        super().tearDown()

    def add_group(self, names="s1 h1 h2"):
        self.assertIsNone(self.run_task(provider.AddDisks, disks(names))[1])

    def test_joins_one_cluster_and_refuses_to_join_another(self):
        lines = len(ardelbridge.log_lines())
        provider.JoinCluster(C, 0, "", 0)
        ardelbridge.advance_time(0)
        self.assertIn("ScheduleCapacityRemediateTimer Schedule capacity remediate timer.",
                      ardelbridge.log_lines()[lines:])
        joined = (C, "healthy", "master", [A])
        self.assertEqual(status(), joined)
        self.assertEqual([found.clusterUuid for found in provider.QueryHostStatusEx([])], [C])
        self.assertEqual(provider.QueryHostStatusEx([D]), [])
        self.assertEqual(agent_members(), [(A, "host-a")])
        info = datastore_info()
        self.assertEqual(info["accessGenNo"], 1)
        self.assertRegex(info["membershipUuid"], "^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$")
        before = kernel_state()
        for cluster in (C, D, "x"):
            with self.assertRaises((types.Ardel.MethodFault, RuntimeError)):
                provider.JoinCluster(cluster, 0, "", 0)
            self.assertEqual(kernel_state(), before)

    def test_capacity_changes_with_the_disks(self):
        provider.JoinCluster(C, 0, "", 0)
        self.add_group()
        self.assertEqual((owned("PEXA_HOST_CAPACITY")["totalRawCapacity"], capacity()), (800 * GB, (800, 0)))
        ardelbridge.advance_time(100)

        def refreshes():
            return control("calls").count("HostAgent.RefreshPexaDatastore")

        before = refreshes()
        control("setDisk", name="h1", field="used", value=100 * GB)
        ardelbridge.advance_time(0)
        self.assertEqual((capacity(), refreshes()), ((800, 100), before + 1))
        control("pullDisk", name="h1")
        ardelbridge.advance_time(29)
        self.assertEqual((capacity(), refreshes()), ((400, 0), before + 1))
        ardelbridge.advance_time(1)
        self.assertEqual(refreshes(), before + 3)
        control("returnDisk", name="h1")
        self.assertIsNone(self.run_task(provider.UnmountDiskMapping, [mapping("s1 h1 h2")])[1])
        self.assertEqual(capacity(), (0, 0))

    def test_small_capacity_changes_are_not_published(self):
        provider.JoinCluster(C, 0, "", 0)
        self.add_group()
        control("set", name="hostCapacityUpdateTimeout", value=3600)
        for absolute, published, unpublished, large in ((1, 1000000, 1000900, 1002000),
                                                        (4194304, 100 * GB, 101 * GB, 111 * GB)):
            control("set", name="hostCapacityUpdateThreshold", value=10)
            control("set", name="hostCapacityUpdateAbsoluteValue", value=absolute)
            for used, expected in ((published, published), (unpublished, published), (large, large)):
                control("setDisk", name="h1", field="used", value=used)
                ardelbridge.advance_time(0)
                self.assertEqual(owned("PEXA_HOST_CAPACITY")["usedRawCapacity"], expected)

    def test_reacts_to_neighbors_that_die_and_return(self):
        provider.JoinCluster(C, 0, "", 0)
        self.add_group()
        for name in ("b", "c"):
            control("addNode", cluster=C, name=name, disks=3, gb=1000, usedGb=700)
        ardelbridge.advance_time(0)
        whole = ("healthy", 3, (6800, 1400))
        for change, expected in ((lambda: None, whole),
                                 (lambda: control("setNode", name="b", field="alive", value=False),
                                  ("unhealthy", 2, (3800, 700))),
                                 (lambda: control("setNode", name="b", field="alive", value=True), whole),
                                 (lambda: control("loseEvents"), whole)):
            change()
            ardelbridge.advance_time(0)
            self.assertEqual((status()[1], len(agent_members()), capacity()), expected)

    def test_corrects_the_capacity_after_directory_events_were_lost(self):
        provider.JoinCluster(C, 0, "", 0)
        self.add_group()
        control("addNode", cluster=C, name="b", disks=3, gb=1000, usedGb=700)
        ardelbridge.advance_time(0)
        control("fail", call="QUILM_FindEntryForCluster", disk="DISK", what=0xbad0021)
        control("loseEvents")
        control("setNode", name="b", field="usedGb", value=900)
        control("setDisk", name="h1", field="used", value=300 * GB)
        ardelbridge.advance_time(60)
        self.assertIn("RestoreCapacityCache Failed in traversing quilm disk entry: Timeout", ardelbridge.log_lines())
        self.assertEqual(capacity(), (3800, 1200))

    def test_only_the_master_publishes_the_clusters_entries(self):
        control("addNode", cluster=C, name="b", disks=3, gb=1000, usedGb=700)
        provider.JoinCluster(C, 0, "", 0)
        self.add_group()
        ardelbridge.advance_time(100)
        self.assertEqual((status()[2], entries("PEXA_CLUSTER_CAPACITY"), entries("DATASTORE_CAPABILITY")),
                         ("backup", [], []))
        self.assertEqual(owned("PEXA_HOST_CAPACITY")["totalRawCapacity"], 800 * GB)
        control("setNode", name="b", field="alive", value=False)
        ardelbridge.advance_time(0)
        self.assertEqual((status()[2], capacity()), ("master", (800, 0)))
        self.assertEqual(entries("DATASTORE_CAPABILITY"), [])
        ardelbridge.advance_time(50)
        control("setNode", name="b", field="alive", value=True)
        control("setNode", name="b", field="alive", value=False)
        ardelbridge.advance_time(59)
        self.assertEqual(entries("DATASTORE_CAPABILITY"), [])
        ardelbridge.advance_time(1)
        self.assertEqual(len(entries("DATASTORE_CAPABILITY")), 1)
        control("setNode", name="b", field="alive", value=True)
        before = len(control("calls"))
        control("setDisk", name="h1", field="used", value=300 * GB)
        ardelbridge.advance_time(600)
        published = {call for call in control("calls")[before:] if call.startswith(("PexaUtil.Update", "PexaUtil.Publish"))}
        self.assertEqual((status()[2], published), ("backup", {"PexaUtil.UpdateHostCapacity"}))

    def test_preserves_its_disks_when_it_leaves_the_cluster(self):
        provider.JoinCluster(C, 0, "", 0)
        self.add_group()
        provider.LeaveCluster()
        self.assertEqual(status(), (None, "unknown", "disabled", None))
        with self.assertRaisesRegex(RuntimeError, "^Unable to check datastore capacity$"):
            capacity()
        self.assertEqual(scenario.query("s1"), {"s1": "inUse"})
        ardelbridge.advance_time(0)
        self.assertEqual(agent_members(), [])
        provider.JoinCluster(D, 0, "", 0)
        ardelbridge.advance_time(0)
        self.assertEqual(capacity(), (800, 0))

    def test_deletes_the_entries_of_hosts_that_have_left_while_it_is_the_master(self):
        control("set", name="IsStaleEntryCleanupEnabled", value=True)
        self.addCleanup(control, "set", name="IsStaleEntryCleanupEnabled", value=False)
        provider.JoinCluster(C, 0, "", 0)
        ardelbridge.advance_time(0)
        for name in "bcde":
            control("addNode", cluster=C, name=name, disks=3, gb=1000, usedGb=700)
        uuids = {node["name"]: node["uuid"] for node in kernel_state()["clusters"][0]["nodes"]}

        def hosts_with_disk_entries():
            """Returns the names of the neighbor hosts that own disk entries."""
            owners = {entry["owner"] for entry in entries("DISK")}
            return "".join(name for name in "bcde" if uuids[name] in owners)

        control("setNode", name="e", field="alive", value=False)  # a dead host is still a member of the cluster
        control("removeNode", name="b")
        ardelbridge.advance_time(119)
        self.assertEqual(hosts_with_disk_entries(), "bcde")
        ardelbridge.advance_time(1)
        self.assertEqual(hosts_with_disk_entries(), "cde")
        self.assertNotIn(uuids["b"], {entry["owner"] for type in ("HEALTH_STATUS", "HOSTNAME", "PEXA_HOST_CAPACITY")
                                      for entry in entries(type)})
        before = len(control("calls"))
        for name in "cde":
            control("removeNode", name=name)
            ardelbridge.advance_time(20)
        ardelbridge.advance_time(600)
        self.assertEqual(hosts_with_disk_entries(), "")
        # There are only two cleanups: the first one finds four host names and the end of the list, and the second one
        # finds this host's name and the end of the list.
        self.assertEqual(control("calls")[before:].count("QUILM_FindEntryForCluster HOSTNAME"), 5 + 2)

    def test_a_backup_deletes_no_entries_of_hosts_that_have_left(self):
        control("set", name="IsStaleEntryCleanupEnabled", value=True)
        self.addCleanup(control, "set", name="IsStaleEntryCleanupEnabled", value=False)
        for name in "bc":
            control("addNode", cluster=C, name=name, disks=3, gb=1000)
        provider.JoinCluster(C, 0, "", 0)
        ardelbridge.advance_time(0)
        control("removeNode", name="c")
        ardelbridge.advance_time(600)
        self.assertEqual(len(entries("DISK")), 8)

    def test_the_clusters_settings_can_be_read_and_changed(self):
        self.assertEqual(provider.GetPexaMaxClusterSize(), 32)
        control("set", name="IsZamu11OverrideEnabled", value=True)
        self.assertEqual(provider.GetPexaMaxClusterSize(), 64)
        control("set", name="IsZamu11OverrideEnabled", value=False)
        provider.JoinCluster(C, 0, "", 0)
        self.assertEqual(provider.GetPexaMaxClusterSize(), 64)
        generation = {"saldUuid": "5a1d", "genNum": 7, "genTime": 1700000000}
        provider.UpdateConfigGeneration(types.Kor.Cluster.PexaConfigGeneration(**generation), C)
        self.assertEqual(provider.GetConfigGeneration(C), generation)
        provider.SetPreferredFaultDomain("left")
        self.assertEqual(provider.GetPreferredFaultDomain()[0], "left")
        for is_enabled in True, False:
            provider.SaveTIVFSConfig(is_enabled)
            self.assertIs(provider.LoadTIVFSConfig(), is_enabled)
        for call, function, *arguments in ("GetTivfs", provider.LoadTIVFSConfig), ("SetTivfs", provider.SaveTIVFSConfig, 1):
            control("fail", call=f"PexaInfo.{call}", what="PexaCtlException")
            self.assertRaises(ValueError, function, *arguments)
        control("set", name="currentResyncBandwidth", value=70)
        self.assertEqual(provider.GetResyncIops().resyncIops, 70)
        self.assertFalse(provider.GetPexaMetricsConfig().profiles)
        self.assertEqual([cluster.clusterUuid for cluster in provider.QueryClusterRuntimeInfo()], [C])


if __name__ == "__main__":
    scenario.main()
