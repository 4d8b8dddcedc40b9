/*
 * Runs GenerateClusterKeys() against a simulated host that belongs to a cluster. One test writes
 * each result to the host's configuration before it requests the next operation, so the order of
 * its steps matters: enabling, shallow rekey, deep rekey, disablement. The others check how an iv
 * is read and which requests are refused.
 */
#include "provider/encryption/cluster_keys.h"

#include "platform/base_types/encryption.h"
#include "platform/simulated_host/clusters.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using Kor::Pexa::Host::ClusterKeys;
using Kor::Pexa::Host::EncryptionInfo;
using Welmo::Ref;

class ClusterKeysTest : public Pexasvc::BackendTest {
protected:
    // GenerateClusterKeys() reads the uuid of the host's first cluster, so the host has to join
    // one. The initializer of `kernel` runs before this body.
    ClusterKeysTest() {
        ChangeHost([](SimulatedHost::Host& state) {
            SimulatedHost::JoinCluster(state, "0c000000-0000-0000-0000-000000000001", SimulatedHost::DATA_NODE, "", 1);
        });
    }

    /// Returns settings with this KEK. They contain a key server of the cluster `servers`, unless `servers` is empty.
    static Ref<EncryptionInfo> Describe(const std::string& kekId, const std::string& servers) {
        Ref<EncryptionInfo> information(new EncryptionInfo);
        information->kekId = kekId;
        // Without a server in the request, the key servers have to come from the host's
        // configuration.
        if (servers.empty()) return information;
        const Ref<Kor::Encryption::KmipServerSpec> server(new Kor::Encryption::KmipServerSpec);
        server->clusterId = new Kor::Encryption::KeyProviderId;
        server->clusterId->id = servers;
        server->info = new Kor::Encryption::KmipServerInfo;
        information->GetKmipServers()->push_back(server);
        return information;
    }
    Ref<ClusterKeys> Generate(const std::string& operation, const Ref<EncryptionInfo>& information) const {
        return GenerateClusterKeys(*kernel, *information, operation, *Welmo::Service::Logger::sDefaultLogger);
    }
    /// Writes the whole encryption configuration, as an update of the host's configuration would.
    void Configure(const ClusterKeys& keys, const std::string& dekId, const std::string& oldDekId) const {
        const auto& encryption = kernel->GetInfoEncrypt();
        HostCtl::Pexa::PexaEncryptionConfig config;
        encryption.SetKekId(keys.kekId, config);
        encryption.SetKekVerifier(keys.kekVerifier, config);
        encryption.SetDekId(dekId, config);
        encryption.SetWrappedDek(keys.wrappedDek, config);
        encryption.SetDekVerifier(keys.dekVerifier, config);
        encryption.SetOldDekId(oldDekId, config);
        encryption.SetOldWrappedDek(keys.oldWrappedDek, config);
        encryption.SetOldDekVerifier(keys.oldDekVerifier, config);
        encryption.SetEncryptionEnabled(true, false, config);
        encryption.UpdateEncryptionConfig(config);
    }

    const Ref<KelmCtl::Pexa::PexaInfo> kernel = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
};

// Configure() would fail if the generated keys didn't match: the kernel rejects keys that can't decrypt each other.
TEST_F(ClusterKeysTest, GeneratesMatchingKeysForEachOperation) {
    const Ref<EncryptionInfo> first = Describe("k1", "kms-a");
    first->hostKeyId = std::string("h1");
    const Ref<ClusterKeys> enabling = Generate("enablement", first);
    EXPECT_EQ(enabling->hostKeyId, "h1");
    // Stores the key server and its cluster id on the host, because the later requests contain no
    // servers.
    kernel->GetInfoEncrypt().UpdateKms({{.keyProviderId = "kms-a"}}, false);
    kernel->GetInfoEncrypt().SetKmsClusterId("kms-a");
    Configure(*enabling, "d1", "");

    const Ref<ClusterKeys> shallow = Generate("shallowRekey", Describe("k2", ""));
    // A shallow rekey replaces only the KEK that wraps the data key. The data key and its verifier
    // stay the same, so the next Configure() keeps the id "d1".
    EXPECT_EQ(shallow->dekVerifier, enabling->dekVerifier);
    EXPECT_EQ(shallow->hostKeyId, "");
    Configure(*shallow, "d1", "");
    const Ref<ClusterKeys> deep = Generate("deepRekey", Describe("k2", ""));
    // A deep rekey makes a new data key and returns the previous one as the old key, hence the ids
    // "d2" and "d1" below.
    EXPECT_EQ(deep->oldDekVerifier, enabling->dekVerifier);
    EXPECT_NE(deep->dekVerifier, enabling->dekVerifier);
    Configure(*deep, "d2", "d1");
    const Ref<ClusterKeys> disabling = Generate("disablement", new EncryptionInfo);
    // The joined text is empty only if both parts are. Disablement yields no new wrapped key, but
    // still returns the current data key as the old one.
    EXPECT_EQ(disabling->kekId + disabling->wrappedDek, "");
    EXPECT_EQ(disabling->oldDekVerifier, deep->dekVerifier);
}

TEST_F(ClusterKeysTest, UsesTheBytesOfAnIvBeforeItsFirstError) {
    struct Case {
        const char* text;
        const char* iv;
    };
    // In the second case, six bytes are read before "xx", and the other ten are zero. In the
    // third, the missing hyphen after 0a010203 is the error, so only four bytes count although
    // more digits follow.
    for (const Case& c : {Case{"0a010203-0405-0607-0809-0a0b0c0d0e0f", "0a010203-0405-0607-0809-0a0b0c0d0e0f"},
                          Case{"0a010203-0405-xx07-0809-0a0b0c0d0e0f", "0a010203-0405-0000-0000-000000000000"},
                          Case{"0a010203040506070809", "0a010203-0000-0000-0000-000000000000"},
                          Case{"", "00000000-0000-0000-0000-000000000000"}}) {
        const Ref<EncryptionInfo> information = Describe("k1", "kms-a");
        information->iv = std::string(c.text);
        Generate("enablement", information);
        // The last recorded call contains the iv that the kernel received, so this checks the
        // bytes after parsing.
        EXPECT_EQ(Welmo::CallGate::Calls().back(), std::string("PexaInfoEncrypt.GenerateClusterKeys ") + c.iv);
    }
}

TEST_F(ClusterKeysTest, RejectsRekeyAndDisablementWithoutEncryption) {
    for (const char* operation : {"shallowRekey", "deepRekey", "disablement"}) {
        SCOPED_TRACE(operation);
        try {
            Generate(operation, Describe("k1", "kms-a"));
            // Reached only if no exception was thrown.
            ADD_FAILURE();
        } catch (const Kor::Fault::PexaFault::Exception& e) {
            EXPECT_EQ(Pexasvc::Describe(e.GetFault()),
                      "PexaFault: orvanta.pexa.clustermgmt.dataencryption.msg.encryptiondisabled");
        }
    }
    // Unknown text counts as enabling, which doesn't require existing encryption.
    EXPECT_NE(Generate("anything", Describe("k1", "kms-a"))->wrappedDek, "");
    // Here neither the request nor the host has a key server. The exception has another type than
    // the refusals above.
    EXPECT_THROW(Generate("enablement", Describe("k1", "")), HostCtl::Lib::Pexa::PexaCtlException)
        << "no key servers are configured";
}

}  // namespace
}  // namespace Hostsvc
