"""Clients trim, unmount and rebuild disks, as tasks that they follow."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import deletion, describe, disks, evacuation, groups, kernel_state, messages, pool_disks, provider, uuid

CLUSTER = "0c000000-0000-0000-0000-000000000001"
client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


def call(name, *arguments):
    return client.call("ha-pexa-disk-management-system", name, *arguments)


def end(task):
    """ "" while it runs, "success", or its fault with its messages"""
    info = client.call(task, "GetInfo")
    if info.state <= scenario.RUNNING:
        return ""
    return "success" if info.state == scenario.SUCCESS else " ".join([describe(info.error), *messages(info.error)])


def mode(action):
    return types.Kor.Pexa.Host.DecommissionMode(objectAction=action)


def task_count():
    return len(scenario.agent_state("tasks"))


def mounted():
    """The disks of the storage pool: {"h1": True}."""
    return {disk["name"]: disk["mounted"] for disk in kernel_state()["disks"] if disk["pool"]}


class DiskTasks(scenario.Scenario):
    def refuse(self, argument, name, *arguments):
        """The call is refused, and leaves no task."""
        before = task_count()
        with self.assertRaises(types.Ardel.Fault.InvalidArgument) as refusal:
            call(name, *arguments)
        self.assertEqual((refusal.exception.invalidProperty, task_count()), (argument, before))


class Groups(DiskTasks):
    """On a host with the disk group s1: h1 h2."""

    @classmethod
    def setUpClass(cls):
        provider.JoinCluster(CLUSTER, 0, "", 1)

    def setUp(self):
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        ardelbridge.advance_time(60)

    def test_rebuilding(self):
        control("set", name="evacuationSeconds", value=100)
        before = uuid("s1")
        first = call("RebuildDiskGroup", mode("evacuateAllData"), "s1", None, "metaDataOnly", None)
        second = call("RebuildDiskGroup", mode("evacuateAllData"), "s1", None, None, None)
        ardelbridge.advance_time(10)
        self.assertEqual((end(first), end(second)), ("", ""))
        _, fault = self.run_task(provider.RemoveDisk, disks("h1"), evacuation(), 0)
        self.assertEqual(fault.faultMessages[0].key, "kor.quayd.pexaDecommissioning.concurrentDecom")
        ardelbridge.advance_time(95)
        self.assertEqual((end(first), end(second), groups()), ("success", "", {"s1": "h1 h2"}))
        self.assertNotEqual(uuid("s1"), before)
        ardelbridge.advance_time(100)
        self.assertEqual((end(second), groups()), ("success", {"s1": "h1 h2"}))

    def test_what_a_rebuild_refuses(self):
        for argument, arguments in (
                ("ssd/uuid", (None, "s1", uuid("s1"), None)),
                ("ssd/uuid", (None, None, "", None)),
                ("TrimOption", (None, "s1", None, "all")),
                ("DecommissionMode", (mode("NoAction"), "s1", None, None))):
            with self.subTest(arguments):
                self.refuse(argument, "RebuildDiskGroup", *arguments, None)


class Pool(DiskTasks):
    """On a host with the storage pool h1 h2."""

    @classmethod
    def setUpClass(cls):
        provider.LeaveCluster()
        control("set", name="personality", value=2)
        provider.JoinCluster(CLUSTER, 0, "", 0)

    def setUp(self):
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1 h2")))[1])

    def tearDown(self):
        control("set", name="evacuationSeconds", value=0)
        uuids = [uuid(name) for name in mounted()]
        self.run_task(lambda task: provider.DeleteStoragePoolDisk(task, deletion(*uuids), 0), seconds=10)
        self.assertEqual(mounted(), {})

    def test_unmounting(self):
        control("set", name="evacuationSeconds", value=100)
        cancelled = call("UnmountStoragePoolDisksByName", ["h1", "h2"], "EvacuateAllData", None, None)
        ardelbridge.advance_time(10)
        client.call("ha-pexa-task-tracker", "CancelTask", cancelled)
        ardelbridge.advance_time(3)
        self.assertEqual((end(cancelled), mounted()), ("RequestCanceled", {"h1": True, "h2": True}))

        by_name = call("UnmountStoragePoolDisksByName", ["h1"], "EvacuateAllData", None, None)
        by_uuid = call("UnmountStoragePoolDisks", deletion(uuid("h2")), None, None)
        ardelbridge.advance_time(100)
        self.assertEqual((end(by_name), end(by_uuid), mounted()), ("success", "", {"h1": False, "h2": True}))
        ardelbridge.advance_time(100)
        self.assertEqual((end(by_uuid), mounted()), ("success", {"h1": False, "h2": False}))

    def test_unmounting_at_once(self):
        control("set", name="evacuationSeconds", value=100)
        self.assertEqual(end(call("UnmountStoragePoolDisksByName", [], None, None, None)), "success")
        forced = call("UnmountStoragePoolDisksByName", ["h1"], None, True, None)
        ardelbridge.advance_time(0)
        self.assertEqual((end(forced), mounted()), ("success", {"h1": False, "h2": True}))

    def test_what_unmounting_refuses(self):
        self.refuse("Only 'NoAction' evacuation mode is supported with force=True option.",
                    "UnmountStoragePoolDisksByName", ["h1"], "noAction", True, None)
        self.refuse("Disk array cannot be a null pointer.", "UnmountStoragePoolDisksByName", None, None, None, None)
        without_mode = deletion(uuid("h1"))
        without_mode.maintenanceSpec.pexaMode = None
        without_maintenance = deletion(uuid("h1"))
        without_maintenance.maintenanceSpec = None
        for specification in without_mode, without_maintenance, deletion(uuid("h1"), action="EvacuateAllData"):
            self.refuse("maintenanceSpec.pexaMode.objectAction", "UnmountStoragePoolDisks", specification, None, None)


if __name__ == "__main__":
    scenario.main()
