"""Tests the task that re-encrypts all objects of the cluster with its current data key. Its progress and result must
match what was actually converted."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, entries, kernel_state, provider

CLUSTER = "0c000000-0000-0000-0000-000000000001"
SOCKET = "/var/run/orvanta/pexamgmtd.sock"
A = kernel_state()["nodeUuid"]
client = ardelbridge.connect(SOCKET, user="root")


def convert(timeout=None, by=client):
    return by.call("pexaSystemEx", "ConvertObjectsForEncryption", timeout)


def cancel(task):
    client.call("ha-pexa-task-tracker", "CancelTask", task)


def outcome(task):
    """Returns "running 40", "success", or the last word of the message key in the task's fault."""
    info = client.call(task, "GetInfo")
    if info.state == scenario.RUNNING:
        return f"running {info.progress or 0}"
    return info.error.faultMessages[0].key.removeprefix("orvanta.pexa.objConversionForEnc.") if info.error else "success"


def converted():
    return sum(item["generation"] == 0 for item in kernel_state()["objects"])


class Conversion(scenario.Scenario):
    """This host and its neighbor host b have five objects of 1 GiB each, which need a new key. Converting an object
    takes 10 s."""

    def setUp(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        for name in "bd":
            control("addNode", cluster=CLUSTER, name=name, disks=3, gb=1000)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1"))[1])
        self.uuids = [f"0b000000-0000-0000-0000-{number:012}" for number in range(10)]
        for number, uuid in enumerate(self.uuids):
            control("addObject", uuid=uuid, on="b" if number % 2 else "h1")
            control("setObject", uuid=uuid, field="generation", value=1)
        control("set", name="convertSeconds", value=10)
        ardelbridge.advance_time(60)

    def tearDown(self):
        for uuid in self.uuids:
            control("removeObject", uuid=uuid)
        for name in "bd":
            control("removeNode", name=name)
        provider.LeaveCluster()
        ardelbridge.advance_time(60)
        super().tearDown()

    def assertConverts(self, task):
        ardelbridge.advance_time(400)
        self.assertEqual((outcome(task), converted()), ("success", 10))

    def test_succeeds_five_minutes_after_the_last_object_was_converted(self):
        task = convert()
        self.assertEqual(outcome(task), "running 0")
        shown = []
        for _ in range(35):
            ardelbridge.advance_time(10)
            shown.append(client.call(task, "GetInfo").progress)
        self.assertEqual((shown, shown[-1]), (sorted(shown), 99))
        self.assertTrue({40, 60} & set(shown))
        self.assertEqual(converted(), 10)
        ardelbridge.advance_time(10)
        self.assertEqual(outcome(task), "success")

    def test_fails_if_an_object_was_not_converted(self):
        control("fail", call="Actor", disk="QUILM_HOST_ENCR_STATE", what=5, skip=4)
        task = convert()
        ardelbridge.advance_time(400)
        self.assertEqual((outcome(task), converted()), ("failureOnHosts", 9))
        self.assertConverts(convert())

    def test_a_cancel_or_a_timeout_stops_the_conversion(self):
        task = convert()
        ardelbridge.advance_time(25)
        cancel(task)
        ardelbridge.advance_time(60)
        self.assertEqual((outcome(task), converted()), ("abort", 4))
        control("hold", call="Actor", disk="QUILM_HOST_ENCR_STATE")
        task = convert(60)
        ardelbridge.advance_time(71)
        self.assertEqual(outcome(task), "abort")
        control("release", call="Actor", disk="QUILM_HOST_ENCR_STATE")
        self.assertConverts(convert())

    def test_the_task_ends_if_another_client_or_host_takes_over(self):
        first = convert()
        second = convert(by=ardelbridge.connect(SOCKET, user="root"))
        self.assertEqual(outcome(first), "taskOutOfDate")
        cancel(first)
        ardelbridge.advance_time(25)
        self.assertRegex(outcome(second), "running [1-9]")
        b, = (node["uuid"] for cluster in kernel_state()["clusters"] for node in cluster["nodes"] if node["name"] == "b")
        control("putEntry", type="QUILM_CLUSTER_ENCR_STATE", uuid=CLUSTER, owner=CLUSTER, state=1, dekId="", arbiHost=b)
        ardelbridge.advance_time(0)
        self.assertEqual(outcome(second), "arbitratorHostChanged")
        self.assertConverts(convert())
        entry, = entries("QUILM_CLUSTER_ENCR_STATE")
        self.assertEqual((entry["state"], entry["arbiHost"]), (3, A))


class OutsideCluster(scenario.Scenario):
    def test_refuses_to_convert_objects_on_a_host_outside_any_cluster(self):
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "in no cluster"):
            convert()


class Keys(scenario.Scenario):
    """Tests generating the cluster's keys. Anybody who has these keys can read the cluster's data."""

    spec = types.Kor.Pexa.Host.EncryptionInfo(kekId="k1", clientKey="secret", clientCert="cert", kmipServers=[
        types.Kor.Encryption.KmipServerSpec(
            clusterId=types.Kor.Encryption.KeyProviderId(id="kms-a"),
            info=types.Kor.Encryption.KmipServerInfo(name="a", address="10.0.0.1", port=5696))])

    def generate(self, operation, by=client):
        return by.call("pexaSystemEx", "GenerateClusterKeys", self.spec, operation)

    def test_generates_keys_if_the_key_servers_are_reachable(self):
        for operation in "enablement", None:
            keys = self.generate(operation)
            self.assertEqual(keys.kekId, "k1")
            self.assertTrue(keys.wrappedDek and keys.dekVerifier)
        with self.assertRaises(types.Kor.Fault.PexaFault) as context:
            self.generate("deepRekey")
        self.assertRegex(context.exception.faultMessages[0].key, "encryptiondisabled$")
        control("keyServer", cluster="kms-a", reachable=False)
        self.addCleanup(control, "keyServer", cluster="kms-a", reachable=True)
        with self.assertRaisesRegex(types.Ardel.RuntimeFault, "can't be reached"):
            self.generate("enablement")
        for value in None, types.Kor.Host.ScsiDisk(canonicalName="h1"):
            with self.assertRaisesRegex(Exception, "EncryptionInfo"):
                provider.GenerateClusterKeys(value, "enablement")

    def test_refuses_users_without_the_privilege(self):
        nobody = ardelbridge.connect(SOCKET, user="nobody")
        for request in lambda: self.generate("enablement", nobody), lambda: convert(by=nobody):
            with self.assertRaises(types.Ardel.Fault.AccessDenied):
                request()


if __name__ == "__main__":
    scenario.main()
