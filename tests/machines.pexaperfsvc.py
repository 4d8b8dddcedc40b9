"""Tests the requests of services that keep virtual machines running. They read where the files of a machine are, which
of them are accessible, and how much data must still be resynchronized. They also store metadata with each machine."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, kernel_state, provider

CLUSTER = "0c000000-0000-0000-0000-000000000001"
CONTAINER = "0c00000000000000-0000000000000001"
VOLUME = f"/bvfs/volumes/pexa:{CONTAINER}"
U, V = (f"0e000000-0000-0000-0000-{number:012}" for number in (1, 2))
VM = f"[pexaDatastore] {U}/vm.zelt"
MB = 10**6


def describe(fault):
    """Returns the fault's type and the value that it names, such as "InvalidArgument vm1". Returns "" if there is no
    fault."""
    if fault is None:
        return ""
    for field in "datastorePath", "name", "invalidProperty":
        if getattr(fault, field, None):
            return f"{type(fault).__name__} {getattr(fault, field)}"
    return type(fault).__name__


class Machines(scenario.Scenario):
    def setUp(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        control("addNode", cluster=CLUSTER, name="b", disks=1, gb=1000)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        control("addObject", uuid=U, on="h1", size=MB, name="vm1")
        control("addObject", uuid=V, on="h2", size=MB, name="vm2")
        self.client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")

    def tearDown(self):
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        control("removeNode", name="b")
        super().tearDown()
        provider.LeaveCluster()

    def call(self, method, *arguments):
        return self.client.call("pexaSystemEx", method, *arguments)

    def fault_of(self, method, *arguments):
        with self.assertRaises(types.Ardel.MethodFault) as caught:
            self.call(method, *arguments)
        return describe(caught.exception)

    def accessibility(self, *paths):
        results = self.call("QueryVmsAccessibility", list(paths))
        self.assertEqual([result.path for result in results], list(paths))
        self.assertFalse([result for result in results if result.accessible and result.fault])
        return [describe(result.fault) or result.accessible for result in results]

    def test_checks_whether_files_are_accessible(self):
        outside = f"[../volumes/pexaDatastore] {U}/vm.zelt"
        self.assertEqual(self.accessibility(f"{VOLUME}/{U}/vm.zelt", VM, outside, "[pexaDatastore] vm1/vm.zelt"),
                         [True, True, f"InvalidDatastorePath {outside}", "InvalidArgument vm1"])
        for path, answer in {
            f"[]  {VOLUME}/{U}/vm.zelt": True,
            f"{VOLUME}/{U}/": True,
            f"/bvfs/volumes/pexa:1/{U}/x": "InvalidArgument pexa:1",
            f"/bvfs/volumes/pexa:{CONTAINER[::-1]}/{U}/x": f"InvalidDatastore pexa:{CONTAINER[::-1]}",
            f"{VOLUME}/{CLUSTER}/x": "SystemError",
        }.items():
            self.assertEqual(self.accessibility(path), [answer])
        for path in ("", "[", "[]", "[]  ", "[pexaDatastore]", f"[pexaDatastore] {U}", f"[..] {U}/x", "/bvfs/volumes/pexa:",
                     f"{VOLUME}/{U}", f"{VOLUME}//x", f"/bvfs/volumes/pexaDatastore/{U}/x"):
            self.assertIn("InvalidDatastorePath", self.accessibility(path)[0])

        control("pullDisk", name="h1")
        self.assertEqual(self.accessibility(VM, VM.replace(U, V)), [False, True])
        control("returnDisk", name="h1")
        control("set", name="moveSeconds", value=5)
        control("setObject", uuid=V, field="owner", value="b")
        self.assertEqual(self.accessibility(VM.replace(U, V)), [True])
        ardelbridge.advance_time(10)

    def metadata(self, *arguments):
        return {result.vmMetadata.vmId: describe(result.error) or result.vmMetadata.metadata
                for result in self.call("QueryVmMetadata", *arguments) or []}

    def test_metadata_is_stored_with_virtual_machines(self):
        def change(operation, vm, text=None):
            vm_metadata = types.Kor.Vm.MetadataManager.VmMetadata(vmId=vm, metadata=text)
            return types.Kor.Vm.MetadataManager.VmMetadataInput(operation=operation, vmMetadata=vm_metadata)

        other = VM.replace(U, V)
        written = self.call("UpdateVmMetadata", [change("update", VM, "prio=1"), change("update", other, "prio=2")], 1000)
        self.assertEqual([describe(result.error) for result in written], ["", ""])
        self.assertEqual(self.metadata([VM], None), {VM: "prio=1"})
        self.assertEqual(self.metadata([], VOLUME), {VM: "prio=1", other: "prio=2"})
        self.assertEqual(self.fault_of("QueryVmMetadata", None, "/x"), "InvalidArgument Bad datastore URL: /x")
        self.assertEqual(self.fault_of("UpdateVmMetadata", [change("update", VM.replace(U, CLUSTER), "x")], 1000),
                         "NotFound")
        for cut in change("update", VM, "prio=3\0;x"), change("update", VM.replace(".zelt", "\0.zelt"), "prio=3"):
            self.assertRegex(self.fault_of("UpdateVmMetadata", [cut], 1000), "^InvalidArgument vmMetadata contains a null character")
        self.assertEqual(self.metadata([VM], None), {VM: "prio=1"})
        self.call("UpdateVmMetadata", [change("remove", VM)], 1000)
        self.assertEqual(self.metadata(None, None), {other: "prio=2"})
        self.assertEqual(len(self.call("ClearVmMetadata", 1000)), 1)
        self.assertEqual(self.metadata([VM, other], None), {VM: "NotFound", other: "NotFound"})

    def test_watched_objects_are_reported_to_the_host_agent(self):
        def notified_states():
            """Returns the last state of each object that the host agent was notified of."""
            return {change.key: list(change.value) for change in
                    scenario.agent_state("updates").get("vm.objectMonitor.objStatusChanged") or []}

        control("hold", call="PexaUtil.GetCapacityFromQUILM")  # a blocked callback must not delay notifications
        provider.SetObjStatusCallback(provider.GetPexaDatastoreCapacity)
        self.addCleanup(provider.SetObjStatusCallback, None)
        self.addCleanup(control, "release", call="PexaUtil.GetCapacityFromQUILM")
        self.call("VmMonitorWatchObjects", ["nonsense", U + "/vm.zelt"], CONTAINER)
        ardelbridge.advance_time(5)
        self.assertEqual(notified_states(), {U: [True, False]})
        control("pullDisk", name="h1")
        ardelbridge.advance_time(5)
        self.assertEqual(notified_states(), {U: [False, False]})
        self.call("VmMonitorUnwatchObjects", [U], None)
        control("returnDisk", name="h1")
        ardelbridge.advance_time(100)
        self.assertEqual(notified_states(), {U: [False, False]})
        self.assertEqual(self.fault_of("VmMonitorWatchObjects", [], "x"), "InvalidArgument pexa:x")
        self.assertEqual(self.fault_of("VmMonitorWatchObjects", [U], CONTAINER[::-1]),
                         f"InvalidDatastore pexa:{CONTAINER[::-1]}")

    def test_resynchronizing_objects_are_listed_in_pages(self):
        def page(*arguments):
            found = self.call("QuerySyncingPexaObjects", *arguments)
            return (found.totalObjectsToSync, found.totalBytesToSync, found.totalRecoveryETA,
                    [object.uuid for object in found.objects or []])

        control("set", name="resyncRate", value=MB)
        syncing = [f"0f000000-0000-0000-0000-{number:012}" for number in range(5)]
        for object in syncing:
            control("addObject", uuid=object, on="b h1", size=2**30)
            control("setCopy", uuid=object, on="h1", field="bytesToSync", value=3 * MB)
        count, size, seconds, listed = page(None, None, None, None)
        self.assertEqual((count, size, sorted(listed)), (5, 15 * MB, syncing))
        self.assertEqual(page(None, 1, 2, True), (5, 15 * MB, seconds, listed[1:3]))
        self.assertEqual(page(None, 0, 0, None)[3], [])
        self.assertEqual(page(None, 3, 10, False), (None, None, None, listed[3:]))
        self.assertEqual(page([syncing[4], U, CLUSTER], None, None, None)[::3], (1, [syncing[4]]))
        for name, arguments in ("start", (-1, 1, True)), ("limit", (0, 201, True)), ("limit", (0, -1, True)), \
                ("limit", (0, 0, False)):
            self.assertEqual(self.fault_of("QuerySyncingPexaObjects", None, *arguments), f"InvalidArgument {name}")
        self.assertEqual(self.fault_of("QuerySyncingPexaObjects", ["x"], None, None, None), "InvalidArgument uuid: x")

    def test_lists_the_folders_of_a_datastore(self):
        def folders(datastore):
            return {folder.key: folder.value for folder in self.call("GetTopLevelDirectories", datastore) or []}

        self.assertEqual(folders(None), {U: "vm1", V: "vm2"})
        self.assertEqual(folders(f"pexa:{CONTAINER}"), {U: "vm1", V: "vm2"})
        self.assertEqual(self.fault_of("GetTopLevelDirectories", CONTAINER), f"InvalidArgument cidStr: {CONTAINER}")
        self.assertEqual(self.fault_of("GetTopLevelDirectories", f"pexa:{CONTAINER[::-1]}"),
                         f"InvalidDatastore pexa:{CONTAINER[::-1]}")


if __name__ == "__main__":
    scenario.main()
