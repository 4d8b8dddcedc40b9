"""Who reads a host's configuration and sends it back, whole or in part, changes nothing, whatever the host is."""
import ardelbridge
from ardelbridge import control, types

import scenario
from encryption_requests import CLUSTER, Host, client, make_request, outcome
from scenario import disks, kernel_state, pool_disks, provider, settings_for

OTHER = "0c000000-0000-0000-0000-000000000002"
ClusterInfo = Host.ConfigInfo.ClusterInfo
PLAIN = {"enabled", "clusterInfo", "storageInfo", "networkInfo", "faultDomainInfo", "pexaKrennEnabled"}


def update(type=Host.ConfigInfoEx, **properties):
    task = client.call("pexaSystem", "Update", type(**properties))
    ardelbridge.advance_time(0)
    return outcome(task)


def state():
    """What the kernel keeps as it was told. Entries of the directory are written again now and then."""
    return {name: value for name, value in kernel_state().items() if name not in ("entries", "entryCount")}


class SentBack(scenario.Scenario):
    def setUp(self):
        control("set", name="mode", value="Mode_None")
        for switch in "WevraDIT", "DedicatedNic", "SnapService":
            control("set", name=f"IsPexa{switch}VornelEnabled", value=True)

    def tearDown(self):
        self.request(mode="Mode_None")
        self.request(enabled=False)
        super().tearDown()

    def request(self, **properties):
        self.assertEqual(update(**properties), "success")

    def join(self, **properties):
        self.request(enabled=True, clusterInfo=ClusterInfo(uuid=CLUSTER), **properties)

    def send_back(self, *refused):
        config = client.call("pexaSystem", "GetConfig")
        config.clusterInfo.nodeUuid = config.storageInfo.diskMapping = None
        read = {name: value for name, value in vars(config).items() if name not in refused}
        whole = set(read)
        before = state()
        requests = [whole, whole - {"enabled"}, *({name} for name in whole), *(whole - {name} for name in whole)]
        for type, names in [(Host.ConfigInfo, names & PLAIN) for names in requests[:2]] + [
                (Host.ConfigInfoEx, names) for names in requests]:
            if config.enabled is False and "enabled" in names and "clusterInfo" not in names:
                continue  # the host is told to leave
            if "datastoreInfo" in names and "serverClusterConfigs" in whole - names:
                continue  # it is told to prefer no site
            with self.subTest(type=type.__name__, names=sorted(names)):
                self.assertEqual(update(type, **{name: read[name] for name in names}), "success")
                self.assertEqual(state(), before)

    def test_a_host_in_no_cluster(self):
        self.send_back()
        self.join(**settings_for(OTHER))
        provider.LeaveCluster()  # by a script, which leaves the rest as it was
        self.send_back()

    def test_a_data_node(self):
        self.join(**settings_for(OTHER), dataInTransitEncryptionInfo=Host.DataInTransitEncryptionInfo(enabled=True))
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1"))[1])
        self.send_back()
        self.request(encryptionInfo=make_request("kms-a", "k1"))
        self.send_back()

    def test_a_host_that_serves_clients(self):
        self.join(pexaKrennEnabled=True)
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1")))[1])
        self.request(mode="Mode_Storage", deconvergedNetConfig=types.Kor.Pexa.PexaDeconvergedNetConfig(enabled=True))
        self.send_back()
        pool = scenario.deletion(scenario.uuid("h1"))
        self.assertIsNone(self.run_task(lambda task: provider.DeleteStoragePoolDisk(task, pool, 0))[1])

    def test_a_client(self):
        """It ends being one with what it has read, too."""
        for left_out in (), ("clusterInfo",), ("clusterInfo", "enabled"):
            self.request(mode="Mode_Compute", clusterInfo=ClusterInfo(uuid=OTHER), **settings_for(OTHER))
            if not left_out:
                self.send_back()
            read = vars(client.call("pexaSystem", "GetConfig")) | {"mode": "Mode_None"}
            read["clusterInfo"].nodeUuid = None
            self.request(**{name: value for name, value in read.items() if name not in left_out})
            self.assertEqual((state()["mode"], state()["clusters"], state()["agents"]), ("Mode_None", [], []))

    def test_a_witness(self):
        for is_metadata in False, True:
            clusters = [types.Kor.Pexa.WitnessHostConfig(
                subClusterUuid=uuid, preferredFaultDomainName="left", metadataMode=is_metadata) for uuid in (CLUSTER, OTHER)]
            self.request(enabled=True, witnessHostConfig=clusters)
            self.request(dataInTransitEncryptionInfo=Host.DataInTransitEncryptionInfo(enabled=True))  # in the first one
            self.send_back("encryptionInfo", "datastoreInfo")
            self.request(enabled=False)


if __name__ == "__main__":
    scenario.main()
