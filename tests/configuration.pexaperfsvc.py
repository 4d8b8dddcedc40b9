"""Tests changing the host's configuration, by API clients and by scripts on the host. A refused change must have no
effect."""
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
    """Starts an update as an API client, and returns its task."""
    task = client.call("pexaSystem", "Update", config)
    ardelbridge.advance_time(0)
    return task


def outcome(task):
    """Returns "running", "success", or the type of the task's fault with the property or the disk that it names."""
    info = client.call(task, "GetInfo")
    if not info.error:
        return {scenario.RUNNING: "running", scenario.SUCCESS: "success"}[info.state]
    details = getattr(info.error, "invalidProperty", None) or getattr(info.error, "device", None)
    return " ".join(filter(None, [type(info.error).__name__, details]))


def membership(enabled, uuid=C1, **properties):
    return ConfigInfoEx(enabled=enabled, clusterInfo=ClusterInfo(uuid=uuid), **properties)


def every_setting():
    """Returns a configuration with all settings, for a member of cluster C1 that also uses a datastore of cluster
    C2."""
    host, pexa = types.Kor.Pexa.Host, types.Kor.Pexa
    return ConfigInfoEx(
        clusterInfo=ClusterInfo(uuid=C1), **scenario.settings_for(C2),
        resyncIopsLimitInfo=pexa.ResyncIopsInfo(resyncIops=50), unmapConfig=pexa.PexaUnmapConfig(enable=True),
        extendedConfig=pexa.PexaExtendedConfig(objectRepairTimer=90),
        dataInTransitEncryptionInfo=host.DataInTransitEncryptionInfo(enabled=True, rekeyInterval=60),
        snapServiceConfig=pexa.SnapServiceConfig(enabled=True),
        metricsConfig=pexa.MetricsConfig(profiles=[pexa.MetricProfile(authToken="very-secret")]))


def multicast_groups(nic):
    """Returns the two multicast groups that the kernel uses on this network interface."""
    return next((found["primaryGroup"], found["agentGroup"]) for found in kernel_state()["nics"] if found["name"] == nic)


class ReadingTask(scenario.Task):
    """Records the configuration that the host agent had when the task ended."""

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

    def test_joins_a_cluster(self):
        task = update(membership(True, faultDomainInfo=ConfigInfo.FaultDomainInfo(name="site-a")))
        self.assertEqual(outcome(task), "success")
        config = client.call("pexaSystem", "GetConfig")
        self.assertEqual((config.enabled, config.clusterInfo.uuid, config.faultDomainInfo.name), (True, C1, "site-a"))

    def test_every_setting_can_be_read_after_it_was_changed(self):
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
        # The configuration can be sent back without changing anything. Only the node's uuid must be removed first.
        before = kernel_state()
        config.clusterInfo.nodeUuid = None
        self.assertEqual(outcome(update(config)), "success")
        self.assertEqual(kernel_state(), before)
        self.assertEqual(outcome(update(ConfigInfoEx(unmapConfig=config.unmapConfig))), "success")
        self.assertEqual(kernel_state(), before)

    def test_a_script_can_change_the_network_interfaces(self):
        task = ReadingTask()
        provider.Update(membership(True), task.id, {"port": [{"kelmnicName": "kelm1"}]})
        ardelbridge.advance_time(0)
        self.assertEqual([state for state, *_ in task.ends], [scenario.SUCCESS])
        self.assertEqual(task.config.clusterInfo.uuid, C1)
        self.assertEqual(multicast_groups("kelm1"), ("224.1.2.3", "224.2.3.4"))
        # If one of the interfaces has no name, the update changes none of them.
        self.run_task(lambda task: provider.Update(ConfigInfo(), task, {"port": [{"kelmnicName": "kelm2"}, {}]}))
        self.assertEqual([nic["name"] for nic in kernel_state()["nics"]], ["kelm1"])

    def test_a_network_without_ports_is_accepted(self):
        self.assertEqual(outcome(update(ConfigInfo(networkInfo=ConfigInfo.NetworkInfo()))), "success")

    def test_ports_select_the_traffic_of_their_interfaces(self):
        ports = [types.Kor.Pexa.Host.PortConfigEx(device="kelm1", trafficTypes=["witness"]),
                 types.Kor.Pexa.Host.PortConfigEx(device="kelm2", trafficTypes=["pexa", "witness"], ipConfig=types.Kor.Pexa.Host.IpConfigEx(
                     upstreamIpAddress="224.1.2.9", downstreamIpAddress="224.2.3.9", upstreamIpV6Address="FF19:0:0:0:0:1:2:9"))]
        self.assertEqual(outcome(update(ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=ports)))), "success")
        self.assertEqual([(nic["name"], nic["pexa"], nic["witness"], nic["primaryGroup"], nic["primaryGroupV6"])
                          for nic in kernel_state()["nics"]],
                         [("kelm1", False, True, "224.1.2.3", "FF19:0:0:0:0:1:2:3"),
                          ("kelm2", True, True, "224.1.2.9", "FF19:0:0:0:0:1:2:9")])

    def test_interfaces_that_an_update_omits_lose_their_storage_traffic(self):
        """An interface that the update doesn't name loses its storage traffic. The traffic moves to the ports in the
        update, except to those that have other traffic types."""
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
        # If the host has no storage traffic, a port without traffic types doesn't add any.
        config = ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=[plain(device="kelm3")]))
        self.assertEqual((outcome(update(config)), traffic()), ("success", carried))

    def test_the_settings_that_a_port_omits_are_unchanged(self):
        """Sends back the ports that the host returned (PortConfigEx), and a port with only its interface's name
        (PortConfig). If this changes nothing, the daemon must not ask the kernel to add or remove interfaces."""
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

    def test_updates_by_scripts_refuse_invalid_arguments(self):
        task = scenario.Task()
        for config, network in ((None, {}), (5, {}), (ConfigInfo(networkInfo=ConfigInfo.NetworkInfo(port=[None])), {}),
                                (ConfigInfo(), {"port": 5}), (ConfigInfo(), []),
                                (ConfigInfo(), {"port": [{"kelmnicName": "kelm1", "upstreamPort": "all"}]})):
            with self.assertRaises((TypeError, types.Ardel.MethodFault)):
                provider.Update(config, task.id, network)
        ardelbridge.advance_time(0)
        self.assertEqual((task.progress, task.ends), ([], []))

    def test_updates_that_are_refused_change_nothing(self):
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

    def test_updates_to_member_settings_are_ignored_on_other_hosts(self):
        """Hosts that aren't cluster members ignore most settings for cluster members. They refuse some, such as disk
        encryption, because a success would be misleading."""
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

    def test_when_told_to_leave_again_a_host_deletes_its_settings_for_other_clusters(self):
        """Tells a host to leave its cluster after it has already left. This deletes the host's settings for other
        clusters. They are kept if a client only sends back the configuration that it has read from the host."""
        for cluster, forgets in (None, True), (ClusterInfo(uuid=C1), True), (ClusterInfo(uuid=""), False):
            self.assertEqual(outcome(update(membership(True))), "success")
            self.assertEqual(outcome(update(every_setting())), "success")
            provider.LeaveCluster()
            leaving = ConfigInfoEx(enabled=False, clusterInfo=cluster, pexaKrennEnabled=forgets,
                                   encryptionInfo=types.Kor.Pexa.Host.EncryptionInfo(enabled=forgets))
            self.assertEqual(outcome(update(leaving)), "success")
            self.assertEqual(kernel_state()["agents"] == [], forgets)

    def test_an_update_for_another_cluster_keeps_the_settings_of_this_cluster(self):
        self.assertEqual(outcome(update(membership(True))), "success")
        self.assertEqual(outcome(update(every_setting())), "success")
        encryption = kernel_state()["settings"]["transitEncryption"]
        self.assertEqual(outcome(update(ConfigInfoEx(
            clusterInfo=ClusterInfo(uuid=C2), faultDomainInfo=ConfigInfo.FaultDomainInfo(name="site-b"),
            dataInTransitEncryptionInfo=types.Kor.Pexa.Host.DataInTransitEncryptionInfo(enabled=False)))), "success")
        self.assertEqual((kernel_state()["faultDomain"], kernel_state()["settings"]["transitEncryption"]),
                         ("site-b", encryption))

    def test_a_witness_keeps_its_clusters_when_its_architecture_changes(self):
        """A witness can be in several clusters. An update that changes its architecture must name all of them. When
        storage is disabled, the witness leaves all of them."""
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

    def test_a_witness_joins_a_cluster_with_another_architecture(self):
        """The witness is then in both clusters, even if the request is repeated."""
        witness = [types.Kor.Pexa.WitnessHostConfig(subClusterUuid=uuid, preferredFaultDomainName="left") for uuid in (C1, C2)]
        self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=witness[:1]))), "success")
        calls = len(control("calls"))
        for _ in range(2):
            config = ConfigInfoEx(enabled=True, pexaKrennEnabled=True, witnessHostConfig=witness[1:])
            self.assertEqual(outcome(update(config)), "success")
            self.assertEqual(client.call("pexaSystem", "GetConfig").witnessHostConfig, witness)
        self.assertNotIn("PexaInfo.LeaveCluster", control("calls")[calls:])

    def test_a_witness_cant_change_its_architecture_in_only_one_of_its_clusters(self):
        """To change its architecture, a witness leaves all of its clusters and joins them again. If it could not join
        one of them again, repeating the request must either join this cluster or fail."""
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

    def test_a_script_can_remove_a_witness_from_one_of_its_clusters(self):
        witness = [types.Kor.Pexa.WitnessHostConfig(subClusterUuid=uuid, preferredFaultDomainName="left") for uuid in (C1, C2)]
        self.assertEqual(outcome(update(ConfigInfoEx(enabled=True, witnessHostConfig=witness))), "success")
        self.assertEqual(client.call("pexaSystem", "GetConfig").clusterInfo.uuid, C1)
        provider.LeaveCluster()
        ardelbridge.advance_time(0)
        self.assertEqual(client.call("pexaSystem", "GetConfig").clusterInfo.uuid, C2)

    def test_a_metadata_node_or_witness_keeps_its_role(self):
        """Only a change of the architecture can turn a witness into a metadata node, or a metadata node into a witness.
        Otherwise, a request for the other role is refused if it sets `enabled`, and ignored if it doesn't."""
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

    def test_leaving_is_refused_while_data_is_evacuated(self):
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

    def test_an_update_does_not_delay_other_calls(self):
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

    def test_a_compute_client_returns_the_cluster_that_it_uses(self):
        to_be_client = ConfigInfoEx(enabled=True, mode="Mode_Compute", clusterInfo=ClusterInfo(uuid=C2))
        for _ in range(2):
            self.assertEqual(outcome(update(to_be_client)), "success")
        config = client.call("pexaSystem", "GetConfig")
        self.assertEqual(config.clusterInfo.uuid, C2)
        config.clusterInfo.nodeUuid = None
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")
        for _ in range(2):  # the second time, the host is already a compute client
            self.assertEqual(outcome(update(config)), "success")
            self.assertEqual(client.call("pexaSystem", "GetConfig").clusterInfo.uuid, C2)
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")

    def test_a_compute_client_that_is_in_a_cluster_must_change_its_mode_before_it_leaves(self):
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_Compute", clusterInfo=ClusterInfo(uuid=C2)))), "success")
        provider.JoinCluster(C1, 0, "", 0)
        self.assertEqual(outcome(update(ConfigInfo(enabled=False))),
                         "InvalidArgument Cannot disable Pexa on host when Pexa client is enabled")
        self.assertEqual(outcome(update(ConfigInfoEx(mode="Mode_None"))), "success")
        self.assertEqual(outcome(update(ConfigInfo(enabled=False))), "success")
        self.assertFalse(client.call("pexaSystem", "GetConfig").enabled)

    def test_storage_mode_can_be_ended_after_leaving_the_cluster(self):
        """A host in storage mode can have a separate network for compute clients. This network can also be disabled
        after the host has left its cluster, even if the host has become a compute client itself."""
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

    def test_a_compute_client_can_join_a_cluster_after_its_mode_has_changed(self):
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
