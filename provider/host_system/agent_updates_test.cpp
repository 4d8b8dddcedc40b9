// Tests that the host agent always gets the current state of this host, even if calls fail in between.
#include <algorithm>

#include "platform/runtime/log_sinks.h"
#include "provider/host_system/kelm_provider.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using Kor::Pexa::Host::ConfigInfo;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;

// A host with five disks, of which s1, h1 and h2 form a disk group. The provider is created but
// not initialized, so each test decides what triggers the first notifications.
class AgentUpdates : public Pexasvc::BackendTest {
protected:
    AgentUpdates() {
        CreatePexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 30, true, {}, {}, provider);
        SetOneGroup();
    }
    ~AgentUpdates() override { provider->Stop(); }

    static void SetOneGroup() { SetHost({"s1", "h1", "h2", "s2", "h3"}, {{"s1", {"h1", "h2"}}}); }
    // Uses the two remaining disks, so the number of groups goes from 1 to 2.
    static void AddGroup() {
        ChangeHost([](SimulatedHost::Host& state) { SimulatedHost::FormatGroup(state, "s2", {"h3"}); });
    }
    static std::ptrdiff_t CountRefreshes() {
        return std::ranges::count(CallGate::Calls(), "HostAgent.RefreshPexaDatastore");
    }
    static std::size_t CountGroups(const Ref<Ardel::Any>& config) {
        const auto& storage = dynamic_cast<ConfigInfo&>(*config).storageInfo;
        // A configuration without storage information counts as 0 groups, so incomplete data is
        // distinguishable from the old state with 1 group.
        return storage && storage->diskMapInfo ? storage->diskMapInfo->size() : 0;
    }
    /// Returns how many disk groups of this host the host agent knows. The first number is from the last refresh of the
    /// datastore, and the second is from the host's configuration.
    std::pair<std::size_t, std::size_t> KnownGroups() const {
        const HostAgent::AgentState state = agent->State();
        // `at` throws if the agent hasn't received the configuration yet.
        return {CountGroups(state.datastoreConfig), CountGroups(state.updates.at("config.pexaHostConfig"))};
    }
    /// Returns the names of all properties that the host agent has received.
    std::string ListUpdates() const {
        std::string paths;
        for (const auto& [path, value] : agent->State().updates) paths += path + " ";
        return paths;
    }

    Ref<PexaSystemProvider> provider;
};

TEST_F(AgentUpdates, SendsTheHostsStateAtStartup) {
    provider->Initialize();
    SimulatedClock::Settle();
    EXPECT_EQ(ListUpdates(), "config.pexaHostConfig pexasystem.nics runtime.pexaRuntimeInfo ");
    // The startup must not cause one refresh for each property that is sent.
    EXPECT_EQ(CountRefreshes(), 1);
    EXPECT_EQ(KnownGroups(), std::pair(1UL, 1UL));
    EXPECT_EQ(dynamic_cast<ConfigInfo&>(*agent->State().datastoreConfig).hostSystem->GetId(), "ha-host");
}

TEST_F(AgentUpdates, RetriesAFailedNotificationWithoutDelayingOthers) {
    // A single call fails. The retry after 30 s gets through.
    CallGate::Fail("HostAgent.UpdatePexaProperty", "config.pexaHostConfig",
                   [] { throw Welmo::ConnectionException("gone"); });
    Welmo::Test::LogCapture log;
    provider->Initialize();
    SimulatedClock::Settle();
    EXPECT_EQ(ListUpdates(), "pexasystem.nics runtime.pexaRuntimeInfo ");
    EXPECT_EQ(log.Count("Unexpected exception when send quayd notification! Tag: config.pexaHostConfig"), 1);
    SimulatedClock::Advance(30 * kSecond);
    EXPECT_EQ(ListUpdates(), "config.pexaHostConfig pexasystem.nics runtime.pexaRuntimeInfo ");
}

TEST_F(AgentUpdates, SendsNoIncompleteDataAndRetriesAfterFailures) {
    const auto refresh = [&] {
        try {
            const ProviderGuard guard(provider);
            provider->Refresh();
        } catch (const Ardel::MethodFault::Exception&) {
            // Ignore this failure, because the provider repeats the refresh later.
        }
        // This is longer than the 30 s after which a failed refresh is repeated.
        SimulatedClock::Advance(100 * kSecond);
    };
    // Each of these calls is needed either to read the host's state or to deliver it. In each
    // round, the agent first learns of one group, then the call fails while a second group is
    // added, and finally the call works again.
    for (const char* call :
         {"HostAgent.RefreshPexaDatastore", "HostAgent.UpdatePexaProperty", "HostAgent.GetStorageDeviceInfo",
          "PexaUtil.GetPexaDisks", "PexaInfoCluster.GetClusterInfoDetailed"}) {
        SCOPED_TRACE(call);
        SetOneGroup();
        refresh();
        EXPECT_EQ(KnownGroups(), std::pair(1UL, 1UL));

        AddGroup();
        // The high count makes the retries of the next 100 s fail, too, until Reset() ends the
        // failures.
        CallGate::Fail(call, "", [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); }, 0, 1000);
        refresh();
        const auto [refreshed, updated] = KnownGroups();
        // A failing delivery can hold back one of the two numbers while the other one already
        // becomes 2. The minimum of 1 means that at least one is still old and that neither has
        // dropped to 0, which would be incomplete data.
        EXPECT_EQ(std::min(refreshed, updated), 1U);
        CallGate::Reset();
        SimulatedClock::Advance(100 * kSecond);
        EXPECT_EQ(KnownGroups(), std::pair(2UL, 2UL));
    }
}

// Checks both ways to the agent: the refresh of the datastore, and the update of the configuration
// property.
TEST_F(AgentUpdates, SendsTheNewestDataLastIfRefreshesOverlap) {
    auto& announcements = dynamic_cast<PexaSystemKelmProvider&>(*provider).GetComponents().Get<Announcements>();
    const auto refresh = [&] {
        provider->RefreshPexaDatastore();
        announcements.PostConfigPropertyUpdate();
    };
    for (const char* call : {"HostAgent.RefreshPexaDatastore", "HostAgent.UpdatePexaProperty"}) {
        SetOneGroup();
        // The first refresh has read one group when its call to the agent sleeps for 10 s. If the
        // second refresh didn't wait for it, the agent would get two groups first, and then the
        // outdated single group.
        CallGate::Fail(call, "", [] { Welmo::Clock::Sleep(10 * kSecond); });
        Welmo::Service::GetApp()->GetThreadPool()->Post(refresh);
        SimulatedClock::Settle();
        AddGroup();
        refresh();
        SimulatedClock::Advance(20 * kSecond);
        EXPECT_EQ(CountGroups(agent->State().datastoreConfig), 2U);
        EXPECT_EQ(CountGroups(agent->State().updates.at("config")), 2U);
    }
}

TEST_F(AgentUpdates, RepeatsIncompleteReadsOfTheHost) {
    const auto countGroups = [&](bool refresh) {
        Ref<ConfigInfo> config;
        provider->GetConfig(config, refresh, false);
        return config->storageInfo->diskMapping->size();
    };
    for (int i = 0; i < 2; i++) {
        CallGate::Fail("PexaUtil.GetPexaDisks", "", [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); });
        EXPECT_EQ(countGroups(true), 0U);
    }
    // This call doesn't ask for a refresh. It still finds the group, because the incomplete result
    // of the previous call wasn't marked as valid.
    EXPECT_EQ(countGroups(false), 1U);
    SimulatedClock::Advance(29 * kSecond);
    EXPECT_EQ(CountRefreshes(), 0);
    SimulatedClock::Advance(300 * kSecond);
    // Two incomplete reads lead to one refresh, because a delayed refresh isn't scheduled again
    // while one is waiting. It doesn't start before 30 s have passed.
    EXPECT_EQ(CountRefreshes(), 1);

    CallGate::Fail("PexaInfoCluster.GetClusterInfoDetailed", "",
                   [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); });
    // The cluster's part of this read fails. The next read doesn't ask for a refresh, so it has a
    // node uuid only if the provider reads the configuration again by itself.
    countGroups(true);
    Ref<ConfigInfo> config;
    ChangeHost([](SimulatedHost::Host& state) { state.mode = "Mode_Compute"; });
    provider->GetConfig(config, false, false);
    EXPECT_NE(config->clusterInfo->nodeUuid.GetValue(), "") << "the result of a failed read was cached";
}

}  // namespace
}  // namespace Hostsvc
