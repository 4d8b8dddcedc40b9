"""Tests stopping the removal of disks in a cluster while their data is being evacuated."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import deletion, describe, disks, evacuation, groups, kernel_state, mapping, pool_disks, provider, uuid

CLUSTER = "0c000000-0000-0000-0000-000000000001"
TRACKER = "ha-pexa-task-tracker"
client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


class CancelableRemoval:
    """Starts a removal, with a task that can be canceled."""

    def __init__(self, remove, timeout=0):
        task = client.call(TRACKER, "CreateAndMonitorTask", "kor.test", "a removal", True, False)
        self.task = ardelbridge.MoRef(types.Kor.Task, task)
        remove(task, timeout)

    def cancel(self):
        client.call(TRACKER, "CancelTask", self.task)

    def outcome(self):
        """Returns "" while the task is running, then "success" or the task's fault."""
        info = client.call(self.task, "GetInfo")
        if info.state <= scenario.RUNNING:
            return ""
        return "success" if info.state == scenario.SUCCESS else describe(info.error)


def remove_disks(names):
    return lambda task, timeout: provider.RemoveDisk(disks(names), evacuation(), timeout, task)


class Stopping(scenario.Scenario):
    """The host has a disk group with the cache disk s1 and the capacity disks h1, h2 and h3. Evacuating a disk takes
    100 s."""

    @classmethod
    def setUpClass(cls):
        provider.JoinCluster(CLUSTER, 0, "", 1)

    def setUp(self):
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2 h3"))[1])
        ardelbridge.advance_time(60)
        control("set", name="evacuationSeconds", value=100)

    def tearDown(self):
        control("set", name="PexaDecomAbortWaitTime", value=1800)
        super().tearDown()

    def check_removal_works(self):
        removal = CancelableRemoval(remove_disks("h1 h2"))
        ardelbridge.advance_time(200)
        self.assertEqual((removal.outcome(), groups()), ("success", {"s1": "h3"}))

    def test_a_cancel_or_a_timeout_stops_the_current_evacuation(self):
        whole = [mapping("s1 h1 h2 h3")]
        for name, remove in (
                ("two disks", remove_disks("h1 h2")),
                ("one disk", remove_disks("h1")),
                ("a group", lambda task, timeout: provider.RemoveDiskMapping(whole, evacuation(), timeout, task)),
                ("unmounting", lambda task, timeout: provider.UnmountDiskMappingEx(whole, evacuation(), timeout, task))):
            with self.subTest(name):
                removal = CancelableRemoval(remove)
                ardelbridge.advance_time(10)
                removal.cancel()
                ardelbridge.advance_time(3)
                self.assertEqual((removal.outcome(), groups()), ("RequestCanceled", {"s1": "h1 h2 h3"}))
                removal = CancelableRemoval(remove, timeout=20)
                ardelbridge.advance_time(19)
                self.assertEqual(removal.outcome(), "")
                ardelbridge.advance_time(4)
                self.assertEqual((removal.outcome(), groups()), ("Timedout", {"s1": "h1 h2 h3"}))
        self.check_removal_works()

    def test_no_progress_causes_a_timeout(self):
        control("set", name="PexaDecomAbortWaitTime", value=60)
        for needed, passed, end, left in (700, 63, "Timedout", "h1 h2 h3"), (300, 300, "success", "h2 h3"):
            control("set", name="evacuationSeconds", value=needed)
            removal = CancelableRemoval(remove_disks("h1"))
            ardelbridge.advance_time(passed)
            self.assertEqual((removal.outcome(), groups()), (end, {"s1": left}))

    def test_the_task_can_be_canceled_at_any_time(self):
        """Cancels the task at different times: before the first disk, together with the timeout, shortly before the
        first disk is finished, when it is finished, and after all disks."""
        for second, end, left in ((0, "RequestCanceled", "h1 h2 h3"), (20, "Timedout", "h1 h2 h3"),
                                  (99.5, "RequestCanceled", "h1 h2 h3"), (100, "RequestCanceled", "h2 h3"),
                                  (200, "success", "h3")):
            with self.subTest(second=second):
                removal = CancelableRemoval(remove_disks("h1 h2"), timeout=20 if second == 20 else 0)
                ardelbridge.advance_time(second)
                removal.cancel()
                ardelbridge.advance_time(3)
                self.assertEqual((removal.outcome(), groups()), (end, {"s1": left}))
                self.free_disks()
                self.setUp()

    def test_repeats_a_cancel_that_the_directory_refuses(self):
        for call, what, seconds in (("QUILM_UpdateEntry", 0xbad0021, 6), ("QUILM_UpdateEntry.completion", 0xbad0005, 12)):
            with self.subTest(call):
                removal = CancelableRemoval(remove_disks("h1"))
                ardelbridge.advance_time(10)
                control("fail", call=call, disk="DISK_DECOM_STATE", what=what, times=3)
                removal.cancel()
                ardelbridge.advance_time(2)
                self.assertEqual(removal.outcome(), "")
                ardelbridge.advance_time(seconds - 2)
                self.assertEqual((removal.outcome(), groups()), ("RequestCanceled", {"s1": "h1 h2 h3"}))
        self.check_removal_works()

    def test_a_task_waits_until_the_kernel_has_stopped_the_evacuation(self):
        """The kernel doesn't react for 10 minutes. After that, the daemon would delete the disk's decommissioning
        record."""
        removal = CancelableRemoval(remove_disks("h1"))
        ardelbridge.advance_time(10)
        control("hold", call="Actor", disk="DISK_DECOM_STATE")
        removal.cancel()
        ardelbridge.advance_time(600)
        self.assertEqual(removal.outcome(), "")
        control("release", call="Actor", disk="DISK_DECOM_STATE")
        ardelbridge.advance_time(3)
        self.assertEqual((removal.outcome(), groups()), ("RequestCanceled", {"s1": "h1 h2 h3"}))
        self.check_removal_works()


class StoppingInThePool(scenario.Scenario):
    """The host has a storage pool."""

    @classmethod
    def setUpClass(cls):
        provider.LeaveCluster()
        control("set", name="personality", value=2)
        provider.JoinCluster(CLUSTER, 0, "", 0)

    def test_a_cancel_or_a_timeout_stops_the_current_evacuation(self):
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1 h2")))[1])
        uuids = uuid("h1"), uuid("h2")

        def remove(task, timeout):
            provider.DeleteStoragePoolDisk(task, deletion(*uuids), timeout)

        def in_pool():
            return [disk["name"] for disk in kernel_state()["disks"] if disk["pool"]]

        control("set", name="evacuationSeconds", value=100)
        removal = CancelableRemoval(remove)
        ardelbridge.advance_time(10)
        removal.cancel()
        ardelbridge.advance_time(3)
        self.assertEqual((removal.outcome(), in_pool()), ("RequestCanceled", ["h1", "h2"]))
        removal = CancelableRemoval(remove, timeout=120)
        ardelbridge.advance_time(123)
        self.assertEqual((removal.outcome(), in_pool()), ("Timedout", ["h2"]))
        uuids = uuids[1:]
        removal = CancelableRemoval(remove)
        ardelbridge.advance_time(100)
        self.assertEqual((removal.outcome(), in_pool()), ("success", []))


if __name__ == "__main__":
    scenario.main()
