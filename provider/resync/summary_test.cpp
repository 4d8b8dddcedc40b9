/*
 * Runs the summary and the two lower-level object queries against a simulated cluster and checks
 * counts, byte totals, time estimates, paging and log lines. Tests change the simulated world,
 * damage directory entries or make directory calls fail through CallGate, and then query again.
 * The central rule is that zero must be certain: a doubtful zero has to become a SystemError.
 * Within a test the steps build on each other, because the world, the directory and the summary
 * object's bandwidth keep their state between queries.
 */
#include "provider/resync/summary.h"

#include <gtest/gtest.h>

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/log_sinks.h"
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

// The number must have one digit: the prefix ends in 11 digits, and the last group of a UUID has
// 12.
std::string Object(int number) { return "0e000000-0000-0000-0000-00000000000" + std::to_string(number); }

/// A cluster of this host "a", which has a disk group, and its neighbors "b" and "d". Each disk could resynchronize 1
/// MB per second, but the clock stands still in these tests.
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
    /// Adds an object with copies on the disks or hosts `on`. The last copy still has to resynchronize `bytes` bytes.
    static void AddTestObject(int number, const std::string& on, uint64_t bytes, const std::string& status = "active",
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
    /// Writes any entry directly to the cluster's directory, even an invalid one.
    static void WriteEntry(uint8_t type, const std::string& uuid, const std::string& owner,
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
    /// Returns how many resynchronizing objects three queries find, for example "1 1 1": the summary, the query for a
    /// page, and the query for the first object. If a query throws SystemError, its number is "fault".
    std::string CountLeft() {
        // Turns only SystemError into text. Another exception type escapes and fails the test, so
        // a wrong fault can't pass as "fault".
        const auto count = [](const std::function<int64_t()>& query) {
            try {
                return std::to_string(query());
            } catch (const Ardel::Fault::SystemError::Exception&) {
                return std::string("fault");
            }
        };
        SyncingObjectPageQuery page{.limit = 10, .includeSummary = true};
        // The queries add to the counters in their argument, so sharing one struct would mix up
        // the second and third number.
        SyncingObjectPageQuery one = page;
        // The comma operator runs the query first and then yields its counter. The third number
        // can't exceed 1, because that query asks for Object(1) alone.
        return count([&] { return Query()->totalObjectsToSync.GetValue(); }) + " " +
               count([&] { return QuerySyncingPexaObjects(page), page.syncingObjectCount; }) + " " +
               count([&] { return QuerySyncingPexaObjectsByUuid({Object(1)}, one), one.syncingObjectCount; });
    }

    const Welmo::Test::RootFolder root;
    const Welmo::Test::SimulatedClock clock;
    const Ref<SyncingObjectsSummary> summary{new SyncingObjectsSummary};
};

TEST_F(ResyncSummary, ReportsThatNothingIsLeftOnlyIfThatIsCertain) {
    EXPECT_EQ(CountLeft(), "0 0 0");
    AddTestObject(1, "b d naa.cap0", 3 * kMb);
    EXPECT_EQ(CountLeft(), "1 1 1");
    const std::string b = World::Get().Read()->objects[0].owner;

    for (const char* call : {"QUILM_FindFullEntryByQuery", "QUILM_FindEntry", "QUILM_GetStatusForCluster"}) {
        for (const char* type : {"CONFIG_STATUS", "DOBM_OBJECT", ""}) {
            SCOPED_TRACE(std::string(call) + " " + type);
            CallGate::Fail(call, type, KELM_TIMEOUT, 0, 1000);
            const std::string left = CountLeft();
            // "1 1 1" and "fault 1 1" are both acceptable, but a 0 would claim that the work is
            // done although a read failed. There is one object, so a count such as 10 can't bring
            // in the digit.
            EXPECT_EQ(left.find('0'), left.npos) << left;
            CallGate::Reset();
        }
    }
    WriteEntry(QUILM_TYPE_CONFIG_STATUS, Object(1), b, {1, 2, 3});
    EXPECT_EQ(CountLeft(), "1 1 1") << "the object's state is damaged";
    WriteEntry(QUILM_TYPE_CONFIG_STATUS, Object(1), b, {}, false);
    EXPECT_EQ(CountLeft(), "1 1 1") << "the owner has died, and no host has taken over yet";
    SetAlive("b", false);
    EXPECT_EQ(CountLeft(), "1 1 1") << "d has taken over the object";
    Change([](Host& state) { MoveObject(state, SimulatedHost::GetObject(state, Object(1)), SimulatedHost::kNoOwner); });
    EXPECT_EQ(CountLeft(), "1 1 1") << "the object has no owner at the moment";
    // b is already dead, so the copy on naa.cap0 is the last one within reach, and that is the one
    // with 3 MB still missing. Zero is a certain answer here, so no fault is expected.
    SetAlive("d", false);
    EXPECT_EQ(CountLeft(), "0 0 0") << "the object is inaccessible";
    SetAlive("d", true);

    Directory::Get().SetClusterReady(ToUuid(kCluster), false);
    // The two queries that list objects must refuse while the list may be incomplete, but the
    // lookup by UUID finds its entry. Once the object is removed below, an unready directory can't
    // prove its absence, so that lookup has to refuse as well.
    EXPECT_EQ(CountLeft(), "fault fault 1") << "there may be more objects";
    Change([](Host& state) { RemoveObject(state, Object(1)); });
    EXPECT_EQ(CountLeft(), "fault fault fault");
    Directory::Get().SetClusterReady(ToUuid(kCluster), true);
    EXPECT_EQ(CountLeft(), "0 0 0");

    // An entry that can be read but not parsed is skipped without a fault, unlike a directory call
    // that fails.
    WriteEntry(QUILM_TYPE_DOBM_OBJECT, Object(1), b, {1, 2, 3});
    EXPECT_EQ(CountLeft(), "0 0 0") << "the object's layout is damaged";
    AddTestObject(2, "d naa.cap0", kMb);
    EXPECT_EQ(CountLeft(), "1 1 0");

    HostResyncStats stats;
    EXPECT_EQ(QueryHostSyncingObjects(stats), KELM_OK);
    WriteEntry(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES, Object(9), Object(9), {1, 2, 3});
    EXPECT_NE(QueryHostSyncingObjects(stats), KELM_OK) << "there may be more queued objects";
    // One object is known to be left, so the unreadable queue is merely missing from the total.
    // After the removal below, the total would be 0 and the summary has to throw, while the other
    // two queries don't depend on the queue and return 0.
    EXPECT_EQ(CountLeft(), "1 1 0");
    Change([](Host& state) { RemoveObject(state, Object(2)); });
    EXPECT_EQ(CountLeft(), "fault 0 0");
    Change([](Host& state) { LeaveCluster(state, kCluster); });
    EXPECT_EQ(CountLeft(), "fault fault fault");
}

// Replaces the object's state in the middle of a query, at a later call in each round. A summary
// that reads active and queued work one after the other could miss an object that switches between
// the two reads, and report 0.
TEST_F(ResyncSummary, FindsObjectsThatChangeDuringTheQuery) {
    const auto isSomethingLeft = [this] {
        try {
            return Query()->totalObjectsToSync.GetValue() > 0;
        } catch (const Ardel::Fault::SystemError::Exception&) {
            return true;  // unknown, so something may be left
        }
    };
    const auto show = [](const char* status) {  // nullptr means that the directory is unavailable and empty
        Directory::Get().SetClusterReady(ToUuid(kCluster), status != nullptr);
        Change([](Host& state) { state.objects.clear(); });
        if (status != nullptr) AddTestObject(1, "b d", kMb, status);
    };
    // The third pair makes the directory available midway: a read that failed before the change
    // must not end up as zero.
    for (const auto& [before, after] : {std::pair("queued", "active"), {"active", "queued"}, {nullptr, "queued"}}) {
        bool hasChanged = true;
        // When the query makes no more than `call` calls, the callback doesn't run, hasChanged
        // stays false and the loop ends. The expectation exempts that last round, because nothing
        // changed in it.
        for (int call = 0; hasChanged; ++call) {
            show(before);
            hasChanged = false;
            CallGate::Fail("", "", [&] { hasChanged = true, show(after); }, call);
            EXPECT_TRUE(isSomethingLeft() || !hasChanged) << after << " at call " << call;
            CallGate::Reset();
        }
    }
}

TEST_F(ResyncSummary, DescribesOnlyTheObjectsOfThePage) {
    AddTestObject(1, "b d naa.cap0", kMb);
    AddTestObject(2, "b naa.cap0 d", kMb);
    AddTestObject(3, "d naa.cap0 b", kMb);
    for (const bool includeSummary : {true, false}) {
        SCOPED_TRACE(includeSummary);
        CallGate::Reset();
        SyncingObjectPageQuery page{.start = 1, .limit = 1, .includeSummary = includeSummary};
        QuerySyncingPexaObjects(page);
        ASSERT_EQ(page.objects->size(), 1U);
        EXPECT_EQ(page.objects->front()->uuid, Object(2));
        // With the summary, the query goes through all three objects. Without it, the query stops
        // once the page is full: object 1 is skipped and object 2 fills the page, which makes 2.
        EXPECT_EQ(page.syncingObjectCount, includeSummary ? 3 : 2);
        EXPECT_EQ(page.totalBytesToSync, includeSummary ? 3 * int64_t{kMb} : 0);
        // Object 2 has one unfinished copy, on d, so describing it takes one lookup. The
        // unfinished copies of the three objects are on different disks, so describing them all
        // would take three.
        EXPECT_EQ(std::ranges::count(CallGate::Calls(), "QUILM_FindFullEntryByHeader DISK"), 1)
            << "the disks of other objects needn't be looked up";
    }
}

TEST_F(ResyncSummary, AddsUpTheRemainingWorkOfTheCluster) {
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
    AddTestObject(1, "b naa.cap0", 3 * kMb);
    AddTestObject(2, "b d", 5 * kMb);
    // Object 1 needs 3 s on naa.cap0 and object 2 needs 5 s on d. The disk groups work in
    // parallel, so the result is 5 s, not 8 s.
    EXPECT_EQ(describe(), "2: 8 MB 5 s, 0: 0 MB 0 s, 0: 0 MB 0 s") << "the slowest disk group determines the time";
    AddTestObject(3, "naa.cap0 b d", kMb);
    // Gives the copy on b 1 MB as well, besides the one on d. That makes 8 + 1 + 1 = 10 MB, and d
    // now needs 5 + 1 = 6 s.
    Change([](Host& state) { SimulatedHost::GetObject(state, Object(3)).copies[1].bytesToSync = kMb; });
    EXPECT_EQ(describe(), "3: 10 MB 6 s, 0: 0 MB 0 s, 0: 0 MB 0 s")
        << "an object is counted once, even with two such components";
    AddTestObject(4, "naa.cap0 b", 7 * kMb, "active", 11);
    EXPECT_EQ(describe().substr(0, 8), "3: 10 MB") << "deduplication objects are not included";
    EXPECT_EQ(Query()->totalObjectsToSync, 4) << "without the feature, the total includes them";
    Change([](Host& state) { state.switches["IsPexa2GlobalDedupVornelEnabled"] = true; });
    EXPECT_EQ(Query()->totalObjectsToSync, 3);
    AddTestObject(5, "b d", 2 * kMb, "suspended");
    AddTestObject(6, "b d", 4 * kMb, "queued");
    // The time estimates for waiting work assume one fifth of the highest bandwidth that each disk group has ever had.
    // They don't change when the bandwidth drops.
    for (const uint64_t rate : {kMb, kMb / 100}) {
        Change([&](Host& state) { state.resyncRate = rate; });
        const std::string told = describe();
        // Cuts off the active group, whose time may follow the current rate. At 200,000 bytes per
        // second, 2 MB take 10 s and 4 MB take 20 s.
        EXPECT_EQ(told.substr(told.find(',')), ", 1: 2 MB 10 s, 1: 4 MB 20 s");
    }
    QuilmSlackSpaceResyncBytes queue{};
    queue.numEntries = 1;
    // If this queue were counted, the queued group would read "9: 12 MB" instead of "1: 4 MB".
    queue.entries[0] = {.intent = 0x00010000, .objectsToSync = 8, .bytesToSync = 8 * kMb};
    WriteEntry(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES, Object(9), Object(9), MakePayload(queue), false);
    EXPECT_NE(describe().find(", 1: 4 MB"), std::string::npos) << "the queue of a dead host is ignored";

    // An offset of 2^32 would become 0 if cut to 32 bits and return the first page, and adding a
    // count to the largest value would overflow.
    for (const int64_t offset : {int64_t{5}, int64_t{1} << 32, std::numeric_limits<int64_t>::max()}) {
        EXPECT_EQ(Query(offset)->GetObjects()->size(), 0U) << offset;
    }
    EXPECT_EQ(Query(1, 2)->GetObjects()->size(), 2U);
    EXPECT_THROW(Query(0, int64_t{1} << 32), Ardel::Fault::InvalidArgument::Exception);
}

TEST_F(ResyncSummary, LogsTheFiguresBehindItsEstimates) {
    AddTestObject(1, "b naa.cap0", 3 * kMb);
    AddTestObject(2, "b d", 2 * kMb, "suspended");
    AddTestObject(3, "b d", 4 * kMb, "queued");
    // Gives the summary object its first bandwidth figure, which the second query then adjusts.
    // Without this call there would be no older value to follow.
    Query();
    Change([](Host& state) { state.resyncRate = 2 * kMb; });
    const Welmo::Test::LogCapture log;
    Query();
    std::string totals;
    for (const Welmo::LogLine& line : log.Lines()) {
        if (line.text.find("total") != std::string::npos) totals += line.text + "\n";
    }
    // The bandwidth is one fifth of the write rate. It was 200,000 before, and the estimate follows it slowly.
    EXPECT_EQ(totals,
              "resynceta: totalActiveBytesToSync: 3000000, totalActiveRecoveryETA: 1,totalActiveObjectsToSync: 1, "
              "currentClusterBandwidth: 400000\n"
              "total queued bytes to sync : 4000000\n"
              "resynceta: totalSuspendedBytesToSync: 2000000, totalSuspendedRecoveryETA: 9,clusterBandwidth: 220000\n"
              "resynceta: totalActiveObjectsToSync: 1, totalQueuedObjectsToSync: 1,totalSuspendedObjectsToSync: 1, "
              "totalBytesToSync: 9000000, totalRecoveryETA: 28, clusterBandwidth: 220000\n");
}

}  // namespace
}  // namespace PexaResync
