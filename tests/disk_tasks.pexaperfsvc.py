"""Tests the tasks with which API clients trim, unmount and rebuild disks."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import (deletion, describe, disk_states, disks, evacuation, groups, kernel_state, messages, pool_disks,
                      provider, uuid)

CLUSTER = "0c000000-0000-0000-0000-000000000001"
client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


def call(name, *arguments):
    return client.call("ha-pexa-disk-management-system", name, *arguments)


def outcome(task):
    """Returns "" while the task is running, then "success" or the task's fault with its messages."""
    info = client.call(task, "GetInfo")
    if info.state <= scenario.RUNNING:
        return ""
    return "success" if info.state == scenario.SUCCESS else " ".join([describe(info.error), *messages(info.error)])


def mode(action):
    return types.Kor.Pexa.Host.DecommissionMode(objectAction=action)


def trim_spec(names):
    return types.Kor.Pexa.Host.TrimDiskSpec(disks=[
        types.Kor.Pexa.Host.TrimDiskEntry(diskName=name, diskType="capacityDisk") for name in names.split()])


def task_count():
    return len(scenario.agent_state("tasks"))


def mounted():
    """Returns whether each disk of the storage pool is mounted, such as {"h1": True}."""
    return {disk["name"]: disk["mounted"] for disk in kernel_state()["disks"] if disk["pool"]}


class DiskTasks(scenario.Scenario):
    def expect_fault(self, key, words, name, *arguments):
        """Checks that the call fails with a fault that has this message key, and whose text matches `words`."""
        with self.assertRaises(types.Kor.Fault.PexaFault) as failure:
            call(name, *arguments)
        message, = failure.exception.faultMessages
        self.assertEqual(message.key, f"orvanta.pexa.{key}")
        self.assertRegex(message.message, words)

    def expect_refusal(self, argument, name, *arguments):
        """Checks that the call fails because of this argument, and creates no task."""
        before = task_count()
        with self.assertRaises(types.Ardel.Fault.InvalidArgument) as refusal:
            call(name, *arguments)
        self.assertEqual((refusal.exception.invalidProperty, task_count()), (argument, before))

    def expect_remount(self, *names):
        """Pulls each disk out of the host and puts it back. Checks that the host then mounts all disks by itself."""
        before = disk_states()
        for name in names:
            with self.subTest(name):
                control("pullDisk", name=name)
                ardelbridge.advance_time(300)
                control("returnDisk", name=name)
                self.assertNotEqual(disk_states(), before)
                ardelbridge.advance_time(101)
                self.assertEqual(disk_states(), before)

    def fail_each_call(self, name, arguments, free=None):
        """Runs the operation once without failures. Then runs it again for each platform call that it made, and makes
        this call fail. After that, each disk must be in the state before or after the operation. If the operation
        failed, the disks may also be in the state `free`."""
        def run():
            """Runs the operation. Returns the platform calls that it made, and its outcome."""
            before = len(control("calls"))
            try:
                task = call(name, *arguments())
            except types.Ardel.MethodFault as fault:
                return control("calls")[before:], describe(fault)
            ardelbridge.advance_time(60)
            return control("calls")[before:], outcome(task)

        failures = {"Pexa": "PexaStorageException", "Host": "ConnectionException"}  # all other calls return a status
        old = disk_states()
        undisturbed, ended = run()
        self.assertEqual(ended, "success")
        new = disk_states()
        for number, failing in enumerate(undisturbed):
            with self.subTest(failing, number=number):
                self.tearDown()
                self.setUp()
                what = failures.get(failing.partition(".")[0][:4], 0xbad0005)
                scenario.fail_call(undisturbed, number, what)
                _, ended = run()
                control("reset")
                self.assertNotEqual(ended, "")
                running = [info for info in scenario.agent_state("tasks") if info.state <= scenario.RUNNING]
                self.assertEqual(running, [])
                states = disk_states()
                if states == free:
                    self.assertNotEqual(ended, "success")
                    continue  # setUp() adds the disks again before the next run
                for disk, state in states.items():
                    self.assertIn(state, (old[disk], new[disk]), disk)
                if ended == "success":
                    self.assertEqual(states, new)
                if states == old:
                    self.assertEqual(run()[1], "success")
                elif states != new:
                    run()  # does the rest, but fails for disks that were already changed
                self.assertEqual(disk_states(), new)


class Groups(DiskTasks):
    """The host has a disk group with the cache disk s1 and the capacity disks h1 and h2."""

    @classmethod
    def setUpClass(cls):
        provider.JoinCluster(CLUSTER, 0, "", 1)

    def setUp(self):
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        ardelbridge.advance_time(60)

    def test_rebuilds_a_disk_group_again_after_another_rebuild(self):
        control("set", name="evacuationSeconds", value=100)
        before = uuid("s1")
        first = call("RebuildDiskGroup", mode("evacuateAllData"), "s1", None, "metaDataOnly", None)
        second = call("RebuildDiskGroup", mode("evacuateAllData"), "s1", None, None, None)
        ardelbridge.advance_time(10)
        self.assertEqual((outcome(first), outcome(second)), ("", ""))
        _, fault = self.run_task(provider.RemoveDisk, disks("h1"), evacuation(), 0)
        self.assertEqual(fault.faultMessages[0].key, "kor.quayd.pexaDecommissioning.concurrentDecom")
        ardelbridge.advance_time(95)
        self.assertEqual((outcome(first), outcome(second), groups()), ("success", "", {"s1": "h1 h2"}))
        self.assertNotEqual(uuid("s1"), before)
        ardelbridge.advance_time(100)
        self.assertEqual((outcome(second), groups()), ("success", {"s1": "h1 h2"}))

    def test_disks_that_return_are_mounted(self):
        self.expect_remount("s1", "h1")

    def test_wrong_arguments_for_a_rebuild_are_refused(self):
        for argument, arguments in (
                ("ssd/uuid", (None, "s1", uuid("s1"), None)),
                ("ssd/uuid", (None, None, "", None)),
                ("TrimOption", (None, "s1", None, "all")),
                ("DecommissionMode", (mode("NoAction"), "s1", None, None))):
            with self.subTest(arguments):
                self.expect_refusal(argument, "RebuildDiskGroup", *arguments, None)

    def test_upgrades_the_format_of_a_disk_group(self):
        def versions():
            return {disk["name"]: disk["formatVersion"] for disk in kernel_state()["disks"] if disk["storageUuid"]}

        newest = versions()
        for name in "s1", "h2":
            control("setDisk", name=name, field="formatVersion", value=15)
        control("fail", call="HostAgent.Rescan", disk="", what="ConnectionException")
        call("UpgradeFormatVersionForDiskMapping", "s1")
        self.assertEqual(versions(), newest)
        self.expect_fault("diskconversion.msg.bumpupversionerror", "^Failed to bump up .* for diskmapping h1, .*h1",
                          "UpgradeFormatVersionForDiskMapping", "h1")

    def test_flash_disks_can_be_tagged_for_capacity(self):
        def tagged():
            return [disk["name"] for disk in kernel_state()["disks"] if disk["capacityFlash"]]

        self.assertTrue(call("UpdateCapacityFlashStatusForDisks", ["f1", "s2"], True))
        self.assertEqual(tagged(), ["s2", "f1", "f2"])
        self.assertTrue(call("UpdateCapacityFlashStatusForDisks", ["s2"], False))
        self.assertEqual(tagged(), ["f1", "f2"])
        control("fail", call="PexaInfoDisk.TagCapacityFlash", disk="s2", what="PexaStorageException")
        self.expect_fault("diskmgmt.msg.tagdiskerror", "^Failed to update capacity flash status, .*Injected",
                          "UpdateCapacityFlashStatusForDisks", ["s2"], True)
        self.expect_fault("diskmgmt.msg.tagdiskerror", "deviceNames is required", "UpdateCapacityFlashStatusForDisks",
                          [], True)

    def test_lists_all_objects_that_have_a_name(self):
        uuids = [f"0e000000-0000-0000-0000-00000000000{number}" for number in (1, 2)]
        for object in uuids:
            control("putEntry", type="DOBM_NAME", uuid=object, owner=CLUSTER, ufn="vm")
        self.assertEqual(call("PexaQueryNamespaceUuids"), uuids)
        control("fail", call="QUILM_FindEntryForCluster", disk="", what=0xbad0005, skip=1)
        with self.assertRaises(types.Ardel.Fault.SystemError):  # must not return an incomplete list instead
            call("PexaQueryNamespaceUuids")
        for object in uuids:
            control("deleteEntry", type="DOBM_NAME", uuid=object, owner=CLUSTER)
        self.assertEqual(call("PexaQueryNamespaceUuids"), [])

    def test_ends_all_tasks_if_a_platform_call_fails(self):
        provider.LeaveCluster()
        self.addCleanup(provider.JoinCluster, CLUSTER, 0, "", 1)
        self.fail_each_call("TrimPexaDisks", lambda: (trim_spec("h1 h2"), None))
        for names, expected in ("h1 nope", "^PexaDiskFault nope .*unknown"), ("h1 pexa:lost", "^success$"):
            task = call("TrimPexaDisks", trim_spec(names), None)
            ardelbridge.advance_time(1)
            self.assertRegex(outcome(task), expected)
        control("fail", call="PexaInfoDisk.TrimDisks", what="PexaStorageException")
        task = call("TrimPexaDisks", trim_spec("h1"), None)
        ardelbridge.advance_time(1)
        self.assertRegex(client.call(task, "GetInfo").error.reason, "failure of PexaInfoDisk.TrimDisks")
        self.fail_each_call("RebuildDiskGroup", lambda: (mode("evacuateAllData"), "s1", None, "fullDisk", None),
                            free={name: (None, False) for name in disk_states()})


class Pool(DiskTasks):
    """The host has a storage pool with the disks h1 and h2."""

    @classmethod
    def setUpClass(cls):
        provider.LeaveCluster()
        cls.join()

    @staticmethod
    def join():
        control("set", name="personality", value=2)
        provider.JoinCluster(CLUSTER, 0, "", 0)

    def setUp(self):
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1 h2")))[1])

    def tearDown(self):
        control("set", name="evacuationSeconds", value=0)
        uuids = [uuid(name) for name in mounted()]
        self.run_task(lambda task: provider.DeleteStoragePoolDisk(task, deletion(*uuids), 0), seconds=10)
        self.assertEqual(mounted(), {})

    def test_unmounting_evacuates_the_disks_first(self):
        control("set", name="evacuationSeconds", value=100)
        canceled = call("UnmountStoragePoolDisksByName", ["h1", "h2"], "EvacuateAllData", None, None)
        ardelbridge.advance_time(10)
        client.call("ha-pexa-task-tracker", "CancelTask", canceled)
        ardelbridge.advance_time(3)
        self.assertEqual((outcome(canceled), mounted()), ("RequestCanceled", {"h1": True, "h2": True}))

        by_name = call("UnmountStoragePoolDisksByName", ["h1"], "EvacuateAllData", None, None)
        by_uuid = call("UnmountStoragePoolDisks", deletion(uuid("h2")), None, None)
        ardelbridge.advance_time(100)
        self.assertEqual((outcome(by_name), outcome(by_uuid), mounted()), ("success", "", {"h1": False, "h2": True}))
        ardelbridge.advance_time(100)
        self.assertEqual((outcome(by_uuid), mounted()), ("success", {"h1": False, "h2": False}))

    def test_unmounting_works_without_evacuation_if_forced(self):
        control("set", name="evacuationSeconds", value=100)
        self.assertEqual(outcome(call("UnmountStoragePoolDisksByName", [], None, None, None)), "success")
        forced = call("UnmountStoragePoolDisksByName", ["h1"], None, True, None)
        ardelbridge.advance_time(0)
        self.assertEqual((outcome(forced), mounted()), ("success", {"h1": False, "h2": True}))

    def test_disks_that_return_are_mounted(self):
        self.expect_remount("h1")

    def test_wrong_arguments_for_unmounting_are_refused(self):
        self.expect_refusal("Only 'NoAction' evacuation mode is supported with force=True option.",
                    "UnmountStoragePoolDisksByName", ["h1"], "noAction", True, None)
        self.expect_refusal("Disk array cannot be a null pointer.", "UnmountStoragePoolDisksByName",
                            None, None, None, None)
        without_mode = deletion(uuid("h1"))
        without_mode.maintenanceSpec.pexaMode = None
        without_maintenance = deletion(uuid("h1"))
        without_maintenance.maintenanceSpec = None
        for specification in without_mode, without_maintenance, deletion(uuid("h1"), action="EvacuateAllData"):
            self.expect_refusal("maintenanceSpec.pexaMode.objectAction", "UnmountStoragePoolDisks",
                                specification, None, None)

    def test_lists_and_updates_the_disks_of_the_pool(self):
        def pool():
            return [(info.disk.canonicalName, info.isMounted, info.disk.pexaDiskInfo.formatVersion)
                    for info in call("QueryStoragePoolDisks")]

        def update(*uuids):
            return types.Kor.Pexa.Host.UpdateStoragePoolDiskSpec(diskUuids=list(uuids), diskFormatVersion=15)

        control("fail", call="HostAgent.Rescan", disk="", what="ConnectionException")
        call("UpdateStoragePoolDisk", update(uuid("h2")))
        self.assertEqual(pool(), [("h1", True, 20), ("h2", True, 15)])
        self.expect_fault("diskmgmt.msg.updatestoragepooldiskerror", "^Failed to update storage pool disk's .*nope",
                          "UpdateStoragePoolDisk", update("nope"))
        control("fail", call="PexaInfoDisk.QueryStoragePoolDisksNoLock", disk="", what="PexaCtlException")
        self.expect_fault("diskmgmt.msg.querystoragepooldiskerror", "^Failed to query storagepool disk .*Injected",
                          "QueryStoragePoolDisks")

    def test_ends_all_tasks_if_a_platform_call_fails(self):
        provider.LeaveCluster()
        self.addCleanup(self.join)
        self.fail_each_call("UnmountStoragePoolDisksByName", lambda: (["h1", "h2"], "EvacuateAllData", None, None))
        self.tearDown()
        self.setUp()
        self.fail_each_call("UnmountStoragePoolDisks", lambda: (deletion(uuid("h1"), uuid("h2")), None, None))


if __name__ == "__main__":
    scenario.main()
