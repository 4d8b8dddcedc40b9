// Tests how configuration updates change the encryption of a storage pool, from enabling it to disabling it. For each
// step, every platform call fails once.
#include "provider/encryption/update.h"

#include <gmock/gmock.h>

#include <array>
#include <boost/json.hpp>

#include "platform/directory/payload_json.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/fields.h"
#include "platform/simulated_host/storage_pool.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::ClusterKeysInfo;
using HostCtl::Pexa::PexaEncrOperation;
using Kor::Pexa::Host::ConfigInfoEx;
using Kor::Pexa::Host::EncryptionInfo;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

// The cluster that the fixture's host joins. The requests made by MakeConfig() carry no cluster
// information and are applied to it.
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";

/// One update of the encryption settings, as a cluster sends it to its hosts. The kernel generates the keys.
struct Step {
    // Also the suffix of the parameterized test's name, so it must be unique and consist of
    // letters, digits and underscores.
    const char* name;
    PexaEncrOperation operation;
    // The id of the key provider. If it is empty, MakeConfig() lists no key servers.
    const char* kms;
    const char* kekId;
    const char* dekId;
    // If it is empty, MakeConfig() also clears the wrapped old key and its verifier, so the
    // request never has one without the others.
    const char* oldDekId;
    int generation;
    bool changing = false;
};
// The order matters. Each step builds on the state that the steps before it have left, tests pick
// steps by their index, and some unpack all six with a structured binding. A new step also needs a
// larger range at the end of the file.
constexpr std::array kSteps = {
    Step{"FirstKey", PexaEncrOperation::Enablement, "kms-a", "k1", "d1", "", 1},
    Step{"NewKek", PexaEncrOperation::ShallowRekey, "kms-b", "k2", "d1", "", 1},
    Step{"DeepRekey", PexaEncrOperation::DeepRekey, "kms-b", "k2", "d2", "d1", 2},
    Step{"OldKeyRemoved", PexaEncrOperation::ShallowRekey, "kms-b", "k2", "d2", "", 2},
    Step{"FirstStepOfDisabling", PexaEncrOperation::Disablement, "", "", "", "", 3, true},
    Step{"SecondStepOfDisabling", PexaEncrOperation::Disablement, "", "", "", "", 3},
};

/// A host with a storage pool of the disks "h1" and "h2", and one object on each disk. The key servers "kms-a" and
/// "kms-b" are reachable.
class EncryptionUpdateTest : public Pexasvc::BackendTest {
protected:
    // The members below are already constructed when this body runs, so the pool is set up while
    // the services exist. Settle() comes last, so that a test starts with a quiet host.
    EncryptionUpdateTest() {
        SetHost({"h1", "h2"});
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 2);
            for (const char* disk : {"h1", "h2"}) {
                SimulatedHost::AddToPool(state, disk);
                const std::string uuid = SimulatedHost::FindDisk(state, disk)->storageUuid;
                // A copy refers to its disk by storage UUID, which has to be looked up because the
                // tests know the disks only by name.
                state.objects.push_back({.uuid = std::string("on ") + disk, .copies = {{.disk = uuid}}});
            }
        });
        World::Get().Own();
        SimulatedClock::Settle();
    }
    // Failures that a test has set up are dropped first, so they can't disturb the stopping of the
    // two services. Settle() then runs before the members are destroyed.
    ~EncryptionUpdateTest() override {
        CallGate::Reset();
        claims->Stop();
        encryption->Stop();
        SimulatedClock::Settle();
    }

    // Fills the provider's type first, lets the kernel generate the keys, and converts the result
    // to the API's type. For FirstKey, the request has KEK "k1", data key "d1", one server of
    // "kms-a", generation 1, and an empty old key.
    Ref<ConfigInfoEx> MakeConfig(const Step& step) const {
        const Ref<ConfigInfoEx> config(new ConfigInfoEx);
        EncryptionUpdateSpec wanted;
        wanted.enabled = step.operation != PexaEncrOperation::Disablement;
        wanted.changing = step.changing;
        // A DeepRekey request leaves syncing unset, so it says nothing about it. The other steps
        // state explicitly that the hosts aren't syncing.
        if (step.operation != PexaEncrOperation::DeepRekey) wanted.syncing = false;
        wanted.dekGenerationId = step.generation;
        // A request that disables encryption has no key fields at all. They stay unset instead of
        // being empty.
        if (wanted.enabled.GetValue()) {
            std::vector<HostCtl::Pexa::KmsInfo> servers;
            if (*step.kms != 0) servers.push_back({.name = "one", .keyProviderId = step.kms});
            ClusterKeysInfo keys;
            // The operation and the KEK's id come from the step. The generated keys supply the
            // wrapped keys and verifiers that are copied below.
            kernel->GetInfoEncrypt().GenerateClusterKeys(kCluster, step.kekId, "host key", step.kms,
                                                         {.servers = servers}, {}, step.operation, keys);
            wanted.kmsList = servers;
            wanted.clientCert = std::string("certificate");
            wanted.clientKey = std::string("SECRET client key");
            wanted.kekId = keys.kekId;
            wanted.kekVerifier = keys.kekVerifier;
            wanted.hostKeyId = keys.hostKeyId;
            // The ids of the data keys are taken from the step and not from the generated keys, so
            // that the tests can compare them with fixed texts such as "d1".
            wanted.dekId = std::string(step.dekId);
            wanted.wrappedDek = keys.wrappedDek;
            wanted.dekVerifier = keys.dekVerifier;
            wanted.oldDekId = std::string(step.oldDekId);
            wanted.oldWrappedDek = *step.oldDekId != 0 ? keys.oldWrappedDek : "";
            wanted.oldDekVerifier = *step.oldDekId != 0 ? keys.oldDekVerifier : "";
            wanted.iv = std::string("0f000000-0000-0000-0000-000000000001");
        }
        config->encryptionInfo = ToEncryptionInfo(wanted);
        return config;
    }

    /// Updates the host's encryption. Returns the error message, or an empty string if the update succeeded.
    std::string Update(const Ref<ConfigInfoEx>& config) const {
        std::string failure;
        try {
            // The guard ends with the try block, also after an exception. The lock is therefore
            // free when Settle() runs, and background work that needs it can finish.
            const ProviderGuard guard(lock);
            encryption->ReconfigureEncryption(true, 0, *config);
        } catch (const PexaCtlException& e) {
            failure = e.GetMessage();
        } catch (const Ardel::Fault::SystemError::Exception& e) {
            // This clause stands before the one for MethodFault, so that a SystemError yields its
            // plain reason text.
            failure = dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason;
        } catch (const Ardel::MethodFault::Exception& e) {
            failure = Pexasvc::Describe(e.GetFault());
        } catch (const std::exception& e) {
            // Unexpected exceptions become a message as well. A test that expects an empty string
            // then fails and shows the text.
            failure = e.what();
        }
        // Work that the update has started in the background is finished before the caller looks
        // at the host, whether or not the update has failed.
        SimulatedClock::Settle();
        return failure;
    }

    /// Encrypts all objects with the current data key, or decrypts them if there is none.
    static void Convert() {
        // In these tests, the objects keep their data key until this is called. A test can
        // therefore stop between a key change and the conversion, for example to see that d1 can't
        // be removed while an object still uses it.
        ChangeHost([](Host& state) {
            for (SimulatedHost::Object& object : state.objects) {
                object.dekId = state.encryption.dekId;
                object.generation = state.encryption.dekGenerationId;
            }
        });
    }

    /// Describes the host's keys, for example "k1 of kms-a: d2 (d1); published d2 (d1); disks d2 d2": the KEK and its
    /// key servers, the data key with the old one in parentheses, the published data keys, and each disk's key. Without
    /// encryption, the text is "off:; published; disks".
    static std::string Describe() {
        const World::Snapshot state = World::Get().Read();
        const SimulatedHost::Encryption& config = state->encryption;
        // Adds a leading space to each part that is present: "d2" and "d1" give " d2 (d1)", an
        // empty key and "d1" give " (d1)", and two empty texts give nothing.
        const auto keys = [](const std::string& present, const std::string& old) {
            return (present.empty() ? "" : " " + present) + (old.empty() ? "" : " (" + old + ")");
        };
        // After the first step of disabling, the configuration is still enabled but has no KEK and
        // no key servers, so the text begins with " of :" and not with "off:".
        std::string text = config.enabled ? config.kekId + " of " + config.kmsClusterId : "off";
        text += ":" + keys(config.dekId, config.oldDekId);
        // Without an entry in the directory, the word "published" is missing altogether. This
        // differs from "; published" without a key, which means that an entry with empty ids
        // exists.
        for (const SimulatedHost::WrittenEntry& entry : state->entries) {
            if (entry.type != QUILM_TYPE_ENCR_DEK) continue;
            const boost::json::object record = PayloadToJson("QuilmEncrDek", SimulatedHost::GetPayload(entry));
            text += "; published" + keys(boost::json::value_to<std::string>(record.at("dekId")),
                                         boost::json::value_to<std::string>(record.at("oldDekId")));
        }
        text += "; disks";
        // A disk without a key adds nothing, so the text doesn't tell how many disks are
        // unencrypted.
        for (const SimulatedHost::Disk& disk : state->disks) text += keys(disk.keyId, "");
        return text;
    }
    // Generates keys anew at each call. Tests that have to repeat exactly the same request keep
    // the result of MakeConfig() and pass it to Update().
    std::string ApplyStep(const Step& step) const { return Update(MakeConfig(step)); }
    static std::string ListCachedKeys() {
        std::string text;
        // A space follows each key, the last one included. Data keys appear by id and KEKs as
        // provider and id, for example "d1 kms-b/k2 ".
        for (const auto state = World::Get().Read(); const std::string& key : state->cached.keys) text += key + " ";
        return text;
    }
    /// Reboots the host, and expects that all disks are mounted and that the data key of each object is available.
    void ExpectDataAfterReboot() const {
        // This changes the simulated host for good, so the test continues on a rebooted host.
        // Claiming the disks and advancing the clock give the services the chance to load the keys
        // and mount the disks again.
        ChangeHost(SimulatedHost::Reboot);
        claims->ClaimUnmountedStoragePoolDisk({});
        SimulatedClock::Advance(10'000'000);
        const World::Snapshot state = World::Get().Read();
        for (const SimulatedHost::Disk& disk : state->disks) EXPECT_TRUE(disk.mounted) << disk.name;
        for (const SimulatedHost::Object& object : state->objects) {
            // The object's own key is checked, which may be the old one if Convert() hasn't run
            // since the last key change.
            EXPECT_TRUE(SimulatedHost::HasDataKey(*state, object)) << object.uuid;
        }
    }

    // A new instance shares the other services but has no record of what was published. Replacing
    // `encryption` with it therefore acts like a restart of the daemon.
    Ref<EncryptionUpdate> MakeEncryptionUpdate() const {
        return Ref<EncryptionUpdate>(new EncryptionUpdate(lock, kernel, backend, state, refresh,
                                                          new PexaCapacity::Trackers(logger), claims, hostKey, logger));
    }

    // The initializers of these members run in the order of declaration and use the members above
    // them, so the order must be kept.
    const Ref<Welmo::System::LockableObject> lock = Welmo::System::SystemFactory::CreateLockable();
    const Ref<Welmo::Service::Logger> logger = Welmo::Service::Logger::sDefaultLogger;
    const Ref<KelmCtl::Pexa::PexaInfo> kernel = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
    const Ref<HostState> state{new HostState(lock, logger, kernel, backend)};
    const Ref<HostKey> hostKey{new HostKey(lock, kernel, state, logger)};
    const Ref<DatastoreRefresh> refresh{new DatastoreRefresh(state, new ThrottledNotifyQueue(logger), logger, 30)};
    const Ref<Claims> claims{
        new Claims(kernel, backend, state, refresh, [this] { return hostKey->CheckAndLoadKeys(); }, logger)};
    // Not const like the others, because tests replace it to simulate a restart.
    Ref<EncryptionUpdate> encryption = MakeEncryptionUpdate();
};

// Goes through the steps on one host, and tries the steps that come too early in between to see
// that they are refused.
TEST_F(EncryptionUpdateTest, EnablesEncryptionChangesKeysAndDisablesIt) {
    const auto [first, newKek, deepRekey, drop, off, end] = kSteps;
    EXPECT_EQ(ApplyStep(first), "");
    EXPECT_EQ(Describe(), "k1 of kms-a: d1; published d1; disks d1 d1");
    EXPECT_EQ(World::Get().Read()->cached.cryptoState, "safe");
    Convert();
    EXPECT_EQ(ApplyStep(newKek), "");
    EXPECT_EQ(Describe(), "k2 of kms-b: d1; published d1; disks d1 d1");
    // The new KEK only wraps the data key again, so d1 stays in the cache, and the KEK of kms-a
    // has to be gone.
    EXPECT_EQ(ListCachedKeys(), "d1 kms-b/k2 ");
    // With the former key servers out of reach, the reboot succeeds only if nothing depends on
    // them anymore.
    ChangeHost([](Host& state) { state.keyServers["kms-a"] = false; });
    ExpectDataAfterReboot();

    struct Round {
        const char* dekId;
        const char* oldDekId;
        // The expected descriptions after the rekey and after the old key was dropped.
        const char* during;
        const char* after;
        const char* cached;
    };
    Step rekey = deepRekey;
    Step dropped = drop;
    // The rekey is done twice, from d1 to d2 and from d2 to d3, so the second round starts with a
    // key that was itself created by a rekey. The KEK stays k2 of kms-b.
    for (const Round& round : {Round{"d2", "d1", "k2 of kms-b: d2 (d1); published d2 (d1); disks d2 d2",
                                     "k2 of kms-b: d2; published d2; disks d2 d2", "d2 kms-b/k2 "},
                               Round{"d3", "d2", "k2 of kms-b: d3 (d2); published d3 (d2); disks d3 d3",
                                     "k2 of kms-b: d3; published d3; disks d3 d3", "d3 kms-b/k2 "}}) {
        rekey.oldDekId = round.oldDekId;
        rekey.dekId = dropped.dekId = round.dekId;
        EXPECT_EQ(ApplyStep(rekey), "");
        EXPECT_EQ(Describe(), round.during);
        // The objects still use the old key here, so a request without it must be refused.
        EXPECT_THAT(ApplyStep(dropped), testing::EndsWith(std::string("still needs the data key ") + round.oldDekId));
        // Disabling is refused as well while the change of the data key is unfinished. The same
        // step succeeds after the loop.
        EXPECT_EQ(ApplyStep(off),
                  "PexaFault: orvanta.pexa.clustermgmt.dataencryption.msg.pexakrennencryptiondisablenotallowed");
        // Both data keys have to be available after the reboot, since the disks use the new one
        // and the objects the old one.
        ExpectDataAfterReboot();
        Convert();
        EXPECT_EQ(ApplyStep(dropped), "");
        EXPECT_EQ(Describe(), round.after);
        EXPECT_EQ(ListCachedKeys(), round.cached);
        // The rekey and the removal of the old key share a generation: 2 in the first round and 3
        // in the second.
        ++rekey.generation;
        ++dropped.generation;
    }

    // The last step is refused as long as d3 is the current data key. The first step of disabling
    // has to turn it into the old one.
    EXPECT_EQ(ApplyStep(end), "Invalid Dek id when disabling encryption");
    EXPECT_EQ(ApplyStep(off), "");
    EXPECT_THAT(Describe(), testing::StartsWith(" of : (d3); published (d3)"));
    // The second step must wait until no object uses d3.
    EXPECT_THAT(ApplyStep(end), testing::HasSubstr("still needs the data key d3"));
    // After the first step of disabling, the data has to remain readable without any key server.
    ChangeHost([](Host& state) { state.keyServers["kms-b"] = false; });
    ExpectDataAfterReboot();
    Convert();
    EXPECT_EQ(ApplyStep(end), "");
    EXPECT_EQ(Describe(), "off:; published; disks");
    EXPECT_EQ(ListCachedKeys(), "");
    std::string key;
    std::string cert;
    kernel->GetInfoEncrypt().GetKmsClientKeyAndCert(key, cert);
    // The two texts are joined, so the check passes only if both the client key and the
    // certificate were removed.
    EXPECT_EQ(key + cert, "");
    EXPECT_TRUE(World::Get().Read()->encryption.servers.empty());
    ExpectDataAfterReboot();
}

// Without this setting of the host, a request without key servers is refused, as
// RejectsUnavailableKeysAndIgnoresUpdatesForOtherClusters shows.
TEST_F(EncryptionUpdateTest, WorksWithoutKeyServersIfTheCloudProvidesTheKeys) {
    ChangeHost([](Host& state) { state.cloudKms = true; });
    // Each step is copied so that its key provider can be cleared.
    for (Step step : kSteps) {
        SCOPED_TRACE(step.name);
        step.kms = "";
        EXPECT_EQ(ApplyStep(step), "");
        // The reboot comes before the conversion, while the objects still need the key of the
        // previous step.
        ExpectDataAfterReboot();
        Convert();
    }
    EXPECT_EQ(Describe(), "off:; published; disks");
}

// The calls that remove the key servers' settings fail here, but both steps of disabling must
// still report success.
TEST_F(EncryptionUpdateTest, CanBeDisabledEvenIfTheKernelKeepsTheKeyServers) {
    EXPECT_EQ(ApplyStep(kSteps[0]), "");
    for (const char* call : {"PexaInfoEncrypt.UpdateKmsClientKeyAndCert", "PexaInfoEncrypt.UpdateKmsServerCerts",
                             "PexaInfoEncrypt.ClearOldEncryptionConfig"}) {
        CallGate::Fail(call, "", 5, 0, 2);
    }
    // No conversion is needed in between. The objects were never encrypted with d1, so nothing
    // holds back the last step.
    for (const std::size_t step : {4, 5}) EXPECT_EQ(ApplyStep(kSteps[step]), "");
    EXPECT_EQ(Describe(), "off:; published; disks");
}

TEST_F(EncryptionUpdateTest, KeepsTheOldKeyWhileObjectsOfOtherHostsNeedIt) {
    const std::string uuid = "0b000000-0000-0000-0000-000000000001";
    ChangeHost([&](Host& state) {
        SimulatedHost::AddNode(state, kCluster, {.name = "host-b", .disks = 1, .gb = 100});
        const SimulatedHost::Node& neighbor = state.clusters.front().nodes.back();
        const std::string disk = SimulatedHost::ListDisks(neighbor).back().storageUuid;
        // Replaces the fixture's objects by a single one that is owned by the other host and
        // stored on its disk. A refusal can then only come from a check that looks beyond this
        // host.
        state.objects = {{.uuid = uuid, .copies = {{.disk = disk}}, .owner = neighbor.uuid}};
    });
    const auto [first, newKek, deepRekey, drop, off, end] = kSteps;
    EXPECT_EQ(ApplyStep(first), "");
    Convert();
    EXPECT_EQ(ApplyStep(deepRekey), "");
    EXPECT_EQ(ApplyStep(drop), "Object " + uuid + " still needs the data key d1");
    Convert();
    EXPECT_EQ(ApplyStep(drop), "");
    EXPECT_EQ(ApplyStep(off), "");
    // The first step of disabling has made d2 the old key, so the same check protects it now.
    EXPECT_EQ(ApplyStep(end), "Object " + uuid + " still needs the data key d2");
    Convert();
    EXPECT_EQ(ApplyStep(end), "");
}

TEST_F(EncryptionUpdateTest, PublishesANewKeyOnceAllHostsHaveIt) {
    const Ref<ConfigInfoEx> config = MakeConfig(kSteps[0]);
    EncryptionInfo& info = *config->encryptionInfo;
    // While the hosts are syncing, the key is configured and loaded but not published, because
    // other hosts may not have it yet.
    info.syncing = info.changing = true;
    EXPECT_EQ(Update(config), "");
    const Ref<ConfigInfoEx> other(new ConfigInfoEx);
    other->encryptionInfo = new EncryptionInfo;
    // This request leaves syncing unset. It must not be mistaken for the end of syncing, so the
    // description below has no "published" part.
    other->encryptionInfo->eraseDisksBeforeUse = true;
    EXPECT_EQ(Update(other), "");
    EXPECT_EQ(Describe(), "k1 of kms-a: d1; disks d1 d1");
    const Ref<ConfigInfoEx> end(new ConfigInfoEx);
    end->encryptionInfo = new EncryptionInfo;
    // Ends syncing and sets nothing else, which has to be enough to publish the key that was
    // configured earlier. The request is sent twice to show that repeating it does no harm.
    end->encryptionInfo->syncing = false;
    EXPECT_EQ(Update(end), "");
    EXPECT_EQ(Update(end), "");
    EXPECT_EQ(Describe(), "k1 of kms-a: d1; published d1; disks d1 d1");
    // The request that ended syncing didn't mention `changing`, so the earlier value is kept.
    EXPECT_TRUE(World::Get().Read()->encryption.changing);

    // When a request ends syncing, its other settings are applied, too.
    kernel->GetInfoEncrypt().SetEncryptionSyncing(true);
    info.syncing = info.changing = false;
    EXPECT_EQ(Update(config), "");
    EXPECT_FALSE(World::Get().Read()->encryption.changing);
}

// The directory entry also tells other hosts the state of the keys.
TEST_F(EncryptionUpdateTest, PublishesTheKeysAgainOnlyIfTheirStateMayHaveChanged) {
    const std::string kPublish = "PexaInfoEncrypt.PublishQuilmEncrDekEntry";
    const auto countPublications = [&](const Ref<ConfigInfoEx>& config) {
        // Also clears the list of recorded calls, so the count covers this update only.
        CallGate::Reset();
        EXPECT_EQ(Update(config), "");
        return std::ranges::count(CallGate::Calls(), kPublish);
    };
    // Starts with the last step because the host isn't encrypted at first. An entry is expected
    // even then, with empty key ids.
    for (const Step& step : {kSteps[5], kSteps[0]}) {
        SCOPED_TRACE(step.name);
        const Ref<ConfigInfoEx> config = MakeConfig(step);
        EncryptionInfo& info = *config->encryptionInfo;
        // The first update has to publish, and an identical second one must not.
        const auto expectOnePublication = [&](const char* reason) {
            EXPECT_EQ(countPublications(config), 1) << reason;
            EXPECT_EQ(countPublications(config), 0) << reason;
        };
        expectOnePublication("new keys");
        info.dekGenerationId = 7L;
        expectOnePublication("new generation");
        // The new instance can't know what the directory contains, so it publishes once even
        // though the settings are the same.
        encryption = MakeEncryptionUpdate();
        expectOnePublication("the daemon has restarted");

        // Generation 8 is published successfully in the first round. In the second, publishing 9
        // fails and the request goes back to 8. That equals the last successful publication, but
        // the entry may already contain 9, so it must be published again.
        for (const long failing : {8L, 9L}) {
            info.dekGenerationId = failing;
            CallGate::Fail(kPublish, "", [] { throw PexaCtlException("refused"); });
            EXPECT_EQ(Update(config), "refused");
            info.dekGenerationId = 8L;
            expectOnePublication("it is unknown which generation the last attempt has published");
        }
    }

    const Ref<ConfigInfoEx> config = MakeConfig(kSteps[0]);
    EncryptionInfo& info = *config->encryptionInfo;
    info.changing = true;
    EXPECT_EQ(countPublications(config), 1);
    info.dekGenerationId = 10L;
    // An unset value doesn't hold back the publication, but it isn't the same as false either: the
    // explicit false below publishes once more for the same generation.
    info.syncing.Unset();
    EXPECT_EQ(countPublications(config), 1);
    info.syncing = false;
    EXPECT_EQ(countPublications(config), 1) << "syncing has ended";

    info.dekGenerationId = 11L;
    // Generation 11 is withheld while syncing is requested, and published once when it ends.
    info.syncing = true;
    EXPECT_EQ(countPublications(config), 0) << "some hosts may not have the new generation yet";
    info.syncing = false;
    EXPECT_EQ(countPublications(config), 1);
}

TEST_F(EncryptionUpdateTest, PublishesTheKeysAgainAfterTheHostWasInAnotherCluster) {
    const std::string kPublish = "PexaInfoEncrypt.PublishQuilmEncrDekEntry";
    const std::string kOther = "0c000000-0000-0000-0000-000000000002";
    ChangeHost([&](Host& state) {
        // The second node stays in the first cluster while this host is away, so the host finds
        // the old entry when it returns.
        SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 1, .gb = 100});
        state.objects.clear();
    });
    const Ref<ConfigInfoEx> config = MakeConfig(kSteps[0]);
    // The first cluster's entry says that the keys are changing. The other cluster then gets an
    // entry that says they aren't, and the host returns with that same request. Compared with the
    // last publication alone, nothing would seem to have changed, so ForgetCluster() has to
    // discard the record of it.
    config->encryptionInfo->changing = true;
    EXPECT_EQ(Update(config), "");
    const auto move = [&](const std::string& from, const std::string& to) {
        // The order follows a real move: the host leaves, its encryption settings are cleared, and
        // only then does it join the next cluster.
        ChangeHost([&](Host& state) { SimulatedHost::LeaveCluster(state, from); });
        {
            // ForgetCluster() requires the provider lock. The inner block gives it back before the
            // host joins the other cluster.
            const ProviderGuard guard(lock);
            encryption->ForgetCluster(true);
        }
        ChangeHost([&](Host& state) { SimulatedHost::JoinCluster(state, to, SimulatedHost::DATA_NODE, "", 2); });
        SimulatedClock::Settle();
    };
    move(kCluster, kOther);
    config->encryptionInfo->changing = false;
    EXPECT_EQ(Update(config), "");
    move(kOther, kCluster);
    CallGate::Reset();
    EXPECT_EQ(Update(config), "");
    EXPECT_EQ(std::ranges::count(CallGate::Calls(), kPublish), 1) << "the entry still says that the keys are changing";
}

TEST_F(EncryptionUpdateTest, PublishesTheEndOfAChangeEvenIfSyncingIsRequested) {
    const std::string kPublish = "PexaInfoEncrypt.PublishQuilmEncrDekEntry";
    struct Case {
        const char* reason;
        // Runs between the update that starts the change and the one that ends it.
        std::function<void(const Ref<ConfigInfoEx>& config)> disturb;
    };
    for (const Case& c : {Case{"no disturbance", [](const auto&) {}},
                          Case{"the daemon has restarted", [&](const auto&) { encryption = MakeEncryptionUpdate(); }},
                          Case{"the first attempt has failed", [&](const auto& config) {
                                   // The failed attempt already sends the final request. The
                                   // repetition must publish although the kernel may have those
                                   // settings by then.
                                   CallGate::Fail(kPublish, "", [] { throw PexaCtlException("refused"); });
                                   EXPECT_EQ(Update(config), "refused");
                               }}}) {
        SCOPED_TRACE(c.reason);
        const Ref<ConfigInfoEx> config = MakeConfig(kSteps[0]);
        EncryptionInfo& info = *config->encryptionInfo;
        // The cases share one host. This first update puts it back into the changing state for
        // each of them.
        info.changing = true;
        EXPECT_EQ(Update(config), "");
        // Here the end of the change is requested together with syncing. Unlike a new generation,
        // which waits until syncing ends, this has to be published at once.
        info.syncing = true;
        info.changing = false;
        c.disturb(config);
        // Forgets the calls made so far, among them the failed attempt of the last case.
        CallGate::Reset();
        EXPECT_EQ(Update(config), "");
        EXPECT_EQ(std::ranges::count(CallGate::Calls(), kPublish), 1);
    }
}

TEST_F(EncryptionUpdateTest, EndingSyncingDoesNotDisableEncryption) {
    const Ref<ConfigInfoEx> config = MakeConfig(kSteps[0]);
    config->encryptionInfo->syncing = config->encryptionInfo->changing = true;
    EXPECT_EQ(Update(config), "");
    const Ref<ConfigInfoEx> end(new ConfigInfoEx);
    end->encryptionInfo = new EncryptionInfo;
    end->encryptionInfo->syncing = false;
    // The request leaves `enabled` unset, and that must not be read as false.
    end->encryptionInfo->changing = true;
    EXPECT_EQ(Update(end), "");
    EXPECT_EQ(Describe(), "k1 of kms-a: d1; published d1; disks d1 d1");

    // Syncing can also be ended after encryption was disabled.
    for (const std::size_t step : {4, 5}) {
        const Ref<ConfigInfoEx> off = MakeConfig(kSteps[step]);
        // Each step of disabling is first applied with syncing on and then repeated with syncing
        // off, so the flag has to be stored and cleared even without a current key.
        off->encryptionInfo->syncing = true;
        EXPECT_EQ(Update(off), "");
        EXPECT_TRUE(World::Get().Read()->encryption.syncing);
        off->encryptionInfo->syncing = false;
        EXPECT_EQ(Update(off), "");
        EXPECT_FALSE(World::Get().Read()->encryption.syncing);
    }
    EXPECT_EQ(Describe(), "off:; published; disks");
}

// Some clients send only the settings that they want to change, so a request may be incomplete.
TEST_F(EncryptionUpdateTest, RejectsKeyChangesWithoutADataKeyId) {
    EXPECT_EQ(ApplyStep(kSteps[0]), "");
    // A complete request for the next KEK, from which the incomplete requests below take a value.
    const auto whole = ToEncryptionUpdateSpec(*MakeConfig(kSteps[1])->encryptionInfo);
    // Sends a request that contains just the fields set by `fill`.
    const auto update = [&](const std::function<void(EncryptionInfo & info)>& fill) {
        const Ref<ConfigInfoEx> config(new ConfigInfoEx);
        config->encryptionInfo = new EncryptionInfo;
        fill(*config->encryptionInfo);
        return Update(config);
    };
    const SimulatedHost::Encryption before = World::Get().Read()->encryption;
    // Each incomplete request is also sent with the end of syncing, which must not let the key
    // change pass without a data key id.
    for (const bool isSynced : {true, false}) {
        for (const auto& fill : std::initializer_list<std::function<void(EncryptionInfo & info)>>{
                 [&](auto& info) { info.kekId = whole.kekId; },
                 [&](auto& info) { info.hostKeyId = std::string("another"); },
                 [&](auto& info) { info.dekGenerationId = 7L; },
                 [&](auto& info) {
                     info.changing = true;
                     info.kmipServers = MakeConfig(kSteps[1])->encryptionInfo->kmipServers;
                 },
             }) {
            EXPECT_THAT(update([&](auto& info) {
                            if (isSynced) info.syncing = false;
                            fill(info);
                        }),
                        testing::StartsWith("dekId is missing"));
        }
    }
    // The refused requests must not have changed a single encryption setting.
    EXPECT_EQ(World::Get().Read()->encryption, before);

    // This setting needs no keys, so it is accepted without a dekId, and the encryption settings
    // stay as they were.
    for (const bool isErasing : {true, false}) {
        EXPECT_EQ(update([&](auto& info) { info.eraseDisksBeforeUse = isErasing; }), "");
        EXPECT_EQ(World::Get().Read()->eraseBeforeUse, isErasing);
    }
    EXPECT_EQ(World::Get().Read()->encryption, before);
}

// Covers a host that isn't encrypted yet, both steps of disabling encryption, and a host that isn't encrypted anymore.
TEST_F(EncryptionUpdateTest, CanChangeEraseDisksBeforeUseWithoutEncryption) {
    const auto update = [&](const Step& step, bool isErasing) {
        const Ref<ConfigInfoEx> config = MakeConfig(step);
        config->encryptionInfo->eraseDisksBeforeUse = isErasing;
        EXPECT_EQ(Update(config), "");
        EXPECT_EQ(World::Get().Read()->eraseBeforeUse, isErasing);
    };
    // The requested value alternates from one call to the next, so a call that ignored the setting
    // would fail its check.
    update(kSteps[5], true);
    update(kSteps[0], false);
    // The objects take on d1 here and are decrypted after the next step. Without the second
    // conversion, the last step of disabling would be refused.
    Convert();
    update(kSteps[4], true);
    Convert();
    update(kSteps[5], false);
    update(kSteps[5], true);
}

TEST_F(EncryptionUpdateTest, CanBeEnabledAgainWhileItIsBeingDisabled) {
    // The same request is sent twice, so the second one brings back d1 with the same wrapped key
    // and verifier.
    const Ref<ConfigInfoEx> config = MakeConfig(kSteps[0]);
    EXPECT_EQ(Update(config), "");
    Convert();
    EXPECT_EQ(ApplyStep(kSteps[4]), "");
    EXPECT_EQ(Describe(), " of : (d1); published (d1); disks d1 d1");
    const char* const load = "PexaInfoEncrypt.CheckAndLoadKeysPexa2";
    // With this call held, the cached keys checked below can't depend on its completion. Both the
    // data key and its KEK must be there when the update is done.
    CallGate::Hold(load);
    EXPECT_EQ(Update(config), "");
    EXPECT_EQ(Describe(), "k1 of kms-a: d1; published d1; disks d1 d1");
    EXPECT_EQ(ListCachedKeys(), "d1 kms-a/k1 ");
    CallGate::Release(load);
    ExpectDataAfterReboot();
}

TEST_F(EncryptionUpdateTest, RemountsDisksThatWereUnmountedToEncryptThem) {
    const char* const mount = "PexaInfoDisk.ClaimUnmountedSpDisk";
    const char* const unmount = "PexaInfo.UnmountUnencryptedSpDisks";
    // Starts a claim and stops it in the mount call, so that the test decides when it goes on.
    const auto claim = [&] {
        CallGate::Hold(mount);
        claims->ClaimUnmountedStoragePoolDisk({});
        SimulatedClock::Settle();
    };
    const auto expectMounted = [] {
        SimulatedClock::Advance(10'000'000);
        const World::Snapshot state = World::Get().Read();
        for (const SimulatedHost::Disk& disk : state->disks) EXPECT_TRUE(disk.mounted) << disk.name;
    };
    claim();
    // First case: a claim is already running when encryption is enabled. It goes on before the
    // disks are unmounted, so another claim is needed afterwards to mount them.
    CallGate::Hold(unmount);
    EXPECT_EQ(ApplyStep(kSteps[0]), "");
    CallGate::Release(mount);
    SimulatedClock::Settle();
    CallGate::Release(unmount);
    expectMounted();
    EXPECT_EQ(Describe(), "k1 of kms-a: d1; published d1; disks d1 d1");

    ChangeHost([](Host& state) {
        // Makes the disks count as unencrypted again, so that there is something to unmount in the
        // second case.
        for (SimulatedHost::Disk& disk : state.disks) disk.encrypted = false;
    });
    CallGate::Hold(unmount);
    claims->ScheduleUnmountUnencryptedSpDisks();
    claim();
    {
        const ProviderGuard guard(lock);  // the claim can't end while this lock is held
        // Second case: the mount call returns first, but the claim can't finish. The disks are
        // then unmounted during the claim, as the check below confirms, and must be mounted again
        // after the lock is released.
        CallGate::Release(mount);
        SimulatedClock::Settle();
        CallGate::Release(unmount);
        SimulatedClock::Settle();
        EXPECT_FALSE(World::Get().Read()->disks.front().mounted);
    }
    expectMounted();
}

TEST_F(EncryptionUpdateTest, RetriesUnmountingUnencryptedDisks) {
    const auto refuse = [] { throw std::runtime_error("refused"); };
    // The disks must be mounted in either case, since a failed attempt may not leave them
    // unavailable.
    const auto expectEncrypted = [](bool are) {
        const World::Snapshot state = World::Get().Read();
        for (const SimulatedHost::Disk& disk : state->disks) {
            EXPECT_TRUE(disk.mounted) << disk.name;
            EXPECT_EQ(disk.encrypted, are) << disk.name;
        }
    };
    CallGate::Fail("PexaInfo.UnmountUnencryptedSpDisks", "", refuse);
    // The update itself succeeds. Unmounting the disks to encrypt them is left to later attempts.
    EXPECT_EQ(ApplyStep(kSteps[0]), "");
    expectEncrypted(false);
    // Makes the next attempt fail at an earlier call, to see that this doesn't end the retries
    // either.
    CallGate::Fail("PexaInfoEncrypt.IsEncryptionEnabled", "", refuse);
    SimulatedClock::Advance(30'000'000);
    expectEncrypted(false);

    // Without their key, the disks could not be mounted again.
    ChangeHost([](Host& state) {
        state.cached.keys.clear();
        state.keyServers["kms-a"] = false;
    });
    SimulatedClock::Advance(30'000'000);
    expectEncrypted(false);
    // As soon as the key can be loaded again, the next attempt encrypts the disks.
    ChangeHost([](Host& state) { state.keyServers["kms-a"] = true; });
    SimulatedClock::Advance(30'000'000);
    expectEncrypted(true);
}

TEST_F(EncryptionUpdateTest, AppliesToAHostThatJoinsWhileEncryptionIsBeingDisabled) {
    const Ref<ConfigInfoEx> config = MakeConfig(kSteps[0]);
    EncryptionInfo& info = *config->encryptionInfo;
    info.changing = true;
    // Describes a cluster after the first step of disabling: there is no current key, and d0
    // remains as the old one. This host has never had d0, so the request has to supply it.
    info.kekId = info.dekId = info.wrappedDek = info.dekVerifier = std::string();
    info.oldDekId = std::string("d0");
    info.oldWrappedDek = SimulatedHost::WrapKey("", "key");
    info.oldDekVerifier = SimulatedHost::MakeVerifier("key");
    // The second pass repeats the request and must leave the same keys.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(Update(config), "");
        EXPECT_EQ(Describe(), " of : (d0); published (d0); disks");
        EXPECT_EQ(ListCachedKeys(), "d0 ");
    }
    // No object on this host uses d0, so the last step needs no conversion.
    EXPECT_EQ(ApplyStep(kSteps[5]), "");
    EXPECT_EQ(Describe(), "off:; published; disks");
}

TEST_F(EncryptionUpdateTest, RejectsUnavailableKeysAndIgnoresUpdatesForOtherClusters) {
    const auto expectRefused = [&](const Ref<ConfigInfoEx>& config, const std::string& reason) {
        const SimulatedHost::Encryption before = World::Get().Read()->encryption;
        EXPECT_THAT(Update(config), testing::HasSubstr(reason));
        SimulatedHost::Encryption after = World::Get().Read()->encryption;
        // A refused request may already have stored key servers and a client certificate, so these
        // two are left out of the comparison. All other settings must be unchanged.
        after.servers = before.servers;
        after.clientCert = before.clientCert;
        EXPECT_EQ(after, before);
    };
    const Ref<ConfigInfoEx> first = MakeConfig(kSteps[0]);
    // The requests are changed on clones, so that the valid one can be used again.
    const Ref<ConfigInfoEx> unknownServers(first->_Clone());
    unknownServers->encryptionInfo->kmipServers = nullptr;
    expectRefused(unknownServers, "empty kms cluster id");
    const Ref<ConfigInfoEx> noHostKey(first->_Clone());
    noHostKey->encryptionInfo->hostKeyId.Unset();
    expectRefused(noHostKey, "empty host key id");

    const Ref<ConfigInfoEx> elsewhere(first->_Clone());
    elsewhere->clusterInfo = new Kor::Pexa::Host::ConfigInfo::ClusterInfo;
    elsewhere->clusterInfo->uuid = std::string("0c000000-0000-0000-0000-000000000002");
    // An empty reason matches any result, also success. What counts here is that the settings stay
    // the same.
    expectRefused(elsewhere, "");
    const Ref<ConfigInfoEx> anywhere(elsewhere->_Clone());
    // An empty cluster id doesn't name another cluster, so this request is applied.
    anywhere->clusterInfo->uuid = std::string();
    EXPECT_EQ(Update(anywhere), "");
    EXPECT_EQ(Describe(), "k1 of kms-a: d1; published d1; disks d1 d1");

    const Ref<ConfigInfoEx> next = MakeConfig(kSteps[1]);
    ChangeHost([](Host& state) { state.keyServers["kms-b"] = false; });
    expectRefused(next, "can't be reached");
    // The refused change must leave the KEK of kms-a in use, or the disks couldn't be mounted
    // again.
    ExpectDataAfterReboot();
    ChangeHost([](Host& state) { state.keyServers["kms-b"] = true; });
    EXPECT_EQ(Update(next), "");
    const Ref<ConfigInfoEx> noVerifier(next->_Clone());
    // All keys of this request are in use already. It is still refused without the verifier.
    noVerifier->encryptionInfo->kekVerifier = std::string();
    expectRefused(noVerifier, "empty kek verifier");
}

TEST_F(EncryptionUpdateTest, RewrapsTheKeysOfDiskGroupsWithANewKek) {
    // Replaces the fixture's pool by a disk group of s1 and h1, without any objects.
    SetHost({"s1", "h1"});
    ChangeHost([](Host& state) {
        state.personality = 1;
        state.objects.clear();
        SimulatedHost::FormatGroup(state, "s1", {"h1"});
    });
    // The key of a disk in a group is shown as key provider and KEK, for example "kms-a/k1", and
    // not as a data key's id.
    const auto keyOfGroup = [] { return SimulatedHost::FindDisk(*World::Get().Read(), "h1")->keyId; };
    EXPECT_EQ(ApplyStep(kSteps[0]), "");
    EXPECT_EQ(keyOfGroup(), "") << "an existing group stays unencrypted";
    ChangeHost([](Host& state) {
        // Only a group that is formatted after encryption was enabled gets a key.
        SimulatedHost::RemoveGroup(state, "s1");
        SimulatedHost::FormatGroup(state, "s1", {"h1"});
    });
    EXPECT_EQ(keyOfGroup(), "kms-a/k1");

    // The disk groups get the new key even if the host key can't be set.
    Step next = kSteps[0];
    // Changes the KEK and the key servers of the first step and keeps d1, so the group's keys only
    // have to be wrapped anew.
    next.kms = "kms-b";
    next.kekId = "k2";
    const Ref<ConfigInfoEx> config = MakeConfig(next);
    CallGate::Fail("PexaInfoEncrypt.GetRealHostKeyId", "", [] { throw PexaCtlException("refused"); });
    EXPECT_EQ(Update(config), "refused");
    // The update has reported the failure, but the group must still move to the new KEK as time
    // passes.
    SimulatedClock::Advance(10'000'000);
    EXPECT_EQ(keyOfGroup(), "kms-b/k2");
    EXPECT_EQ(Update(config), "");
    // Disabling is refused while a disk of the group is encrypted.
    EXPECT_EQ(ApplyStep(kSteps[5]), "Disk s1 is still encrypted");
}

// The parameter is the index in kSteps of the step whose calls are made to fail.
class EncryptionUpdateFailures : public EncryptionUpdateTest, public testing::WithParamInterface<std::size_t> {
protected:
    // Returns the settings by name, so that each one can be compared by itself with its value
    // before and after the update.
    static boost::json::object ListSettings() {
        Host state = *World::Get().Read();
        if (state.encryption.kmsClusterId.empty()) state.encryption.clientCert.clear();  // it may remain, but is unused
        boost::json::object settings = SimulatedHost::WriteFields(state.encryption).as_object();
        settings.erase("servers");  // a failed update may leave additional key servers
        return settings;
    }
};

TEST_P(EncryptionUpdateFailures, LeaveValidSettingsAndCanBeRepeated) {
    // Prepares the host with the preceding steps. For index 3, these are the first key, the new
    // KEK and the deep rekey. Converting after each one ensures that no object holds back the
    // next.
    for (std::size_t i = 0; i < GetParam(); ++i) {
        EXPECT_EQ(ApplyStep(kSteps[i]), "");
        Convert();
    }
    // One request serves all attempts, so a repetition sends the same keys as the attempt that
    // failed.
    const Ref<ConfigInfoEx> config = MakeConfig(kSteps[GetParam()]);
    const Host prepared = *World::Get().Read();
    const auto restore = [](const Host& to) {
        // The first reset keeps an unused failure from hitting the restored host. The second one
        // discards the calls that were recorded while it settled.
        CallGate::Reset();
        ChangeHost([&](Host& state) { state = to; });
        SimulatedClock::Settle();
        CallGate::Reset();
    };
    const boost::json::object before = ListSettings();
    CallGate::Reset();
    // An undisturbed run supplies the list of calls to fail and the result that each repeated
    // update has to reach.
    EXPECT_EQ(Update(config), "");
    const std::vector<std::string> calls = CallGate::Calls();
    const boost::json::object after = ListSettings();
    const std::string outcome = Describe();
    const std::set<std::string> cached = World::Get().Read()->cached.keys;

    Pexasvc::FailEachOf(calls, [&](const std::function<void()>& inject) {
        restore(prepared);
        inject();
        const std::string failure = Update(config);
        // Kept for the repetition below, because the checks in between advance the clock and
        // reboot the host.
        const Host left = *World::Get().Read();
        for (const auto& [name, value] : ListSettings()) {
            // A failure may leave some settings old and others new, but none with a third value.
            // When the KEK changes, for example, its id must be either k1 or k2.
            EXPECT_TRUE(value == before.at(name) || value == after.at(name)) << name;
        }
        // An update may hide the injected failure only if all settings have reached their final
        // values.
        EXPECT_TRUE(!failure.empty() || ListSettings() == after);
        CallGate::Reset();
        // Gives the background work time to repeat what has failed, now without injected failures.
        SimulatedClock::Advance(30'000'000);
        for (const auto state = World::Get().Read(); const SimulatedHost::Disk& disk : state->disks) {
            // If there is a current data key, the disks must be encrypted in the end, even if the
            // update wasn't repeated.
            EXPECT_TRUE(disk.encrypted || state->encryption.dekId.empty()) << disk.name << " after " << failure;
        }
        ExpectDataAfterReboot();

        // Goes back to the moment right after the failure, so that the repeated update has to
        // finish the work without help from the reboot.
        restore(left);
        EXPECT_EQ(Update(config), "") << "after " << failure;
        EXPECT_EQ(ListSettings(), after);
        EXPECT_EQ(Describe(), outcome);
        // The repetition has to remove surplus key servers: one remains with encryption, and none
        // without it.
        EXPECT_EQ(World::Get().Read()->encryption.servers.size(), after.at("kmsClusterId") == "" ? 0U : 1U);
        // If the kernel can't remove an old key from its cache, this is only logged, so the first update succeeds.
        const std::set<std::string> keys = World::Get().Read()->cached.keys;
        // After a reported failure, the repeated update must leave exactly the expected keys in
        // the cache. Additional ones are accepted only if the first attempt succeeded.
        EXPECT_TRUE(keys == cached || (failure.empty() && std::ranges::includes(keys, cached))) << ListCachedKeys();
    });
}
// The upper bound is exclusive, so the indexes are 0 to 5, which covers all of kSteps.
INSTANTIATE_TEST_SUITE_P(Steps, EncryptionUpdateFailures, testing::Range<std::size_t>(0, 6),
                         [](const auto& info) { return std::string(kSteps[info.param].name); });

}  // namespace
}  // namespace Hostsvc
