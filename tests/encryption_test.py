"""What is encrypted stays readable after each start of the host, and secrets stay secret."""
import json
import pathlib
import unittest

import restarts


# To key servers with certificates of their own.
MOVING = """
import os, signal
def move(cluster):
    request = make_request(cluster, "k1")
    request.clientCert, request.kmsServerCerts = cluster, [cluster]
    return update(request)
def show():
    encryption = kernel_state()["encryption"]
    print(encryption["kmsClusterId"], encryption["clientCert"], *encryption["serverCerts"])
"""


class EncryptedHost(restarts.Restarts):
    service = """
import ardelbridge
from ardelbridge import control, types
import scenario
from scenario import disks, kernel_state, pool_disks, provider
from encryption_requests import *

def start(function, *arguments):
    task = scenario.Task()
    function(*arguments, task.id)
    ardelbridge.advance_time(10)
    return [state for state, *_ in task.ends] == [scenario.SUCCESS]

def join(personality):
    control("set", name="personality", value=personality)
    provider.JoinCluster(CLUSTER, 0, "", personality)

def show_disks():
    print(*[f"{disk['name']}:{disk['keyId'] or 'plain'}" for disk in kernel_state()["disks"] if disk["mounted"]])
"""

    def setUp(self):
        super().setUp()
        config = pathlib.Path(self.root, "etc/orvanta/pexa/pexamgmt-config.xml")
        config.write_text(config.read_text().replace(">info<", ">trivia<"))

    def tearDown(self):
        """What a start does with the keys logs none of them."""
        log = pathlib.Path(self.root, "var/log/pexamgmtd.log").read_text()
        state = json.loads(pathlib.Path(self.root, "etc/orvanta/simulated_host.json").read_text())
        for secret in filter(None, ("SECRET", state["encryption"]["wrappedDek"])):
            self.assertNotIn(secret, log)

    def test_disks_mount_once_their_key_servers_are_back(self):
        lines, _ = self.run_daemon(0, """
join(2)
start(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1 h2")))
control("addObject", uuid="0b000000-0000-0000-0000-000000000001", on="h1")
print(update(make_keys("enablement", "kms-a", "k1", "d1", 1)), convert())
show_disks()
control("keyServer", cluster="kms-a", reachable=False)
control("reboot")
""")
        self.assertEqual(lines, ["success success", "h1:d1 h2:d1"])
        lines, _ = self.run_daemon(1000, """
ardelbridge.advance_time(1000)
show_disks()
control("keyServer", cluster="kms-a", reachable=True)
ardelbridge.advance_time(128)
show_disks()
print([item["dekId"] for item in kernel_state()["objects"]])
""")
        self.assertEqual(lines, ["", "h1:d1 h2:d1", "['d1']"])

    def test_a_new_key_from_other_key_servers(self):
        """It counts once the groups are wrapped with it. Until then the old one serves on."""
        lines, _ = self.run_daemon(0, """
join(1)
print(update(make_request("kms-a", "k1")), start(provider.AddDisks, disks("s1 h1")))
control("keyServer", cluster="kms-b", reachable=False)
print(update(make_request("kms-b", "k2")))
show_disks()
control("reboot")
""")
        self.assertEqual(lines, ["success True", "The key servers for kms-b/k2 can't be reached",
                                 "s1:kms-a/k1 h1:kms-a/k1"])
        lines, _ = self.run_daemon(100, """
ardelbridge.advance_time(10)
show_disks()
control("keyServer", cluster="kms-b", reachable=True)
print(update(make_request("kms-b", "k2")))
control("keyServer", cluster="kms-a", reachable=False)
control("reboot")
""")
        self.assertEqual(lines, ["s1:kms-a/k1 h1:kms-a/k1", "success"])
        lines, _ = self.run_daemon(200, "ardelbridge.advance_time(10)\nshow_disks()\n")
        self.assertEqual(lines, ["s1:kms-b/k2 h1:kms-b/k2"])

    def test_certificates_belong_to_the_configured_key_servers_after_a_kill(self):
        for call, cluster in ("FetchKeyFromKms", "kms-a"), ("ShallowRekey", "kms-b"):
            with self.subTest(call=call):
                restarts.make_host(self.root)
                self.run_daemon(0, MOVING + f"""
join(1)
print(move("kms-a"), start(provider.AddDisks, disks("s1 h1")))
control("hold", call="PexaInfoEncrypt.{call}")
move("kms-b")
os.kill(os.getpid(), signal.SIGKILL)
""")
                lines, _ = self.run_daemon(100, MOVING + "ardelbridge.advance_time(10)\nshow()\nmove('kms-c')\nshow()\n")
                self.assertEqual(lines, [" ".join([cluster] * 3), "kms-c kms-c kms-c"])

    def test_old_key_servers_are_named_while_a_group_needs_them(self):
        """All else that the update asks for is done."""
        lines, _ = self.run_daemon(0, """
join(1)
print(update(make_request("kms-a", "k1")), start(provider.AddDisks, disks("s1 h1 s2 h2")))
control("pullDisk", name="h1")
move = lambda: update(make_request("kms-b", "k2"), unmapConfig=types.Kor.Pexa.PexaUnmapConfig(enable=True))
print(move(), kernel_state()["settings"]["unmap"])
control("returnDisk", name="h1")
ardelbridge.advance_time(130)
print(move())
""")
        self.assertEqual(lines[0], "success True")
        self.assertRegex(lines[1], r"s1\b.* kms-a True$")
        self.assertEqual(lines[2:], ["success"])

    def test_turning_it_off_keeps_the_keys_of_encrypted_groups(self):
        lines, _ = self.run_daemon(0, """
join(1)
print(update(make_request("kms-a", "k1")), start(provider.AddDisks, disks("s1 h1")))
print(update(Host.EncryptionInfo(enabled=False, changing=False)))
control("reboot")
""")
        self.assertEqual(lines, ["success True", "Disk s1 is still encrypted"])
        lines, _ = self.run_daemon(100, """
ardelbridge.advance_time(10)
show_disks()
print(update(Host.EncryptionInfo(enabled=False, changing=True)), start(provider.AddDisks, disks("s2 h2")))
control("reboot")
""")
        self.assertEqual(lines, ["s1:kms-a/k1 h1:kms-a/k1", "success True"])
        lines, _ = self.run_daemon(200, """
ardelbridge.advance_time(10)
show_disks()
print(update(Host.EncryptionInfo(enabled=False, changing=False)))
""")
        self.assertEqual(lines, ["s1:kms-a/k1 s2:plain h1:kms-a/k1 h2:plain", "Disk s1 is still encrypted"])


if __name__ == "__main__":
    unittest.main()
