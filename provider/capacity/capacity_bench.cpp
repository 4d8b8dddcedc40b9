// Benchmark for the capacity trackers. Measures how long they take to handle changes in a cluster of 64 hosts with 64
// disks each, compared to merely reading and decoding the same directory entries.
#include <algorithm>
#include <cstdio>
#include <functional>
#include <future>
#include <vector>

#include "platform/directory/quilm.h"
#include "platform/runtime/application.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/compare.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/world.h"
#include "provider/capacity/trackers.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"

namespace {

using namespace PexaCapacity;
using Welmo::Ref;
using Welmo::Test::Compare;

constexpr int kHosts = 64;
constexpr int kDisks = 64;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";

/// A tracker that decides what to publish, but doesn't write it, because the speed of the directory isn't measured
/// here.
template <class Tracker, class Record>
class NonWriting : public Tracker {
public:
    NonWriting() : Tracker(Welmo::Service::Logger::sDefaultLogger) {}

private:
    void QuilmUpdateCapacityEntry(const PEXAUUID& /*cluster*/, const Record& /*record*/) override {}
};

/// Adds neighbor hosts with 63 capacity disks each until the cluster has `hosts` of them. Then makes the directory
/// treat the first neighbor as this host, because the simulated host itself can't have that many disks.
void MakeCluster(int hosts) {
    SimulatedHost::World::Get().Apply([&](SimulatedHost::Host& state) {
        if (state.clusters.empty()) SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
        for (int i = static_cast<int>(state.clusters.front().nodes.size()) - 1; i < hosts; ++i) {
            SimulatedHost::AddNode(state, kCluster,
                                   {.name = "host" + std::to_string(i), .disks = kDisks - 1, .gb = 1000, .usedGb = 9});
        }
    });
    SimulatedHost::Host state = *SimulatedHost::World::Get().Read();
    PEXAUUID self{};
    PexaUuidFromText(SimulatedHost::GetNeighbor(state, "host0").uuid, self);
    Quilm::Directory::Get().SetNodeUuid(self);
}

/// Returns the headers of all entries of this type that this host wrote.
std::vector<QUILMEntryHeader> ListHeaders(QuilmEntryType type) {
    std::vector<QUILMEntryHeader> headers;
    HeaderWalk entries(OwnEntries(type));
    while (entries.Next()) headers.push_back(*entries);
    return headers;
}

template <class Info>
void Read(const QUILMEntryHeader& header, const PEXAUUID& cluster) {
    Info info;
    if (RetrieveFullQuilmEntry(header, cluster, info) != KELM_OK) std::abort();
}

template <class Info>
void ReadAll(const PEXAUUID& cluster) {
    for (const QUILMEntryHeader& entry : ListHeaders(Info::kType)) Read<Info>(entry, cluster);
}

/// Returns the average duration of a call in µs. Uses the fastest of many rounds, because other programs disturbed it
/// least.
double Measure(const std::function<void()>& work) {
    constexpr int kCalls = 100;
    int64_t best = INT64_MAX;
    for (int round = 0; round < 500; ++round) {
        const int64_t start = Welmo::Clock::MonotonicMicros();
        for (int i = 0; i < kCalls; ++i) work();
        best = std::min(best, Welmo::Clock::MonotonicMicros() - start);
    }
    return static_cast<double>(best) / kCalls;
}

}  // namespace

int main() {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const Ref<HostCapacityTracker> host(new NonWriting<HostCapacityTracker, QuilmHostCapacity>);
    SimulatedHost::World::Get().Own();
    Quilm::Test::OpenClient();
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    QUILMEntryHeader disk;
    const auto handleUsage = [&] { host->UponQuilmEntryUpdate(QUILM_TYPE_DISK_STATUS, {&disk, cluster, KELM_OK}); };
    double micros[2];
    for (const int hosts : {1, kHosts}) {
        MakeCluster(hosts);
        host->UponQuilmEntryUpdate(QUILM_TYPE_DISK_STATUS, {nullptr, cluster, KELM_IS_ENABLED});
        disk = ListHeaders(QUILM_TYPE_DISK_STATUS).back();
        micros[hosts == 1 ? 0 : 1] = Measure(handleUsage);
    }
    const double growth = micros[1] / micros[0];
    bool areWithinBounds = Welmo::Test::IsTrialRun() || growth <= 2;
    std::printf("a disk's usage changes, with %d hosts instead of 1: %.2f times as long, at most 2%s\n", kHosts, growth,
                areWithinBounds ? "" : "  <-- BROKEN");

    areWithinBounds &= Compare("a disk's usage changes", {"", handleUsage},
                               {"reading the entry", [&] { Read<QuilmDiskStatusInfo>(disk, cluster); }}, 3);
    areWithinBounds &= Compare("reload the capacities of 64 disks", {"", [&] { host->RestoreCapacityCache(); }},
                               {"reading the entries",
                                [&] {
                                    ReadAll<QuilmDiskEntryInfo>(cluster);
                                    ReadAll<QuilmDiskHealthInfo>(cluster);
                                    ReadAll<QuilmDiskStatusInfo>(cluster);
                                    ReadAll<QuilmDiskUsageInfo>(cluster);
                                }},
                               3);

    const Ref<ClusterCapacityTracker> leader(new NonWriting<ClusterCapacityTracker, QuilmClusterCapacity>);
    leader->UponMasterUpdate({nullptr, cluster, KELM_IS_ENABLED}, {});
    std::promise<void> subscribed;
    Quilm::Directory::Get().Push([&] { subscribed.set_value(); });
    subscribed.get_future().wait();
    HeaderWalk neighbor(AllEntries(QUILM_TYPE_PEXA_HOST_CAPACITY));
    if (!neighbor.Next()) return 1;
    areWithinBounds &= Compare("a host's capacity changes in the cluster",
                               {"", [&] { leader->UponHostCapacityUpdate({&*neighbor, cluster, KELM_OK}); }},
                               {"reading the entry", [&] { Read<QuilmHostCapacityInfo>(*neighbor, cluster); }}, 4);
    host->Stop();
    leader->Stop();
    return Welmo::Service::GetApp()->Shutdown() && areWithinBounds ? 0 : 1;
}
