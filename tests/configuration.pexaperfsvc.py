"""An administrator configures the host from afar, and scripts do on it: what is refused changes nothing."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import agent_state, disks, kernel_state, provider

C1 = "0c000000-0000-0000-0000-000000000001"
C2 = "0c000000-0000-0000-0000-000000000002"
ConfigInfo = types.Kor.Pexa.Host.ConfigInfo
ConfigInfoEx = types.Kor.Pexa.Host.ConfigInfoEx
ClusterInfo = ConfigInfo.ClusterInfo
client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


def update(config):
    """Begins it, as a remote client."""
    task = client.call("pexaSystem", "Update", config)
    ardelbridge.advance_time(0)
    return task


def outcome(task):
    """ "running", "success", or the fault's type with what it names."""
    info = client.call(task, "GetInfo")
    if not info.error:
        return {scenario.RUNNING: "running", scenario.SUCCESS: "success"}[info.state]
    details = getattr(info.error, "invalidProperty", None) or getattr(info.error, "device", None)
    return " ".join(filter(None, [type(info.error).__name__, details]))


def membership(enabled, uuid=C1, **properties):
    return ConfigInfoEx(enabled=enabled, clusterInfo=ClusterInfo(uuid=uuid), **properties)


def every_setting():
    """For a member of C1 that uses C2 too."""
    host, pexa = types.Kor.Pexa.Host, types.Kor.Pexa
    return ConfigInfoEx(
        clusterInfo=ClusterInfo(uuid=C1), **scenario.settings_for(C2),
        resyncIopsLimitInfo=pexa.ResyncIopsInfo(resyncIops=50), unmapConfig=pexa.PexaUnmapConfig(enable=True),
        extendedConfig=pexa.PexaExtendedConfig(objectRepairTimer=90),
        dataInTransitEncryptionInfo=host.DataInTransitEncryptionInfo(enabled=True, rekeyInterval=60),
        snapServiceConfig=pexa.SnapServiceConfig(enabled=True),
        metricsConfig=pexa.MetricsConfig(profiles=[pexa.MetricProfile(authToken="very-secret")]))


def groups(nic):
    """The multicast groups of the kernel's interface."""
    return next((found["primaryGroup"], found["agentGroup"]) for found in kernel_state()["nics"] if found["name"] == nic)


class ReadingTask(scenario.Task):
    """Remembers which configuration the host agent had when it ended."""

    def SetState(self, state, result, fault):
        super().SetState(state, result, fault)
        self.config = agent_state("datastoreConfig")


class Configuration(scenario.Scenario):
    def setUp(self):
        control("set", name="mode", value="Mode_None")

    def tearDown(self):
        self.assertEqual(outcome(update(ConfigInfo(enabled=False))), "success")
        self.run_task(lambda task: provider.Update(ConfigInfo(), task, {"port": []}))
        ardelbridge.advance_time(60)
        super().tearDown()

    def test_joining(self):
        task = update(membership(True, faultDomainInfo=ConfigInfo.FaultDomainInfo(name="site-a")))
        self.assertEqual(outcome(task), "success")
        config = client.call("pexaSystem", "GetConfig")
        self.assertEqual((config.enabled, config.clusterInfo.uuid, config.faultDomainInfo.name), (True, C1, "site-a"))

    def test_every_setting_is_read_back(self):
        control("set", name="IsPexaSnapServiceVornelEnabled", value=True)
        self.assertEqual(outcome(update(membership(True))), "success")
        wanted = every_setting()
        self.assertEqual(outcome(update(wanted)), "success")
        config = client.call("pexaSystem", "GetConfig")
        for name in "resyncIopsLimitInfo", "unmapConfig", "snapServiceConfig":
            self.assertEqual(getattr(config, name), getattr(wanted, name))
        self.assertEqual(config.extendedConfig.objectRepairTimer, 90)
        self.assertEqual(config.datastoreInfo.datastores[1:], wanted.datastoreInfo.datastores)
        peer, = config.unicastConfig.remoteUnicastConfig
        self.assertEqual([(address.address, address.port) for address in peer.unicastInfo[0].unicastSpec],
                         [("10.0.0.1", 12321), ("10.0.0.2", 7)])
        self.assertEqual(config.serverClusterConfigs[0].siteAffinity.name, "site-1")
        encryption = config.dataInTransitEncryptionInfo
        self.assertEqual((encryption.enabled, encryption.rekeyInterval, encryption.transitionState), (True, 60, "settled"))
        self.assertEqual([profile.authToken for profile in provider.GetPexaMetricsConfig().profiles], ["very-secret"])
        self.assertNotIn("very-secret", repr(config) + "".join(ardelbridge.log_lines() + control("calls")))
        # What was read can be requested, but for the node's uuid.
        before = kernel_state()
        config.clusterInfo.nodeUuid = None
        self.assertEqual(outcome(update(config)), "success")
        self.assertEqual(kernel_state(), before)
        self.assertEqual(outcome(update(ConfigInfoEx(unmapConfig=config.unmapConfig))), "success")
        self.assertEqual(kernel_state(), before)

    def test_a_script_sets_the_network(self):
        task = ReadingTask()
        provider.Update(membership(True), task.id, {"port": [{"kelmnicName": "kelm1"}]})
        ardelbridge.advance_time(0)
        self.assertEqual([state for state, *_ in task.ends], [scenario.SUCCESS])
        self.assertEqual(task.config.clusterInfo.uuid, C1)
        self.assertEqual(groups("kelm1"), ("224.1.2.3", "224.2.3.4"))
        # Interfaces of which one has no name are left alone.
        self.run_task(lambda task: provider.Update(ConfigInfo(), task, {"port": [{"kelmnicName": "kelm2"}, {}]}))
        self.assertEqual([nic["name"] for nic in kernel_state()["nics"]], ["kelm1"])

    def test_a_network_without_ports(self):
        self.assertEqual(outcome(update(ConfigInfo(networkInfo=ConfigInfo.NetworkInfo()))), "success")

    def test_ports_say_what_they_carry(self):
        ports = [types.Kor.Pexa.Host.PortConfigEx(device="kelm1", trafficTypes=["witness"]),
                 types.Kor.Pexa.Host.PortConfigEx(device="kelm2", trafficTypes=["pexa", "witness"], ipConfig=types.Kor.Pexa.Host.IpConfigEx(
                     upstreamIpAddress="224.1.2.9", downstreamIpAddress="224.2.3.9", upstreamIpV6Address="FF19:0:0:0:0:1:2:9"))]
        self.assertEqual(outcome(update(ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=ports)))), "success")
        self.assertEqual([(nic["name"], nic["pexa"], nic["witness"], nic["primaryGroup"], nic["primaryGroupV6"])
                          for nic in kernel_state()["nics"]],
                         [("kelm1", False, True, "224.1.2.3", "FF19:0:0:0:0:1:2:3"),
                          ("kelm2", True, True, "224.1.2.9", "FF19:0:0:0:0:1:2:9")])

    def test_interfaces_that_are_not_named_lose_the_storage_traffic(self):
        """But the host keeps it, unless the ports say what they carry."""
        plain, typed = ConfigInfo.NetworkInfo.PortConfig, types.Kor.Pexa.Host.PortConfigEx

        def traffic():
            return {nic["name"]: "p" * nic["pexa"] + "w" * nic["witness"] for nic in kernel_state()["nics"]}

        for ports, carried in (
                ([plain(device="kelm1")], {"kelm1": "p", "kelm2": "w", "kelm3": "w"}),
                ([plain(device="kelm3")], {"kelm2": "w", "kelm3": "pw"}),
                ([typed(device="kelm1", trafficTypes=["witness"]), plain(device="kelm3")],
                 {"kelm1": "w", "kelm2": "w", "kelm3": "pw"}),
                ([typed(device="kelm4", trafficTypes=["pexa"])], {"kelm2": "w", "kelm3": "w", "kelm4": "p"}),
                ([typed(device="kelm3", trafficTypes=["witness"])], {"kelm2": "w", "kelm3": "w"})):
            with self.subTest(carried):
                self.run_task(lambda task: provider.Update(ConfigInfo(), task, {"port": [
                    {"kelmnicName": "kelm1"}, {"kelmnicName": "kelm2", "witnessTraffic": True},
                    {"kelmnicName": "kelm3", "pexaTraffic": False, "witnessTraffic": True}]}))
                before = traffic()
                config = ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=ports))
                control("fail", call="PexaInfoNetwork.AddKelmNic", disk="kelm3", what="PexaCtlException")
                if outcome(update(config)) != "success":
                    self.assertEqual(traffic(), before)
                    self.assertEqual(outcome(update(config)), "success")
                control("reset")
                self.assertEqual(traffic(), carried)
        # A host without that traffic gets none.
        config = ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=[plain(device="kelm3")]))
        self.assertEqual((outcome(update(config)), traffic()), ("success", carried))

    def test_what_a_port_leaves_out_stays(self):
        """In both forms of a port, and the kernel isn't told again what it knows."""
        given = {"upstreamPort": 1, "downstreamPort": 2, "upstreamIpV4Address": "224.9.9.1", "upstreamIpV6Address": "FF19::1"}
        self.run_task(lambda task: provider.Update(ConfigInfo(), task, {"port": [
            {"kelmnicName": "kelm1", **given, "witnessTraffic": True},
            {"kelmnicName": "kelm2", **given, "pexaTraffic": False, "witnessTraffic": True}]}))
        before = kernel_state()["nics"]
        self.assertEqual([(nic["primaryPort"], nic["agentPort"]) for nic in before], [(1, 2)] * 2)
        port = ConfigInfo.NetworkInfo.PortConfig(device="kelm1")
        for ports in client.call("pexaSystem", "GetConfig").networkInfo.port, [port]:
            calls = len(control("calls"))
            self.assertEqual(outcome(update(ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=ports)))), "success")
            self.assertEqual(kernel_state()["nics"], before)
            self.assertNotIn("KelmNic ", "".join(control("calls")[calls:]))
        port.ipConfig = types.Kor.Pexa.Host.IpConfig(upstreamIpAddress="224.9.9.2", downstreamIpAddress="224.9.9.3")
        self.assertEqual(outcome(update(ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=[port])))), "success")
        before[0] |= {"primaryGroup": "224.9.9.2", "agentGroup": "224.9.9.3"}
        self.assertEqual(kernel_state()["nics"], before)

    def test_what_a_script_may_not_pass(self):
        task = scenario.Task()
        for config, network in ((None, {}), (5, {}), (ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=[None])), {}),
                                (ConfigInfo(), {"port": 5}), (ConfigInfo(), []),
                                (ConfigInfo(), {"port": [{"kelmnicName": "kelm1", "upstreamPort": "all"}]})):
            with self.assertRaises((TypeError, types.Ardel.MethodFault)):
                provider.Update(config, task.id, network)
        ardelbridge.advance_time(0)
        self.assertEqual((task.progress, task.ends), ([], []))

    def test_what_is_refused_changes_nothing(self):
        self.assertEqual(outcome(update(membership(True))), "success")
        before = kernel_state()
        port = ConfigInfo.NetworkInfo.PortConfig(device="kelm1")
        for config, fault in (
                (ConfigInfo(clusterInfo=ClusterInfo(nodeUuid=before["nodeUuid"])), "CannotChangePexaNodeUuid"),
                (ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=[port, port])), "DuplicatePexaNetworkInterface kelm1"),
                (ConfigInfo(faultDomainInfo=ConfigInfo.FaultDomainInfo(name="ä" * 257)),
                 "InvalidArgument faultDomainInfo.name"),
                (ConfigInfoEx(mode="Mode_Compute"), "InvalidArgument clusterInfo.uuid")):
            self.assertEqual(outcome(update(config)), fault)
            self.assertEqual(kernel_state(), before)
        self.assertEqual(outcome(update(ConfigInfo(faultDomainInfo=ConfigInfo.FaultDomainInfo(name="ä" * 256)))), "success")

    def test_what_only_members_have_is_passed_over_elsewhere(self):
        """But for encryption of the disks and an architecture, for which nobody may take a success."""
        for switch in "IsPexaWevraDITVornelEnabled", "IsPexaDHCIUnmapVornelEnabled":
            control("set", name=switch, value=True)
        pexa, host = types.Kor.Pexa, types.Kor.Pexa.Host
        changes = {
            "pexaKrennEnabled": True,
            "dataInTransitEncryptionInfo": host.DataInTransitEncryptionInfo(enabled=True),
            "remoteDITInfos": [host.DataInTransitEncryptionInfo(enabled=True, serverClusterUuid=C2)],
            "encryptionInfo": host.EncryptionInfo(enabled=True, kekId="k1"),
            "witnessHostConfig": [pexa.WitnessHostConfig(subClusterUuid=C1, preferredFaultDomainName="left")],
            "dataEfficiencyInfo": pexa.DataEfficiencyConfig(dedupEnabled=True),
            "serverClusterConfigs": [host.RemotePexaServerClusterConfig(clusterUuid=C2, unmapState=True)],
            "metricsConfig": pexa.MetricsConfig(profiles=[pexa.MetricProfile(authToken="")]),
            "datastoreInfo": pexa.DatastoreConfig(datastores=[pexa.RemoteDatastoreConfig(
                uuid="0d000000-0000-0000-0000-000000000001", name="shared", clusterUuid=C2)])}
        for mode, refused, *applied in (
                ("Mode_Compute", {"encryptionInfo"}, "faultDomainInfo", "datastoreInfo", "remoteDITInfos"),
                ("Mode_None", {"encryptionInfo", "pexaKrennEnabled", "metricsConfig"},
                 "dataEfficiencyInfo", "remoteDITInfos", "serverClusterConfigs")):
            changes["faultDomainInfo"] = ConfigInfo.FaultDomainInfo(name="site of " + mode)
            self.assertEqual(outcome(update(ConfigInfoEx(mode=mode, clusterInfo=ClusterInfo(uuid=C2)))), "success")
            for name, change in changes.items():
                with self.subTest(mode=mode, name=name):
                    before = kernel_state()
                    self.assertEqual(outcome(update(ConfigInfoEx(**{name: change}))) != "success", name in refused)
                    self.assertEqual(kernel_state() != before, name in applied)
        encryption = kernel_state()["settings"]["transitEncryption"]
        self.assertEqual(outcome(update(membership(True))), "success")
        self.assertEqual(kernel_state()["settings"]["transitEncryption"], encryption)

    def test_who_is_told_to_leave_again_forgets_other_clusters(self):
        """Not who sends back what was read there."""
        for cluster, forgets in (None, True), (ClusterInfo(uuid=C1), True), (ClusterInfo(uuid=""), False):
            self.assertEqual(outcome(update(membership(True))), "success")
            self.assertEqual(outcome(update(every_setting())), "success")
            provider.LeaveCluster()
            leaving = ConfigInfoEx(enabled=False, clusterInfo=cluster, pexaKrennEnabled=forgets,
                                   encryptionInfo=types.Kor.Pexa.Host.EncryptionInfo(enabled=forgets))
            self.assertEqual(outcome(update(leaving)), "success")
            self.assertEqual(kernel_state()["agents"] == [], forgets)

    def test_another_clusters_uuid_says_whom_the_settings_are_for(self):
        self.assertEqual(outcome(update(membership(True))), "success")
        self.assertEqual(outcome(update(every_setting())), "success")
        encryption = kernel_state()["settings"]["transitEncryption"]
        self.assertEqual(outcome(update(ConfigInfoEx(
            clusterInfo=ClusterInfo(uuid=C2), faultDomainInfo=ConfigInfo.FaultDomainInfo(name="site-b"),
            dataInTransitEncryptionInfo=types.Kor.Pexa.Host.DataInTransitEncryptionInfo(enabled=False)))), "success")
        self.assertEqual((kernel_state()["faultDomain"], kernel_state()["settings"]["transitEncryption"]),
                         ("site-b", encryption))

    def test_a_witness_keeps_its_clusters(self):
        """With another architecture, and leaves all of them when the product is disabled."""
        def clusters():
            config = client.call("pexaSystem", "GetConfig")
            return config.pexaKrennEnabled, [cluster.subClusterUuid for cluster in config.witnessHostConfig or []]

        witness = [types.Kor.Pexa.WitnessHostConfig(subClusterUuid=uuid, preferredFaultDomainName="left") for uuid in (C1, C2)]
        self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=witness))), "success")
        for named in None, witness[:1], witness[1:]:
            self.assertEqual(outcome(update(ConfigInfoEx(pexaKrennEnabled=True, witnessHostConfig=named))),
                             "InvalidArgument witnessHostConfig")
        self.assertEqual(clusters(), (False, [C1, C2]))
        for enabled, krenn in (None, True), (True, False):
            config = ConfigInfoEx(enabled=enabled, pexaKrennEnabled=krenn, witnessHostConfig=witness)
            self.assertEqual(outcome(update(config)), "success")
            self.assertEqual(clusters(), (krenn, [C1, C2]))
        self.assertEqual(outcome(update(ConfigInfo(enabled=False))), "success")
        self.assertFalse(client.call("pexaSystem", "GetConfig").enabled)

    def test_a_witness_joins_a_cluster_of_the_other_architecture(self):
        """It stays in its first one, also when it is asked again."""
        witness = [types.Kor.Pexa.WitnessHostConfig(subClusterUuid=uuid, preferredFaultDomainName="left") for uuid in (C1, C2)]
        self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=witness[:1]))), "success")
        calls = len(control("calls"))
        for _ in range(2):
            config = ConfigInfoEx(enabled=True, pexaKrennEnabled=True, witnessHostConfig=witness[1:])
            self.assertEqual(outcome(update(config)), "success")
            self.assertEqual(client.call("pexaSystem", "GetConfig").witnessHostConfig, witness)
        self.assertNotIn("PexaInfo.LeaveCluster", control("calls")[calls:])

    def test_a_witness_comes_back_to_only_one_of_its_clusters(self):
        """With another architecture. The same request doesn't pretend to mend that."""
        for is_metadata, *outcomes in (False, "InvalidArgument enabled", "success"), (True, "NotSupported", "NotSupported"):
            witness = [types.Kor.Pexa.WitnessHostConfig(
                subClusterUuid=uuid, preferredFaultDomainName="left", metadataMode=is_metadata) for uuid in (C1, C2)]
            self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=witness))), "success")
            control("fail", call="PexaInfo.JoinCluster", what="PexaCtlException", skip=1)
            for enabled, expected in zip((None, None, True), ("SystemError", *outcomes)):
                config = ConfigInfoEx(enabled=enabled, pexaKrennEnabled=True, witnessHostConfig=witness)
                self.assertEqual(outcome(update(config)), expected)
            self.assertEqual(len(client.call("pexaSystem", "GetConfig").witnessHostConfig), 1 if is_metadata else 2)
            self.assertEqual(outcome(update(ConfigInfo(enabled=False))), "success")

    def test_a_script_takes_a_witness_out_of_one_of_its_clusters(self):
        witness = [types.Kor.Pexa.WitnessHostConfig(subClusterUuid=uuid, preferredFaultDomainName="left") for uuid in (C1, C2)]
        self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=witness))), "success")
        self.assertEqual(client.call("pexaSystem", "GetConfig").clusterInfo.uuid, C1)
        provider.LeaveCluster()
        ardelbridge.advance_time(0)
        self.assertEqual(client.call("pexaSystem", "GetConfig").clusterInfo.uuid, C2)

    def test_a_metadata_node_stays_one(self):
        """And a witness doesn't become one, but with another architecture. What isn't asked with "enabled" is passed over."""
        def witness_config(*clusters, **properties):
            return [types.Kor.Pexa.WitnessHostConfig(subClusterUuid=uuid, preferredFaultDomainName=name, **properties)
                    for uuid, name in clusters]

        def roles():
            return {node["type"] for cluster in kernel_state()["clusters"] for node in cluster["nodes"]}

        both = (C1, "left"), (C2, "left")
        for is_metadata, further in (True, "NotSupported"), (False, "success"):
            with self.subTest(is_metadata=is_metadata):
                own = witness_config(both[0], metadataMode=is_metadata)
                other = witness_config(both[0], metadataMode=not is_metadata)
                self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=own))), "success")
                before = kernel_state()["clusters"]
                for config, expected in (
                        (ConfigInfoEx(enabled=True, witnessHostConfig=own), "success"),
                        (ConfigInfoEx(enabled=True, witnessHostConfig=other), "InvalidArgument witnessHostConfig.metadataMode"),
                        (ConfigInfoEx(witnessHostConfig=other), "success"),
                        (ConfigInfoEx(witnessHostConfig=witness_config(*both)), "success")):
                    self.assertEqual(outcome(update(config)), expected)
                    self.assertEqual(kernel_state()["clusters"], before)
                self.assertEqual(outcome(update(ConfigInfoEx(witnessHostConfig=witness_config((C1, "right"))))), "success")
                self.assertEqual(kernel_state()["clusters"] == before, is_metadata)
                self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=witness_config(*both)))), further)
                read = client.call("pexaSystem", "GetConfig").witnessHostConfig
                self.assertEqual(outcome(update(ConfigInfoEx(pexaKrennEnabled=True, witnessHostConfig=read))), "success")
                self.assertEqual(roles(), {2 if is_metadata else 1})
                read[0].metadataMode = not is_metadata
                self.assertEqual(outcome(update(ConfigInfoEx(pexaKrennEnabled=False, witnessHostConfig=read))), "success")
                self.assertEqual(roles(), {1 if is_metadata else 2})
                self.assertEqual(outcome(update(ConfigInfo(enabled=False))), "success")

    def test_nobody_leaves_while_data_moves_off_the_host(self):
        self.assertEqual(outcome(update(membership(True))), "success")
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1"))[1])
        control("addNode", cluster=C1, name="b", disks=3, gb=1000)
        control("set", name="evacuationSeconds", value=100)
        maintenance = client.call("pexaSystem", "EvacuateNode", scenario.evacuation(), 0)
        ardelbridge.advance_time(1)
        self.assertEqual(outcome(update(membership(False))), "InvalidState")
        ardelbridge.advance_time(200)
        self.assertEqual(outcome(maintenance), "success")
        self.assertEqual(outcome(client.call("pexaSystem", "RecommissionNode")), "running")
        ardelbridge.advance_time(20)
        control("removeNode", name="b")

    def test_an_update_under_way_keeps_no_other_caller_waiting(self):
        control("hold", call="PexaInfo.JoinCluster")
        joining = update(membership(True))
        begun = []
        provider.QueueThrottledNotify("another caller", lambda: begun.append(client.call("pexaSystem", "Update", ConfigInfo())), 1)
        ardelbridge.advance_time(1)
        tasks = [joining, *begun]
        outcomes = [outcome(task) for task in tasks]
        control("release", call="PexaInfo.JoinCluster")
        ardelbridge.advance_time(0)
        self.assertEqual(outcomes, ["running", "running"])
        self.assertEqual([outcome(task) for task in tasks], ["success", "success"])

    def test_a_client_names_its_cluster(self):
        to_be_client = ConfigInfoEx(enabled=True, mode="Mode_Compute", clusterInfo=ClusterInfo(uuid=C2))
        for _ in range(2):
            self.assertEqual(outcome(update(to_be_client)), "success")
        config = client.call("pexaSystem", "GetConfig")
        self.assertEqual(config.clusterInfo.uuid, C2)
        config.clusterInfo.nodeUuid = None
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")
        for _ in range(2):  # the second time it is a client already
            self.assertEqual(outcome(update(config)), "success")
            self.assertEqual(client.call("pexaSystem", "GetConfig").clusterInfo.uuid, C2)
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")

    def test_a_client_that_a_script_made_a_member_leaves_once_it_is_no_client(self):
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_Compute", clusterInfo=ClusterInfo(uuid=C2)))), "success")
        provider.JoinCluster(C1, 0, "", 0)
        self.assertEqual(outcome(update(ConfigInfo(enabled=False))),
                         "InvalidArgument Cannot disable Pexa on host when Pexa client is enabled")
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")
        self.assertEqual(outcome(update(ConfigInfo(enabled=False))), "success")
        self.assertFalse(client.call("pexaSystem", "GetConfig").enabled)

    def test_storage_mode_can_be_left_outside_of_the_cluster(self):
        """And so can its network for clients, also when the host has become a client itself."""
        control("set", name="IsPexaDedicatedNicVornelEnabled", value=True)
        network = types.Kor.Pexa.PexaDeconvergedNetConfig
        for mode, cluster in ("Mode_None", ""), ("Mode_Compute", C2):
            self.assertEqual(outcome(update(membership(True, pexaKrennEnabled=True))), "success")
            storage = ConfigInfoEx(mode="Mode_Storage", deconvergedNetConfig=network(enabled=True))
            self.assertEqual(outcome(update(storage)), "success")
            self.assertEqual(outcome(update(membership(False))), "success")
            self.assertEqual(outcome(update(ConfigInfoEx(mode=mode, clusterInfo=ClusterInfo(uuid=cluster)))), "success")
            self.assertEqual(client.call("pexaSystem", "GetConfig").mode, mode)
            self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_Storage"))), "InvalidArgument config.mode")
            self.assertTrue(kernel_state()["settings"]["deconvergedNetwork"])
            self.assertEqual(outcome(update(ConfigInfoEx(deconvergedNetConfig=network(enabled=False)))), "success")
            self.assertFalse(kernel_state()["settings"]["deconvergedNetwork"])
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")

    def test_a_client_is_enabled_once_it_is_none_any_more(self):
        to_be_client = ConfigInfoEx(mode="Mode_Compute", clusterInfo=ClusterInfo(uuid=C2))
        for leaves in True, False:
            self.assertEqual(outcome(update(to_be_client)), "success")
            enabling = update(membership(True))
            self.assertEqual(outcome(update(membership(True))), "InvalidState")
            self.assertEqual(outcome(enabling), "running")
            if leaves:
                self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")
                self.assertEqual(outcome(enabling), "success")
                self.assertEqual(outcome(update(ConfigInfo(enabled=False))), "success")
            else:
                ardelbridge.advance_time(179)
                self.assertEqual(outcome(enabling), "running")
                ardelbridge.advance_time(1)
                self.assertEqual(outcome(enabling),
                                 "InvalidArgument Cannot enable Pexa on host when Pexa client is enabled")
                self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")


if __name__ == "__main__":
    scenario.main()
