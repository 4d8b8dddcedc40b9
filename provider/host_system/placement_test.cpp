// Which hosts suit a machine in a cluster of two sites, while its object changes.
#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/objects.h"
#include "provider/monitors/object_states.h"
#include "provider/testing/provider_host.h"

namespace Hostsvc {
namespace {

using SimulatedHost::Host;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kVm = "0a000000-0000-0000-0000-000000000001";
const std::string kObject = "0e000000-0000-0000-0000-000000000001";

/// This host is in site-a, b in site-b, and a witness makes theirs a stretched cluster. One object has a copy on each.
class PlacementTest : public ProviderHost {
protected:
    PlacementTest() {
        SetHost({"s1", "h1"}, {{"s1", {"h1"}}});
        ChangeHost([this](Host& state) {
            state.faultDomain = "site-a";
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            SimulatedHost::AddNode(state, kCluster, {.name = "b", .faultDomain = "site-b", .disks = 1, .gb = 1000});
            SimulatedHost::AddNode(state, kCluster, {.name = "w", .type = SimulatedHost::WITNESS});
            SimulatedHost::AddObject(state, {.uuid = kObject, .locality = "site-a"}, "h1 b");
            members = {state.nodeUuid, SimulatedHost::GetNeighbor(state, "b").uuid};
        });
        Start();
        PexaUuidFromText(kObject, object);
    }
    /// "a", "b", "ab" or "": the hosts that suit a machine with this object, and "*" when its entry was read for that.
    std::string Suitable() const {
        const auto countReads = [] {
            return std::ranges::count(CallGate::Calls(), "QUILM_FindFullEntryByQuery CONFIG_STATUS");
        };
        const auto before = countReads();
        const auto pair = [](const Ref<Ardel::Any>& value) {
            const Ref<BalanceStatistics::Pairs> pairs(new BalanceStatistics::Pairs);
            const Ref<Ardel::KeyAnyValue> vm(new Ardel::KeyAnyValue);
            vm->key = kVm;
            vm->value = value.Get();
            pairs->push_back(vm);
            return pairs;
        };
        const Ref<Ardel::Array<std::string>> objects(new Ardel::Array<std::string>);
        objects->push_back(kObject + "##" + kCluster);
        const Ref<PexaSystemProvider::Names> hosts(new PexaSystemProvider::Names);
        for (const std::string& member : members) hosts->push_back(member);
        const auto result =
            provider->QueryPexaBlncStats(*hosts, *pair(objects), *pair(new Ardel::Primitive<long>(1024)), 0);
        std::string suitable;
        const Ardel::Binary& record = result->stats;
        if (record.at(record.size() - 2) != 0) suitable += "a";
        if (record.back() != 0) suitable += "b";
        return suitable + (countReads() > before ? "*" : "");
    }
    static void ReadFrom(const std::string& site) {
        ChangeHost([&](Host& state) { SimulatedHost::GetObject(state, kObject).locality = site; });
        SimulatedClock::Settle();
    }

    std::vector<std::string> members;
    PEXAUUID object{};
};

TEST_F(PlacementTest, AnObjectThatNobodyWatchesIsReadEachTime) {
    EXPECT_EQ(Suitable(), "a*");
    EXPECT_EQ(Suitable(), "a*");
    ReadFrom("site-b");
    EXPECT_EQ(Suitable(), "b*");
}

TEST_F(PlacementTest, WatchedObjectsAreReadOnceForEachChange) {
    PexaObjectStateMonitor& monitor = *PexaObjectStateMonitor::GetInstance();
    monitor.WatchObject({}, object);
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(Suitable(), "a") << "it was read before";
    ReadFrom("site-b");
    EXPECT_EQ(Suitable(), "b*");
    EXPECT_EQ(Suitable(), "b");

    // The state is another one, seen from another site.
    ChangeHost([](Host& state) { state.faultDomain = "site-b"; });
    EXPECT_EQ(Suitable(), "ab*");
    EXPECT_EQ(Suitable(), "ab");
    ChangeHost([](Host& state) { state.faultDomain = "site-a"; });
    EXPECT_EQ(Suitable(), "b*");

    monitor.UnwatchObject({}, object);
    ReadFrom("");
    EXPECT_EQ(Suitable(), "ab*");
    EXPECT_EQ(Suitable(), "ab*");
}

TEST_F(PlacementTest, AClusterThatIsNotStretchedAnyMoreRemembersNothing) {
    PexaObjectStateMonitor::GetInstance()->WatchObject({}, object);
    const auto change = [&](const SimulatedHost::World::Change& nodes) {
        ChangeHost(nodes);
        const ProviderGuard guard(provider);
        provider->Refresh();
    };
    change([](Host& state) { SimulatedHost::RemoveNode(state, "w"); });
    ReadFrom("site-b");
    EXPECT_EQ(Suitable(), "ab");
    change([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "w", .type = SimulatedHost::WITNESS}); });
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(Suitable(), "b") << "it was watched all the time";
}

}  // namespace
}  // namespace Hostsvc
