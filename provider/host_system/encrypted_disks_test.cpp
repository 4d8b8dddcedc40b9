// Tests that encrypted disks are mounted after a reboot, even if key servers were unreachable or a change of the keys
// failed.

#include "platform/kernel_control/cluster_entries.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/storage_pool.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/encryption.h"
#include "provider/testing/provider_host.h"

namespace Hostsvc {
namespace {

using HostCtl::Pexa::ClusterKeysInfo;
using HostCtl::Pexa::PexaEncrOperation;
using KelmCtl::Pexa::PexaInfoEncrypt;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "52000000-0000-0000-0000-000000000001";

class EncryptedDisks : public ProviderHost {
protected:
    EncryptedDisks() { SetHost({"s1", "h1", "s2", "h2"}); }
    static void Join(uint32_t personality) {
        ChangeHost([&](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", personality);
        });
    }
    static void SetReachable(const std::string& cluster, bool isReachable) {
        ChangeHost([&](Host& state) { state.keyServers[cluster] = isReachable; });
    }
    /// Returns the disks that the host uses, each with the id of its key or "unmounted". For example, "s1 kms-a/k1; h1
    /// unmounted; " means that s1 is mounted and uses the key k1 of the key servers kms-a.
    static std::string ListDisks() {
        std::string text;
        for (const auto state = World::Get().Read(); const SimulatedHost::Disk& disk : state->disks) {
            if (disk.IsClaimed()) text += disk.name + " " + (disk.mounted ? disk.keyId : "unmounted") + "; ";
        }
        return text;
    }

    /// Returns how many disk groups are mounted. The first number is from the host's configuration, and the second is
    /// from the configuration that the host agent has received.
    std::pair<int, int> CountMounted() const {
        const auto count = [](const Kor::Pexa::Host::ConfigInfo& config) {
            int mounted = 0;
            for (const auto* group : *config.storageInfo->diskMapInfo) mounted += group->isMounted ? 1 : 0;
            return mounted;
        };
        Ref<Kor::Pexa::Host::ConfigInfo> config;
        provider->GetConfig(config, false, false);
        return {count(*config), count(dynamic_cast<Kor::Pexa::Host::ConfigInfo&>(*agent->State().datastoreConfig))};
    }

    static Pexasvc::EncryptionUpdateSpec MakeRequest(const std::string& cluster, const std::string& kekId) {
        Pexasvc::EncryptionUpdateSpec wanted;
        wanted.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{{.name = "one", .keyProviderId = cluster}};
        wanted.kekId = kekId;
        wanted.hostKeyId = "host-" + kekId;
        return wanted;
    }
    /// Changes the key-encryption key (KEK) of a host with disk groups, in the same steps as an update of the
    /// configuration.
    void UseKek(const std::string& cluster, const std::string& kekId) const {
        const auto claim = Pexasvc::GetPexaManagerImpl()->UpdateEncryption(MakeRequest(cluster, kekId));
        Get<HostKey>().EnsureHostCryptoState();
        Get<Claims>().ClaimUnmountedDiskGroup(claim);
    }
    /// Enables encryption. The key-encryption key (KEK) is k1, from the key servers kms-a. Disks of a storage pool use
    /// the data key d1.
    static void Encrypt() {
        const Ref<KelmCtl::Pexa::PexaInfo> kernel = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
        const PexaInfoEncrypt& encrypt = kernel->GetInfoEncrypt();
        const std::vector<HostCtl::Pexa::KmsInfo> servers{{.name = "one", .keyProviderId = "kms-a"}};
        encrypt.UpdateKms(servers, false);
        ClusterKeysInfo keys;
        encrypt.GenerateClusterKeys(kCluster, "k1", "h1", "kms-a", {.servers = servers}, {},
                                    PexaEncrOperation::Enablement, keys);
        encrypt.UpdateEncryptionConfig({.kmsClusterId = "kms-a",
                                        .hostKeyId = keys.hostKeyId,
                                        .kekId = keys.kekId,
                                        .kekVerifier = keys.kekVerifier,
                                        .dekId = "d1",
                                        .wrappedDek = keys.wrappedDek,
                                        .dekVerifier = keys.dekVerifier,
                                        .iv = "iv",
                                        .enabled = true});
    }
};

struct Architecture {
    uint32_t personality;
    const char* disks;
};
class UnreachableKeyServers : public EncryptedDisks, public testing::WithParamInterface<Architecture> {};

TEST_P(UnreachableKeyServers, DelayMountingUntilTheyAreReachableAgain) {
    const auto [personality, disks] = GetParam();
    Join(personality);
    Encrypt();
    ChangeHost([&](Host& state) {
        if (personality == 1) return SimulatedHost::FormatGroup(state, "s1", {"h1", "h2"});
        for (const char* name : {"h1", "h2"}) SimulatedHost::AddToPool(state, name);
    });
    ASSERT_EQ(ListDisks(), disks);

    SetReachable("kms-a", false);
    ChangeHost(SimulatedHost::Reboot);
    Start();
    SimulatedClock::Advance(1000 * kSecond);
    EXPECT_EQ(ListDisks().find("1; "), std::string::npos) << ListDisks();
    SetReachable("kms-a", true);
    SimulatedClock::Advance(128 * kSecond);
    EXPECT_EQ(ListDisks(), disks);
    EXPECT_EQ(HostAgent::GetHostInventory().GetCrypto().keyId, "h1");
}
INSTANTIATE_TEST_SUITE_P(Architectures, UnreachableKeyServers,
                         testing::Values(Architecture{1, "s1 kms-a/k1; h1 kms-a/k1; h2 kms-a/k1; "},
                                         Architecture{2, "h1 d1; h2 d1; "}),
                         [](const auto& info) { return NameArchitecture(info.param.personality); });

TEST_F(EncryptedDisks, FinishesAnEarlierRebuildWhenTheKeyServersAreReachable) {
    Join(1);
    Encrypt();
    RebuiltGroup group{.disks = {{"s1", ""}, {"h1", ""}, {"h2", ""}}};
    const Ref<RebuildRecords> earlier(new RebuildRecords(Welmo::Service::Logger::sDefaultLogger));
    earlier->Add(group);  // the group itself doesn't exist, so its disks are unused
    SetReachable("kms-a", false);
    ChangeHost(SimulatedHost::Reboot);
    Start();
    SimulatedClock::Advance(1000 * kSecond);
    EXPECT_EQ(ListDisks(), "");
    SetReachable("kms-a", true);
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h2"); });
    SimulatedClock::Advance(15 * kSecond);
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h2"); });
    SimulatedClock::Advance(15 * kSecond);
    EXPECT_EQ(ListDisks(), "s1 kms-a/k1; h1 kms-a/k1; h2 kms-a/k1; ");
    const Ref<RebuildRecords> later(new RebuildRecords(Welmo::Service::Logger::sDefaultLogger));
    EXPECT_TRUE(later->ReadEarlier().empty());
}

TEST_F(EncryptedDisks, RebuildKeepsTheGroupIfTheKeysToCreateItAreUnavailable) {
    Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
    Join(1);
    Encrypt();
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s1", {"h1"}); });
    SetReachable("kms-a", false);
    ChangeHost(SimulatedHost::Reboot);
    Start();
    const auto rebuild = [&] {
        provider->RebuildDiskGroup("evacuateAllData", {}, "s1", "", "", Pexasvc::NewTask("rebuild").Get(), "User");
    };
    const auto expectRefusal = [&](const char* when) {
        SCOPED_TRACE(when);
        try {
            rebuild();
            ADD_FAILURE();
        } catch (const Kor::Fault::PexaFault::Exception& e) {
            const std::string message = e.GetFault()->faultMessages->front()->message.GetValue();
            EXPECT_TRUE(message.ends_with("key servers of kms-a")) << message;
        }
        EXPECT_EQ(ListDisks(), "s1 unmounted; h1 unmounted; ");
    };
    expectRefusal("the host key is unavailable");
    ChangeHost([](Host& state) { state.cldx = true; });
    expectRefusal("the host needs no host key, but the KEK is unavailable");
    ChangeHost([](Host& state) { state.trovek = true; });
    expectRefusal("the KEK is missing, and the host can't fetch it itself");
    ChangeHost([](Host& state) { state.cldx = state.trovek = false; });
    SetReachable("kms-a", true);
    CallGate::Fail("PexaInfoEncrypt.CheckAndLoadKeys", "", [] { SetReachable("kms-a", false); });
    expectRefusal("the key servers became unreachable after the host key was loaded");
    ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, ""); });
    expectRefusal("the host is outside any cluster");

    SetReachable("kms-a", true);
    ChangeHost([](Host& state) {
        for (SimulatedHost::Disk& disk : state.disks) disk.keyId = disk.IsClaimed() ? "kms-lost/k0" : "";
    });
    rebuild();
    EXPECT_EQ(ListDisks(), "s1 kms-a/k1; h1 kms-a/k1; ");
    SetReachable("kms-a", false);
    rebuild();  // uses the cached KEK
    EXPECT_EQ(ListDisks(), "s1 kms-a/k1; h1 kms-a/k1; ");
}

// Changes the key-encryption key (KEK) several times, and each time a different one of the platform calls fails. After
// each failure, all disk groups must be mounted after a reboot, and repeating the change must complete it.
TEST_F(EncryptedDisks, MountsAllGroupsAfterAFailedChangeOfTheKek) {
    Join(1);
    Start();
    UseKek("kms-a", "k1");
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s1", {"h1"}); });
    SimulatedClock::Advance(300 * kSecond);
    const Host fresh = *World::Get().Read();
    const auto change = [&] {
        try {
            UseKek("kms-b", "k2");
        } catch (const std::exception&) {
            // The change may fail. The test checks the resulting state of the disks.
        }
        SimulatedClock::Advance(30 * kSecond);
    };
    const auto reboot = [&] {
        ChangeHost(SimulatedHost::Reboot);
        Get<Claims>().ClaimUnmountedDiskGroup({});
        SimulatedClock::Advance(kSecond);
        return ListDisks();
    };
    CallGate::Reset();
    change();
    const std::vector<std::string> calls = CallGate::Calls();
    const SimulatedHost::Encryption after = World::Get().Read()->encryption;
    ASSERT_EQ(ListDisks(), "s1 kms-b/k2; h1 kms-b/k2; ");
    Pexasvc::FailEachOf(calls, [&](const std::function<void()>& inject) {
        ChangeHost([&](Host& state) { state = fresh; });
        CallGate::Reset();
        inject();
        change();
        CallGate::Reset();
        const Host left = *World::Get().Read();
        EXPECT_EQ(reboot().find("unmounted"), std::string::npos) << ListDisks();

        ChangeHost([&](Host& state) { state = left; });
        change();
        EXPECT_EQ(World::Get().Read()->encryption, after);
        SetReachable("kms-a", false);
        EXPECT_EQ(reboot(), "s1 kms-b/k2; h1 kms-b/k2; ");
    });
}

TEST_F(EncryptedDisks, CapacityIncludesUnencryptedDisksOnlyInAnUnencryptedCluster) {
    Join(1);
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s1", {"h1"}); });
    Encrypt();
    const auto setEncrypted = [](bool isEncrypted) {
        ChangeHost([&](Host& state) { state.switches["PexaIsEncryptedCluster"] = isEncrypted; });
    };
    setEncrypted(true);
    const auto getCapacity = [] {
        std::uint64_t total = 0;
        std::uint64_t unused[4];
        KelmCtl::Pexa::PexaUtil::GetCapacityFromQUILM({}, total, unused[0], unused[1], unused[2], unused[3]);
        return total;
    };
    Start();
    EXPECT_EQ(getCapacity(), 0U);
    setEncrypted(false);
    const Ref<Kor::Pexa::Host::ConfigInfoEx> config(new Kor::Pexa::Host::ConfigInfoEx);
    config->encryptionInfo = new Kor::Pexa::Host::EncryptionInfo;
    config->encryptionInfo->enabled = false;
    {
        const ProviderGuard guard(provider);
        Get<EncryptionUpdate>().ReconfigureEncryption(true, 0, *config);
    }
    SimulatedClock::Settle();
    EXPECT_GT(getCapacity(), 0U);

    // The storage kernel may report that the cluster is now encrypted or unencrypted long after this host was updated.
    // The capacity must change then, too.
    setEncrypted(true);
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(getCapacity(), 0U);
    setEncrypted(false);
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_GT(getCapacity(), 0U);
}

// The disk s2 is missing while the key-encryption key (KEK) changes. When s2 returns, its disk group still needs the
// old KEK, but the old key servers are unreachable.
TEST_F(EncryptedDisks, MountsOtherGroupsIfTheKeyOfOneIsUnavailable) {
    Join(1);
    (void)backend->UpdateEncryption(MakeRequest("kms-a", "k1"));
    ChangeHost([](Host& state) {
        SimulatedHost::FormatGroup(state, "s1", {"h1"});
        SimulatedHost::FormatGroup(state, "s2", {"h2"});
        SimulatedHost::PullDisk(state, "s2");
    });
    EXPECT_FALSE(backend->RunEncryptionPostCheck(backend->UpdateEncryption(MakeRequest("kms-b", "k2")), true));
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "s2"); });
    SetReachable("kms-a", false);
    SetReachable("kms-b", false);
    ChangeHost(SimulatedHost::Reboot);
    Start();
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(CountMounted(), std::pair(0, 0));
    SetReachable("kms-b", true);
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(ListDisks(), "s1 kms-b/k2; h1 kms-b/k2; s2 unmounted; h2 unmounted; ");
    EXPECT_EQ(CountMounted(), std::pair(1, 1));
    SetReachable("kms-a", true);
    SimulatedClock::Advance(128 * kSecond);
    EXPECT_EQ(ListDisks(), "s1 kms-b/k2; h1 kms-b/k2; s2 kms-b/k2; h2 kms-b/k2; ");
    EXPECT_EQ(CountMounted(), std::pair(2, 2));
}

// The disk group of s2 has lost its cache disk, so it can't be mounted. Mounting takes long because a disk is being
// evacuated. Meanwhile, the key-encryption key (KEK) changes.
TEST_F(EncryptedDisks, HealthyGroupsGetANewKekWhileAnotherGroupCannotBeMounted) {
    Join(1);
    Start();
    UseKek("kms-a", "k1");
    SimulatedClock::Settle();
    ChangeHost([](Host& state) {
        SimulatedHost::FormatGroup(state, "s1", {"h1"});
        SimulatedHost::FormatGroup(state, "s2", {"h2"});
        SimulatedHost::PullDisk(state, "s2");
    });
    const char* const mount = "PexaInfoDisk.ClaimUnmountedDiskgroup";
    CallGate::Hold(mount);
    Get<Claims>().ClaimUnmountedDiskGroup({});
    SimulatedClock::Settle();
    UseKek("kms-a", "k2");
    CallGate::Release(mount);
    SimulatedClock::Settle();
    EXPECT_EQ(ListDisks(), "s1 kms-a/k2; h1 kms-a/k2; s2 unmounted; h2 unmounted; ");
}

TEST_F(EncryptedDisks, AHostThatLeavesItsClusterForgetsTheClustersKeys) {
    Start();
    const auto expectForgottenAfterLeaving = [&] {
        EXPECT_EQ(World::Get().Read()->cached.keys.size(), 2U);
        const Ref<Kor::Pexa::Host::ConfigInfo> config(new Kor::Pexa::Host::ConfigInfo);
        config->enabled = false;
        const Ref<Kor::Task> task = Pexasvc::NewTask("leave");
        provider->Update(config, {}, task);
        EXPECT_EQ(Pexasvc::Describe(task), "success");
        EXPECT_EQ(World::Get().Read()->cached.keys, std::set<std::string>());
    };
    Join(1);
    UseKek("kms-a", "k1");
    ChangeHost([](Host& state) {
        SimulatedHost::FormatGroup(state, "s1", {"h1"});
        SimulatedHost::PullDisk(state, "s1");
    });
    UseKek("kms-a", "k2");  // the group of s1 still needs k1
    SimulatedClock::Settle();
    expectForgottenAfterLeaving();

    SetHost({"h1"});
    Join(2);
    Encrypt();
    EXPECT_TRUE(KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()->GetInfoEncrypt().CheckAndLoadKeysPexa2());
    expectForgottenAfterLeaving();
}

// An earlier daemon has enabled encryption, but exited before it encrypted the disks of the storage pool.
TEST_F(EncryptedDisks, EncryptsTheStoragePoolAtStartup) {
    Join(2);
    ChangeHost([](Host& state) { SimulatedHost::AddToPool(state, "h1"); });
    Encrypt();
    ASSERT_EQ(ListDisks(), "h1 ; ");
    Start();
    EXPECT_EQ(ListDisks(), "h1 d1; ");
}

// An earlier daemon has set a new key-encryption key (KEK), but exited before it encrypted the keys of the disk groups
// with the new KEK.
TEST_F(EncryptedDisks, FinishesAnInterruptedChangeOfTheKekAtStartup) {
    Join(1);
    (void)backend->UpdateEncryption(MakeRequest("kms-a", "k1"));
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s1", {"h1"}); });
    (void)backend->UpdateEncryption(MakeRequest("kms-b", "k2"));
    ASSERT_EQ(ListDisks(), "s1 kms-a/k1; h1 kms-a/k1; ");
    Start();
    EXPECT_EQ(ListDisks(), "s1 kms-b/k2; h1 kms-b/k2; ");
}

}  // namespace
}  // namespace Hostsvc
