"""Tests removing disks and disk groups from use, with evacuation of their data, cancels and refused requests."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import agent_state, describe, disks, evacuation, groups, mapping, messages, provider

client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


class Removing(scenario.Scenario):
    def setUp(self):
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2 h3"))[1])

    def test_a_removal_evacuates_the_disk_first(self):
        control("set", name="evacuationSeconds", value=100)

        class RecordingTask(scenario.Task):
            """Records which disk group the host agent knew when the task ended."""

            def SetState(self, state, result, fault):
                super().SetState(state, result, fault)
                known, = agent_state("datastoreConfig").storageInfo.diskMapping
                self.known_group = " ".join(disk.canonicalName for disk in [known.ssd, *known.nonSsd])

        task, second = RecordingTask(), scenario.Task()
        self.assertIsNone(provider.RemoveDisk(disks("h2"), evacuation(), 0, task.id))
        ardelbridge.advance_time(50)
        provider.RemoveDisk(disks("h3"), evacuation(), 0, second.id)
        ardelbridge.advance_time(0)
        self.assertEqual(messages(second.ends[0][2]), ["kor.quayd.pexaDecommissioning.concurrentDecom()"])
        self.assertEqual(task.ends, [])

        ardelbridge.advance_time(50)
        (state, (result,), fault), = task.ends
        self.assertEqual((state, fault, result.disk.canonicalName, result.state),
                         (scenario.SUCCESS, None, "h2", "eligible"))
        self.assertEqual(task.progress, [10, 20, 30, 40, 50, 60, 70, 80, 90, 99])
        self.assertEqual(groups(), {"s1": "h1 h3"})
        self.assertEqual(task.known_group, "s1 h1 h3")

    def test_fails_with_the_kernels_reason(self):
        def refuse(name):
            control("fail", call="PexaInfoDisk.RemoveCapacityDisk", disk=name, what="PexaStorageException")
            return f"ardl.fault.SystemError({name}, Injected failure of PexaInfoDisk.RemoveCapacityDisk)"

        expected = [refuse("h1"), refuse("h2")]
        _, fault = self.run_task(provider.RemoveDisk, disks("h1 h2"), evacuation(), 0)
        self.assertEqual((describe(fault), messages(fault)), ("PexaFault", expected))
        self.assertEqual(groups(), {"s1": "h1 h2 h3"})

        expected = [refuse("h1")]
        _, fault = self.run_task(provider.RemoveDisk, disks("h1 h2"), evacuation(), 0)
        self.assertEqual((describe(fault), messages(fault)), ("SystemError", expected))
        self.assertEqual(groups(), {"s1": "h1 h3"})

    def stop_removal(self, timeout, stop):
        """Starts to remove two disks, and calls `stop` while the first one is being evacuated. Returns the task's
        fault."""
        control("set", name="evacuationSeconds", value=100)
        task = client.call("pexaSystem", "RemoveDisk", disks("h1 h2"), evacuation(), timeout)
        ardelbridge.advance_time(10)
        stop(task)
        ardelbridge.advance_time(90)
        self.assertEqual(groups(), {"s1": "h2 h3"})
        _, next_fault = self.run_task(provider.RemoveDisk, disks("h2"), evacuation(), 0, seconds=100)
        self.assertIsNone(next_fault)
        return describe(client.call(task, "GetInfo").error)

    def test_a_cancel_takes_effect_after_the_current_disk(self):
        def cancel(task):
            client.call("ha-pexa-task-tracker", "CancelTask", task)

        self.assertEqual(self.stop_removal(0, cancel), "RequestCanceled")
        with self.assertRaisesRegex(types.Ardel.MethodFault, "expected: Kor::Task"):
            cancel(ardelbridge.MoRef(types.Kor.Host.PexaSystem, "pexaSystem"))

    def test_can_be_canceled_through_the_host_agent(self):
        self.assertEqual(self.stop_removal(0, lambda task: provider.PexaAsyncTaskCancelledCB(task.id)), "RequestCanceled")
        self.assertIsNone(provider.PexaAsyncTaskCancelledCB("unknown"))

    def test_a_timeout_takes_effect_after_the_current_disk(self):
        self.assertEqual(self.stop_removal(20, lambda task: None), "Timedout")

    def test_fails_if_the_host_leaves_its_cluster(self):
        provider.JoinCluster("0c000000-0000-0000-0000-000000000001", 0, "", 0)
        control("set", name="evacuationSeconds", value=100)
        task = scenario.Task()
        provider.RemoveDisk(disks("h1"), evacuation(), 0, task.id)
        ardelbridge.advance_time(10)
        provider.LeaveCluster()
        ardelbridge.advance_time(100)
        (_, _, fault), = task.ends
        self.assertEqual((fault.reason, groups()), ("The host is in no cluster", {"s1": "h1 h2 h3"}))

    def test_fails_if_the_requested_disk_or_disk_group_does_not_exist(self):
        _, fault = self.run_task(provider.RemoveDisk, disks("pexa:1234"), evacuation(), 0)
        self.assertEqual(describe(fault), "InvalidArgument")
        _, fault = self.run_task(provider.RemoveDiskMapping, [mapping("s1 h1 h4")], evacuation(), 0)
        self.assertEqual(messages(fault), ["kor.quayd.pexaDiskOperation.diskMappingNotFound(SSD: s1, Disks: h1, h4)"])
        self.assertEqual(groups(), {"s1": "h1 h2 h3"})

    def test_invalid_arguments_dont_change_the_task(self):
        task = scenario.Task()
        for function, *arguments in ((provider.RemoveDisk, [mapping("s1 h1")], None, 0),
                                     (provider.RemoveDisk, None, None, 0),
                                     (provider.RemoveDisk, [None], None, 0),
                                     (provider.RemoveDisk, disks("h1"), mapping("s1 h1"), 0),
                                     (provider.RemoveDiskMapping, disks("h1"), None, 0),
                                     (provider.UnmountDiskMapping, None),
                                     (provider.AddDisks, None)):
            with self.subTest(arguments), self.assertRaisesRegex(types.Ardel.RuntimeFault, "TypeMismatch"):
                function(*arguments, task.id)
        with self.assertRaises(TypeError):
            provider.RemoveDisk(disks("h1"), None, "soon", task.id)
        ardelbridge.advance_time(0)
        self.assertEqual((task.progress, task.ends), ([], []))
        self.assertEqual(groups(), {"s1": "h1 h2 h3"})

    def test_adding_disks_waits_at_most_four_minutes_for_a_removal(self):
        control("set", name="evacuationSeconds", value=300)
        provider.RemoveDisk(disks("h1"), evacuation(), 0, scenario.Task().id)
        ardelbridge.advance_time(1)
        task = scenario.Task()
        provider.AddDisks(disks("s2 h4"), task.id)
        ardelbridge.advance_time(239)
        self.assertEqual(task.ends, [])
        ardelbridge.advance_time(2)
        self.assertEqual(describe(task.ends[0][2]), "Timedout")
        ardelbridge.advance_time(60)
        self.assertEqual(groups(), {"s1": "h2 h3"})


if __name__ == "__main__":
    scenario.main()
