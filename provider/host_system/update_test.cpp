// Tests updates of this host's configuration. Such an update can also let the host join or leave a cluster.
#include "platform/kernel_control/pexa_info.h"
#include "platform/simulated_host/datastores.h"
#include "provider/encryption/update_spec.h"
#include "provider/testing/provider_host.h"
#include "provider/testing/settings.h"
#include "types/kor/pexa/cluster_configuration.h"
#include "types/kor/pexa/remote_clusters.h"

namespace Hostsvc {
namespace {

using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kOtherCluster = "0c000000-0000-0000-0000-000000000002";
const SimulatedHost::MountedDatastore kSharedDatastore{
    .uuid = SimulatedHost::MakeUuid("datastore"), .name = "shared", .cluster = kOtherCluster, .personality = 2};

/// A host outside any cluster, with the disk group s1: h1.
class UpdateTest : public ProviderHost {
protected:
    UpdateTest() {
        SetHost({"s1", "h1"}, {{"s1", {"h1"}}});
        Start([this](HostCtl::Pexa::ServiceControlAction action) {
            // Refresh the provider only if the services start. When they stop, the host still belongs to its cluster.
            if (action == HostCtl::Pexa::ServiceControlAction::Start) Refresh();
        });
    }

    Ref<Kor::Task> Begin(const Ref<ConfigInfo>& config) const {
        const Ref<Kor::Task> task = Pexasvc::NewTask("kor.host.PexaSystem.update");
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([this, config, task] { provider->Update(config, {}, task); });
        SimulatedClock::Settle();
        return task;
    }
    std::string Update(const Ref<ConfigInfo>& config) const { return Pexasvc::Describe(Begin(config)); }

    static Ref<ConfigInfoEx> Request(bool isEnabled, const std::string& cluster = kCluster) {
        const Ref<ConfigInfoEx> config(new ConfigInfoEx);
        config->enabled = isEnabled;
        config->clusterInfo = new ConfigInfo::ClusterInfo;
        config->clusterInfo->uuid = cluster;
        return config;
    }
    static std::string GetCluster() {
        const World::Snapshot state = World::Get().Read();
        const SimulatedHost::Cluster* cluster = SimulatedHost::GetOwnCluster(*state);
        return cluster != nullptr ? cluster->uuid : "";
    }
};

TEST_F(UpdateTest, SecondUpdateWaitsForTheFirst) {
    CallGate::Hold("PexaInfo.JoinCluster");
    const Ref<Kor::Task> joining = Begin(Request(true));
    const Ref<Kor::Task> leaving = Begin(Request(false));
    EXPECT_EQ(Pexasvc::Describe(joining), "running 0");
    CallGate::Release("PexaInfo.JoinCluster");
    SimulatedClock::Settle();
    EXPECT_EQ(Pexasvc::Describe(joining), "success");
    EXPECT_EQ(Pexasvc::Describe(leaving), "success");
    EXPECT_EQ(GetCluster(), "");
}

TEST_F(UpdateTest, HostAgentGetsAnEmptyMemberListAfterLeaving) {
    for (const bool isMember : {true, false}) {
        EXPECT_EQ(Update(Request(isMember)), "success");
        SimulatedClock::Advance(120 * kSecond);
        const Ref<Ardel::Any> info = agent->State().updates.at("runtime.pexaRuntimeInfo");
        const auto& members = dynamic_cast<Kor::Pexa::Host::PexaRuntimeInfo&>(*info).membershipList;
        EXPECT_EQ(members && !members->empty(), isMember);
    }
}

TEST_F(UpdateTest, JoiningReportsATimeoutOfTheDirectory) {
    CallGate::Fail("QUILM_Initialize", "", static_cast<std::int64_t>(KELM_TIMEOUT));
    Ref<Kor::TaskInfo> info;
    Begin(Request(true))->GetInfo(info);
    const auto* fault = dynamic_cast<const Ardel::Fault::SystemError*>(info->error.Get());
    ASSERT_NE(fault, nullptr);
    EXPECT_EQ(fault->reason, "The cluster's directory can't be opened: Timeout");
}

TEST_F(UpdateTest, AcceptsClusterUuidsInCapitals) {
    for (int i = 0; i < 2; ++i) {  // the second time, the host already belongs to the cluster
        const Ref<ConfigInfoEx> config = Request(true, "0C000000-0000-0000-0000-00000000000A");
        config->dataInTransitEncryptionInfo = new TransitEncryption::Info;
        config->dataInTransitEncryptionInfo->enabled = true;
        EXPECT_EQ(Update(config), "success");
        ASSERT_EQ(World::Get().Read()->settings.transitEncryption.size(), 1U);
        EXPECT_EQ(World::Get().Read()->settings.transitEncryption.front().cluster, GetCluster());
    }
    // After the host has left the cluster, encryption settings for this cluster are ignored.
    const Ref<ConfigInfoEx> leaving = Request(false);
    leaving->clusterInfo = nullptr;
    EXPECT_EQ(Update(leaving), "success");
    const Ref<ConfigInfoEx> config = Request(false);
    config->dataInTransitEncryptionInfo = new TransitEncryption::Info;
    config->dataInTransitEncryptionInfo->enabled = true;
    EXPECT_EQ(Update(config), "success") << "the host has already left the cluster";
    config->enabled.Unset();
    EXPECT_EQ(Update(config), "success");
    EXPECT_EQ(World::Get().Read()->settings.transitEncryption.size(), 1U);
}

TEST_F(UpdateTest, ChangingTheArchitectureRejoinsTheCluster) {
    SetHost({"s1", "h1"});
    EXPECT_EQ(Update(Request(true)), "success");
    const Ref<ConfigInfo> krenn(new ConfigInfo);
    krenn->pexaKrennEnabled = true;
    krenn->clusterInfo = new ConfigInfo::ClusterInfo;
    krenn->clusterInfo->uuid = std::string();
    CallGate::Fail("PexaInfo.JoinCluster", "", [] { throw HostCtl::Lib::Pexa::PexaCtlException("busy"); });
    Ref<Kor::TaskInfo> info;
    Begin(krenn)->GetInfo(info);
    ASSERT_TRUE(info->error);
    const std::string& reason = dynamic_cast<const Ardel::Fault::SystemError&>(*info->error).reason;
    for (const std::string& part : {"enabled=True and clusterInfo.uuid=" + kCluster, std::string("busy")}) {
        EXPECT_NE(reason.find(part), std::string::npos) << reason;
    }
    EXPECT_EQ(Update(krenn), "NotSupported");
    EXPECT_EQ(Update(Request(true)), "success");
    EXPECT_EQ(World::Get().Read()->personality, 1U);
    EXPECT_EQ(Update(krenn), "success");
    EXPECT_EQ(World::Get().Read()->personality, 2U);
    EXPECT_EQ(GetCluster(), kCluster);
}

// A storage pool has other deduplication settings. The host needs this one when it returns to disk groups.
TEST_F(UpdateTest, JoiningWithAStoragePoolKeepsANewDeduplicationSettingForDiskGroups) {
    SetHost({"s1", "h1"});
    ChangeHost([](Host& state) { state.switches["IsPexa2GlobalDedupVornelEnabled"] = true; });
    const Ref<ConfigInfoEx> krenn(new ConfigInfoEx);
    krenn->pexaKrennEnabled = true;
    krenn->dataEfficiencyInfo = new Kor::Pexa::DataEfficiencyConfig;
    krenn->dataEfficiencyInfo->dedupEnabled = true;
    for (const bool wasMember : {false, true}) {
        SCOPED_TRACE(wasMember);
        if (wasMember) {
            EXPECT_EQ(Update(Request(true)), "success");
            krenn->enabled.Unset();
        } else {
            krenn->enabled = true;
        }
        CallGate::Fail("PexaInfo.SetDataEfficiencyMode", "",
                       [] { throw HostCtl::Lib::Pexa::PexaCtlException("busy"); });
        EXPECT_EQ(Update(krenn), "SystemError");
        EXPECT_EQ(GetCluster(), wasMember ? kCluster : "");
        EXPECT_EQ(Update(krenn), "success");
        EXPECT_EQ(World::Get().Read()->personality, 2U);
        EXPECT_EQ(World::Get().Read()->settings.dataEfficiencyMode, KelmCtl::Pexa::EFFICIENCY_DEDUP);
        EXPECT_EQ(Update(Request(false, GetCluster())), "success");
        ChangeHost([](Host& state) { state.settings.dataEfficiencyMode = KelmCtl::Pexa::EFFICIENCY_OFF; });
    }
}

TEST_F(UpdateTest, RejoinsTheClusterIfAChangeIsRefusedWhileTheArchitectureChanges) {
    SetHost({"s1", "h1"});
    const Ref<ConfigInfoEx> krenn = Request(true);
    krenn->pexaKrennEnabled = true;
    EXPECT_EQ(Update(krenn), "success");
    ChangeHost([](Host& state) {
        state.mode = "Mode_Storage";
        SimulatedHost::AddDatastore(state, kSharedDatastore);
    });
    const Host prepared = *World::Get().Read();
    const Ref<ConfigInfoEx> groups(new ConfigInfoEx);
    groups->pexaKrennEnabled = false;
    groups->mode = std::string("Mode_None");
    groups->rdmaConfig = new Kor::Pexa::RdmaConfig;
    groups->rdmaConfig->rdmaEnabled = true;
    groups->faultDomainInfo = new ConfigInfo::FaultDomainInfo;
    groups->faultDomainInfo->name = "site-a";
    EncryptionUpdateSpec keys;
    keys.enabled = true;
    keys.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{{.name = "one", .keyProviderId = "kms-a"}};
    keys.kekId = std::string("k1");
    keys.hostKeyId = std::string("h1");
    groups->encryptionInfo = ToEncryptionInfo(keys);
    CallGate::Reset();
    EXPECT_EQ(Update(groups), "success");

    // Refuse each change of the kernel that the update makes while the host is outside its cluster.
    const std::vector<std::string> calls = CallGate::Calls();
    const auto left = std::ranges::find(calls, "PexaInfo.LeaveCluster");
    std::vector<std::string> changes;
    std::copy_if(
        left, std::ranges::find(calls, "PexaInfo.JoinCluster"), std::back_inserter(changes),
        [](const std::string& call) { return call.find(".Set") != call.npos || call.find(".Clear") != call.npos; });
    EXPECT_EQ(std::ranges::count(changes, "PexaInfo.SetRdma"), 1);
    const std::string inCluster = "PexaInfoFaultDomain.SetHostFaultDomain";  // called after the host has rejoined
    changes.push_back(inCluster);
    Pexasvc::FailEachOf(changes, [&](const std::function<void()>& inject) {
        CallGate::Reset();
        ChangeHost([&](Host& state) { state = prepared; });
        Refresh();
        inject();
        EXPECT_EQ(Update(groups), "SystemError");
        EXPECT_EQ(GetCluster(), kCluster);
        EXPECT_EQ(World::Get().Read()->encryption.kekId, "k1");
        if (std::ranges::count(CallGate::Calls(), inCluster) == 0) {
            EXPECT_EQ(World::Get().Read()->settings.datastores, prepared.settings.datastores);
        }
        EXPECT_EQ(Update(groups), "success");
        EXPECT_EQ(World::Get().Read()->personality, 1U);
        EXPECT_TRUE(World::Get().Read()->settings.rdma);
    });
}

TEST_F(UpdateTest, HostAgentGetsTheServerClusterOfAClient) {
    for (const bool isClient : {true, false}) {
        const Ref<ConfigInfoEx> config = Request(false, kOtherCluster);
        config->mode = std::string(isClient ? "Mode_Compute" : "Mode_None");
        EXPECT_EQ(Update(config), "success");
        SimulatedClock::Advance(120 * kSecond);
        const Ref<Ardel::Any> sent = agent->State().updates.at("config.pexaHostConfig");
        EXPECT_EQ(dynamic_cast<ConfigInfo&>(*sent).clusterInfo->uuid.GetValue(), isClient ? kOtherCluster : "");
    }
}

TEST_F(UpdateTest, MountsDatastoresAgainIfOnlySomeCanBeUnmounted) {
    EXPECT_EQ(Update(Request(true)), "success");
    ChangeHost([](Host& state) {
        for (const char* name : {"a", "b"}) {
            SimulatedHost::AddDatastore(
                state,
                {.uuid = SimulatedHost::MakeUuid(name), .name = name, .cluster = kOtherCluster, .personality = 2});
        }
    });
    const std::set<std::string> before = Pexasvc::ListSettings();
    CallGate::Fail("PexaInfoDatastore.ClearDatastoreConfig", "", [] {
        ChangeHost([](Host& state) { SimulatedHost::RemoveDatastore(state, SimulatedHost::MakeUuid("a")); });
        throw HostCtl::Lib::Pexa::PexaCtlException("busy");
    });
    EXPECT_EQ(Update(Request(false)), "SystemError");
    EXPECT_EQ(Pexasvc::ListSettings(), before);
}

// The kernel refuses to end client mode, or to delete the settings of a client. Later, a script ends client mode if
// necessary, and lets the host join a cluster.
TEST_F(UpdateTest, KeepsSettingsForOtherClustersAfterClientModeCouldNotBeEnded) {
    for (const char* refused : {"PexaInfo.ClearComputeMode", "PexaInfo.ListUnicastAgents"}) {
        SCOPED_TRACE(refused);
        ChangeHost([](Host& state) { SimulatedHost::JoinAsClient(state, kOtherCluster); });
        const Ref<ConfigInfoEx> leaving(new ConfigInfoEx);
        leaving->mode = std::string("Mode_None");
        CallGate::Fail(refused, "", [] { throw HostCtl::Lib::Pexa::PexaCtlException("busy"); });
        EXPECT_EQ(Update(leaving), "SystemError");
        ChangeHost([](Host& state) {
            SimulatedHost::LeaveAsClient(state);
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            state.settings.telviSites[kOtherCluster] = "left";
        });
        EXPECT_EQ(Update(new ConfigInfo), "success");
        EXPECT_EQ(World::Get().Read()->settings.telviSites.size(), 1U);
        // The update has deleted the record, so later updates don't delete these settings either.
        ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, kCluster); });
        EXPECT_EQ(Update(new ConfigInfo), "success");
        EXPECT_EQ(World::Get().Read()->settings.telviSites.size(), 1U);
    }
}

TEST_F(UpdateTest, StaysInItsClusterIfStorageModeCannotBeEnded) {
    const Ref<ConfigInfoEx> joining = Request(true);
    joining->pexaKrennEnabled = true;
    SetHost({"s1", "h1"});
    EXPECT_EQ(Update(joining), "success");
    ChangeHost([](Host& state) { state.mode = "Mode_Storage"; });
    const Ref<ConfigInfoEx> leaving = Request(false);
    const Ref<ConfigInfoEx> groups(new ConfigInfoEx);
    groups->pexaKrennEnabled = false;
    for (const Ref<ConfigInfoEx>& config : {leaving, groups}) {
        config->mode = std::string("Mode_None");
        for (const char* refused : {"PexaInfo.SetMode", "PexaInfo.LeaveCluster"}) {
            SCOPED_TRACE(refused);
            CallGate::Fail(refused, "", [] { throw HostCtl::Lib::Pexa::PexaCtlException("busy"); });
            EXPECT_EQ(Update(config), "SystemError");
            EXPECT_EQ(GetCluster(), kCluster);
            EXPECT_EQ(World::Get().Read()->mode, "Mode_Storage");
        }
    }
}

TEST_F(UpdateTest, WaitingUpdateFailsIfTheDaemonStops) {
    ChangeHost([](Host& state) { SimulatedHost::JoinAsClient(state, kOtherCluster); });
    const Ref<Kor::Task> waiting = Begin(Request(true));
    EXPECT_EQ(Pexasvc::Describe(waiting), "running 0");
    provider->Stop();
    EXPECT_EQ(Pexasvc::Describe(waiting), "SystemError");
    EXPECT_EQ(GetCluster(), "");
}

TEST_F(UpdateTest, AppliesTheSettingsOfAClient) {
    const Ref<ConfigInfoEx> config = Request(false, kOtherCluster);
    config->mode = std::string("Mode_Compute");
    config->unmapConfig = new Kor::Pexa::PexaUnmapConfig;
    config->unmapConfig->enable = true;
    config->datastoreInfo = new Kor::Pexa::DatastoreConfig;
    const Ref<Kor::Pexa::RemoteDatastoreConfig> datastore(new Kor::Pexa::RemoteDatastoreConfig);
    datastore->uuid = SimulatedHost::MakeUuid("datastore");
    datastore->name = "shared";
    datastore->clusterUuid = kOtherCluster;
    config->datastoreInfo->GetDatastores()->push_back(datastore.Get());
    for (int i = 0; i < 2; ++i) {  // the second time, the host is already a client
        EXPECT_EQ(Update(config), "success");
        const Host state = *World::Get().Read();
        EXPECT_EQ(state.mode, "Mode_Compute");
        EXPECT_TRUE(state.settings.unmap);
        EXPECT_EQ(state.settings.datastores.size(), 1U);
    }
    config->mode = std::string("Mode_None");
    EXPECT_EQ(Update(config), "success");
    EXPECT_EQ(World::Get().Read()->settings.datastores.size(), 0U);
}

TEST_F(UpdateTest, LeavingDeletesTheSettingsForOtherClusters) {
    for (const bool isClient : {true, false}) {
        SCOPED_TRACE(isClient);
        const std::string& cluster = isClient ? kOtherCluster : kCluster;
        const Ref<ConfigInfoEx> joining = Request(!isClient, cluster);
        const Ref<ConfigInfoEx> leaving = Request(false, cluster);
        if (isClient) joining->mode = std::string("Mode_Compute");
        if (isClient) leaving->mode = std::string("Mode_None");
        EXPECT_EQ(Update(joining), "success");
        ChangeHost([](Host& state) {
            state.agents = {{.node = "b", .type = 3, .address = "10.0.0.1", .cluster = kOtherCluster}};
            state.settings.telviSites[kOtherCluster] = "left";
            state.switches["IsPexaWevraDITVornelEnabled"] = true;
            state.settings.transitEncryption = {
                {.cluster = kCluster, .enabled = true},
                {.cluster = kOtherCluster, .peer = SimulatedHost::SERVER_CLUSTER, .enabled = true},
                {.cluster = kOtherCluster, .peer = SimulatedHost::CLIENT_CLUSTER}};
        });
        // Send back a setting for the other cluster, as API clients do when they return a whole configuration that they
        // have read. It must be ignored.
        const Ref<TransitEncryption::Info> other(new TransitEncryption::Info);
        other->serverClusterUuid = kOtherCluster;
        other->enabled = true;
        leaving->remoteDITInfos = new Ardel::DataArray<TransitEncryption::Info>{other.Get()};
        EXPECT_EQ(Update(leaving), "success");
        EXPECT_TRUE(World::Get().Read()->agents.empty());
        EXPECT_TRUE(World::Get().Read()->settings.telviSites.empty());
        ASSERT_EQ(World::Get().Read()->settings.transitEncryption.size(), 1U)
            << "the setting for the host's own cluster must be kept";
        EXPECT_EQ(World::Get().Read()->settings.transitEncryption.front().cluster, kCluster);
    }
}

/// Runs an update several times, and each time a different one of its platform calls fails. After each run, the task
/// must have ended, and every setting must have either its old or its new value. If the update is then repeated, it
/// must succeed completely.
class UpdateFailures : public UpdateTest {
protected:
    void FailEachCall(const Ref<ConfigInfo>& config, const std::function<void()>& check) {
        const Host prepared = *World::Get().Read();
        const auto prepare = [&] {
            CallGate::Reset();
            ChangeHost([&](Host& state) { state = prepared; });
            Refresh();
            SimulatedClock::Advance(200 * kSecond);
        };
        prepare();
        const std::set<std::string> before = Pexasvc::ListSettings();
        std::set<std::string> after;
        Ref<Kor::Task> task;
        Pexasvc::FailEachCall(
            prepare, [&] { task = Begin(config); },
            [&](bool hasFailure) {
                if (!hasFailure) {
                    EXPECT_EQ(Pexasvc::Describe(task), "success");
                    after = Pexasvc::ListSettings();
                    EXPECT_NE(before, after);
                    return;
                }
                SimulatedClock::Advance(20 * kSecond);  // the provider may have to repeat the call that ends the task
                EXPECT_FALSE(Pexasvc::Describe(task).starts_with("running"));
                Pexasvc::ExpectOldOrNew(before, Pexasvc::ListSettings(), after);
                check();
                EXPECT_EQ(Update(config), "success");
                EXPECT_EQ(Pexasvc::ListSettings(), after) << "after the same update was repeated";
            });
    }
};

TEST_F(UpdateFailures, RecoversFromEachFailureWhileJoining) {
    const Ref<ConfigInfoEx> config = Request(true);
    config->faultDomainInfo = new ConfigInfo::FaultDomainInfo;
    config->faultDomainInfo->name = "site-a";
    config->dataInTransitEncryptionInfo = new TransitEncryption::Info;
    config->dataInTransitEncryptionInfo->enabled = true;
    FailEachCall(config, [] {});
}

TEST_F(UpdateFailures, RecoversFromEachFailureWhileLeaving) {
    EXPECT_EQ(Update(Request(true)), "success");
    const KelmCtl::Pexa::PexaInfoEncrypt& encryption = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()->GetInfoEncrypt();
    encryption.UpdateKms({{.name = "one", .keyProviderId = "kms-a"}}, true);
    HostCtl::Pexa::PexaEncryptionConfig keys;
    encryption.SetKmsClusterId("kms-a", keys);
    encryption.SetKekId("k1", keys);
    encryption.SetEncryptionEnabled(true, false, keys);
    encryption.UpdateEncryptionConfig(keys);
    ChangeHost([](Host& state) {
        state.mode = "Mode_Storage";
        SimulatedHost::AddDatastore(state, kSharedDatastore);
    });
    const std::set<std::string> before = Pexasvc::ListSettings();
    const Ref<ConfigInfoEx> leaving = Request(false);
    leaving->mode = std::string("Mode_None");
    FailEachCall(leaving, [&] {
        if (GetCluster().empty()) return;
        EXPECT_EQ(Pexasvc::ListSettings(), before) << "a member still needs its settings";
    });
}

TEST_F(UpdateFailures, RecoversFromEachFailureWhileLeavingClientMode) {
    ChangeHost([](Host& state) {
        state.switches["IsPexaScClientEnabled"] = state.switches["IsPexaWevraDITVornelEnabled"] = true;
        SimulatedHost::JoinAsClient(state, kOtherCluster);
        SimulatedHost::AddDatastore(state, kSharedDatastore);
        state.stretchedClient = true;
        state.agents = {{.node = "b", .type = 3, .address = "10.0.0.1", .cluster = kOtherCluster}};
        state.settings.telviSites[kOtherCluster] = "left";
        state.settings.transitEncryption = {
            {.cluster = kOtherCluster, .peer = SimulatedHost::SERVER_CLUSTER, .enabled = true}};
    });
    const std::set<std::string> before = Pexasvc::ListSettings();
    const Ref<ConfigInfoEx> leaving(new ConfigInfoEx);
    leaving->mode = std::string("Mode_None");
    FailEachCall(leaving, [&] {
        if (World::Get().Read()->mode == "Mode_None") return;
        EXPECT_EQ(Pexasvc::ListSettings(), before) << "a client still needs its settings";
    });
    EXPECT_FALSE(World::Get().Read()->stretchedClient);
    EXPECT_TRUE(World::Get().Read()->agents.empty());
}

}  // namespace
}  // namespace Hostsvc
