"""Snapshots that another place replicates to this host, with the files that describe their machines."""
import json
import os

import ardelbridge
from ardelbridge import control

control("set", name="personality", value=2)
control("set", name="snapService", value=True)

import scenario  # noqa: E402 (the service follows what the host is when it starts)

SNAPSHOT = "5a000000-0000-0000-0000-000000000001"
MACHINE = "3a000000-0000-0000-0000-000000000001"
TARGET = "/bvfs/volumes/replicas"


class Snapshots(scenario.Scenario):
    def setUp(self):
        ardelbridge.advance_time(0)  # the service starts

    def start(self, text, target=TARGET):
        control("startSync", snapshot=SNAPSHOT, target=target, machine=MACHINE, path="/there/vm1/vm1.zelt", text=text)
        ardelbridge.advance_time(0)

    def ended(self):
        """[(status, result)]"""
        syncs = [json.loads(text) for text in control("syncs")]
        return [(sync["status"], sync["result"]) for sync in syncs]

    def sync(self, text, target=TARGET):
        before = self.ended()
        self.start(text, target)
        last, = self.ended()[len(before):]
        return last

    def test_a_machines_file_comes_along(self):
        folder = ardelbridge.real_path(f"{TARGET}/{SNAPSHOT}")
        for text in "name = vm1, memory = 4096", "name = vm1, memory = 4096", "memory = 8192":
            self.assertEqual(self.sync(text), (0, {SNAPSHOT: "successSync"}))
            self.assertEqual(os.listdir(folder), ["vm1.zelt"])
            with open(f"{folder}/vm1.zelt") as file:
                self.assertEqual(file.read(), text)
        self.assertEqual(self.sync("", target="/proc/1"), (2, {SNAPSHOT: "failSync"}))

    def test_a_cancel_while_it_is_read(self):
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
