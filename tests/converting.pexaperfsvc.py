"""All objects of the cluster come under its present data key, at a client's request: what the task says is true."""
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
    """ "running 40", "success", or the last word of its fault's key"""
    info = client.call(task, "GetInfo")
    if info.state == scenario.RUNNING:
        return f"running {info.progress or 0}"
    return info.error.faultMessages[0].key.removeprefix("orvanta.pexa.objConversionForEnc.") if info.error else "success"


def converted():
    return sum(item["generation"] == 0 for item in kernel_state()["objects"])


class Conversion(scenario.Scenario):
    """This host and b have five objects of 1 GiB each, which take 10 s each. They were of another key generation."""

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

    def test_half_of_it_and_the_quiet_time(self):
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

    def test_an_object_that_fails(self):
        control("fail", call="Actor", disk="QUILM_HOST_ENCR_STATE", what=5, skip=4)
        task = convert()
        ardelbridge.advance_time(400)
        self.assertEqual((outcome(task), converted()), ("failureOnHosts", 9))
        self.assertConverts(convert())

    def test_a_cancel_and_a_silent_node(self):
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

    def test_two_clients_and_another_host(self):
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


class Refused(scenario.Scenario):
    def test_on_a_host_in_no_cluster(self):
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "in no cluster"):
            convert()


class Keys(scenario.Scenario):
    """Whoever has them can read the cluster's data."""

    spec = types.Kor.Pexa.Host.EncryptionInfo(kekId="k1", clientKey="secret", clientCert="cert", kmipServers=[
        types.Kor.Encryption.KmipServerSpec(
            clusterId=types.Kor.Encryption.KeyProviderId(id="kms-a"),
            info=types.Kor.Encryption.KmipServerInfo(name="a", address="10.0.0.1", port=5696))])

    def generate(self, operation, by=client):
        return by.call("pexaSystemEx", "GenerateClusterKeys", self.spec, operation)

    def test_generating_them(self):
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

    def test_who_may(self):
        nobody = ardelbridge.connect(SOCKET, user="nobody")
        for request in lambda: self.generate("enablement", nobody), lambda: convert(by=nobody):
            with self.assertRaises(types.Ardel.Fault.AccessDenied):
                request()


if __name__ == "__main__":
    scenario.main()
