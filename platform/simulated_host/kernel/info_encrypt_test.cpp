/*
 * Tests the encryption calls against a simulated host, with one fixture for an encrypted disk
 * group and one for an encrypted storage pool. The fixtures configure keys with the public calls,
 * and the tests then change the conditions directly in the host state: key servers become
 * unreachable, disks are pulled, or the host reboots and loses its cached keys. A test usually
 * checks whether disks can still be mounted and which configurations are refused. Refusals go
 * through a helper that also verifies that the host is unchanged, so an expected error implies
 * that nothing was half applied.
 */
#include "platform/kernel_control/info_encrypt.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>

#include "platform/directory/payload_codec.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/files.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::ClusterKeysInfo;
using HostCtl::Pexa::KmsInfo;
using HostCtl::Pexa::PexaEncrOperation;
using HostCtl::Pexa::PexaEncryptionConfig;
using HostCtl::Pexa::SequentialProgressStep;
using SimulatedHost::Host;
using SimulatedHost::World;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Welmo::CallGate;

const std::string kCluster = "52000000-0000-0000-0000-000000000001";

/// Tests with a host in a cluster. No key servers are configured yet. "kms-a" and "kms-b" are two clusters of key
/// servers.
class Encryption : public testing::Test {
protected:
    // The derived fixtures pass 1 for a host with disk groups and 2 for a host with a storage
    // pool.
    explicit Encryption(uint32_t personality) {
        World::Get().Apply([&](Host& state) { SimulatedHost::JoinCluster(state, kCluster, 0, "", personality); });
    }

    static void SetReachable(const std::string& cluster, bool isReachable) {
        // Affects later attempts to get keys from these servers. Keys that are already in the
        // cache stay usable.
        World::Get().Apply([&](Host& state) { state.keyServers[cluster] = isReachable; });
    }
    static void Reboot() { World::Get().Apply(SimulatedHost::Reboot); }
    static SimulatedHost::Disk Disk(const std::string& name) {
        // Returns a copy, so a test has to call this again to see later changes. The disk must
        // exist, because the result of FindDisk() is dereferenced without a check.
        return *SimulatedHost::FindDisk(*World::Get().Read(), name);
    }
    // Runs an action that should be refused and returns the error message. Returns an empty string
    // if nothing was thrown, so an expectation about the message then fails.
    static std::string Refusal(const std::function<void()>& action) {
        const Host before = *World::Get().Read();
        try {
            action();
        } catch (const PexaCtlException& e) {
            // A refused action must leave the whole host as it was, including disks and cached
            // keys, and not just the encryption settings.
            EXPECT_EQ(*World::Get().Read(), before);
            return e.GetMessage();
        }
        return "";
    }

    // Members are constructed in this order and destroyed in reverse, so the root folder exists
    // before the plugin is created and outlives it.
    const Welmo::Test::RootFolder root;
    Welmo::Test::SimulatedClock clock;
    // Keeps the object alive that the two references below belong to, so it has to be declared
    // before them.
    Welmo::Ref<PexaInfo> info = PexaPluginImpl().GetPexaInfo();
    const PexaInfoEncrypt& encrypt = info->GetInfoEncrypt();
    const PexaInfoDisk& disks = info->GetInfoDisk();
    // `step` is constructed with this object, so it must come first.
    HostCtl::Pexa::EqualSequentialProgress progress{"task", 1};
    SequentialProgressStep step{0, progress};
};

/// Tests with an encrypted disk group: cache disk naa.ssd0, capacity disk naa.cap0. It uses the key-encryption key
/// (KEK) k1 from the key servers kms-a.
class GroupEncryption : public Encryption {
protected:
    GroupEncryption() : Encryption(1) {
        // The KEK has to be configured before the disks are formatted, because formatting records
        // the id of the configured KEK on them.
        UseKek("kms-a", "k1");
        info->FormatDiskGroup("naa.ssd0", {"naa.cap0"}, step, 0);
    }

    /// Configures a new key-encryption key (KEK) with the same calls as the management daemon. Returns the other
    /// clusters of key servers that the host still knows.
    std::vector<std::string> UseKek(const std::string& cluster, const std::string& kekId) {
        const std::vector<std::string> old = encrypt.UpdateKms({{.name = "one", .keyProviderId = cluster}}, true);
        // Fetches the KEK before it is configured. If the key servers can't deliver it, this
        // throws and the former KEK stays configured.
        encrypt.FetchKeyFromKms(cluster, kekId);
        // The setters with a `config` argument only fill this object. The cluster, the KEK id and
        // the flags then take effect together in UpdateEncryptionConfig().
        PexaEncryptionConfig config;
        encrypt.SetKmsClusterId(cluster, config);
        encrypt.SetKekId(kekId, config);
        encrypt.SetHostKeyId("h1", config);
        encrypt.SetEncryptionEnabled(true, false, config);
        encrypt.UpdateEncryptionConfig(config);
        return old;
    }
    bool MountAll() { return disks.ClaimUnmountedDiskgroup(); }
};

TEST_F(GroupEncryption, MountsADiskGroupOnlyIfItsKeyIsAvailable) {
    EXPECT_EQ(Disk("naa.cap0").keyId, encrypt.KeyIdForKek("kms-a", "k1"));
    // Empties the key cache and unmounts the disks, so mounting needs the KEK from the key servers
    // again.
    Reboot();
    SetReachable("kms-a", false);
    EXPECT_FALSE(MountAll());
    EXPECT_FALSE(encrypt.CheckAndLoadKeys());
    EXPECT_FALSE(Disk("naa.ssd0").mounted);
    EXPECT_THAT(Refusal([&] { disks.RestampDiskGroup("naa.ssd0", {}, false); }),
                HasSubstr("naa.ssd0 has no available key"));
    // A new group needs the KEK as well, so formatting is refused and the disks stay as they were.
    EXPECT_THAT(Refusal([&] { info->FormatDiskGroup("naa.ssd1", {"naa.cap1"}, step, 0); }),
                HasSubstr("kms-a/k1 can't be reached"));

    SetReachable("kms-a", true);
    // Puts the KEK into the cache without mounting anything. The servers are then made unreachable
    // again, so the mount below can succeed only with the cached key.
    EXPECT_TRUE(encrypt.CheckAndLoadKeys());
    SetReachable("kms-a", false);
    EXPECT_TRUE(MountAll());  // uses the cached key
    EXPECT_TRUE(Disk("naa.cap0").mounted);
}

TEST_F(GroupEncryption, ReplacesTheKek) {
    // The disk is pulled before the KEK changes, so the first rekey can't reach it and it keeps
    // the id of k1.
    World::Get().Apply([](Host& state) { SimulatedHost::PullDisk(state, "naa.cap0"); });
    // kms-a is returned because it is the configured cluster at the moment when kms-b is set.
    EXPECT_THAT(UseKek("kms-b", "k2"), ElementsAre("kms-a"));
    EXPECT_FALSE(encrypt.ShallowRekey({}, false));  // the missing disk still needs k1
    EXPECT_EQ(Disk("naa.ssd0").keyId, "kms-b/k2");
    // The pulled disk still depends on k1, so this call must not prevent the group from being
    // mounted once the disk is back.
    encrypt.TryRemoveKeyFromKeyCache("kms-a/k1");
    World::Get().Apply([](Host& state) { SimulatedHost::ReturnDisk(state, "naa.cap0"); });
    EXPECT_TRUE(MountAll());
    // With both disks present, the repeated rekey can finish, and k1 is no longer needed.
    EXPECT_TRUE(encrypt.ShallowRekey({}, false));

    // Now kms-b is configured, but kms-a is still reported because the host knows its servers and
    // doesn't hide old ones.
    EXPECT_THAT(encrypt.UpdateKms({{.name = "one", .keyProviderId = "kms-b"}}, false), ElementsAre("kms-a"));
    EXPECT_EQ(encrypt.GetKmsInfo(true).size(), 2U);
    // Names the configured cluster too, to show that it is kept. One of the two servers is left.
    encrypt.ClearOldEncryptionConfig({"kms-a", "kms-b"});
    EXPECT_EQ(encrypt.GetKmsInfo(true).size(), 1U);
    EXPECT_THAT(encrypt.UpdateKms({{.name = "one", .keyProviderId = "kms-b"}}, false), IsEmpty());
    EXPECT_THAT(Refusal([&] { encrypt.FetchKeyFromKms("kms-a", "k1"); }), HasSubstr("not known"));
    // The servers of kms-a are gone, so this mount proves that both disks really use k2.
    Reboot();
    EXPECT_TRUE(MountAll());
}

TEST_F(GroupEncryption, KeepsTheOldKekIfTheNewOneIsUnavailable) {
    SetReachable("kms-b", false);
    // UpdateKms() succeeds and adds kms-b, and then fetching k2 throws. The settings in UseKek()
    // after that point are not reached.
    EXPECT_THROW(UseKek("kms-b", "k2"), PexaCtlException);
    EXPECT_EQ(encrypt.GetKekId(), "k1");
    // The server of kms-b was appended, so the one of the configured cluster is still first.
    EXPECT_EQ(encrypt.GetKmsInfo(true).front().keyProviderId, "kms-a");
    Reboot();
    EXPECT_TRUE(MountAll());
}

TEST_F(GroupEncryption, KeepsTheKeysOfEncryptedDisksAfterEncryptionIsDisabled) {
    // Without `isChanging`, encrypted disks block the clearing. With it, the same call is accepted
    // below although naa.ssd0 is still encrypted.
    EXPECT_THAT(Refusal([&] { encrypt.ClearEncryptionConfig(false, false); }), HasSubstr("naa.ssd0"));
    encrypt.ClearEncryptionConfig(true, false);
    encrypt.SetEncryptionEnabled(false, true);
    EXPECT_EQ(encrypt.GetKekId(), "");
    // A group that is formatted now gets no encryption, while the existing group keeps its key.
    info->FormatDiskGroup("naa.ssd1", {"naa.cap1"}, step, 0);
    EXPECT_FALSE(Disk("naa.cap1").encrypted);
    Reboot();
    // The old group can still be mounted after its cached key is lost, so clearing the
    // configuration must not take away the means to get k1.
    EXPECT_TRUE(MountAll());

    info->LeaveCluster(false);
    // The same arguments were refused at the start of the test. Outside a cluster they are
    // accepted, the disk is no longer encrypted, and the settings are back to their defaults.
    encrypt.ClearEncryptionConfig(false, false);
    EXPECT_FALSE(Disk("naa.cap0").encrypted);
    EXPECT_EQ(World::Get().Read()->encryption, SimulatedHost::Encryption());
}

TEST_F(GroupEncryption, ChecksWhetherTheCachedHostKeyIsTheConfiguredOne) {
    // A UUID has 36 characters, and 4 of them are hyphens that are removed.
    EXPECT_EQ(encrypt.RetrieveHostKey().size(), 32U);
    // Retrieving the key didn't put it into the cache, so there is nothing to match yet.
    EXPECT_FALSE(encrypt.IsHostKeyMatchKeyCache());
    // Fills the cache directly with the host key h1 from kms-a. Both the id and the provider must
    // match the configuration.
    World::Get().Apply([](Host& state) { state.cached = {{}, "h1", "kms-a", "safe"}; });
    EXPECT_TRUE(encrypt.IsHostKeyMatchKeyCache());
    SetReachable("kms-a", false);
    EXPECT_THROW(encrypt.RetrieveHostKey(), PexaCtlException);

    // If the host gets its keys through the key-management exchange (Trovek), the id of the host key also names the key
    // servers.
    World::Get().Apply([](Host& state) { state.trovek = true; });
    // The configured id becomes "kms-a/h1" while the cache still holds "h1". The check below
    // passes because the prefix is removed before the comparison.
    encrypt.SetHostKeyId(encrypt.MakeTrovekHostKeyId("kms-a", "h1"));
    EXPECT_TRUE(encrypt.TrovekHostKeyIdMatch("h1", encrypt.GetHostKeyId()));
    EXPECT_EQ(encrypt.GetRealHostKeyId(), "h1");
    EXPECT_TRUE(encrypt.IsHostKeyMatchKeyCache());
    Reboot();
    // A reboot also drops the cached host key.
    EXPECT_FALSE(encrypt.IsHostKeyMatchKeyCache());
}

// Callers may pass real keys and passwords to the simulated kernel, so these must never be written to a file, a log or
// an error message.
TEST_F(GroupEncryption, NeverWritesSecretsToFilesOrMessages) {
    // Secret values in this test contain the word SECRET, so a single substring search finds a
    // leak of any of them.
    const Welmo::Ref<Ardel::KeyAnyValue> password(new Ardel::KeyAnyValue);
    password->key = "password";
    password->value = Ardel::Primitive<std::string>::Get("SECRET-setting");
    const Welmo::Ref<Ardel::DataArray<Ardel::KeyAnyValue>> settings(new Ardel::DataArray<Ardel::KeyAnyValue>);
    settings->push_back(password);
    encrypt.UpdateKmsClientKeyAndCert("SECRET-key", "certificate", false);
    // Only the second server has settings. This tests that they are returned for the right server
    // and don't move to the first one.
    encrypt.UpdateKms({{.name = "one", .keyProviderId = "kms-a", .address = "10.0.0.9", .port = 5696},
                       {.name = "two", .keyProviderId = "kms-a", .settings = settings}},
                      false);
    const std::string wrapped = "SECRET-wrapped/key";
    // Sets the data key id as well, so that the first configuration isn't refused merely because
    // the id is missing. The message then concerns the wrapped key itself.
    const auto refuse = [&](const auto& set) {
        PexaEncryptionConfig config;
        encrypt.SetDekId("d1", config);
        set(config);
        return Refusal([&] { encrypt.UpdateEncryptionConfig(config); });
    };
    for (const std::string& refusal : {refuse([&](auto& config) { encrypt.SetWrappedDek(wrapped, config); }),
                                       refuse([&](auto& config) { encrypt.SetOldWrappedDek(wrapped, config); })}) {
        // This has to be checked too, because an empty string would pass the next expectation
        // without any refusal.
        EXPECT_THAT(refusal, Not(IsEmpty()));
        EXPECT_THAT(refusal, Not(HasSubstr("SECRET")));
    }
    EXPECT_THAT(Refusal([&] { encrypt.SetWrappedDek("SECRET-wrapped"); }), "A data key has no id");

    std::string key;
    std::string cert;
    encrypt.GetKmsClientKeyAndCert(key, cert);
    EXPECT_EQ(key + " " + cert, "SECRET-key certificate");
    const std::vector<KmsInfo> servers = encrypt.GetKmsInfo(true);
    ASSERT_EQ(servers.size(), 2U);
    EXPECT_EQ(servers[0].name + " " + servers[0].address, "one 10.0.0.9");
    EXPECT_FALSE(servers[0].settings);
    // Compares the contents, because the settings are cloned when they are stored and again when
    // they are returned.
    EXPECT_TRUE(settings->_IsEqual(servers[1].settings.Get(), false));

    const std::string saved = Welmo::System::ReadFile("/etc/orvanta/simulated_host.json");
    // The certificate isn't secret and is saved. Finding it proves that the file contains the
    // state set above, which gives the absence of the secrets a meaning.
    EXPECT_THAT(saved, HasSubstr("certificate"));
    EXPECT_THAT(saved, Not(HasSubstr("SECRET")));
    // The recorded calls can include arguments that were passed to the gate, so they are searched
    // as well.
    for (const std::string& call : CallGate::Calls()) EXPECT_THAT(call, Not(HasSubstr("SECRET")));

    // The secrets are deleted together with the key servers that they belong to.
    info->LeaveCluster(false);
    // No key servers are left after this, which is the condition for deleting the client key. The
    // certificate disappears with the configuration.
    encrypt.ClearEncryptionConfig(false, false);
    encrypt.GetKmsClientKeyAndCert(key, cert);
    EXPECT_EQ(key + cert, "");
}

/// Tests with an encrypted storage pool: it consists of the disk naa.cap0, which contains one object. Its data key d1
/// is wrapped with the key-encryption key (KEK) k1 from the key servers kms-a.
class PoolEncryption : public Encryption {
protected:
    PoolEncryption() : Encryption(2) {
        // The key servers have to be known before a configuration that uses their KEK is applied.
        encrypt.UpdateKms({{.name = "one", .keyProviderId = "kms-a"}}, false);
        const ClusterKeysInfo keys = Generate(PexaEncrOperation::Enablement, "k1");
        PexaEncryptionConfig config;
        encrypt.SetKmsClusterId("kms-a", config);
        // The generated keys come without ids, so the test chooses them, like the callers of
        // GenerateClusterKeys() must do.
        encrypt.SetDekId("d1", config);
        encrypt.SetDekGenerationId(1, config);
        encrypt.SetIv("iv", config);
        encrypt.SetEncryptionEnabled(true, false, config);
        Use(keys, config);
        // Follows the configuration, so that the disk is encrypted with d1.
        info->AddStoragePoolDisks({{"naa.cap0", HostCtl::Pexa::DiskType::SingleTier}}, step);
        // Objects are added directly to the state. The copy refers to the disk by its storage
        // UUID, and the key id and generation equal the configured ones, so the object depends on
        // d1.
        World::Get().Apply([](Host& state) {
            const std::string disk = SimulatedHost::FindDisk(state, "naa.cap0")->storageUuid;
            state.objects.push_back({.uuid = "object", .copies = {{.disk = disk}}, .dekId = "d1", .generation = 1});
        });
    }

    // Returns keys without applying them. The KEK comes from kms-a, whichever id is passed.
    ClusterKeysInfo Generate(PexaEncrOperation operation, const std::string& kekId) const {
        ClusterKeysInfo keys;
        const HostCtl::Pexa::KmsContext context{.servers = {{.name = "one", .keyProviderId = "kms-a"}}};
        encrypt.GenerateClusterKeys(kCluster, kekId, "h1", "kms-a", context, {}, operation, keys);
        return keys;
    }
    // Adds the generated keys to a copy of `config` and applies the result in one step. Empty
    // fields are applied too: keys from an enablement have no old data key, so they clear its
    // wrapped form and verifier.
    void Use(const ClusterKeysInfo& keys, PexaEncryptionConfig config) const {
        encrypt.SetKekId(keys.kekId, config);
        encrypt.SetKekVerifier(keys.kekVerifier, config);
        encrypt.SetWrappedDek(keys.wrappedDek, config);
        encrypt.SetDekVerifier(keys.dekVerifier, config);
        encrypt.SetOldWrappedDek(keys.oldWrappedDek, config);
        encrypt.SetOldDekVerifier(keys.oldDekVerifier, config);
        encrypt.UpdateEncryptionConfig(config);
    }
    /// Replaces the current data key d1 with d2, and keeps d1 as the old data key.
    void DeepRekey() const {
        PexaEncryptionConfig config;
        encrypt.SetDekId("d2", config);
        encrypt.SetOldDekId("d1", config);
        encrypt.SetDekGenerationId(2, config);
        // Generate() runs before the ids change on the host, so d1 is still the current data key
        // there and is wrapped as the old one. The new key is then applied under the id d2.
        Use(Generate(PexaEncrOperation::DeepRekey, "k1"), config);
    }
    bool MountAll() const {
        ClaimUnmountedSpDiskReq request;
        return disks.ClaimUnmountedSpDisk(request);
    }
    static SimulatedHost::Object& Object(Host& state) { return state.objects.front(); }
    static uint32_t ObjectBits() {
        const World::Snapshot host = World::Get().Read();
        return SimulatedHost::GetEncryptionBits(*host, host->objects.front());
    }
};

TEST_F(PoolEncryption, ReloadsDataKeysAfterAReboot) {
    EXPECT_EQ(Disk("naa.cap0").keyId, "d1");
    Reboot();
    SetReachable("kms-a", false);
    EXPECT_FALSE(MountAll());
    // The data key is stored on the host only in wrapped form, so without the KEK it can't be
    // unwrapped.
    EXPECT_FALSE(encrypt.CheckAndLoadKeysPexa2());
    EXPECT_THROW(encrypt.RefreshKekInKeyCache(), PexaCtlException);
    EXPECT_THROW(encrypt.AddClusterDekIntoKeyCache(false), PexaCtlException);
    EXPECT_THAT(Refusal([&] { info->AddStoragePoolDisks({{"naa.cap1", HostCtl::Pexa::DiskType::SingleTier}}, step); }),
                HasSubstr("naa.cap1 has no available key"));
    SetReachable("kms-a", true);
    EXPECT_TRUE(MountAll());
    // Mounting also loaded the KEK, because it is needed to unwrap d1.
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre("d1", "kms-a/k1"));

    // A data key that doesn't match its verifier must not be loaded.
    World::Get().Apply([](Host& state) {
        // The text "another" is correctly wrapped with k1, so unwrapping succeeds. Only the
        // comparison with the verifier of d1 reveals the wrong key. The cache is emptied so that
        // the key has to be loaded again.
        state.encryption.wrappedDek = SimulatedHost::WrapKey("k1", "another");
        state.cached = {};
    });
    EXPECT_FALSE(encrypt.CheckAndLoadKeysPexa2());
    EXPECT_THAT(Refusal([&] { encrypt.AddClusterDekIntoKeyCache(false); }), HasSubstr("d1 doesn't match its verifier"));
}

// Each of these configurations would leave the host without a key that it needs.
TEST_F(PoolEncryption, RejectsConfigurationsThatLoseNeededKeys) {
    // A new random data key that is wrapped with the same KEK k1.
    const ClusterKeysInfo other = Generate(PexaEncrOperation::Enablement, "k1");
    // The existing data key d1, wrapped with another KEK, k2.
    const ClusterKeysInfo rewrapped = Generate(PexaEncrOperation::ShallowRekey, "k2");
    struct Case {
        const char* reason;
        PexaEncryptionConfig config;
    };
    // The configurations fail at successive checks: first the KEK against its verifier, then the
    // unwrapping, then the data key against its verifier, and then the needs of the objects. Each
    // one sets just the fields that are named and keeps the rest of the fixture's configuration.
    for (const Case& c : {
             // The configured verifier still belongs to k1.
             Case{"KEK \"k2\" doesn't match its verifier", {.kekId = "k2"}},
             Case{"Data key d1 can't be unwrapped with KEK \"k2\"",
                  {.kekId = "k2", .kekVerifier = rewrapped.kekVerifier}},
             Case{"Data key d1 can't be unwrapped with KEK \"k1\"", {.wrappedDek = rewrapped.wrappedDek}},
             Case{"Data key d1 doesn't match its verifier", {.wrappedDek = other.wrappedDek}},
             Case{"Object object still needs the data key d1",
                  {.wrappedDek = other.wrappedDek, .dekVerifier = other.dekVerifier}},
             Case{"Object object still needs the data key d1", {.dekId = "d2"}},
             Case{"Object object still needs the data key d1", {.dekId = "", .enabled = false}},
             Case{"Data key d0 can't be unwrapped with KEK \"k1\"", {.oldDekId = "d0"}},
             Case{"A data key has no id", {.oldWrappedDek = other.wrappedDek}},
         }) {
        SCOPED_TRACE(c.reason);
        EXPECT_EQ(Refusal([&] { encrypt.UpdateEncryptionConfig(c.config); }), c.reason);
    }
    EXPECT_THAT(Refusal([&] { encrypt.SetDekId(""); }), HasSubstr("still needs"));
    // The host needs the key even if it only owns the object and stores no copy of it.
    World::Get().Apply([](Host& state) { Object(state).copies.clear(); });
    EXPECT_THAT(Refusal([&] { encrypt.SetDekId(""); }), HasSubstr("still needs"));
    // With `isChanging` false the encrypted disk is the obstacle. With true, the next call gets
    // past the disk and is refused because of the object.
    EXPECT_THAT(Refusal([&] { encrypt.ClearEncryptionConfig(false, true); }), HasSubstr("naa.cap0"));
    EXPECT_THAT(Refusal([&] { encrypt.ClearEncryptionConfig(true, true); }), HasSubstr("still needs"));

    // The KEK id, its verifier and the rewrapped d1 arrive together, so the same change that was
    // refused in parts is accepted.
    Use(rewrapped, {});
    EXPECT_EQ(encrypt.GetKekId(), "k2");
    Reboot();
    EXPECT_TRUE(MountAll());
}

TEST_F(PoolEncryption, KeepsTheOldDataKeyWhileObjectsNeedIt) {
    // The result depends on which data key the object uses: 0x700 while d1 is the current key,
    // 0x500 once d1 is the old one, and 0x600 after the object has moved to d2.
    EXPECT_EQ(ObjectBits(), 0x700U);
    DeepRekey();
    EXPECT_EQ(ObjectBits(), 0x500U);
    // Moves the pool disk to the current data key d2. The object stays with d1, as the refusal
    // further down shows.
    encrypt.RestampStoragePoolDiskEncrInfo();
    EXPECT_EQ(Disk("naa.cap0").keyId, "d2");
    Reboot();
    EXPECT_TRUE(MountAll());
    EXPECT_TRUE(SimulatedHost::HasDataKey(*World::Get().Read(), World::Get().Read()->objects.front()));
    // The object still uses d1, so the old data key can't be dropped yet.
    EXPECT_THAT(Refusal([&] { encrypt.SetOldDekId(""); }), HasSubstr("still needs"));

    encrypt.PublishQuilmEncrDekEntry();
    QuilmQuery query{};
    query.type = QUILM_TYPE_ENCR_DEK;
    query.flags = QuilmQuery::kAnyCluster;
    PexaUuidFromText(World::Get().Read()->nodeUuid, query.uuid);
    query.owner = query.uuid;
    Quilm::Entry entry;
    ASSERT_EQ(Quilm::Directory::Get().Find(query, false, nullptr, entry), KELM_OK);
    std::string old = "d1";
    std::string present = "d2";
    EXPECT_EQ(entry.payload, MakePayload(QuilmEncrDek{0, present.data(), old.data()}));

    // Simulates that the object's data was encrypted again with the current key, so nothing needs
    // d1 from here on.
    World::Get().Apply([](Host& state) { Object(state).dekId = "d2", Object(state).generation = 2; });
    EXPECT_EQ(ObjectBits(), 0x600U);
    // The same call was refused above. Clearing the id also removes the wrapped key and the
    // verifier of the old data key.
    encrypt.SetOldDekId("");
    EXPECT_EQ(encrypt.GetOldWrappedDek() + encrypt.GetOldDekVerifier(), "");
    encrypt.TryRemoveKeyFromKeyCache("d1");
    encrypt.TryRemoveKeyFromKeyCache("d2");  // has no effect, because d2 is still needed
    EXPECT_THAT(World::Get().Read()->cached.keys, ElementsAre("d2", "kms-a/k1"));
}

TEST_F(PoolEncryption, DisablesEncryptionInTwoSteps) {
    // For a disablement, only the fields of the old data key are filled. They are kept for
    // comparison with what the next call stores on the host.
    const ClusterKeysInfo keys = Generate(PexaEncrOperation::Disablement, "k1");
    EXPECT_EQ(keys.kekId + keys.kekVerifier + keys.wrappedDek + keys.hostKeyId, "");
    EXPECT_EQ(encrypt.ShallowRekeyWithAllZeroKEK(), "kms-a/k1");
    EXPECT_EQ(encrypt.GetKmsClusterId() + encrypt.GetKekId() + encrypt.GetKekVerifier() + encrypt.GetDekId(), "");
    // Both ways wrap the same key d1 in the same manner, so the results are equal.
    EXPECT_EQ(encrypt.GetOldWrappedDek(), keys.oldWrappedDek);
    EXPECT_EQ(encrypt.GetOldDekVerifier(), keys.oldDekVerifier);

    // From now on, the host can read its data without key servers.
    SetReachable("kms-a", false);
    Reboot();
    EXPECT_TRUE(encrypt.CheckAndLoadKeysPexa2());
    EXPECT_TRUE(MountAll());
    EXPECT_FALSE(Disk("naa.cap0").encrypted);
    PexaEncryptionConfig off;
    encrypt.SetOldDekId("", off);
    encrypt.SetEncryptionEnabled(false, false, off);
    // The object still uses d1, which is now the old data key. The same configuration is accepted
    // after the object's key id is cleared.
    EXPECT_THAT(Refusal([&] { encrypt.UpdateEncryptionConfig(off); }), HasSubstr("still needs"));
    World::Get().Apply([](Host& state) { Object(state).dekId.clear(); });
    encrypt.UpdateEncryptionConfig(off);
    EXPECT_FALSE(encrypt.IsEncryptionEnabled());
}

TEST_F(PoolEncryption, DecryptsAllDataWhenItsConfigurationIsClearedOutsideAnyCluster) {
    info->LeaveCluster(false);
    // The same call with `isChanging` false is refused while the host is in a cluster. After
    // leaving, it succeeds and nothing may depend on the data key any more.
    encrypt.ClearEncryptionConfig(false, true);
    info->JoinCluster({{1, 2}}, false, 0, "", 2, false, false, false);
    // Clears the cached keys, so the checks below can't pass merely because d1 is still in memory.
    Reboot();
    EXPECT_TRUE(MountAll());
    EXPECT_TRUE(SimulatedHost::HasDataKey(*World::Get().Read(), World::Get().Read()->objects.front()));
}

TEST_F(PoolEncryption, GeneratesKeysOnlyIfTheKekIsAvailable) {
    // Gives the host a current and an old data key, so the shallow rekey has two keys to wrap
    // again.
    DeepRekey();
    const ClusterKeysInfo both = Generate(PexaEncrOperation::ShallowRekey, "k2");
    // A verifier depends on the data key and not on the KEK. Equal verifiers therefore show that
    // the keys themselves were kept.
    EXPECT_EQ(both.dekVerifier, encrypt.GetDekVerifier());
    EXPECT_EQ(both.oldDekVerifier, encrypt.GetOldDekVerifier());
    // Enablement makes a random data key for each call, so two results must differ even with the
    // same KEK.
    EXPECT_NE(Generate(PexaEncrOperation::Enablement, "k2").dekVerifier,
              Generate(PexaEncrOperation::Enablement, "k2").dekVerifier);
    EXPECT_THROW(Generate(PexaEncrOperation::ShallowRekey, ""), PexaCtlException);
    SetReachable("kms-a", false);
    // Uses a KEK that wasn't used before, so a cached key can't hide that the servers are
    // unreachable.
    EXPECT_THROW(Generate(PexaEncrOperation::ShallowRekey, "k3"), PexaCtlException);
}

// A setter without a configuration argument changes the host immediately. A setter with one only changes that
// configuration, which UpdateEncryptionConfig() applies later.
TEST_F(PoolEncryption, PreparedSettingsTakeEffectOnlyWhenTheyAreApplied) {
    const Host before = *World::Get().Read();
    PexaEncryptionConfig config;
    encrypt.SetIv("another", config);
    encrypt.SetHostKeyId("h2", config);
    encrypt.SetEncryptionSyncing(true, config);
    encrypt.SetEraseDisksBeforeUseNeeded(true, config);
    EXPECT_EQ(*World::Get().Read(), before);
    // Makes the next such call fail at the gate, which is entered before the configuration is
    // touched. The failure happens once, so the identical call below succeeds.
    CallGate::Fail("PexaInfoEncrypt.UpdateEncryptionConfig", "", 5);
    EXPECT_THROW(encrypt.UpdateEncryptionConfig(config), PexaCtlException);
    EXPECT_EQ(*World::Get().Read(), before);
    encrypt.UpdateEncryptionConfig(config);
    EXPECT_EQ(encrypt.GetIv() + " " + encrypt.GetHostKeyId(), "another h2");
    EXPECT_TRUE(encrypt.IsEncryptionSyncing() && encrypt.IsEraseDisksBeforeUseNeeded());
    // This overload has no configuration argument, so the change is visible without a further
    // call.
    encrypt.SetEncryptionSyncing(false);
    EXPECT_FALSE(encrypt.IsEncryptionSyncing());
}

}  // namespace
}  // namespace KelmCtl::Pexa
