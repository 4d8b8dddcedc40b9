// Tests which hosts are suitable for a virtual machine in a stretched cluster, which has two sites. This depends on the
// site from which the machine's object is read.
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

/// A stretched cluster: this host is in site-a, the neighbor host b is in site-b, and there is a witness host. The
/// cluster has one object, with a copy on each of the first two hosts.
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
    /// Returns the hosts that are suitable for a virtual machine with this object: "a" for this host, "b" for its
    /// neighbor, "ab" for both, or "" for none. Appends "*" if the query had to read the object's entry in the
    /// directory.
    std::string FindSuitableHosts() const {
        const auto countReads = [] {
            return std::ranges::count(CallGate::Calls(), "QUILM_FindFullEntryByQueryForCluster CONFIG_STATUS");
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
    static void SetLocality(const std::string& site) {
        ChangeHost([&](Host& state) { SimulatedHost::GetObject(state, kObject).locality = site; });
        SimulatedClock::Settle();
    }

    std::vector<std::string> members;
    PEXAUUID object{};
};

TEST_F(PlacementTest, ReadsUnwatchedObjectsForEachQuery) {
    EXPECT_EQ(FindSuitableHosts(), "a*");
    EXPECT_EQ(FindSuitableHosts(), "a*");
    SetLocality("site-b");
    EXPECT_EQ(FindSuitableHosts(), "b*");
}

TEST_F(PlacementTest, ReadsWatchedObjectsOncePerChange) {
    PexaObjectStateMonitor& monitor = *PexaObjectStateMonitor::GetInstance();
    monitor.WatchObject({}, object);
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(FindSuitableHosts(), "a") << "the state was already cached";
    SetLocality("site-b");
    EXPECT_EQ(FindSuitableHosts(), "b*");
    EXPECT_EQ(FindSuitableHosts(), "b");

    // The result depends on the site of this host. If the site changes, the object must be read again.
    ChangeHost([](Host& state) { state.faultDomain = "site-b"; });
    EXPECT_EQ(FindSuitableHosts(), "ab*");
    EXPECT_EQ(FindSuitableHosts(), "ab");
    ChangeHost([](Host& state) { state.faultDomain = "site-a"; });
    EXPECT_EQ(FindSuitableHosts(), "b*");

    monitor.UnwatchObject({}, object);
    SetLocality("");
    EXPECT_EQ(FindSuitableHosts(), "ab*");
    EXPECT_EQ(FindSuitableHosts(), "ab*");
}

TEST_F(PlacementTest, DiscardsCachedStatesWhenTheClusterIsNoLongerStretched) {
    PexaObjectStateMonitor::GetInstance()->WatchObject({}, object);
    const auto change = [&](const SimulatedHost::World::Change& nodes) {
        ChangeHost(nodes);
        const ProviderGuard guard(provider);
        provider->Refresh();
    };
    change([](Host& state) { SimulatedHost::RemoveNode(state, "w"); });
    SetLocality("site-b");
    EXPECT_EQ(FindSuitableHosts(), "ab");
    change([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "w", .type = SimulatedHost::WITNESS}); });
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(FindSuitableHosts(), "b") << "the object is still watched, so its state is read without a query";
}

}  // namespace
}  // namespace Hostsvc
