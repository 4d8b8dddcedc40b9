#include "provider/resync/summary.h"

#include <gtest/gtest.h>

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/world.h"
#include "provider/resync/host_statistics.h"
#include "provider/resync/syncing_objects.h"

namespace PexaResync {
namespace {

using Quilm::Directory;
using SimulatedHost::Host;
using SimulatedHost::ToUuid;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
constexpr uint64_t kMb = 1'000'000;

std::string Object(int number) { return "0e000000-0000-0000-0000-00000000000" + std::to_string(number); }

/// Host a with a disk group, and its neighbours b and d. Each disk takes over 1 MB in a second; here no time passes.
class ResyncSummary : public testing::Test {
protected:
    ResyncSummary() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        Change([](Host& state) {
            state.hostName = "a";
            state.resyncRate = kMb;
            state.moveSeconds = 3600;
            JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            for (const char* name : {"b", "d"}) AddNode(state, kCluster, {.name = name, .disks = 1, .gb = 1000});
            FormatGroup(state, "naa.ssd0", {"naa.cap0"});
        });
    }

    static void Change(const World::Change& change) { World::Get().Apply(change); }
    /// The last copy lacks so many bytes.
    static void Add(int number, const std::string& on, uint64_t bytes, const std::string& status = "active",
                    int32_t objectClass = 0) {
        Change([&](Host& state) {
            AddObject(state, {.uuid = Object(number), .objectClass = objectClass}, on);
            SimulatedHost::Copy& copy = SimulatedHost::GetObject(state, Object(number)).copies.back();
            copy = {copy.disk, bytes, "repair", status};
        });
    }
    static void SetAlive(const char* name, bool isAlive) {
        Change([&](Host& state) { ChangeNode(state, name, [&](auto& node) { node.alive = isAlive; }); });
    }
    /// What anybody writes there by hand.
    static void Write(uint8_t type, const std::string& uuid, const std::string& owner,
                      const std::vector<uint8_t>& payload, bool isHealthy = true) {
        QUILMEntryHeader header = Quilm::Test::Header(type, ToUuid(uuid), ToUuid(owner));
        if (!isHealthy) header.flags = 0;
        Directory::Get().WriteEntry(ToUuid(kCluster), header, payload);
    }

    Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult> Query(int64_t offset = 0, int64_t count = 10) {
        const Ref<Kor::Cluster::PexaSyncingObjectFilter> filter(new Kor::Cluster::PexaSyncingObjectFilter);
        filter->offset = offset;
        filter->numberOfObjects = count;
        return summary->QuerySyncingPexaObjectsSummary(filter.Get());
    }
    /// The objects that each query finds: the summary, that of a page, and that of the first object. "fault" for none.
    std::string CountLeft() {
        const auto count = [](const std::function<int64_t()>& query) {
            try {
                return std::to_string(query());
            } catch (const Ardel::Fault::SystemError::Exception&) {
                return std::string("fault");
            }
        };
        SyncingObjectPageQuery page{.limit = 10, .includeSummary = true};
        SyncingObjectPageQuery one = page;
        return count([&] { return Query()->totalObjectsToSync.GetValue(); }) + " " +
               count([&] { return QuerySyncingPexaObjects(page), page.syncingObjectCount; }) + " " +
               count([&] { return QuerySyncingPexaObjectsByUuid({Object(1)}, one), one.syncingObjectCount; });
    }

    const Welmo::Test::RootFolder root;
    const Welmo::Test::SimulatedClock clock;
    const Ref<SyncingObjectsSummary> summary{new SyncingObjectsSummary};
};

TEST_F(ResyncSummary, SaysThatNothingIsLeftOnlyWhenThatIsKnown) {
    EXPECT_EQ(CountLeft(), "0 0 0");
    Add(1, "b d naa.cap0", 3 * kMb);
    EXPECT_EQ(CountLeft(), "1 1 1");
    const std::string b = World::Get().Read()->objects[0].owner;

    for (const char* call : {"QUILM_FindFullEntryByQuery", "QUILM_FindEntry", "QUILM_GetStatusForCluster"}) {
        for (const char* type : {"CONFIG_STATUS", "DOBM_OBJECT", ""}) {
            SCOPED_TRACE(std::string(call) + " " + type);
            CallGate::Fail(call, type, KELM_TIMEOUT, 0, 1000);
            const std::string left = CountLeft();
            EXPECT_EQ(left.find('0'), left.npos) << left;
            CallGate::Reset();
        }
    }
    Write(QUILM_TYPE_CONFIG_STATUS, Object(1), b, {1, 2, 3});
    EXPECT_EQ(CountLeft(), "1 1 1") << "its state is damaged";
    Write(QUILM_TYPE_CONFIG_STATUS, Object(1), b, {}, false);
    EXPECT_EQ(CountLeft(), "1 1 1") << "its owner has died, and nobody takes it over yet";
    SetAlive("b", false);
    EXPECT_EQ(CountLeft(), "1 1 1") << "d takes it over";
    Change([](Host& state) { MoveObject(state, SimulatedHost::GetObject(state, Object(1)), SimulatedHost::kNobody); });
    EXPECT_EQ(CountLeft(), "1 1 1") << "it is between two owners";
    SetAlive("d", false);
    EXPECT_EQ(CountLeft(), "0 0 0") << "it is out of reach";
    SetAlive("d", true);

    Directory::Get().SetClusterReady(ToUuid(kCluster), false);
    EXPECT_EQ(CountLeft(), "fault fault 1") << "there may be more";
    Change([](Host& state) { RemoveObject(state, Object(1)); });
    EXPECT_EQ(CountLeft(), "fault fault fault");
    Directory::Get().SetClusterReady(ToUuid(kCluster), true);
    EXPECT_EQ(CountLeft(), "0 0 0");

    Write(QUILM_TYPE_DOBM_OBJECT, Object(1), b, {1, 2, 3});
    EXPECT_EQ(CountLeft(), "0 0 0") << "its layout is damaged";
    Add(2, "d naa.cap0", kMb);
    EXPECT_EQ(CountLeft(), "1 1 0");

    HostResyncStats stats;
    EXPECT_EQ(QueryHostSyncingObjects(stats), KELM_OK);
    Write(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES, Object(9), Object(9), {1, 2, 3});
    EXPECT_NE(QueryHostSyncingObjects(stats), KELM_OK) << "there may be more in the queue";
    EXPECT_EQ(CountLeft(), "1 1 0");
    Change([](Host& state) { RemoveObject(state, Object(2)); });
    EXPECT_EQ(CountLeft(), "fault 0 0");
    Change([](Host& state) { LeaveCluster(state, kCluster); });
    EXPECT_EQ(CountLeft(), "fault fault fault");
}

TEST_F(ResyncSummary, MissesNothingThatChangesMeanwhile) {
    const auto isSomethingLeft = [this] {
        try {
            return Query()->totalObjectsToSync.GetValue() > 0;
        } catch (const Ardel::Fault::SystemError::Exception&) {
            return true;  // nobody can tell
        }
    };
    const auto show = [](const char* status) {  // nullptr: the directory is away, and has nothing yet
        Directory::Get().SetClusterReady(ToUuid(kCluster), status != nullptr);
        Change([](Host& state) { state.objects.clear(); });
        if (status != nullptr) Add(1, "b d", kMb, status);
    };
    for (const auto& [before, after] : {std::pair("queued", "active"), {"active", "queued"}, {nullptr, "queued"}}) {
        bool hasChanged = true;
        for (int call = 0; hasChanged; ++call) {
            show(before);
            hasChanged = false;
            CallGate::Fail("", "", [&] { hasChanged = true, show(after); }, call);
            EXPECT_TRUE(isSomethingLeft() || !hasChanged) << after << " at call " << call;
            CallGate::Reset();
        }
    }
}

TEST_F(ResyncSummary, CountsWhatTheClusterHasToDo) {
    const auto describe = [this] {
        const auto details = Query()->syncingObjectRecoveryDetails;
        std::string text;
        for (const auto& [objects, bytes, seconds] :
             {std::tuple(details->activeObjectsToSync, details->bytesToSyncForActiveObjects,
                         details->activelySyncingObjectRecoveryETA),
              {details->suspendedObjectsToSync, details->bytesToSyncForSuspendedObjects,
               details->suspendedObjectRecoveryETA},
              {details->queuedObjectsToSync, details->bytesToSyncForQueuedObjects,
               details->queuedForSyncObjectRecoveryETA}}) {
            text += (text.empty() ? "" : ", ") + std::to_string(objects.GetValue()) + ": " +
                    std::to_string(bytes.GetValue() / static_cast<int64_t>(kMb)) + " MB " +
                    std::to_string(seconds.GetValue()) + " s";
        }
        return text;
    };
    Add(1, "b naa.cap0", 3 * kMb);
    Add(2, "b d", 5 * kMb);
    EXPECT_EQ(describe(), "2: 8 MB 5 s, 0: 0 MB 0 s, 0: 0 MB 0 s") << "the slowest group decides";
    Add(3, "naa.cap0 b d", kMb);
    Change([](Host& state) { SimulatedHost::GetObject(state, Object(3)).copies[1].bytesToSync = kMb; });
    EXPECT_EQ(describe(), "3: 10 MB 6 s, 0: 0 MB 0 s, 0: 0 MB 0 s") << "an object counts once";
    Add(4, "naa.cap0 b", 7 * kMb, "active", 11);
    EXPECT_EQ(describe().substr(0, 8), "3: 10 MB") << "dedup objects don't count";
    EXPECT_EQ(Query()->totalObjectsToSync, 4) << "but in the total, where nobody can ask for them";
    Change([](Host& state) { state.switches["IsPexa2GlobalDedupVornelEnabled"] = true; });
    EXPECT_EQ(Query()->totalObjectsToSync, 3);
    Add(5, "b d", 2 * kMb, "suspended");
    Add(6, "b d", 4 * kMb, "queued");
    // A fifth of a group's bandwidth is for what waits: the most that it ever had.
    for (const uint64_t rate : {kMb, kMb / 100}) {
        Change([&](Host& state) { state.resyncRate = rate; });
        const std::string told = describe();
        EXPECT_EQ(told.substr(told.find(',')), ", 1: 2 MB 10 s, 1: 4 MB 20 s");
    }
    QuilmSlackSpaceResyncBytes queue{};
    queue.numEntries = 1;
    queue.entries[0] = {.intent = 0x00010000, .objectsToSync = 8, .bytesToSync = 8 * kMb};
    Write(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES, Object(9), Object(9), MakePayload(queue), false);
    EXPECT_NE(describe().find(", 1: 4 MB"), std::string::npos) << "the queue of a dead host doesn't count";

    for (const int64_t offset : {int64_t{5}, int64_t{1} << 32, std::numeric_limits<int64_t>::max()}) {
        EXPECT_EQ(Query(offset)->GetObjects()->size(), 0U) << offset;
    }
    EXPECT_EQ(Query(1, 2)->GetObjects()->size(), 2U);
    EXPECT_THROW(Query(0, int64_t{1} << 32), Ardel::Fault::InvalidArgument::Exception);
}

}  // namespace
}  // namespace PexaResync
