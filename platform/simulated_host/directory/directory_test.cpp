/*
 * Tests the directory through the QUILM_ and PEXA_ functions that programs call, while the
 * `Directory` object sets up clusters and entries behind them. The fixture gives each test a host
 * that belongs to one cluster and has an open client. Most tests write entries with known uuids or
 * labels and compare what walks, lookups and waits return. Timing is driven by a simulated clock,
 * so waits can be checked to the exact microsecond.
 */
#include "platform/simulated_host/directory/directory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "platform/directory/objects.h"
#include "platform/runtime/application.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/simulated_host/directory/testing.h"

using namespace Quilm;
using namespace Quilm::Test;
using Welmo::Test::SimulatedClock;

namespace {

constexpr auto kNode = QUILM_TYPE_NODE;
constexpr auto kDisk = QUILM_TYPE_DISK;
constexpr auto kPolicy = QUILM_TYPE_POLICY;
// The clock counts microseconds, whereas QUILM_WaitForEntry() below takes seconds.
constexpr int64_t kSecond = 1'000'000;

// The members are initialized before the constructor's body runs, so the simulated clock already
// exists when the application starts. In the body, the uuid must be set before the cluster is
// joined, because JoinCluster() throws if the host has no uuid.
class DirectoryTest : public testing::Test {
protected:
    DirectoryTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        directory.SetNodeUuid(kThisNode);
        directory.JoinCluster(kCluster);
        OpenClient();
    }

    Directory& directory = Directory::Get();
    SimulatedClock clock;
};

// ---- Finding entries

// Returns the label of an entry. These tests store it as the entry's payload.
std::string LabelOf(const QUILMEntryHeader* entry) {
    // The payload has no terminating zero, so the length must come from the header.
    return {reinterpret_cast<const char*>(entry->Payload()), entry->payloadLength};
}

// Walks all selected entries and returns their labels in walk order, with a space after each one.
// The query is taken by value because the walk stores its position there, and callers reuse
// theirs.
std::string WalkFullEntries(QuilmQuery query) {
    std::string labels;
    QUILMEntryHeader* entry = nullptr;
    for (int next = 0;
         QUILM_FindFullEntryByQueryForCluster(&query, next, &exprDefaultAlloc, &entry, nullptr) == KELM_OK; next = 1) {
        labels += LabelOf(entry) + ' ';
        // Every step allocates a new entry, which belongs to the caller and must be freed with the
        // same allocator.
        exprDefaultAlloc.free(exprDefaultAlloc.context, entry);
    }
    return labels;
}

// Does the same walk as WalkFullEntries(), but into a fixed buffer, so that both ways of reading
// can be compared. Labels must fit into the eight payload bytes; the longest ones here have four.
std::string WalkHeaders(QuilmQuery query) {
    std::string labels;
    struct {
        QUILMEntryHeader header;
        char payload[8];
    } entry;
    PEXAUUID cluster;
    for (int next = 0;; next = 1) {
        if (QUILM_FindEntryForCluster(&query, next, &entry, sizeof entry, &cluster) != KELM_OK) return labels;
        labels += LabelOf(&entry.header) + ' ';
        // Labels that start with "b" are written to kOtherCluster and all others to kCluster, so
        // the label reveals which cluster must be reported.
        EXPECT_EQ(cluster, entry.payload[0] == 'b' ? kOtherCluster : kCluster);
    }
}

// Returns KELM_OK because any error would end the iteration early.
KELM_ReturnStatus CountEntry(void* count, const QUILMEntryHeader*) {
    ++*static_cast<size_t*>(count);
    return KELM_OK;
}

TEST_F(DirectoryTest, FindsOnlyEntriesThatTheQuerySelects) {
    directory.JoinCluster(kOtherCluster);
    const auto write = [&](const PEXAUUID& cluster, const QUILMEntryHeader& header, const std::string& label) {
        directory.WriteEntry(cluster, header, {label.begin(), label.end()});
    };
    // The order of these writes matters: walks return entries in the order of their creation, and
    // the expected labels below rely on it. Several entries share a uuid and differ only in type,
    // owner or cluster, so a lookup that ignored one of these would return too much.
    write(kCluster, Header(kNode, Uuid(1), kThisNode), "a1");
    write(kCluster, Header(kNode, Uuid(2), kOtherNode), "a2");
    write(kOtherCluster, Header(kNode, Uuid(1), kThisNode), "b1");
    write(kCluster, Header(kDisk, Uuid(1), kThisNode), "a3");
    write(kCluster, Header(kNode, Uuid(1), kOtherNode), "a4");
    write(kCluster, Header(kPolicy, Uuid(2), kOtherNode), "a5");
    write(kOtherCluster, Header(kDisk, Uuid(2), kOtherNode), "b2");
    write(kCluster, Header(kNode, {}, {}), "zero");
    // Bit 0x80 isn't part of the type that queries compare, so this entry must still turn up among
    // the kNode entries.
    QUILMEntryHeader newer = Header(kNode | 0x80, kThisNode, kThisNode);
    newer.flags = 0;
    write(kCluster, newer, "self");

    const struct {
        const char* what;
        QuilmQuery query;
        std::string labels;
    } cases[] = {
        {"all entries of a type", Query(kNode, 0x0b), "a1 a2 a4 zero self "},
        {"all entries of a type, with flags 0x2b", Query(kNode, 0x2b), "a1 a2 a4 zero self "},
        {"all entries of a type, with flags 0x07", Query(kNode, 0x07), "a1 a2 a4 zero self "},
        {"in a named cluster", Query(kNode, 0x0b, {}, {}, kOtherCluster), "b1 "},
        {"in all clusters", Query(kNode, 0x4b), "a1 a2 b1 a4 zero self "},
        {"by uuid", Query(kNode, 0x09, Uuid(1)), "a1 a4 "},
        {"by uuid, in all clusters", Query(kNode, 0x49, Uuid(1)), "a1 b1 a4 "},
        {"by uuid, in a named cluster", Query(kNode, 0x05, Uuid(1), {}, kOtherCluster), "b1 "},
        {"by owner and uuid", Query(kNode, 0x04, Uuid(1), kOtherNode), "a4 "},
        {"owned by this host", Query(kNode, 0x0a, {}, kThisHostUuid), "a1 self "},
        {"owned by this host, by uuid", Query(kDisk, 0x08, Uuid(1), kThisHostUuid), "a3 "},
        {"this host's entry about itself", Query(kNode, 0x08, kThisHostUuid, kThisHostUuid), "self "},
        {"owned by a node, of all types", Query(0, 0x16, {}, kOtherNode), "a2 a4 a5 "},
        {"a zero uuid matches only itself", Query(kNode, 0x08), "zero "},
        {"a type without entries", Query(QUILM_TYPE_HOSTNAME, 0x0b), ""},
        {"a uuid without entries", Query(kNode, 0x09, Uuid(9)), ""},
        {"an unknown cluster", Query(kNode, 0x0b, {}, {}, Uuid(9)), ""},
    };
    // Each query runs through three interfaces, which must agree on the selected entries.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(WalkFullEntries(c.query), c.labels);
        EXPECT_EQ(WalkHeaders(c.query), c.labels);
        // QUILM_ForEachEntry() works only on the host's first cluster. It refuses a query that
        // names a cluster or asks for all of them, and then never calls the callback.
        const bool isClusterNamed = !c.query.cluster.IsZero() || (c.query.flags & QuilmQuery::kAnyCluster) != 0;
        size_t count = 0;
        EXPECT_EQ(QUILM_ForEachEntry(&c.query, CountEntry, &count, 0, 0, 0), isClusterNamed ? KELM_BAD_PARAM : KELM_OK);
        // One space follows each label, so the number of spaces is the number of entries. For
        // example, "a1 a4 " gives 2.
        EXPECT_EQ(count, isClusterNamed ? 0 : static_cast<size_t>(std::ranges::count(c.labels, ' ')));
    }
    QuilmQuery second = Query(kNode, 0x0b);
    // A revision of 0 in a query matches every revision. New entries have revision 0, so nothing
    // matches 1 until "a2" is written a second time.
    second.revision = 1;
    EXPECT_EQ(WalkFullEntries(second), "");
    write(kCluster, Header(kNode, Uuid(2), kOtherNode), "a2");
    EXPECT_EQ(WalkFullEntries(second), "a2 ");
}

// Changes entries behind, at and ahead of the walk's position, and checks that the walk neither
// stops nor repeats an entry that was merely updated.
TEST_F(DirectoryTest, ContinuesAWalkWhileEntriesChange) {
    for (uint64_t i = 1; i <= 6; ++i) directory.WriteEntry(kCluster, Header(kNode, Uuid(i)));
    QuilmQuery walk = Query(kNode, 0x0b);
    QUILMEntryHeader entry;
    std::vector<uint64_t> seen;
    for (int next = 0; QUILM_FindEntry(&walk, next, &entry, sizeof entry) == KELM_OK; next = 1) {
        seen.push_back(entry.uuid.words[0]);
        // A separate query has its own position, so this search must not disturb the outer walk.
        // It also leaves entry 1 in `found`, which the next check needs.
        QuilmQuery other = Query(kNode, 0x09, Uuid(1));
        QUILMEntryHeader found;
        EXPECT_EQ(QUILM_FindEntry(&other, 0, &found, sizeof found), KELM_OK);
        QuilmQuery same = walk;
        // The buffer holds entry 1, but the copied position is that of the last entry seen. They
        // agree only in the first step, where the search goes on to entry 2. Later the mismatch is
        // refused.
        EXPECT_EQ(QUILM_FindEntry(&same, 1, &found, sizeof found), seen.size() == 1 ? KELM_OK : KELM_BAD_PARAM)
            << "a walk continues after the entry in the buffer";
        const QUILMEntryHeader one = Header(kNode, Uuid(1)), two = Header(kNode, Uuid(2)),
                               four = Header(kNode, Uuid(4));
        if (seen.size() == 2) {
            // Entry 2 is the one the walk is standing on, and entry 4 lies ahead. The walk must go
            // on with 3 and then skip 4.
            EXPECT_EQ(QUILM_DeleteEntry(&two, 0, 0), KELM_OK);
            EXPECT_EQ(QUILM_DeleteEntry(&two, 0, 0), KELM_NOT_FOUND);
            EXPECT_EQ(QUILM_DeleteEntryForCluster(&four, 0, 0, &kCluster), KELM_OK);
        }
        if (seen.size() == 3) {
            // Updating keeps an entry's place: 1 isn't visited again, and 5 still comes before 6.
            EXPECT_EQ(QUILM_UpdateEntry(&one, nullptr, nullptr), KELM_OK);
            directory.WriteEntry(kCluster, Header(kNode, Uuid(5)));
            // Creates the entry again, so it is now the last one.
            directory.WriteEntry(kCluster, Header(kNode, Uuid(2)));
        }
    }
    // The second 2 is the entry that was deleted and created again, which put it behind 6.
    EXPECT_EQ(seen, (std::vector<uint64_t>{1, 2, 3, 5, 6, 2}));
}

TEST_F(DirectoryTest, TruncatesPayloadsToTheBufferUnlessFullEntriesAreRequested) {
    directory.JoinCluster(kOtherCluster);
    const QUILMEntryHeader header = Header(kNode, Uuid(1));
    directory.WriteEntry(kOtherCluster, header, {'l', 'o', 'n', 'g'});
    QuilmQuery query = Query(kNode, 0x4b);
    // A header takes 64 bytes, so 63 bytes are too few and 66 leave room for two payload bytes.
    // The last byte is never written and stays zero, which terminates the string for the
    // comparison.
    uint8_t buffer[67] = {};
    EXPECT_EQ(QUILM_FindEntryForCluster(&query, 0, buffer, 63, nullptr), KELM_BUFFER_TOO_SMALL);
    EXPECT_EQ(QUILM_FindEntryForCluster(&query, 0, buffer, 66, nullptr), KELM_OK);
    EXPECT_STREQ(reinterpret_cast<char*>(buffer + 64), "lo");

    QUILMEntryHeader* entry = nullptr;
    // The entry exists only in kOtherCluster. Naming kCluster therefore fails, while the call
    // without a cluster below finds it.
    EXPECT_EQ(QUILM_FindFullEntryByHeaderForCluster(&header, 0, &exprDefaultAlloc, 1, &entry, &kCluster),
              KELM_NOT_FOUND);
    ASSERT_EQ(QUILM_FindFullEntryByHeader(&header, 0, &exprDefaultAlloc, 1, &entry), KELM_OK);
    EXPECT_EQ(LabelOf(entry), "long");
    exprDefaultAlloc.free(exprDefaultAlloc.context, entry);
}

// Each of the first two calls must visit just one of the two entries. If the error didn't stop the
// iteration, the first call would delete both and the second would return KELM_OK.
TEST_F(DirectoryTest, StopsForEachEntryWhenTheCallbackReturnsAnError) {
    directory.WriteEntry(kCluster, Header(kNode, Uuid(1)));
    directory.WriteEntry(kCluster, Header(kNode, Uuid(2)));
    const QuilmQuery query = Query(kNode, 0x0b);
    const auto deleteAndStop = [](void* seen, const QUILMEntryHeader* entry) -> KELM_ReturnStatus {
        ++*static_cast<int*>(seen);
        // Deletes the current entry from within the callback, which the iteration has to tolerate.
        QUILM_DeleteEntry(entry, 0, 0);
        return KELM_LIMIT_EXCEEDED;
    };
    int seen = 0;
    EXPECT_EQ(QUILM_ForEachEntry(&query, deleteAndStop, &seen, 0, 0, 0), KELM_LIMIT_EXCEEDED);
    EXPECT_EQ(QUILM_ForEachEntry(&query, deleteAndStop, &seen, 0, 0, 0), KELM_LIMIT_EXCEEDED);
    EXPECT_EQ(QUILM_ForEachEntry(&query, deleteAndStop, &seen, 0, 0, 0), KELM_OK);
    EXPECT_EQ(seen, 2);
}

// ---- Updating entries and waiting for them

TEST_F(DirectoryTest, WritesImmediatelyAndCallsTheCompletionLater) {
    // The payload directly follows the header in memory, where the update reads `payloadLength`
    // bytes. The uuid and owner are placeholders for this host, and the query below finds the
    // entry under the host's real uuid.
    struct {
        QUILMEntryHeader header;
        char payload[2];
    } entry{Header(kNode, kThisHostUuid, kThisHostUuid), {'h', 'i'}};
    entry.header.flags = 0;
    entry.header.payloadLength = 2;
    struct Outcome {
        int calls = 0;
        const QUILMEntryHeader* entry = nullptr;
    } outcome;
    const auto completion = [](void* cookie, const QUILMEntryHeader* written, uint32_t type,
                               KELM_ReturnStatus status) -> KELM_ReturnStatus {
        EXPECT_EQ(type, uint32_t{kNode});
        EXPECT_EQ(status, KELM_OK);
        auto* result = static_cast<Outcome*>(cookie);
        ++result->calls;
        result->entry = written;
        return 0;
    };
    QUILMEntryHeader first, second;
    QuilmQuery query = Query(kNode, 0x08, kThisNode, kThisNode);
    EXPECT_EQ(QUILM_UpdateEntry(&entry.header, completion, &outcome), KELM_OK);
    // The change is visible as soon as the update returns, although its completion is still
    // pending until Settle().
    EXPECT_EQ(QUILM_FindEntry(&query, 0, &first, sizeof first), KELM_OK);
    EXPECT_EQ(outcome.calls, 0);
    SimulatedClock::Settle();
    EXPECT_EQ(outcome.calls, 1);
    // The completion receives the caller's own pointer rather than that of a copy, so the caller
    // must keep the entry alive until then.
    EXPECT_EQ(outcome.entry, &entry.header);
    EXPECT_TRUE(first.IsHealthy());
    EXPECT_EQ(first.revision, 0u);

    EXPECT_EQ(QUILM_UpdateEntry(&entry.header, nullptr, nullptr), KELM_OK);
    EXPECT_EQ(QUILM_FindEntry(&query, 0, &second, sizeof second), KELM_OK);
    EXPECT_EQ(second.revision, 1u);
    // The payload is the same, but the digest also covers the revision, so it must differ.
    EXPECT_NE(std::memcmp(first.md5sum, second.md5sum, sizeof first.md5sum), 0);
}

TEST_F(DirectoryTest, WaitsForAnEntryUntilTimeoutOrShutdown) {
    const QuilmQuery query = Query(kDisk, 0x05, Uuid(1));
    const int64_t start = Welmo::Clock::MonotonicMicros();
    const auto passed = [&] { return Welmo::Clock::MonotonicMicros() - start; };
    EXPECT_EQ(QUILM_WaitForEntry(&query, 10), KELM_TIMEOUT);
    EXPECT_EQ(passed(), 10 * kSecond);

    Welmo::Ref<Welmo::System::ScheduledItem> item;
    auto* pool = Welmo::Service::GetApp()->GetThreadPool();
    // This entry has another uuid and must not end the wait. The matching one follows at 4
    // seconds, so the total is 10 + 4 = 14.
    pool->ScheduleTimer<void>([&](auto*) { directory.WriteEntry(kCluster, Header(kDisk, Uuid(2))); }, 2 * kSecond,
                              item);
    pool->ScheduleTimer<void>([&](auto*) { directory.WriteEntry(kCluster, Header(kDisk, Uuid(1))); }, 4 * kSecond,
                              item);
    EXPECT_EQ(QUILM_WaitForEntry(&query, 10), KELM_OK);
    EXPECT_EQ(passed(), 14 * kSecond);

    const QuilmQuery other = Query(kDisk, 0x05, Uuid(3));
    // Nothing writes Uuid(3), so only the loss of the host's last cluster can end this wait before
    // its timeout.
    pool->ScheduleTimer<void>([&](auto*) { directory.LeaveCluster(kCluster); }, kSecond, item);
    EXPECT_EQ(QUILM_WaitForEntry(&other, 10), KELM_SHUTTING_DOWN);
    EXPECT_EQ(passed(), 15 * kSecond);

    // Without a cluster, the next wait would fail at once instead of being interrupted by the
    // shutdown a second later.
    directory.JoinCluster(kCluster);
    pool->ScheduleTimer<void>([&](auto*) { pool->Shutdown(); }, kSecond, item);
    EXPECT_EQ(QUILM_WaitForEntry(&other, 10), KELM_SHUTTING_DOWN);
    EXPECT_EQ(passed(), 16 * kSecond);
}

TEST_F(DirectoryTest, ReportsStatusAndNodeTypeOnlyForJoinedClusters) {
    uint32_t word = 0, type = 0;
    bool isClient = false;
    PEXAUUID self;
    // kCluster was joined with the default node type 0, which is not a client, whereas type 3 is
    // one.
    directory.JoinCluster(kOtherCluster, 3);
    EXPECT_EQ(QUILM_GetSelfUUID(&self), KELM_OK);
    EXPECT_EQ(self, kThisNode);
    EXPECT_EQ(QUILM_GetStatusForCluster(&kCluster, &word), KELM_OK);
    EXPECT_EQ(word, 3u);
    EXPECT_EQ(QUILM_IsClientNode(&kCluster, &isClient), KELM_OK);
    EXPECT_FALSE(isClient);
    EXPECT_EQ(QUILM_IsClientNode(&kOtherCluster, &isClient), KELM_OK);
    EXPECT_TRUE(isClient);
    EXPECT_EQ(QUILM_GetPexaNodeType(&kOtherCluster, &type), KELM_OK);
    EXPECT_EQ(type, 3u);
    const PEXAUUID unknown = Uuid(9);
    EXPECT_EQ(QUILM_GetPexaNodeType(&unknown, &type), KELM_NOT_FOUND);
    const PEXAUUID zero{};
    // Elsewhere a zero uuid stands for the host's first cluster, but these functions refuse it.
    EXPECT_EQ(QUILM_GetStatusForCluster(&zero, &word), KELM_BAD_PARAM);
    EXPECT_EQ(QUILM_GetPexaNodeType(&zero, &type), KELM_BAD_PARAM);
    EXPECT_EQ(QUILM_IsClientNode(&zero, &isClient), KELM_BAD_PARAM);

    const PEXAUUID object = Uuid(1);
    EXPECT_TRUE(PEXA_IsObjectDeleted(&kCluster, &object));
    // An object counts as deleted only if its cluster is known and has no entry for it. For an
    // unknown cluster the answer is false.
    EXPECT_FALSE(PEXA_IsObjectDeleted(&unknown, &object));
    directory.WriteEntry(kCluster, Header(QUILM_TYPE_DOBM_OBJECT, object, kOtherNode));
    EXPECT_FALSE(PEXA_IsObjectDeleted(&kCluster, &object));

    directory.LeaveCluster(kCluster);
    directory.LeaveCluster(kOtherCluster);
    QuilmQuery query = Query(kNode, 0x0b);
    QUILMEntryHeader header = Header(kNode, Uuid(1));
    // A host without any cluster gets KELM_SHUTTING_DOWN, not KELM_NOT_FOUND, even for a named
    // cluster.
    EXPECT_EQ(QUILM_FindEntry(&query, 0, &header, sizeof header), KELM_SHUTTING_DOWN);
    EXPECT_EQ(QUILM_UpdateEntry(&header, nullptr, nullptr), KELM_SHUTTING_DOWN);
    EXPECT_EQ(QUILM_GetStatusForCluster(&kCluster, &word), KELM_SHUTTING_DOWN);
}

// Doesn't use the fixture, because that would open the client. The second round checks that
// closing the client restores the refusals and that it can be opened again.
TEST(Directory, RefusesCallsWhileTheClientIsClosed) {
    PEXAUUID self{};
    QuilmQuery query = Query(kNode, 0x0b);
    QUILMEntryHeader header;
    uint32_t handle = 0;
    Directory::Get().SetNodeUuid(kThisNode);
    Directory::Get().JoinCluster(kCluster);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(QUILM_GetSelfUUID(&self), KELM_NOT_INITIALIZED);
        EXPECT_EQ(QUILM_FindEntry(&query, 0, &header, sizeof header), KELM_NOT_INITIALIZED);
        EXPECT_EQ(QUILM_Initialize(1, 0, &handle), KELM_OK);
        EXPECT_EQ(QUILM_GetSelfUUID(&self), KELM_OK);
        EXPECT_EQ(QUILM_FindEntry(&query, 0, &header, sizeof header), KELM_NOT_FOUND);
        EXPECT_EQ(QUILM_Deinitialize(handle), KELM_OK);
    }
}

}  // namespace
