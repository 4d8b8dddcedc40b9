"""Tests adding disks to a host's storage pool, and removing them."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import deletion, disks, pool_disks, provider, uuid


def pool():
    """Returns whether each disk of the storage pool is mounted, such as {"h1": True}."""
    return {disk["name"]: disk["mounted"] for disk in scenario.kernel_state()["disks"] if disk["pool"]}


class Pool(scenario.Scenario):
    @classmethod
    def setUpClass(cls):
        control("set", name="personality", value=2)

    def tearDown(self):
        control("set", name="evacuationSeconds", value=0)
        if pool():
            self.delete([uuid(name) for name in pool()])

    def add(self, names, seconds=0):
        return self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks(names)), seconds=seconds)

    def delete(self, uuids, timeout=0, seconds=0):
        return self.run_task(lambda task: provider.DeleteStoragePoolDisk(task, deletion(*uuids), timeout),
                             seconds=seconds)

    def test_adds_all_valid_disks_of_a_request(self):
        result, fault = self.add("h1 h2")
        self.assertIsNone(fault)
        self.assertEqual([entry.key for entry in result], ["h1", "h2"])
        self.assertEqual([(value.key, value.value) for value in result[0].value][1:], [("StoragePoolDiskState", "inUse")])
        before = uuid("h2")
        _, fault = self.add("h2 h3")
        self.assertEqual(fault.device, "h2")
        self.assertEqual((pool(), uuid("h2")), ({"h1": True, "h2": True}, before))
        ardelbridge.advance_time(10)
        before = len(control("calls"))
        _, fault = self.add("h3 nope h3", seconds=10)
        self.assertEqual((fault.device, pool()), ("nope", {"h1": True, "h2": True, "h3": True}))
        # The daemon makes this call when it checks the policies of the datastore's own objects.
        self.assertIn("PexaInfoCluster.GetFirstClusterUuid", control("calls")[before:])
        nameless = pool_disks("h4")
        nameless.disks[0].diskName = ""
        _, fault = self.run_task(lambda task: provider.AddStoragePoolDisk(task, nameless))
        self.assertIn("unknown on this host", str(fault))

    def test_removals_run_one_after_the_other(self):
        self.add("h1 h2 h3")
        control("set", name="evacuationSeconds", value=100)
        first, second = scenario.Task(), scenario.Task()
        provider.DeleteStoragePoolDisk(first.id, deletion(uuid("h1"), uuid("h2")), 0)
        provider.DeleteStoragePoolDisk(second.id, deletion(uuid("h3")), 0)
        ardelbridge.advance_time(10)
        _, fault = self.run_task(provider.RemoveDisk, disks("h4"), scenario.evacuation(), 0)
        self.assertEqual(fault.faultMessages[0].key, "kor.quayd.pexaDecommissioning.concurrentDecom")
        before = len(control("calls"))
        ardelbridge.advance_time(190)
        self.assertEqual((pool(), [end[0] for end in first.ends], second.ends), ({"h3": True}, [scenario.SUCCESS], []))
        self.assertIn("HostAgent.RefreshPexaDatastore", control("calls")[before:])
        ardelbridge.advance_time(100)
        self.assertEqual((pool(), [end[0] for end in second.ends]), ({}, [scenario.SUCCESS]))

    def test_adds_new_disks_while_another_disk_is_removed(self):
        self.add("h1 h2")
        control("pullDisk", name="h2")
        control("returnDisk", name="h2")
        control("set", name="evacuationSeconds", value=740)
        removal, late, mounted, mounted_by_uuid, gone, returning = (scenario.Task() for _ in range(6))
        provider.DeleteStoragePoolDisk(removal.id, deletion(uuid("h1")), 0)
        ardelbridge.advance_time(1)
        self.assertIsNone(self.add("h3")[1])
        provider.AddStoragePoolDisk(late.id, pool_disks("h2 h4"))
        ardelbridge.advance_time(239)
        self.assertEqual((late.ends, pool()), ([], {"h1": True, "h2": False, "h3": True}))
        ardelbridge.advance_time(1)
        (_, _, fault), = late.ends
        self.assertIsInstance(fault, types.Kor.Fault.Timedout)
        self.assertRegex(" ".join(scenario.messages(fault)), "^[^ ]*Timedout.h2, Disk h2 had to wait .* another change")
        self.assertEqual(pool(), {"h1": True, "h2": False, "h3": True, "h4": True})
        control("pullDisk", name="h4")
        control("returnDisk", name="h4")
        provider.AddStoragePoolDisk(mounted.id, pool_disks("h2"))
        provider.AddStoragePoolDisk(mounted_by_uuid.id, pool_disks("pexa:" + uuid("h2")))
        provider.AddStoragePoolDisk(gone.id, pool_disks("h4"))
        ardelbridge.advance_time(1)
        control("setDisk", name="h2", field="mounted", value=True)  # in a cluster, the host mounts its disks by itself
        control("pullDisk", name="h4")
        ardelbridge.advance_time(239)
        self.assertEqual([task.ends[0][0] for task in (mounted, mounted_by_uuid)], [scenario.SUCCESS] * 2)
        self.assertRegex(" ".join(scenario.messages(gone.ends[0][2])), "Timedout.h4, ")
        control("returnDisk", name="h4")
        control("setDisk", name="h4", field="mounted", value=True)
        control("setDisk", name="h2", field="mounted", value=False)
        _, fault = self.add("h2 h3 nope", seconds=240)
        self.assertEqual([message.arguments[0].value for message in fault.faultMessages], ["h2", "h3", "nope"])
        provider.AddStoragePoolDisk(returning.id, pool_disks("h2"))
        ardelbridge.advance_time(20)
        self.assertEqual([task.ends[0][0] for task in (removal, returning)], [scenario.SUCCESS] * 2)
        self.assertEqual(pool(), {"h2": True, "h3": True, "h4": True})

        control("set", name="evacuationSeconds", value=0)
        control("set", name="eraseBeforeUse", value=True)
        self.addCleanup(control, "set", name="eraseBeforeUse", value=False)
        control("set", name="sanitizeSeconds", value=100)
        new = scenario.Task()
        provider.AddStoragePoolDisk(new.id, pool_disks("h1"))
        ardelbridge.advance_time(10)
        self.assertIsNone(self.delete([uuid("h2")])[1])
        ardelbridge.advance_time(100)
        self.assertEqual((new.ends[0][0], pool()), (scenario.SUCCESS, {"h1": True, "h3": True, "h4": True}))

    def test_a_timeout_takes_effect_after_the_current_disk(self):
        self.add("h1 h2")
        control("set", name="evacuationSeconds", value=100)
        _, fault = self.delete([uuid("h1"), uuid("h2")], timeout=20, seconds=100)
        self.assertIsInstance(fault, types.Kor.Fault.Timedout)
        self.assertEqual(pool(), {"h2": True})
        self.assertIsNone(self.delete([uuid("h2")], seconds=100)[1])
        self.assertEqual(pool(), {})

    def test_a_disk_that_returns_is_mounted_with_its_data(self):
        self.add("h1 h2")
        kept = uuid("h2")
        control("setDisk", name="h2", field="used", value=5)
        control("pullDisk", name="h2")
        control("returnDisk", name="h2")
        self.assertEqual(pool(), {"h1": True, "h2": False})
        self.assertIsNone(self.add("h2")[1])
        self.assertEqual((pool(), uuid("h2")), ({"h1": True, "h2": True}, kept))
        control("pullDisk", name="h2")
        result, fault = self.delete([kept])
        self.assertEqual((fault, pool()), (None, {"h1": True}))
        control("returnDisk", name="h2")
        self.assertIsInstance(self.delete([kept])[1], types.Ardel.Fault.SystemError)

    def test_erases_new_disks_before_it_adds_them(self):
        control("set", name="eraseBeforeUse", value=True)
        control("set", name="sanitizeSeconds", value=100)
        control("setDisk", name="h2", field="sanitizeSupport", value=2)
        self.addCleanup(control, "set", name="eraseBeforeUse", value=False)
        task = scenario.Task()
        provider.AddStoragePoolDisk(task.id, pool_disks("h1 h2"))
        ardelbridge.advance_time(50)
        self.assertEqual((task.ends, pool()), ([], {}))
        self.assertIn(task.progress[-1], range(45, 51))
        control("set", name="personality", value=0)  # allows the host to have disk groups, too
        _, fault = self.run_task(provider.InitializeDisks, [scenario.mapping("s1 h1")])
        self.assertIn("precheck.wiping", str(fault))
        control("set", name="personality", value=2)
        ardelbridge.advance_time(60)
        self.assertEqual(([end[0] for end in task.ends], pool()), ([scenario.SUCCESS], {"h1": True, "h2": True}))
        self.delete([uuid("h1"), uuid("h2")])
        provider.AddStoragePoolDisk(task.id, pool_disks("h1 h2"))
        ardelbridge.advance_time(5)
        provider.AbortWipeDisk(["h1"])
        ardelbridge.advance_time(110)
        self.assertEqual((task.ends[1][0], task.ends[1][2].device, pool()), (scenario.ERROR, "h1", {}))

    def test_the_kernel_erases_disks_that_may_be_unable_to_erase_themselves(self):
        """The kernel erases a disk if it is unknown whether the disk can erase itself."""
        control("set", name="eraseBeforeUse", value=True)
        control("set", name="sanitizeSeconds", value=100)
        self.addCleanup(control, "set", name="eraseBeforeUse", value=False)
        for name in "h1", "h2":
            control("setDisk", name=name, field="sanitizeSupport", value=0)
            self.addCleanup(control, "setDisk", name=name, field="sanitizeSupport", value=1)

        def states():
            return [status.wipeState for status in provider.QueryWipeDiskStatus(["h1", "h2"])]

        control("fail", call="PexaInfoDisk.WipeDisks", disk="h2", what="PexaCtlException")
        _, fault = self.add("h1 h2", seconds=110)
        self.assertEqual((fault.device, pool(), states()), ("h2", {}, ["Success", "Failure"]))
        control("fail", call="PexaInfoDisk.WipeDisks", disk="h1", what="PexaCtlException")
        _, fault = self.add("h1", seconds=110)
        self.assertEqual((fault.device, states()[0]), ("h1", "Failure"))  # the disk still reports its last wipe
        task = scenario.Task()
        provider.AddStoragePoolDisk(task.id, pool_disks("h1 h2"))
        ardelbridge.advance_time(10)
        control("pullDisk", name="h1")
        ardelbridge.advance_time(30)
        control("returnDisk", name="h1")
        ardelbridge.advance_time(70)
        self.assertEqual((task.ends[0][0], pool()), (scenario.SUCCESS, {"h1": True, "h2": True}))
        self.delete([uuid("h1"), uuid("h2")])
        self.assertEqual(states(), [None, None])


if __name__ == "__main__":
    scenario.main()
