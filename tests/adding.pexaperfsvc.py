"""Tests adding disks to a host with disk groups."""
from unittest import mock

import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import describe, disks, groups, mapping, messages, provider, query

client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


class Adding(scenario.Scenario):
    def test_flash_and_hard_disks_form_a_disk_group(self):
        task = scenario.Task()
        provider.AddDisks(disks("s1 h1 h2 h3"), task.id)
        self.assertEqual(task.ends, [], "AddDisks must return before the task ends")
        ardelbridge.advance_time(0)

        self.assertEqual(groups(), {"s1": "h1 h2 h3"})
        self.assertEqual(task.progress, [25, 50, 75, 99])
        (state, (group,), fault), = task.ends
        self.assertEqual((state, fault), (scenario.SUCCESS, None))
        self.assertEqual([(result.disk.canonicalName, result.state) for result in group.diskResults],
                         [(name, "inUse") for name in ("s1", "h1", "h2", "h3")])
        uuids = [result.pexaUuid for result in group.diskResults]
        self.assertEqual(len(set(uuids)), 4)

        results = provider.QueryDisksForPexa(["s1", "h1", "h2", "h3"])
        self.assertEqual([(result.state, result.pexaUuid) for result in results], [("inUse", uuid) for uuid in uuids])
        for result in results:
            self.assertEqual(messages(result.storagePoolDiskError), ["kor.quayd.pexaDiskOperation.inUseByDG()"])

    def test_flash_disks_that_are_tagged_for_capacity_become_capacity_disks(self):
        result, fault = self.run_task(provider.AddDisks, disks("s1 f1 f2"))
        self.assertIsNone(fault)
        self.assertEqual(groups(), {"s1": "f1 f2"})

    def test_each_disk_that_the_kernel_accepts_is_added(self):
        control("fail", call="PexaInfo.FormatDiskGroup", disk="h2", what="PexaExceptionHasPartition")
        _, fault = self.run_task(provider.AddDisks, disks("s1 s2 h1 h2"))
        self.assertEqual(describe(fault), "DiskHasPartitions h2")
        self.assertEqual(groups(), {"s1": "h1"})
        self.assertEqual(query("s1 s2 h1 h2"), {"s1": "inUse", "s2": "eligible", "h1": "inUse", "h2": "eligible"})

    def test_disks_with_partitions_are_ignored(self):
        control("setDisk", name="h2", field="partitions", value=True)
        self.addCleanup(control, "setDisk", name="h2", field="partitions", value=False)
        _, fault = self.run_task(provider.AddDisks, disks("s1 h1 h2"))
        self.assertIsNone(fault)
        self.assertEqual(groups(), {"s1": "h1"})

    def test_needs_at_least_one_disk(self):
        _, fault = self.run_task(provider.AddDisks, [])
        self.assertEqual(describe(fault), "InsufficientDisks")
        self.assertEqual(groups(), {})

    def test_forms_exactly_the_requested_disk_groups(self):
        _, fault = self.run_task(provider.InitializeDisks, [mapping("s2 h2 h1"), mapping("s1 h3")])
        self.assertIsNone(fault)
        self.assertEqual(groups(), {"s2": "h2 h1", "s1": "h3"})

    def test_clients_cant_change_a_task_that_has_ended(self):
        task = client.call("pexaSystem", "AddDisks", disks("s1 h1"))
        ardelbridge.advance_time(0)
        with self.assertRaises(types.Kor.Fault.InvalidState):
            client.call(task, "SetState", scenario.ERROR, None, types.Ardel.Fault.SystemError())
        info = client.call(task, "GetInfo")
        self.assertEqual((info.state, info.progress, info.error), (scenario.SUCCESS, 100, None))
        self.assertEqual([len(group.diskResults) for group in info.result], [2])

    def test_a_failed_call_ends_its_task(self):
        with mock.patch.object(provider, "AddDisks", side_effect=RuntimeError("not now")):
            with self.assertRaisesRegex(types.Ardel.RuntimeFault, "not now"):
                client.call("pexaSystem", "AddDisks", disks("s1 h1"))
        task = scenario.agent_state("tasks")[-1]
        self.assertEqual((task.name, task.state, task.error.reason),
                         ("kor.host.PexaSystem.addDisks", scenario.ERROR, "not now"))
        with self.assertRaises(types.Ardel.Fault.AccessDenied):
            ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="nobody").call("pexaSystem", "AddDisks", [])

    def test_flash_disks_can_be_tagged_for_capacity(self):
        def is_tagged():
            return provider.QueryDisksForPexa(["s3"])[0].isCapacityFlash

        provider.AddCapacityFlashTagForDisk("s3")
        self.assertTrue(is_tagged())
        for _ in range(2):  # removing a tag that the disk doesn't have is no error
            provider.RemoveCapacityFlashTagForDisk("s3")
            self.assertFalse(is_tagged())
        with self.assertRaisesRegex(types.Ardel.RuntimeFault, "PexaStorageException: .*h1"):
            provider.AddCapacityFlashTagForDisk("h1")

    def test_deduplication_stores_are_refused_if_the_host_cant_have_them(self):
        with self.assertRaisesRegex(types.Ardel.Fault.InvalidArgument, "dedupStoreUuid"):
            provider.CreateDedupStore("1234", scenario.Task().id)
        _, fault = self.run_task(provider.CreateDedupStore, "d0000001-0000-0000-0000-000000000001")
        self.assertEqual(messages(fault), [
            "orvanta.pexa.pexasystem.msg.internalerror"
            "(Dedup store creation is not allowed on a not PEXAKRENN-enabled host)"])


if __name__ == "__main__":
    scenario.main()
