"""Tests that keys, tokens and passwords never appear in logs, faults or files, whichever platform call fails. The
daemon logs messages of all levels here."""
import base64
import hashlib
import os
import pathlib
import struct

import ardelbridge
from ardelbridge import control, types

import scenario
from encryption_requests import CLUSTER, Host, client, convert, make_keys, make_request, outcome, update
from scenario import disks, pool_disks, provider


def metrics(number):
    return types.Kor.Pexa.MetricsConfig(profiles=[types.Kor.Pexa.MetricProfile(authToken=f"SECRET token {number}")])


def digest(text):
    """Returns the key or verifier that the simulated host generates from this text."""
    return struct.pack(">4I", *struct.unpack("<4I", hashlib.md5(text.encode()).digest())).hex()


def reveal(value):
    """Returns all properties of an API value as text, including the secrets that str() hides."""
    parts = value if isinstance(value, list) else list(getattr(value, "__dict__", {}).values())
    return " ".join(map(reveal, parts)) if parts else str(value)


def kind_of_failure(call):
    return 0xbad0021 if "_" in call else "ConnectionException" if call.startswith("HostAgent.") else "PexaCtlException"


class Secrets(scenario.Scenario):
    def setUp(self):
        self.shown = []  # texts that users without privileges might see
        self.hidden = {"SECRET"}
        self.data_keys = set()

    def add_host_key(self, request, number):
        request.hostKeyId = f"host-{number}"
        key = digest(f"host key {request.hostKeyId}")
        self.hidden |= {key, base64.b64encode(key.encode()).decode()}
        return request

    def make_keys(self, operation, number, *arguments, **settings):
        """Generates keys for the cluster, with a new key-encryption key (KEK) and a new host key."""
        request = make_keys(operation, f"kms-{number % 2}", f"k{number}", *arguments, **settings)
        self.assertEqual(request.kekVerifier.replace("-", ""), digest(f"verifier k{number}"))
        self.data_keys |= {key.split("/")[1] for key in (request.wrappedDek, request.oldWrappedDek) if key}
        return self.add_host_key(request, number)

    def collect_shown_texts(self):
        self.shown += control("calls") + [reveal(control("agentState"))]
        control("reset")

    def update_with_failures(self, make):
        """Updates the configuration once without failures. Then updates it again for each platform call that was made,
        and makes this call fail."""
        self.collect_shown_texts()
        self.assertEqual(update(make(0), metricsConfig=metrics(0)), "success")
        for number, call in enumerate(sorted({call.split()[0] for call in control("calls")}), 1):
            with self.subTest(call):
                request = make(number)
                control("fail", call=call, what=kind_of_failure(call))
                update(request, metricsConfig=metrics(number))
                self.collect_shown_texts()
        self.assertIn("Injected failure", "".join(self.shown))

    def assertNothingShows(self):
        self.collect_shown_texts()
        shown = "\n".join(self.shown + ardelbridge.log_lines())
        self.assertEqual({text for text in self.hidden | self.data_keys if text in shown}, set())
        for path in pathlib.Path(os.environ["PEXA_ROOT"]).rglob("*"):
            if path.is_file():
                content = path.read_bytes()
                found = {text for text in self.hidden | self.data_keys if text.encode() in content}
                # The simulated host may save its data keys, because they protect no real data.
                self.assertLessEqual(found, self.data_keys if path.name == "simulated_host.json" else set(), path)

    def test_shows_no_secrets_of_disk_groups(self):
        control("set", name="personality", value=1)
        provider.JoinCluster(CLUSTER, 0, "", 1)
        self.assertEqual(update(make_request("kms-a", "k0")), "success")
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1"))[1])
        self.update_with_failures(
            lambda number: self.add_host_key(make_request(f"kms-{number % 2}", f"k{number}"), number))
        end = Host.EncryptionInfo(enabled=False, changing=False)
        self.assertRegex(update(end), "still encrypted")
        self.assertNothingShows()
        end.changing = True
        self.assertEqual(update(end), "success")
        self.assertNothingShows()
        self.free_disks()
        provider.LeaveCluster()

    def test_shows_no_secrets_of_storage_pools(self):
        control("set", name="personality", value=2)
        provider.JoinCluster(CLUSTER, 0, "", 2)
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1 h2")))[1])
        control("addObject", uuid="0b000000-0000-0000-0000-000000000001", on="h1")
        self.update_with_failures(
            lambda number: self.make_keys("shallowRekey" if number else "enablement", number, "d1", 1))
        control("fail", call="Actor", disk="QUILM_HOST_ENCR_STATE", what=5, skip=1)
        self.assertEqual((convert(), convert()), ("PexaFault", "success"))

        wrong = self.make_keys("shallowRekey", 1000, "d1", 1)
        wrong.kekId, wrong.kekVerifier = "k1001", self.make_keys("shallowRekey", 1001, "d1", 1).kekVerifier
        self.assertRegex(update(wrong), "can't be unwrapped")
        self.assertEqual(update(self.make_keys("deepRekey", 1002, "d2", 2, old="d1")), "success")
        dropping = self.make_keys("shallowRekey", 1002, "d2", 2)
        self.assertRegex(update(dropping), "still needs the data key d1")
        self.assertEqual(update(dropping, metricsConfig=metrics("too long" * 10)), "InvalidArgument")
        for fail in (lambda: control("keyServer", cluster="kms-1", reachable=False),
                     lambda: control("fail", call="PexaInfoEncrypt.GenerateClusterKeys", what="PexaCtlException")):
            fail()
            with self.assertRaises(types.Ardel.MethodFault) as context:
                make_keys("shallowRekey", "kms-1", "k1003", "d2", 2)
            self.shown.append(reveal(context.exception))
        self.assertEqual((convert(), update(dropping)), ("success", "success"))

        reader = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="reader")
        config = client.call("pexaSystem", "GetConfig")
        self.assertRegex(reveal(config), "SECRET password.*SECRET client key.*" + config.encryptionInfo.wrappedDek)
        shown = reveal(reader.call("pexaSystem", "GetConfig"))
        self.assertRegex(shown, "k1002.*kms-0")
        self.shown += [str(config), shown]
        # If a configuration was read without its secrets and is sent back, the host keeps the secrets.
        masked = reader.call("pexaSystem", "GetConfig")
        masked.clusterInfo.nodeUuid = None
        task = client.call("pexaSystem", "Update", masked)
        ardelbridge.advance_time(10)
        self.assertEqual(outcome(task), "success")
        self.assertEqual(reveal(client.call("pexaSystem", "GetConfig")), reveal(config))
        with self.assertRaises(types.Ardel.Fault.AccessDenied):
            reader.call("pexaSystemEx", "GenerateClusterKeys", make_request("kms-0", "k0"), "shallowRekey")

        self.assertNothingShows()

        end = Host.EncryptionInfo(enabled=False, changing=True, syncing=False, dekGenerationId=3)
        self.assertEqual(update(end), "success")
        end.changing = False
        self.assertRegex(update(end), "still needs the data key")
        self.assertEqual((convert(), update(end)), ("success", "success"))
        self.assertNothingShows()


if __name__ == "__main__":
    scenario.main()
