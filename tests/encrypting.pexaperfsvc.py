"""Tests encrypting a host's storage pool as an API client, changing its keys, and disabling encryption. The host must
never delete a key that an object still needs."""
import ardelbridge
from ardelbridge import control

import scenario
from encryption_requests import CLUSTER, Host, convert, make_keys, update
from scenario import entries, kernel_state, pool_disks, provider


def object_keys():
    return {item["dekId"] for item in kernel_state()["objects"]}


def published_keys():
    entry, = entries("ENCR_DEK")
    return entry["dekId"], entry["oldDekId"]


class Encryption(scenario.Scenario):
    def test_keeps_all_keys_that_objects_still_need(self):
        control("set", name="personality", value=2)
        provider.JoinCluster(CLUSTER, 0, "", 2)
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1 h2")))[1])
        for number, disk in enumerate(("h1", "h2")):
            control("addObject", uuid=f"0b000000-0000-0000-0000-{number:012}", on=disk)
        ardelbridge.advance_time(60)

        self.assertEqual(update(make_keys("enablement", "kms-a", "k1", "d1", 1)), "success")
        self.assertEqual((published_keys(), kernel_state()["cached"]["cryptoState"]), (("d1", ""), "safe"))
        self.assertEqual((convert(), object_keys()), ("success", {"d1"}))

        self.assertEqual(update(make_keys("deepRekey", "kms-a", "k1", "d2", 2, old="d1")), "success")
        dropping = make_keys("shallowRekey", "kms-a", "k1", "d2", 2)
        self.assertRegex(update(dropping), "still needs the data key d1")
        self.assertEqual((convert(), object_keys()), ("success", {"d2"}))
        self.assertEqual((update(dropping), published_keys()), ("success", ("d2", "")))

        end = Host.EncryptionInfo(enabled=False, changing=True, syncing=False, dekGenerationId=3)
        self.assertEqual((update(end), published_keys()), ("success", ("", "d2")))
        end.changing = False
        self.assertRegex(update(end), "still needs the data key d2")
        self.assertEqual((convert(), object_keys()), ("success", {""}))
        self.assertEqual((update(end), published_keys()), ("success", ("", "")))
        state = kernel_state()
        self.assertEqual((state["encryption"]["enabled"], state["cached"]["keys"]), (False, []))
        self.assertEqual(entries("QUILM_CLUSTER_ENCR_STATE"), [])


if __name__ == "__main__":
    scenario.main()
