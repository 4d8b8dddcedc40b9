"""Tests wiping disks, which erases all of their data. Only the requested disks may be erased, and the reported progress
and results must match what was actually erased."""
import contextlib

import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, groups, provider

KEY = "orvanta.pexa.securewipe."


def state(name):
    """Returns (whether the disk may be wiped, state of its last wipe, percentage of that wipe)."""
    status, = provider.QueryWipeDiskStatus([name])
    return status.eligible, status.wipeState, status.percentageCompleted


def requests():
    """Returns the disks that have received a command to erase themselves, in order."""
    return [call.split()[1] for call in control("calls") if call.startswith("DiskLunApi.IssueSanitizeRequest")]


def keys(fault):
    """Returns the keys and arguments of the fault's messages, such as ["sanitizeFail h1"]."""
    return [" ".join([message.key.removeprefix(KEY), *(argument.value for argument in message.arguments or [])])
            for message in fault.faultMessages]


class CancelableTask(scenario.Task):
    canceled = False

    def GetInfo(self):
        info = super().GetInfo()
        info.cancelled = self.canceled
        return info


class Wiping(scenario.Scenario):
    def setUp(self):
        control("set", name="sanitizeSeconds", value=12)
        ardelbridge.advance_time(60)
        self.before = len(requests())

    def tearDown(self):
        ardelbridge.advance_time(60)
        super().tearDown()

    def wipe(self, *names):
        task = scenario.Task()
        self.assertIsNone(provider.WipeDisk(list(names), task.id))
        return task

    def assertRefused(self, names, *expected):
        task = scenario.Task()
        with self.assertRaises(types.Kor.Fault.PexaFault) as context:
            provider.WipeDisk(names, task.id)
        self.assertEqual(keys(context.exception), list(expected))
        (end, _, fault), = task.ends
        self.assertEqual((end, keys(fault)), (scenario.ERROR, list(expected)))

    def test_wipes_two_disks_at_the_same_time(self):
        task = self.wipe("h1", "h2")
        ardelbridge.advance_time(5)
        self.assertEqual((task.progress[-1], state("h1")), (41, ("No", "Wiping", 41)))
        _, fault = self.run_task(provider.AddDisks, disks("s1 h1"))
        self.assertEqual((keys(fault), groups()), (["precheck.wiping h1"], {}))
        ardelbridge.advance_time(5)
        self.assertEqual((task.progress[-1], task.ends), (83, []))
        ardelbridge.advance_time(5)
        (end, result, fault), = task.ends
        self.assertEqual((end, result, fault, task.progress[-1]), (scenario.SUCCESS, ["h1", "h2"], None, 100))
        status, = provider.QueryWipeDiskStatus(["h2"])
        self.assertEqual((status.eligible, status.wipeState), ("Yes", "Success"))
        self.assertEqual((status.wipeCompleteTime - status.wipeStartTime).total_seconds(), 15)

    def test_disks_that_must_not_be_erased_are_refused(self):
        self.run_task(provider.AddDisks, disks("s1 h3"))
        control("setDisk", name="h2", field="sanitizeSupport", value=2)
        control("setDisk", name="h4", field="partitions", value=True)
        self.addCleanup(control, "setDisk", name="h2", field="sanitizeSupport", value=1)
        self.addCleanup(control, "setDisk", name="h4", field="partitions", value=False)
        self.wipe("s3")
        for name, key in (("h3", "inUseByPexa"), ("h4", "ineligibleForPexa"), ("h2", "notSupportSanitize"),
                          ("nope", "notFound"), ("s3", "wiping")):
            self.assertRefused(["h1", name], f"precheck.{key} {name}")
        task = scenario.Task()
        for names in "h1", None:
            with self.assertRaises((TypeError, RuntimeError, types.Ardel.MethodFault)):
                provider.WipeDisk(names, task.id)
        self.assertEqual(task.ends, [])
        with self.assertRaises(types.Ardel.MethodFault):
            provider.WipeDisk(["h1"], "no-such-task")
        canceled = CancelableTask()
        canceled.canceled = True
        with self.assertRaises(types.Kor.Fault.PexaFault):
            provider.WipeDisk(["h1"], canceled.id)
        self.assertEqual(keys(canceled.ends[0][2]), ["cancel"])
        ardelbridge.advance_time(5)
        with open(ardelbridge.real_path("/var/log/pexamgmtd.log")) as log:
            self.assertNotIn(f"task {canceled.id} finished with success", log.read())
        self.assertEqual(requests()[self.before:], ["s3"])

    def test_aborts_the_wipe_of_a_single_disk(self):
        task = self.wipe("h1", "h2")
        ardelbridge.advance_time(4)
        control("fail", call="DiskLunApi.AbortSanitize", disk="h2", what="PexaCtlException")
        failed, aborted, other = provider.AbortWipeDisk(["h2", "h1", "h3"])
        self.assertEqual([status.success for status in (failed, aborted, other)], [False, True, False])
        self.assertEqual([failed.reason[0].key, other.reason[0].key],
                         [KEY + "abort.fail", KEY + "abort.notInProgress"])
        ardelbridge.advance_time(5)
        self.assertEqual((state("h1")[:2], state("h2")[:2]), (("Yes", "Failure"), ("No", "Wiping")))
        ardelbridge.advance_time(10)
        (end, _, fault), = task.ends
        self.assertEqual((end, keys(fault)), (scenario.ERROR, ["sanitizeFail h1", "sanitizeSuccess h2"]))

    def test_a_client_can_cancel_all_wipes_of_a_task(self):
        client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
        for refuses in False, True:
            task = client.call(ardelbridge.MoRef(types.Kor.Host.PexaSystemEx, "pexaSystemEx"), "WipeDisk", ["h1", "h2"])
            ardelbridge.advance_time(1)
            if refuses:
                control("fail", call="DiskLunApi.AbortSanitize", disk="h2", what=6)
            ardelbridge.call(task, "Cancel")
            ardelbridge.advance_time(1)
            info = ardelbridge.call(task, "GetInfo")
            self.assertEqual((info.state, keys(info.error)),
                             (scenario.ERROR, ["cancel", "abort.fail h2"] if refuses else ["cancel"]))
            ardelbridge.advance_time(5)
            self.assertEqual((state("h1")[:2], state("h2")[:2]),
                             (("Yes", "Failure"), ("No", "Wiping") if refuses else ("Yes", "Failure")))
            ardelbridge.advance_time(20)
            self.assertEqual(keys(ardelbridge.call(task, "GetInfo").error)[0], "cancel")

    def test_a_cancel_prevents_wipes_that_have_not_begun(self):
        client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")

        def wipe():
            with contextlib.suppress(types.Kor.Fault.PexaFault):  # the task also ends with this fault
                client.call(ardelbridge.MoRef(types.Kor.Host.PexaSystemEx, "pexaSystemEx"), "WipeDisk", ["h1", "h2"])

        for call, begun in (("DiskLunApi.GetSanitizeSupport", []),
                            ("PexaUtil.AddOrUpdateWipeDiskInfoToSettingStore", []),
                            ("DiskLunApi.IssueSanitizeRequest", ["h1"])):
            before = len(requests())
            control("hold", call=call, disk="h1")
            provider.QueueThrottledNotify(call, wipe, 1)
            ardelbridge.advance_time(1)
            task = scenario.agent_state("tasks")[-1].task
            ardelbridge.call(task, "Cancel")
            ardelbridge.advance_time(1)
            control("release", call=call, disk="h1")
            ardelbridge.advance_time(5)
            self.assertEqual((requests()[before:], keys(ardelbridge.call(task, "GetInfo").error)), (begun, ["cancel"]))
            self.assertNotEqual(state("h1")[1], "Wiping")

    def test_a_wipe_succeeds_if_the_store_fails_after_it_has_begun(self):
        control("set", name="sanitizeSeconds", value=3)
        control("fail", call="PexaUtil.AddOrUpdateWipeDiskInfoToSettingStore", disk="h1", what="PexaCtlException",
                skip=1)
        task = self.wipe("h1")
        ardelbridge.advance_time(5)
        self.assertEqual((task.ends, state("h1")[1]), ([(scenario.SUCCESS, ["h1"], None)], "Success"))

    def test_a_disk_that_returns_in_time_is_still_wiped(self):
        control("set", name="sanitizeSeconds", value=100)
        task = self.wipe("h1")
        for seconds, end in (55, []), (70, [scenario.ERROR]):
            control("pullDisk", name="h1")
            ardelbridge.advance_time(seconds)
            control("returnDisk", name="h1")
            ardelbridge.advance_time(5)
            self.assertEqual([end for end, *_ in task.ends], end)
            if not end:
                self.assertEqual(state("h1"), ("No", "Wiping", 60))

    def test_a_disk_that_was_used_since_its_wipe_has_no_wipe_state(self):
        self.wipe("h1", "h2")
        ardelbridge.advance_time(20)
        self.run_task(provider.AddDisks, disks("s1 h1"))
        self.free_disks()
        self.assertEqual((state("h1"), state("h2")), (("Yes", None, None), ("Yes", "Success", None)))
        status, = provider.QueryWipeDiskStatus(["h1"])
        self.assertEqual((status.wipeStartTime, status.wipeCompleteTime), (None, None))

    def test_a_cancel_aborts_no_wipes_of_other_tasks(self):
        client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
        first = client.call(ardelbridge.MoRef(types.Kor.Host.PexaSystemEx, "pexaSystemEx"), "WipeDisk", ["h1", "h2"])
        ardelbridge.advance_time(1)
        provider.AbortWipeDisk(["h1"])
        ardelbridge.advance_time(5)
        self.wipe("h1")
        ardelbridge.call(first, "Cancel")
        ardelbridge.advance_time(15)
        self.assertEqual((state("h1")[1], state("h2")[1]), ("Success", "Failure"))

    def test_a_disk_that_is_named_twice_is_wiped_once(self):
        task = self.wipe("h1", "h2", "h1")
        ardelbridge.advance_time(15)
        self.assertEqual((task.ends, requests()[self.before:]), ([(scenario.SUCCESS, ["h1", "h2"], None)], ["h1", "h2"]))

    def test_a_failure_prevents_the_wipes_of_the_remaining_disks(self):
        control("fail", call="DiskLunApi.IssueSanitizeRequest", disk="h2", what=6)
        self.assertRefused(["s1", "h2", "s2"], "sanitizeFail h2")
        self.assertEqual((state("s1")[1], state("h2")[1], state("s2")[1]), ("Wiping", "Failure", None))
        ardelbridge.advance_time(15)
        self.assertEqual((state("s1")[1], requests()[self.before:]), ("Success", ["s1", "h2"]))

    def test_refuses_to_wipe_and_add_a_disk_at_the_same_time(self):
        """Starts one operation and holds it in one of its platform calls, then starts the other one. Repeats this for
        each platform call. Exactly one of the two operations must fail."""
        def wipe(task):
            def run():
                try:
                    provider.WipeDisk(["h1"], task.id)
                except types.Ardel.MethodFault:
                    pass  # the task also ends with this fault
            provider.QueueThrottledNotify(task.id, run, 1)

        def add(task):
            provider.AddDisks(disks("s1 h1"), task.id)

        def calls_of(operation):
            before = len(control("calls"))
            operation(scenario.Task())
            ardelbridge.advance_time(0)
            calls = control("calls")[before:]
            ardelbridge.advance_time(60)
            self.free_disks()
            found = list(dict.fromkeys(call for call in calls if call.startswith(("Pexa", "Disk"))))
            self.assertGreater(len(found), 3)
            return found

        for held, other in ((wipe, add), (add, wipe)):
            for call in calls_of(held):
                with self.subTest(call, held=held.__name__):
                    call, _, disk = call.partition(" ")
                    control("hold", call=call, disk=disk)
                    tasks = scenario.Task(), scenario.Task()
                    held(tasks[0])
                    ardelbridge.advance_time(1)
                    other(tasks[1])
                    ardelbridge.advance_time(1)
                    control("release", call=call, disk=disk)
                    ardelbridge.advance_time(60)
                    h1, = (disk for disk in scenario.kernel_state()["disks"] if disk["name"] == "h1")
                    if groups():
                        self.assertEqual((groups(), h1["erasing"]), ({"s1": "h1"}, 0))
                    else:
                        self.assertEqual(state("h1"), ("Yes", "Success", None))
                    loser, = (end[2] for task in tasks for end in task.ends if end[2])
                    self.assertIn("h1", str(loser))
                    self.free_disks()

    def test_a_wiped_disk_is_not_added_automatically(self):
        self.wipe("h1")
        ardelbridge.advance_time(20)
        provider.RefreshPexaSystem()
        control("pullDisk", name="h2")
        control("returnDisk", name="h2")
        ardelbridge.advance_time(3600)
        self.assertEqual((groups(), scenario.query("h1")), ({}, {"h1": "eligible"}))


if __name__ == "__main__":
    scenario.main()
