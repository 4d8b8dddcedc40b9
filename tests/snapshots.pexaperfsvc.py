"""Tests snapshots that another site replicates to this host, and the files in them that describe virtual machines."""
import json
import os

import ardelbridge
from ardelbridge import control

control("set", name="personality", value=2)
control("set", name="snapService", value=True)

import scenario  # noqa: E402 (the snapshot service reads these settings when it starts)

SNAPSHOT = "5a000000-0000-0000-0000-000000000001"
MACHINE = "3a000000-0000-0000-0000-000000000001"
TARGET = "/bvfs/volumes/replicas"


class Snapshots(scenario.Scenario):
    def setUp(self):
        ardelbridge.advance_time(0)  # lets the snapshot service start

    def start(self, text, target=TARGET):
        control("startSync", snapshot=SNAPSHOT, target=target, machine=MACHINE, path="/there/vm1/vm1.zelt", text=text)
        ardelbridge.advance_time(0)

    def ended(self):
        """Returns (status, result) of each replication that has ended."""
        syncs = [json.loads(text) for text in control("syncs")]
        return [(sync["status"], sync["result"]) for sync in syncs]

    def sync(self, text, target=TARGET):
        before = self.ended()
        self.start(text, target)
        last, = self.ended()[len(before):]
        return last

    def test_stores_the_file_that_describes_the_machine(self):
        folder = ardelbridge.real_path(f"{TARGET}/{SNAPSHOT}")
        for text in "name = vm1, memory = 4096", "name = vm1, memory = 4096", "memory = 8192":
            self.assertEqual(self.sync(text), (0, {SNAPSHOT: "successSync"}))
            self.assertEqual(os.listdir(folder), ["vm1.zelt"])
            with open(f"{folder}/vm1.zelt") as file:
                self.assertEqual(file.read(), text)
        self.assertEqual(self.sync("", target="/proc/1"), (2, {SNAPSHOT: "failSync"}))

    def test_a_replication_can_be_canceled_while_the_file_is_read(self):
        before = self.ended()
        control("hold", call="DpTransport_ReadPeFileMetadata")
        self.start("name = vm2")
        control("cancelSync", snapshot=SNAPSHOT)
        ardelbridge.advance_time(0)
        self.assertEqual(self.ended(), before)
        control("release", call="DpTransport_ReadPeFileMetadata")
        ardelbridge.advance_time(0)
        self.assertEqual([status for status, _ in self.ended()[len(before):]], [1])


if __name__ == "__main__":
    scenario.main()
