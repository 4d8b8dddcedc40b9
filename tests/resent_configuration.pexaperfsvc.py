"""Tests that API clients can read a host's configuration and send it back, as a whole or in part, without changing
anything."""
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
    """Returns the host's state without its directory entries, because some of these are updated from time to time."""
    return {name: value for name, value in kernel_state().items() if name not in ("entries", "entryCount")}


class ResentConfiguration(scenario.Scenario):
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
        """Reads the configuration and sends it back several times: as a whole, each property alone, and without each
        property. Checks that this changes nothing. `refused` contains the names of properties that this host doesn't
        accept."""
        config = client.call("pexaSystem", "GetConfig")
        config.clusterInfo.nodeUuid = config.storageInfo.diskMapping = None
        read = {name: value for name, value in vars(config).items() if name not in refused}
        whole = set(read)
        before = state()
        requests = [whole, whole - {"enabled"}, *({name} for name in whole), *(whole - {name} for name in whole)]
        for type, names in [(Host.ConfigInfo, names & PLAIN) for names in requests[:2]] + [
                (Host.ConfigInfoEx, names) for names in requests]:
            if config.enabled is False and "enabled" in names and "clusterInfo" not in names:
                continue  # this request would tell the host to leave its cluster
            if "datastoreInfo" in names and "serverClusterConfigs" in whole - names:
                continue  # this request would delete the host's preferred site
            with self.subTest(type=type.__name__, names=sorted(names)):
                self.assertEqual(update(type, **{name: read[name] for name in names}), "success")
                self.assertEqual(state(), before)

    def test_a_host_outside_any_cluster_is_unchanged_by_its_own_configuration(self):
        self.send_back()
        self.join(**settings_for(OTHER))
        provider.LeaveCluster()  # unlike an update, this keeps the settings for other clusters
        self.send_back()

    def test_a_data_node_is_unchanged_by_its_own_configuration(self):
        self.join(**settings_for(OTHER), dataInTransitEncryptionInfo=Host.DataInTransitEncryptionInfo(enabled=True))
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1"))[1])
        self.send_back()
        self.request(encryptionInfo=make_request("kms-a", "k1"))
        self.send_back()

    def test_a_host_that_serves_compute_clients_is_unchanged_by_its_own_configuration(self):
        self.join(pexaKrennEnabled=True)
        self.assertIsNone(self.run_task(lambda task: provider.AddStoragePoolDisk(task, pool_disks("h1")))[1])
        self.request(mode="Mode_Storage", deconvergedNetConfig=types.Kor.Pexa.PexaDeconvergedNetConfig(enabled=True))
        self.send_back()
        pool = scenario.deletion(scenario.uuid("h1"))
        self.assertIsNone(self.run_task(lambda task: provider.DeleteStoragePoolDisk(task, pool, 0))[1])

    def test_a_compute_client_is_unchanged_by_its_own_configuration(self):
        """The host also stops being a compute client if the configuration is sent back with another mode."""
        for left_out in (), ("clusterInfo",), ("clusterInfo", "enabled"):
            self.request(mode="Mode_Compute", clusterInfo=ClusterInfo(uuid=OTHER), **settings_for(OTHER))
            if not left_out:
                self.send_back()
            read = vars(client.call("pexaSystem", "GetConfig")) | {"mode": "Mode_None"}
            read["clusterInfo"].nodeUuid = None
            self.request(**{name: value for name, value in read.items() if name not in left_out})
            self.assertEqual((state()["mode"], state()["clusters"], state()["agents"]), ("Mode_None", [], []))

    def test_a_witness_is_unchanged_by_its_own_configuration(self):
        for is_metadata in False, True:
            clusters = [types.Kor.Pexa.WitnessHostConfig(
                subClusterUuid=uuid, preferredFaultDomainName="left", metadataMode=is_metadata) for uuid in (CLUSTER, OTHER)]
            self.request(enabled=True, witnessHostConfig=clusters)
            # This changes the encryption in the host's first cluster.
            self.request(dataInTransitEncryptionInfo=Host.DataInTransitEncryptionInfo(enabled=True))
            self.send_back("encryptionInfo", "datastoreInfo")
            self.request(enabled=False)


if __name__ == "__main__":
    scenario.main()
