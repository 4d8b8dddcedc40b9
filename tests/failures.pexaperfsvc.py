"""Tests what happens if a platform call fails during an operation. The operation's task must end, and the disks must
stay usable."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import deletion, disk_states, disks, evacuation, groups, kernel_state, mapping, pool_disks, provider


def disks_in_use():
    """Returns for each disk whether the daemon reports it as used, such as {"s1": True}."""
    return {result.disk.canonicalName: "inUse" in (result.state, result.storagePoolDiskState)
            for result in provider.QueryDisksForPexa([])}


class Failures(scenario.Scenario):
    def add_group(self):
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2 h3"))[1])

    def fail_every_call(self, prepare, function, *arguments):
        """Calls `prepare` and runs the operation without failures. Then does both again for each platform call that the
        operation made, and makes this call fail."""
        def run():
            """Runs the operation. Returns the platform calls that it made, and the task's fault."""
            before = len(control("calls"))
            _, fault = self.run_task(function, *arguments, seconds=60)
            return control("calls")[before:], fault

        prepare()
        ardelbridge.advance_time(60)
        old = disk_states()
        undisturbed, fault = run()
        self.assertIsNone(fault)
        new = disk_states()
        self.assertNotEqual(old, new)
        for number, call in enumerate(undisturbed):
            with self.subTest(call, number=number):
                self.free_disks()
                prepare()
                ardelbridge.advance_time(60)
                what = "PexaStorageException" if call.startswith("Pexa") else "ConnectionException"
                scenario.fail_call(undisturbed, number, what)
                calls, fault = run()
                # Compares only the names of the calls, because their arguments can be storage uuids, which are new.
                self.assertEqual(calls[number].split()[0], call.split()[0])
                states = disk_states()
                for name, state in states.items():
                    self.assertIn(state, (old[name], new[name]), name)
                self.assertEqual(fault is None, states == new, fault)
                self.assertEqual(disks_in_use(), {name: group is not None for name, (group, _) in states.items()})
                if states != new:
                    run()  # does the rest, but fails for disks that were already changed
                    self.assertEqual(disk_states(), new)

    def test_adding_disks_can_be_repeated_after_a_failure(self):
        self.fail_every_call(lambda: None, provider.AddDisks, disks("s1 s2 h1 h2"))

    def test_removing_disks_can_be_repeated_after_a_failure(self):
        self.fail_every_call(self.add_group, provider.RemoveDisk, disks("h1 h2"), evacuation(), 0)

    def test_removing_a_disk_group_can_be_repeated_after_a_failure(self):
        self.fail_every_call(self.add_group, provider.RemoveDiskMapping, [mapping("s1 h1 h2 h3")], evacuation(), 0)

    def test_unmounting_a_disk_group_can_be_repeated_after_a_failure(self):
        self.fail_every_call(self.add_group, provider.UnmountDiskMapping, [mapping("s1 h1 h2 h3")])

    def test_unmounting_a_disk_group_with_evacuation_can_be_repeated_after_a_failure(self):
        self.fail_every_call(self.add_group, provider.UnmountDiskMappingEx, [mapping("s1 h1 h2 h3")], evacuation(), 0)


class PoolFailures(Failures):
    """Tests the operations of a host that has a storage pool instead of disk groups."""

    # These inherited tests need disk groups.
    test_adding_disks_can_be_repeated_after_a_failure = None
    test_removing_disks_can_be_repeated_after_a_failure = None
    test_removing_a_disk_group_can_be_repeated_after_a_failure = None
    test_unmounting_a_disk_group_can_be_repeated_after_a_failure = None
    test_unmounting_a_disk_group_with_evacuation_can_be_repeated_after_a_failure = None

    def setUp(self):
        control("set", name="personality", value=2)
        self.addCleanup(control, "set", name="personality", value=0)

    def free_disks(self):
        uuids = [disk["storageUuid"] for disk in kernel_state()["disks"] if disk["pool"]]
        self.run_task(self.delete, uuids)
        self.assertEqual({group for group, _ in disk_states().values()}, {None})

    @staticmethod
    def add(names, task):
        provider.AddStoragePoolDisk(task, pool_disks(names))

    @staticmethod
    def delete(uuids, task):
        provider.DeleteStoragePoolDisk(task, deletion(*uuids), 0)

    def delete_by_name(self, names, task):
        uuids = {disk["name"]: disk["storageUuid"] for disk in kernel_state()["disks"]}
        self.delete([uuids[name] for name in names.split() if uuids[name]], task)

    def test_adding_disks_to_the_pool_can_be_repeated_after_a_failure(self):
        self.fail_every_call(lambda: None, self.add, "h1 h2")

    def test_adding_disks_that_are_erased_first_can_be_repeated_after_a_failure(self):
        control("set", name="eraseBeforeUse", value=True)
        self.addCleanup(control, "set", name="eraseBeforeUse", value=False)
        control("set", name="sanitizeSeconds", value=12)
        control("setDisk", name="h2", field="sanitizeSupport", value=2)
        self.addCleanup(control, "setDisk", name="h2", field="sanitizeSupport", value=1)
        self.fail_every_call(lambda: None, self.add, "h1 h2")

    def test_removing_disks_from_the_pool_can_be_repeated_after_a_failure(self):
        self.fail_every_call(lambda: self.run_task(self.add, "h1 h2 h3"), self.delete_by_name, "h1 h2")


class Wipes(scenario.Scenario):
    def test_reports_only_erased_disks_as_erased_despite_failures(self):
        """Whichever call fails, the daemon must monitor each disk until it is erased, and must not report a disk as
        erased if it isn't."""
        control("set", name="sanitizeSeconds", value=12)
        control("set", name="personality", value=0)

        def run():
            before = len(control("calls"))
            task = scenario.Task()
            try:
                provider.WipeDisk(["h1", "h2"], task.id)
            except (RuntimeError, types.Ardel.MethodFault):
                pass  # the task also ends with this fault
            ardelbridge.advance_time(60)
            (state, _, _), = task.ends
            return control("calls")[before:], state

        undisturbed, state = run()
        self.assertEqual(state, scenario.SUCCESS)
        for number, call in enumerate(undisturbed):
            with self.subTest(call, number=number):
                what = 6 if call.startswith("DiskLunApi") else "PexaCtlException"
                scenario.fail_call(undisturbed, number, what)
                _, state = run()
                begun = {disk["name"]: disk["erasingBegin"] / 1e6 for disk in kernel_state()["disks"]}
                control("reset")  # removes the failure, which is unused if this wipe made fewer calls
                statuses = provider.QueryWipeDiskStatus(["h1", "h2"])
                found = {status.disk: status.wipeState for status in statuses}
                started = {status.disk: status.wipeStartTime.timestamp() for status in statuses}
                if state == scenario.SUCCESS:
                    self.assertEqual(set(found.values()), {"Success"})
                self.assertNotIn("Wiping", found.values())
                for name, wipe_state in found.items():
                    self.assertTrue(begun[name] >= started[name] or wipe_state != "Success", f"{name} was not erased")
                self.assertEqual(run()[1], scenario.SUCCESS)


class Tasks(scenario.Scenario):
    """Tests what happens if the host agent doesn't accept the progress or the end of a task."""

    def run_with(self, fail, seconds):
        """Adds disks with a task that calls `fail` before it accepts its progress or its end. Returns the task."""
        class FailingTask(scenario.Task):
            def SetProgress(self, percent):
                fail("SetProgress")
                super().SetProgress(percent)

            def SetState(self, *arguments):
                fail("SetState")
                super().SetState(*arguments)

        task = FailingTask()
        provider.AddDisks(disks("s1 h1"), task.id)
        ardelbridge.advance_time(seconds)
        self.assertEqual(groups(), {"s1": "h1"})
        return task

    def test_repeats_the_end_of_a_task_until_the_host_agent_accepts_it(self):
        calls = []

        def fail_five_times(call):
            calls.append(call)
            if len(calls) <= 5:
                raise types.Ardel.Fault.SystemError(reason="busy")

        task = self.run_with(fail_five_times, 2.5)
        self.assertEqual((calls, task.ends), (["SetProgress"] * 2 + ["SetState"] * 3, []))
        ardelbridge.advance_time(1)
        self.assertEqual([state for state, _, _ in task.ends], [scenario.SUCCESS])

    def test_repeats_nothing_if_the_task_no_longer_exists(self):
        calls = []

        def report_missing_task(call):
            calls.append(call)
            raise types.Ardel.Fault.ManagedObjectNotFound()

        self.run_with(report_missing_task, 60)
        self.assertEqual(calls, ["SetProgress"] * 2 + ["SetState"])


if __name__ == "__main__":
    scenario.main()
