/*
 * Runs HostKey against a simulated host, agent, key servers and clock. The tests change the
 * simulated configuration, call Ensure() and compare the state that the agent then reports.
 * CallGate makes single calls fail, run extra code or hang, which produces races and timeouts on
 * demand.
 */
#include "provider/encryption/host_key.h"

#include <gmock/gmock.h>

#include "platform/simulated_host/clusters.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using SimulatedHost::Host;
using SimulatedHost::World;
using testing::HasSubstr;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

/// Tests on a host whose configured host key is "h1". It comes from the key servers "kms-a".
class HostKeyTest : public Pexasvc::BackendTest {
protected:
    HostKeyTest() {
        SetHost({"s1", "h1"});
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, "52000000-0000-0000-0000-000000000001", SimulatedHost::DATA_NODE, "", 1);
            state.encryption.kmsClusterId = "kms-a";
            state.encryption.servers = {{"kms-a", "one"}};
            state.encryption.kekId = "k1";
            state.encryption.hostKeyId = "h1";
            state.encryption.enabled = true;
        });
    }
    // The gates are static and would otherwise carry over into the next test.
    ~HostKeyTest() override { CallGate::Reset(); }

    /// Calls EnsureHostCryptoState(). Returns the message of its exception, or else the host's state, such as "safe h1
    /// of kms-a".
    std::string Ensure() const {
        try {
            hostKey->EnsureHostCryptoState();
        } catch (const std::exception& e) {
            return e.what();
        }
        return GetState();
    }
    // Reads the agent's own inventory, so the tests see the key that is really in use, not what
    // HostKey believes.
    static std::string GetState() {
        const HostAgent::HostCrypto crypto = HostAgent::GetHostInventory().GetCrypto();
        return crypto.state + " " + crypto.keyId + " of " + crypto.providerId;
    }
    static void SetReachable(bool isReachable) {
        ChangeHost([&](Host& state) { state.keyServers["kms-a"] = isReachable; });
    }
    static void Configure(const std::string& hostKeyId) {
        ChangeHost([&](Host& state) { state.encryption.hostKeyId = hostKeyId; });
    }

    // Members are initialized in the order of declaration: state needs lock, logger and kernel,
    // and hostKey needs all four.
    const Ref<Welmo::System::LockableObject> lock = Welmo::System::SystemFactory::CreateLockable();
    const Ref<KelmCtl::Pexa::PexaInfo> kernel = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
    Welmo::Service::Logger* const logger = Welmo::Service::Logger::sDefaultLogger;
    const Ref<HostState> state{new HostState(lock, logger, kernel, backend)};
    const Ref<HostKey> hostKey{new HostKey(lock, kernel, state, logger)};
};

TEST_F(HostKeyTest, ReplacesTheHostKeyOnceTheNewOneIsAvailable) {
    SetReachable(false);
    // The host has no key yet, so the failed retrieval is thrown instead of logged.
    EXPECT_THAT(Ensure(), HasSubstr("can't be reached"));
    EXPECT_FALSE(hostKey->CheckAndLoadKeys());
    SetReachable(true);
    EXPECT_EQ(Ensure(), "safe h1 of kms-a");

    // While the new key is unavailable, the host keeps using the old one.
    Configure("h2");
    SetReachable(false);
    EXPECT_EQ(Ensure(), "safe h1 of kms-a");
    SetReachable(true);
    // The failing task affects one change. HostKey logs the error and keeps h1, and the following
    // Ensure() tries again and gets h2.
    CallGate::Fail("HostAgent.ChangeKey.task", "", [] { throw Welmo::Exception("no"); });
    EXPECT_EQ(Ensure(), "safe h1 of kms-a");
    EXPECT_EQ(Ensure(), "safe h2 of kms-a");

    CallGate::Reset();
    EXPECT_EQ(Ensure(), "safe h2 of kms-a");
    // The key already matches, so Ensure() must return before it asks the agent for any change.
    for (const std::string& call : CallGate::Calls()) EXPECT_FALSE(call.starts_with("HostAgent.")) << call;
}

// The host key changes in the configuration while the key servers are being asked. They return the new key.
TEST_F(HostKeyTest, UsesTheNewKeyIdIfTheConfigurationChangesMeanwhile) {
    // The two rounds take different paths. In the first, the host isn't safe yet and gets h2
    // through Enable(). In the second, it is safe with h2 while h1 is configured, and the switch
    // to h3 goes through ChangeKey().
    for (const char* next : {"h2", "h3"}) {
        Configure("h1");
        CallGate::Fail("PexaInfoEncrypt.RetrieveHostKey", "", [=] { Configure(next); });
        EXPECT_EQ(Ensure(), std::string("safe ") + next + " of kms-a");
    }
}

TEST_F(HostKeyTest, TimesOutIfAKeyChangeNeverEnds) {
    ASSERT_EQ(Ensure(), "safe h1 of kms-a");
    // A task that reports itself as unfinished and a task without any info must both time out.
    // Each round configures a key that the host doesn't use yet, as no change would start
    // otherwise.
    for (const bool hasInfo : {true, false}) {
        SCOPED_TRACE(hasInfo);
        Configure(hasInfo ? "h2" : "h3");
        Pexasvc::HideTaskInfo(!hasInfo);
        CallGate::Hold("HostAgent.ChangeKey.task");
        const std::int64_t start = Welmo::Clock::MonotonicMicros();
        {
            // SetHostCryptoSafe() expects the lock to be held. It releases it while waiting and
            // must hold it again after throwing, which is checked below.
            const ProviderGuard guard(lock);
            try {
                hostKey->SetHostCryptoSafe();
                ADD_FAILURE();
            } catch (const Ardel::Fault::SystemError::Exception& e) {
                EXPECT_EQ(dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason,
                          "ChangeKey task timed out");
            }
            EXPECT_TRUE(lock->IsHeld());
        }
        // 40 sleeps of 3 s on the simulated clock.
        EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, 120'000'000);
        // The held task has to finish before the next round starts a change of its own.
        CallGate::Release("HostAgent.ChangeKey.task");
        SimulatedClock::Settle();
    }
}

TEST_F(HostKeyTest, RequiresAHostKeyIfThereMayBeEncryptedData) {
    Configure("");
    EXPECT_EQ(Ensure(), "Host key not valid");
    ChangeHost([](Host& state) { state.personality = 2; });
    // HasHostKey() now returns false instead of throwing, so Ensure() succeeds without giving the
    // agent a key.
    EXPECT_EQ(Ensure(), "  of ");
    // Once there is a DEK id, a missing host key is an error again.
    ChangeHost([](Host& state) { state.encryption.dekId = "d1"; });
    EXPECT_EQ(Ensure(), "Host key not valid");
    // The check for Cldx comes before the one for the host key, so the same configuration passes.
    ChangeHost([](Host& state) { state.cldx = true; });
    EXPECT_EQ(Ensure(), "  of ");
}

TEST_F(HostKeyTest, LoadsTheKeysThatDisksNeed) {
    EXPECT_TRUE(hostKey->CheckAndLoadKeys());
    EXPECT_EQ(World::Get().Read()->cached.keys.size(), 1U);
    SetReachable(false);
    EXPECT_TRUE(hostKey->CheckAndLoadKeys()) << "the keys are in the cache";
    // After the reboot the host can't rely on cached keys, and the key servers are still
    // unreachable.
    ChangeHost(SimulatedHost::Reboot);
    EXPECT_FALSE(hostKey->CheckAndLoadKeys());
    // Without encryption the call returns true before it needs a key server.
    ChangeHost([](Host& state) { state.encryption.enabled = false; });
    EXPECT_TRUE(hostKey->CheckAndLoadKeys());
}

}  // namespace
}  // namespace Hostsvc
