"""Tests that encrypted data can still be read after the host restarts, and that no key appears in the log."""
import json
import pathlib
import unittest

import restarts


# move() changes the host's encryption to another cluster of key servers, which has its own certificates. show() prints
# the key servers and certificates that the host uses.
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
        """Checks that the log, which contains messages of all levels, doesn't contain any secrets."""
        log = pathlib.Path(self.root, "var/log/pexamgmtd.log").read_text()
        state = json.loads(pathlib.Path(self.root, "etc/orvanta/simulated_host.json").read_text())
        for secret in filter(None, ("SECRET", state["encryption"]["wrappedDek"])):
            self.assertNotIn(secret, log)

    def test_mounts_disks_when_their_key_servers_return(self):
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

    def test_uses_the_old_key_until_the_new_one_is_available(self):
        """The new key comes from other key servers. While these are unreachable, the update fails, and the host keeps
        its old key."""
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

    def test_certificates_match_the_key_servers_after_a_kill(self):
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

    def test_names_the_old_key_servers_that_a_disk_group_still_needs(self):
        """The update fails for this reason, but its other settings are applied."""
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
        self.assertRegex(lines[1], r"need the key servers of kms-a True$")
        self.assertEqual(lines[2:], ["success"])

    def test_disabling_encryption_keeps_the_keys_of_encrypted_disk_groups(self):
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
