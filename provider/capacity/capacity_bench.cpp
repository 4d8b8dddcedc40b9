// What it costs to keep capacities right in a cluster of 64 hosts with 64 disks each, as a multiple of reading and
// decoding the same directory entries.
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

/// Decides what to publish, and leaves it at that: writing is the directory's work.
template <class Tracker, class Record>
class Silent : public Tracker {
public:
    Silent() : Tracker(Welmo::Service::Logger::sDefaultLogger) {}

private:
    void QuilmUpdateCapacityEntry(const PEXAUUID& /*cluster*/, const Record& /*record*/) override {}
};

/// Brings the cluster to that many such hosts. The directory takes the first one for this host, which could not make so
/// many disk groups itself.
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

/// All of this host's entries of a type.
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

/// In µs: the fastest of many runs, which other work on the machine disturbed least.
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
    const Ref<HostCapacityTracker> host(new Silent<HostCapacityTracker, QuilmHostCapacity>);
    SimulatedHost::World::Get().Own();
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    QUILMEntryHeader disk;
    const auto use = [&] { host->UponQuilmEntryUpdate(QUILM_TYPE_DISK_STATUS, {&disk, cluster, KELM_OK}); };
    double micros[2];
    for (const int hosts : {1, kHosts}) {
        MakeCluster(hosts);
        host->UponQuilmEntryUpdate(QUILM_TYPE_DISK_STATUS, {nullptr, cluster, KELM_IS_ENABLED});
        disk = ListHeaders(QUILM_TYPE_DISK_STATUS).back();
        micros[hosts == 1 ? 0 : 1] = Measure(use);
    }
    const double growth = micros[1] / micros[0];
    bool isKept = growth <= 2;
    std::printf("new usage of a disk among %d hosts: %.2f times that on a single one, at most 2%s\n", kHosts, growth,
                isKept ? "" : "  <-- BROKEN");

    isKept &=
        Compare("new usage of a disk", {"", use}, {"reading it", [&] { Read<QuilmDiskStatusInfo>(disk, cluster); }}, 3);
    isKept &= Compare("rebuilding a host of 64 disks", {"", [&] { host->RestoreCapacityCache(); }},
                      {"reading its entries",
                       [&] {
                           ReadAll<QuilmDiskEntryInfo>(cluster);
                           ReadAll<QuilmDiskHealthInfo>(cluster);
                           ReadAll<QuilmDiskStatusInfo>(cluster);
                           ReadAll<QuilmDiskUsageInfo>(cluster);
                       }},
                      3);

    const Ref<ClusterCapacityTracker> leader(new Silent<ClusterCapacityTracker, QuilmClusterCapacity>);
    leader->UponMasterUpdate({nullptr, cluster, KELM_IS_ENABLED}, {});
    std::promise<void> followed;
    Quilm::Directory::Get().Push([&] { followed.set_value(); });
    followed.get_future().wait();
    HeaderWalk neighbor(AllEntries(QUILM_TYPE_PEXA_HOST_CAPACITY));
    if (!neighbor.Next()) return 1;
    isKept &= Compare("the cluster's sum after a host's change",
                      {"", [&] { leader->UponHostCapacityUpdate({&*neighbor, cluster, KELM_OK}); }},
                      {"reading its entry", [&] { Read<QuilmHostCapacityInfo>(*neighbor, cluster); }}, 4);
    host->Stop();
    leader->Stop();
    return Welmo::Service::GetApp()->Shutdown() && isKept ? 0 : 1;
}
