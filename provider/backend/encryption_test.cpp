#include "provider/backend/key_servers.h"

#include <gmock/gmock.h>

#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/encryption.h"
#include "provider/testing/host.h"

namespace Pexasvc {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using SimulatedHost::Host;
using SimulatedHost::World;
using testing::ElementsAre;
using testing::HasSubstr;
using Welmo::CallGate;
using Welmo::System::Thread;
using Welmo::Test::SimulatedClock;

/// A host that is in a cluster and has six unused disks. "kms-a" and "kms-b" are clusters of key servers.
class EncryptionTest : public BackendTest {
protected:
    EncryptionTest() {
        SetHost({"s1", "h1", "s2", "h2", "s3", "h3"});
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, "52000000-0000-0000-0000-000000000001", SimulatedHost::DATA_NODE, "", 1);
        });
    }

    static EncryptionUpdateSpec MakeRequest(const std::string& cluster, const std::string& kekId) {
        EncryptionUpdateSpec wanted;
        wanted.enabled = true;
        wanted.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{{.name = "one", .keyProviderId = cluster}};
        wanted.kekId = kekId;
        wanted.hostKeyId.SetValue("h1");
        return wanted;
    }
    /// Adds a client key and certificates to the request. All of them contain `name`.
    static EncryptionUpdateSpec WithAccess(EncryptionUpdateSpec wanted, const std::string& name) {
        wanted.clientKey = "key " + name;
        wanted.clientCert = "certificate " + name;
        wanted.kmsServerCerts = std::vector<std::string>{"root " + name};
        return wanted;
    }
    /// Returns the request with other key servers: only one of kms-a, which has this address.
    static EncryptionUpdateSpec WithAddress(EncryptionUpdateSpec wanted, const std::string& address) {
        wanted.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{{.keyProviderId = "kms-a", .address = address}};
        return wanted;
    }
    static EncryptionUpdateSpec MakeDisableRequest(const Welmo::Optional<bool>& changing) {
        EncryptionUpdateSpec wanted;
        wanted.enabled = false;
        wanted.changing = changing;
        return wanted;
    }
    /// Changes the encryption settings. Then runs the post check until it succeeds, but at most three times.
    void Update(const EncryptionUpdateSpec& wanted) {
        const ClaimUnmountedDGReq claim = backend->UpdateEncryption(wanted);
        for (int i = 0; i < 3 && claim.encPostCheck && !backend->RunEncryptionPostCheck(claim, true); ++i) {
        }
    }
    /// Returns the reason why the update is refused, and checks that it changed nothing. Returns an empty string if the
    /// update succeeds.
    std::string GetRefusal(const EncryptionUpdateSpec& wanted) {
        const Host before = *World::Get().Read();
        try {
            Update(wanted);
        } catch (const PexaCtlException& e) {
            EXPECT_EQ(*World::Get().Read(), before);
            return e.GetMessage();
        }
        return "";
    }
    /// Mounts the disk groups, and then runs the post check.
    bool Claim() { return backend->RunEncryptionPostCheck({}, backend->ClaimUnmountedDiskgroup()); }
    void RestartDaemon() { backend = new PexaManagerImpl(KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()); }
    static void Format(const std::string& cacheDisk, const std::string& capacityDisk) {
        ChangeHost([&](Host& state) { SimulatedHost::FormatGroup(state, cacheDisk, {capacityDisk}); });
    }
    static void SetReachable(const std::string& cluster, bool isReachable) {
        ChangeHost([&](Host& state) { state.keyServers[cluster] = isReachable; });
    }
    static std::string GetKey(const std::string& disk) {
        return SimulatedHost::FindDisk(*World::Get().Read(), disk)->keyId;
    }
    /// Restarts the host, mounts its disk groups, and returns them as Groups() does.
    std::string Reboot() {
        ChangeHost(SimulatedHost::Reboot);
        backend->ClaimUnmountedDiskgroup();
        return Groups();
    }
};

TEST_F(EncryptionTest, ReplacesTheKekAndItsKeyServers) {
    Update(MakeRequest("kms-a", "k1"));
    Format("s1", "h1");
    const ClaimUnmountedDGReq claim = backend->UpdateEncryption(MakeRequest("kms-b", "k2"));
    EXPECT_TRUE(claim.encPostCheck && claim.keyChanged && !claim.deepRekey);
    EXPECT_EQ(claim.oldKeyId, "kms-a/k1");
    EXPECT_THAT(claim.oldKmsIds, ElementsAre("kms-a"));
    EXPECT_EQ(GetKey("h1"), "kms-a/k1");
    EXPECT_TRUE(backend->RunEncryptionPostCheck(claim, true));
    EXPECT_EQ(GetKey("h1"), "kms-b/k2");
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre("kms-b/k2"));
    EXPECT_EQ(World::Get().Read()->encryption.servers.size(), 1U);
    SetReachable("kms-a", false);
    EXPECT_EQ(Reboot(), "s1: h1");

    // An update that changes no key works while the key servers are unreachable. After that, one update changes both
    // the KEK and the generation of the data keys.
    SetReachable("kms-b", false);
    EXPECT_FALSE(backend->UpdateEncryption(MakeRequest("kms-b", "k2")).keyChanged);
    SetReachable("kms-b", true);
    EncryptionUpdateSpec both = MakeRequest("kms-b", "k3");
    both.dekGenerationId = 7;
    Update(both);
    EXPECT_EQ(GetKey("h1"), "kms-b/k3");
    EXPECT_EQ(World::Get().Read()->encryption.dekGenerationId, 7U);
}

// The post check of the first change never runs, because a later request has replaced it.
TEST_F(EncryptionTest, RemovesAllReplacedKeksFromTheKeyCache) {
    Update(MakeRequest("kms-a", "k1"));
    Format("s1", "h1");
    Format("s2", "h2");
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "s2"); });
    (void)backend->UpdateEncryption(MakeRequest("kms-a", "k2"));
    Update(MakeRequest("kms-a", "k3"));
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre("kms-a/k1", "kms-a/k3")) << "s2 still needs k1";
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "s2"); });
    EXPECT_TRUE(Claim());
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre("kms-a/k3"));
    CallGate::Reset();
    Update(MakeRequest("kms-a", "k3"));
    EXPECT_EQ(std::ranges::count(CallGate::Calls(), "PexaInfoEncrypt.TryRemoveKeyFromKeyCache"), 0)
        << "the configured KEK is still in use";

    // Disk groups keep their KEK until encryption is turned off completely.
    Update(MakeDisableRequest(true));
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre("kms-a/k3"));
    ChangeHost([](Host& state) {
        SimulatedHost::RemoveGroup(state, "s1");
        SimulatedHost::RemoveGroup(state, "s2");
    });
    Update(MakeDisableRequest(false));
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre());
}

TEST_F(EncryptionTest, RemovesAReplacedKekThatALostGroupNeedsUntilAfterARestart) {
    Update(MakeRequest("kms-a", "k1"));
    Format("s1", "h1");
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "s1"); });
    Update(MakeRequest("kms-a", "k2"));
    RestartDaemon();
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "s1"); });
    EXPECT_TRUE(Claim());
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre("kms-a/k2"));
}

TEST_F(EncryptionTest, KeepsTheOldKekWhileTheNewOneIsUnavailable) {
    Update(WithAccess(MakeRequest("kms-a", "k1"), "a"));
    Format("s1", "h1");
    SetReachable("kms-b", false);
    EXPECT_THAT(GetRefusal(WithAccess(MakeRequest("kms-b", "k2"), "b")), HasSubstr("can't be reached"));
    EXPECT_EQ(backend->GetEncryptionInfo(true).clientKey.GetValue(), "key a");
    EXPECT_EQ(backend->GetEncryptionInfo(false).kmsList.GetValue().front().keyProviderId, "kms-a");
    Format("s2", "h2");
    EXPECT_EQ(Reboot(), "s1: h1; s2: h2");

    SetReachable("kms-b", true);
    Update(MakeRequest("kms-b", "k2"));
    SetReachable("kms-a", false);
    EXPECT_EQ(Reboot(), "s1: h1; s2: h2");

    // A request without key servers uses the current ones.
    EncryptionUpdateSpec keyOnly;
    keyOnly.kekId.SetValue("k3");
    Update(keyOnly);
    EXPECT_EQ(GetKey("h2"), "kms-b/k3");
}

/// The kernel lists replaced key servers, or names them only in the call that replaces them.
class ReplacedKeyServers : public EncryptionTest, public testing::WithParamInterface<bool> {
protected:
    ReplacedKeyServers() {
        ChangeHost([](Host& state) { state.hidesOldKeyServers = GetParam(); });
        Update(MakeRequest("kms-a", "k1"));
        for (const char* number : {"1", "2", "3"}) Format(std::string("s") + number, std::string("h") + number);
    }
    /// Changes the encryption settings, and returns the message of FindNeedForOldKeyServers().
    std::string Request(const std::string& cluster, const std::string& kekId) {
        (void)backend->UpdateEncryption(MakeRequest(cluster, kekId));
        return backend->FindNeedForOldKeyServers();
    }
    static std::string Need(const std::string& clusters) {
        return "Some disk groups may not be encrypted with the new key yet. They still need the key servers of " +
               clusters;
    }
    static size_t CountKeyServers() { return World::Get().Read()->encryption.servers.size(); }
};
INSTANTIATE_TEST_SUITE_P(Kernels, ReplacedKeyServers, testing::Bool(),
                         [](const auto& info) { return info.param ? "NamesThemOnce" : "ListsThem"; });

TEST_P(ReplacedKeyServers, AreKeptWhileAGroupNeedsThem) {
    ChangeHost([](Host& state) {
        SimulatedHost::PullDisk(state, "h2");
        SimulatedHost::UnmountGroup(state, "s3");
    });
    EXPECT_EQ(Request("kms-b", "k2"), Need("kms-a"));
    EXPECT_FALSE(Claim());
    EXPECT_EQ(Request("kms-b", "k2"), Need("kms-a"));
    RestartDaemon();
    EXPECT_EQ(Request("kms-b", "k2"), Need("kms-a"));
    const char* const rewrap = "PexaInfoEncrypt.ShallowRekey";
    CallGate::Hold(rewrap);
    {
        const Thread changing("changing", [&] { EXPECT_FALSE(backend->RunEncryptionPostCheck({}, true)); });
        SimulatedClock::Settle();
        std::string need;
        const Thread asking("asking", [&] { need = backend->FindNeedForOldKeyServers(); });
        SimulatedClock::Advance(5'000'000);
        EXPECT_EQ(need, Need("kms-a"));
        CallGate::Release(rewrap);
    }
    EXPECT_EQ(backend->GetEncryptionInfo(false).kmsList.GetValue().size(), 1U) << "clients don't see the old servers";
    CallGate::Fail("PexaInfoEncrypt.FetchKeyFromKms", "", [] { throw PexaCtlException("refused"); });
    EXPECT_THROW(Request("kms-a", "k3"), PexaCtlException);
    EXPECT_EQ(CountKeyServers(), 2U) << "a failed change to the old key servers must not remove them";

    ChangeHost([](Host& state) {
        SimulatedHost::ReturnDisk(state, "h2");
        SimulatedHost::RestampGroup(state, "s3");
    });
    EXPECT_TRUE(Claim());
    EXPECT_EQ(CountKeyServers(), 1U);
    EXPECT_EQ(Request("kms-b", "k2"), "");
    EXPECT_EQ(Reboot(), "s1: h1; s2: h2; s3: h3");
}

// A long operation, such as the evacuation of a disk, begins after all disk groups have got the new key. Until it ends,
// the old key servers can't be removed.
TEST_P(ReplacedKeyServers, DontAffectUpdatesAfterAllGroupsHaveTheNewKey) {
    EXPECT_EQ(Request("kms-b", "k2"), "");
    EXPECT_EQ(CountKeyServers(), 2U) << "they are removed only after unmounted groups have been mounted";
    const char* const longOperation = "PexaInfo.IsAutoMountRequired";
    CallGate::Hold(longOperation);
    {
        const Thread evacuating("evacuating", [&] { backend->ClaimUnmountedDiskgroup(); });
        SimulatedClock::Settle();
        EXPECT_EQ(Request("kms-b", "k2"), "");
        CallGate::Release(longOperation);
    }
    EXPECT_FALSE(backend->RunEncryptionPostCheck({}, false));
    EXPECT_EQ(CountKeyServers(), 2U) << "not all groups could be mounted";
    EXPECT_TRUE(Claim());
    EXPECT_EQ(CountKeyServers(), 1U);
}

TEST_P(ReplacedKeyServers, AreNamedOnlyIfAGroupNeedsThem) {
    const Host before = *World::Get().Read();
    for (const char* call : {"PexaInfoEncrypt.TryRemoveKeyFromKeyCache", "PexaInfoEncrypt.ClearOldEncryptionConfig",
                             "SettingStore.DeleteObjects"}) {
        SCOPED_TRACE(call);
        ChangeHost([&](Host& state) { state = before; });
        CallGate::Fail(call, "", [] { throw PexaCtlException("refused"); }, 0, 1000);
        EXPECT_EQ(Request("kms-b", "k2"), "");
        Claim();
        RestartDaemon();
        ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h2"); });
        EXPECT_EQ(Request("kms-c", "k3"), Need("kms-b"));
        CallGate::Reset();
        ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h2"); });
        EXPECT_TRUE(Claim());
        EXPECT_EQ(CountKeyServers(), 1U);
    }
}

TEST_P(ReplacedKeyServers, AreKeptEvenIfTheConfigurationStoreFailsOnce) {
    const Host before = *World::Get().Read();
    for (const char* call : {"SettingStore.SetObject", "SettingStore.GetObjects"}) {
        SCOPED_TRACE(call);
        ChangeHost([&](Host& state) {
            state = before;
            SimulatedHost::PullDisk(state, "h2");
        });
        const auto refuse = [] { throw std::runtime_error("database is locked"); };
        if (call == std::string_view("SettingStore.SetObject")) CallGate::Fail(call, "", refuse);
        EXPECT_EQ(Request("kms-b", "k2"), Need("kms-a"));
        EXPECT_FALSE(Claim());
        RestartDaemon();
        if (call == std::string_view("SettingStore.GetObjects")) CallGate::Fail(call, "", refuse);
        EXPECT_FALSE(Claim());
        EXPECT_EQ(Request("kms-b", "k2"), Need("kms-a"));
        EXPECT_EQ(CountKeyServers(), 2U);
        ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h2"); });
        EXPECT_TRUE(Claim());
    }
}

TEST_F(EncryptionTest, KeepsOldKeyServersThatTheKernelListsEvenWithoutARecord) {
    Update(MakeRequest("kms-a", "k1"));
    Format("s1", "h1");
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h1"); });
    CallGate::Fail("SettingStore.SetObject", "", [] { throw std::runtime_error("database is locked"); }, 0, 1000);
    Update(MakeRequest("kms-b", "k2"));
    RestartDaemon();
    EXPECT_FALSE(Claim());
    EXPECT_THAT(backend->FindNeedForOldKeyServers(), HasSubstr("need the key servers of kms-a"));
}

// While the disk groups get the keys of kms-b, kms-a is configured again for a moment.
TEST_P(ReplacedKeyServers, AreKeptIfTheyWereConfiguredInBetween) {
    const ClaimUnmountedDGReq first = backend->UpdateEncryption(MakeRequest("kms-b", "k2"));
    const char* const rewrap = "PexaInfoEncrypt.ShallowRekey";
    const char* const write = "PexaInfoEncrypt.UpdateEncryptionConfig";
    CallGate::Hold(rewrap);
    {
        const Thread claiming("claiming", [&] { EXPECT_FALSE(backend->RunEncryptionPostCheck(first, true)); });
        SimulatedClock::Settle();
        (void)backend->UpdateEncryption(MakeRequest("kms-a", "k1"));
        CallGate::Hold(write);
        const Thread updating("updating", [&] { (void)backend->UpdateEncryption(MakeRequest("kms-b", "k2")); });
        SimulatedClock::Settle();
        CallGate::Release(rewrap);
        SimulatedClock::Settle();
        CallGate::Release(write);
    }
    EXPECT_EQ(GetKey("h1"), "kms-a/k1");
    EXPECT_EQ(Reboot(), "s1: h1; s2: h2; s3: h3");
}

// The post check of the first change runs while the second change configures the old key servers again. The check must
// not remove these servers.
TEST_F(EncryptionTest, KeepsOldKeyServersThatAreConfiguredAgain) {
    Update(MakeRequest("kms-a", "k1"));
    Format("s1", "h1");
    const ClaimUnmountedDGReq first = backend->UpdateEncryption(MakeRequest("kms-b", "k2"));
    const char* const write = "PexaInfoEncrypt.UpdateEncryptionConfig";
    CallGate::Hold(write);
    ClaimUnmountedDGReq second;
    {
        const Thread updating("updating", [&] { second = backend->UpdateEncryption(MakeRequest("kms-a", "k1")); });
        SimulatedClock::Settle();
        const Thread claiming("claiming", [&] { EXPECT_TRUE(backend->RunEncryptionPostCheck(first, true)); });
        SimulatedClock::Settle();
        CallGate::Release(write);
    }
    EXPECT_TRUE(backend->RunEncryptionPostCheck(second, true));
    EXPECT_EQ(GetKey("h1"), "kms-a/k1");
    EXPECT_EQ(Reboot(), "s1: h1");
}

TEST_F(EncryptionTest, KeepsAllGroupsWhenEncryptionIsTurnedOff) {
    Update(MakeRequest("kms-a", "k1"));
    Format("s1", "h1");
    EXPECT_THAT(GetRefusal(MakeDisableRequest({})), HasSubstr("still encrypted"));
    EXPECT_EQ(Reboot(), "s1: h1");

    Update(MakeDisableRequest(true));
    EXPECT_TRUE(World::Get().Read()->encryption.changing);
    Format("s2", "h2");
    EXPECT_EQ(GetKey("h2"), "");
    EXPECT_EQ(Reboot(), "s1: h1; s2: h2");

    // A client may send back the settings that it has read, or send a new address of the key servers.
    EncryptionUpdateSpec same = backend->GetEncryptionInfo(false);
    same.kmsList.Unset();
    const Host before = *World::Get().Read();
    Update(same);
    Update(MakeDisableRequest({}));
    EXPECT_EQ(*World::Get().Read(), before);
    Update(WithAddress(same, "10.0.0.2"));
    EXPECT_EQ(World::Get().Read()->encryption.servers.front().address, "10.0.0.2");
    EncryptionUpdateSpec others = MakeRequest("kms-b", "k2");
    others.enabled = false;
    others.changing = true;
    EXPECT_THAT(GetRefusal(others), HasSubstr("need the key servers of kms-a"));
    SetReachable("kms-a", false);
    EXPECT_THAT(GetRefusal(WithAddress(MakeRequest("kms-a", "k2"), "10.0.0.3")), HasSubstr("can't be reached"));
    SetReachable("kms-a", true);
    EXPECT_THAT(GetRefusal(MakeDisableRequest(false)), HasSubstr("still encrypted"));
    EXPECT_EQ(Reboot(), "s1: h1; s2: h2");

    // If encryption is turned on again, the old group gets the new KEK, too.
    Update(MakeRequest("kms-b", "k2"));
    EXPECT_EQ(GetKey("h1"), "kms-b/k2");

    Update(MakeDisableRequest(true));
    ChangeHost([](Host& state) { SimulatedHost::RemoveGroup(state, "s1"); });
    Update(MakeDisableRequest(false));
    EXPECT_EQ(World::Get().Read()->encryption, SimulatedHost::Encryption());

    EncryptionUpdateSpec erasing = MakeDisableRequest(false);
    erasing.eraseDisksBeforeUse = true;
    Update(erasing);
    EXPECT_TRUE(World::Get().Read()->eraseBeforeUse);
}

// A cluster that is turning encryption off sends its settings to all hosts, including those that were never encrypted.
TEST_F(EncryptionTest, AcceptsOtherKeyServersWhileTurningOffIfNoGroupNeedsTheOldOnes) {
    EncryptionUpdateSpec turningOff = MakeRequest("kms-b", "k2");
    turningOff.enabled = false;
    turningOff.changing = true;
    Format("s1", "h1");
    Update(MakeDisableRequest(true));
    EXPECT_EQ(GetRefusal(turningOff), "") << "the host never had key servers";
    EXPECT_EQ(World::Get().Read()->encryption.servers.size(), 1U);
    Update(MakeDisableRequest(false));
    ChangeHost([](Host& state) { state.encryption.servers = {{"kms-a"}}; });
    EXPECT_EQ(GetRefusal(turningOff), "") << "encryption was off, but the kernel still knew its key servers";
    Update(MakeDisableRequest(false));

    ChangeHost([](Host& state) { SimulatedHost::RemoveGroup(state, "s1"); });
    Update(MakeRequest("kms-a", "k1"));
    EXPECT_EQ(GetRefusal(turningOff), "") << "the host has no disk groups";
}

// The daemon is killed while encryption is turned on again with other key servers. The disk groups still need the key
// servers from before encryption was turned off, and their certificates.
TEST_F(EncryptionTest, KeepsTheCertificatesOfOldKeyServersUntilTheNewOnesAreConfigured) {
    Update(WithAccess(MakeRequest("kms-a", "k1"), "a"));
    Format("s1", "h1");
    Update(MakeDisableRequest(true));
    for (int kills = 0; kills < 2; ++kills) {
        Host killed;
        CallGate::Fail("PexaInfoEncrypt.UpdateEncryptionConfig", "", [&] { killed = *World::Get().Read(); });
        Update(WithAccess(MakeRequest("kms-b", "k2"), "b"));
        EXPECT_THAT(World::Get().Read()->encryption.serverCerts, ElementsAre("root b"));
        SimulatedHost::RestoreCerts(killed.encryption);  // the kernel does this when the daemon starts again
        EXPECT_THAT(killed.encryption.serverCerts, ElementsAre("root a"));
        EXPECT_EQ(killed.encryption.clientCert, "certificate a");
        ChangeHost([&](Host& state) { state = killed; });
    }
}

TEST_F(EncryptionTest, RejectsIncompleteRequests) {
    const auto with = [](const auto& change) {
        EncryptionUpdateSpec wanted = MakeRequest("kms-a", "k1");
        change(wanted);
        return wanted;
    };
    struct Case {
        const char* reason;
        EncryptionUpdateSpec wanted;
    };
    for (const Case& c : {
             Case{"No KMS in the cluster", with([](auto& w) { w.kmsList = std::vector<HostCtl::Pexa::KmsInfo>(); })},
             Case{"Empty KMS cluster ID", MakeRequest("", "k1")},
             Case{"Found KMS from different clusters", with([](auto& w) {
                      w.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{{.keyProviderId = "a"}, {.keyProviderId = "b"}};
                  })},
             Case{"Empty KEK ID", MakeRequest("kms-a", "")},
             Case{"Empty host key ID", with([](auto& w) { w.hostKeyId.SetValue(""); })},
             // The next three are refused because the host has no earlier settings that could replace the missing ones.
             Case{"Empty KMS cluster ID", with([](auto& w) { w.kmsList = {}; })},
             Case{"Empty KEK ID", with([](auto& w) { w.kekId = {}; })},
             Case{"Empty host key ID", with([](auto& w) { w.hostKeyId = {}; })},
             Case{"Empty KMS CA cert", with([](auto& w) { w.kmsServerCerts = std::vector<std::string>{"one", ""}; })},
         }) {
        EXPECT_EQ(GetRefusal(c.wanted), c.reason);
    }
    ChangeHost([](Host& state) { state.trovek = state.trustedKeyProvider = true; });
    EXPECT_THAT(GetRefusal(MakeRequest("kms-a", "k1")), HasSubstr("Trusted Key Provider is not supported"));
}

// With the key-management exchange (Trovek), the host doesn't fetch keys from the key servers itself, so this works
// while they are unreachable.
TEST_F(EncryptionTest, HostKeyIdContainsTheKeyServersIfTrovekProvidesTheKeys) {
    ChangeHost([](Host& state) { state.trovek = true; });
    SetReachable("kms-a", false);
    Update(MakeRequest("kms-a", "k1"));
    EXPECT_EQ(World::Get().Read()->encryption.hostKeyId, "kms-a/h1");
    EncryptionUpdateSpec keyOnly;
    keyOnly.hostKeyId.SetValue("h2");
    Update(keyOnly);
    EXPECT_EQ(World::Get().Read()->encryption.hostKeyId, "kms-a/h2");
}

TEST_F(EncryptionTest, ReturnsTheSettingsOfTheKernel) {
    EncryptionUpdateSpec wanted = MakeRequest("kms-a", "k1");
    wanted.clientCert.SetValue("certificate");
    wanted.kmsServerCerts = std::vector<std::string>{"root"};
    wanted.dekGenerationId = 3;
    wanted.eraseDisksBeforeUse = true;
    Update(wanted);
    EncryptionUpdateSpec info = backend->GetEncryptionInfo(false);
    EXPECT_EQ(info.clientCert.GetValue(), "") << "the certificate was accepted without its key";
    wanted.clientKey.SetValue("key");
    Update(wanted);
    info = backend->GetEncryptionInfo(false);
    EXPECT_EQ(info.clientKey.GetValue() + " " + info.clientCert.GetValue(), "key certificate");
    EXPECT_THAT(info.kmsServerCerts.GetValue(), ElementsAre("root"));
    EXPECT_EQ(info.dekGenerationId.GetValue(), 3U);
    EXPECT_TRUE(info.enabled.GetValue() && info.eraseDisksBeforeUse.GetValue());
    EXPECT_TRUE(info.syncing.IsSet() && info.iv.IsSet() && info.oldWrappedDek.IsSet());
    wanted.eraseDisksBeforeUse.Unset();
    Update(wanted);
    EXPECT_FALSE(backend->GetEncryptionInfo(false).eraseDisksBeforeUse.GetValue());
}

}  // namespace
}  // namespace Pexasvc
