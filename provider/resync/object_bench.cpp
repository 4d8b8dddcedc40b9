// Measures queries about 50,000 objects, compared with the time that it takes just to decode the objects' layouts. Also
// measures watching 20,000 objects, compared with a single subscription that ignores its events.
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <vector>

#include "platform/directory/object_configuration.h"
#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/compare.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/storage_pool.h"
#include "platform/simulated_host/world.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/monitors/object_states.h"
#include "provider/resync/host_statistics.h"
#include "provider/resync/summary.h"

namespace {

using Quilm::Directory;
using Welmo::Test::Compare;

constexpr uint64_t kObjects = 50'000;
constexpr uint64_t kSyncingInterval = 20;  // every 20th object is resynchronizing
constexpr uint64_t kWatched = 20'000;
constexpr std::size_t kRounds = 11;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kOther = "0c000000-0000-0000-0000-000000000002";

PEXAUUID ToUuid(const std::string& text) {
    PEXAUUID uuid{};
    if (!PexaUuidFromText(text, uuid)) std::abort();
    return uuid;
}

void Write(const PEXAUUID& cluster, QuilmEntryType type, uint64_t object, std::vector<uint8_t> payload) {
    QUILMEntryHeader header{};
    header.uuid = {{object, object}};
    header.owner = kThisHostUuid;
    header.typeByte = type;
    header.flags = QUILMEntryHeader::kHealthy;
    Directory::Get().WriteEntry(cluster, header, std::move(payload));
}

void WriteState(const PEXAUUID& cluster, uint64_t object, uint32_t word) {
    PexaConfigurationPolicyState state{};
    state.state = word;
    state.objectVersion = 20;
    state.statePresent = state.objectVersionPresent = 1;
    Write(cluster, QUILM_TYPE_CONFIG_STATUS, object, MakePayload(state));
}

/// Returns the layout of an object that has two copies, both of them on the given disk.
std::vector<uint8_t> Configure(uint64_t object, const PEXAUUID& disk) {
    std::vector<PexaDobmNode> nodes(4);
    nodes[0].uuid = {{object, object}};
    nodes[0].objectVersion = 20;
    nodes[1].type = DOBM_NODE_COPIES;
    nodes[1].depth = 1;
    for (uint64_t copy = 0; copy < 2; ++copy) {
        PexaDobmNode& node = nodes[2 + copy];
        node.type = DOBM_NODE_COMPONENT;
        node.depth = 2;
        node.uuid = {{object, copy + 1}};
        node.diskUuid = disk;
        node.state = DOBM_COMPONENT_ACTIVE;
        if (copy == 0 || object % kSyncingInterval != 0) continue;
        node.state = DOBM_COMPONENT_SYNCING;
        node.bytesToSync = 1'000'000 + object;
        node.componentFlags = 0x00010000;
    }
    return MakeConfigurationPayload(nodes);
}

void Decode(const std::vector<std::vector<uint8_t>>& configurations) {
    for (const std::vector<uint8_t>& payload : configurations) {
        PexaDobmNode* root = nullptr;
        if (PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, payload.data(), static_cast<uint32_t>(payload.size()),
                                             &root) != KELM_OK) {
            std::abort();
        }
        PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root);
    }
}

/// Watches objects with PexaObjectStateMonitor, and waits until the monitor has processed their changes.
class Watching {
public:
    explicit Watching(const PEXAUUID& cluster) : _cluster(cluster) {
        _monitor.SetObjConfigStatusCallback([this](const PEXAUUID&, const PEXAUUID&, bool) {
            if (--_left == 0) _done.set_value();
        });
        Await([&] {
            for (uint64_t object = 1; object <= kWatched; ++object) _monitor.WatchObject(_cluster, {{object, object}});
        });
    }
    ~Watching() { _monitor.SetObjConfigStatusCallback(nullptr); }

    /// Calls `change`, which must change each watched object once, and waits until the monitor has processed all
    /// changes.
    void Await(const std::function<void()>& change) {
        _done = std::promise<void>();
        _left = kWatched;
        change();
        _done.get_future().wait();
    }

private:
    PexaObjectStateMonitor& _monitor = *PexaObjectStateMonitor::GetInstance();
    const PEXAUUID _cluster;
    std::promise<void> _done;
    std::atomic<uint64_t> _left{0};
};

/// Changes the state of all watched objects. Each call switches between the same two states.
void ChangeStates(const PEXAUUID& cluster, bool& areServing) {
    areServing = !areServing;
    for (uint64_t object = 1; object <= kWatched; ++object) WriteState(cluster, object, areServing ? 0x7 : 0x20);
}

}  // namespace

int main() {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent(&HostAgent::GetHostInventory());
    agent.Attach();
    std::string disk;
    SimulatedHost::World::Get().Apply([&](SimulatedHost::Host& state) {
        SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 2);
        SimulatedHost::AddToPool(state, "naa.cap0");
        disk = SimulatedHost::FindDisk(state, "naa.cap0")->storageUuid;
    });
    const PEXAUUID cluster = ToUuid(kCluster);
    std::vector<std::vector<uint8_t>> configurations;
    for (uint64_t object = 1; object <= kObjects; ++object) {
        configurations.push_back(Configure(object, ToUuid(disk)));
        Write(cluster, QUILM_TYPE_DOBM_OBJECT, object, configurations.back());
        WriteState(cluster, object, 0x7);
    }

    const auto decode = [&] { Decode(configurations); };
    PexaResync::SyncingObjectsSummary summary;
    const auto summarize = [&] {
        const auto result = summary.QuerySyncingPexaObjectsSummary(nullptr);
        if (result->totalObjectsToSync != static_cast<long>(kObjects / kSyncingInterval)) std::abort();
    };
    bool isKept = Compare("summary of 50,000 objects", {"", summarize}, {"decoding their layouts", decode}, 6, kRounds);
    const auto count = [] {
        PexaResync::HostResyncStats stats;
        if (PexaResync::QueryHostSyncingObjects(stats) != KELM_OK) std::abort();
        if (stats.disks.begin()->second.activeObjects != kObjects / kSyncingInterval) std::abort();
    };
    isKept &=
        Compare("resync statistics of 50,000 objects", {"", count}, {"decoding their layouts", decode}, 6, kRounds);

    const PEXAUUID other = ToUuid(kOther);
    Directory::Get().JoinCluster(other);
    EntrySubscription idle;
    if (idle.Subscribe(AllEntries(QUILM_TYPE_CONFIG_STATUS, other), [](const EntryEvent&) {}) != KELM_OK) return 1;
    Watching watching(cluster);
    bool areServing = true;
    isKept &= Compare("20,000 watched objects change",
                      {"", [&] { watching.Await([&] { ChangeStates(cluster, areServing); }); }},
                      {"one idle subscription",
                       [&, areOthersServing = true]() mutable {
                           ChangeStates(other, areOthersServing);
                           std::promise<void> told;
                           Directory::Get().Push([&] { told.set_value(); });
                           told.get_future().wait();
                       }},
                      4, kRounds);
    agent.Stop();
    return Welmo::Service::GetApp()->Shutdown() && isKept ? 0 : 1;
}
