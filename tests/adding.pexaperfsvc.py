"""Disks are claimed into disk groups."""
import ardelbridge
from ardelbridge import control

import scenario
from scenario import describe, disks, groups, messages, provider, query


class Adding(scenario.Scenario):
    def test_flash_and_hard_disks_form_a_group(self):
        task = scenario.Task()
        provider.AddDisks(disks("s1 h1 h2 h3"), task.id)
        self.assertEqual(task.ends, [], "The call only starts the work")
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

    def test_flash_disks_tagged_for_capacity_take_the_place_of_hard_disks(self):
        result, fault = self.run_task(provider.AddDisks, disks("s1 f1 f2"))
        self.assertIsNone(fault)
        self.assertEqual(groups(), {"s1": "f1 f2"})

    def test_disks_that_the_kernel_refuses_leave_the_others_claimed(self):
        control("fail", call="PexaInfo.FormatDiskGroup", disk="h2", what="PexaExceptionHasPartition")
        _, fault = self.run_task(provider.AddDisks, disks("s1 s2 h1 h2"))
        self.assertEqual(describe(fault), "DiskHasPartitions h2")
        self.assertEqual(groups(), {"s1": "h1"})
        self.assertEqual(query("s1 s2 h1 h2"), {"s1": "inUse", "s2": "eligible", "h1": "inUse", "h2": "eligible"})

    def test_no_disks_claim_nothing(self):
        _, fault = self.run_task(provider.AddDisks, [])
        self.assertEqual(describe(fault), "InsufficientDisks")
        self.assertEqual(groups(), {})


if __name__ == "__main__":
    scenario.main()
