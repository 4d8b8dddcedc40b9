/*
 * Drives delta syncs end to end: a simulated host offers a snapshot's metadata files, the
 * transport copies them, and the tests compare the reported outcome and the target folder. A
 * started sync makes progress while the simulated clock settles, so results are read after that.
 * The fixture counts the syncs that should have ended, and DescribeLast() checks this count first.
 * To stop a sync halfway, make it fail or count its steps, the tests address platform calls by
 * name through CallGate.
 */
#include "provider/snapshots/snapshot_transport.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <filesystem>

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/snapshot_transport.h"

namespace PexaService {
namespace {

using SimulatedHost::FinishedSync;
using SimulatedHost::IncomingSync;
using SimulatedHost::MetadataFile;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;
using Files = std::map<std::string, std::string>;

constexpr std::int64_t kSecond = 1'000'000;
const std::string kSnapshot = "5a000000-0000-0000-0000-000000000001";
const std::string kMachine = "3a000000-0000-0000-0000-000000000001";
const std::string kOther = "3a000000-0000-0000-0000-000000000002";
const std::string kTarget = "/bvfs/volumes/replicas";
const std::string kText = "name = vm1, memory = 4096";

/// Returns a sync of a snapshot that contains one virtual machine with one metadata file.
IncomingSync Sync(const MetadataFile& file = {.path = "/bvfs/volumes/there/vm1/vm1.zelt", .bytes = kText}) {
    return {.snapshot = kSnapshot, .target = kTarget, .machines = {{kMachine, {file}}}};
}

class SnapshotTransport : public testing::Test {
protected:
    SnapshotTransport() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        transport = new SnapSvcDltTransport(KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo(),
                                            Welmo::Service::Logger::sDefaultLogger);
        // Forgets the calls made during construction, because some tests compare the total number
        // of calls.
        CallGate::Reset();
    }
    ~SnapshotTransport() override { transport->Stop(); }

    void Create() const {
        transport->Create();
        SimulatedClock::Settle();
    }
    static std::string Folder() { return Welmo::System::RealPath(kTarget + "/" + kSnapshot); }
    // Hidden files are listed too, so a temporary file left behind by a sync makes a comparison
    // fail. A missing folder counts as empty.
    static Files ListFiles() {
        Files files;
        if (!std::filesystem::exists(Folder())) return files;
        for (const auto& file : std::filesystem::directory_iterator(Folder())) {
            files[file.path().filename()] = Welmo::System::ReadFile(file.path());
        }
        return files;
    }
    /// Returns the status and the result of the last sync, for example "0 successSync", if `count` syncs have ended.
    static std::string DescribeLast(size_t count) {
        const std::vector<FinishedSync> ended = SimulatedHost::ListFinishedSyncs();
        // This text matches no expected outcome, so a missing or additional sync fails the test
        // and shows the actual number.
        if (ended.size() != count) return std::to_string(ended.size()) + " syncs have ended";
        std::string text = std::to_string(ended.back().status);
        for (const auto& [key, value] : ended.back().result) {
            text.append(" ").append(key == kSnapshot ? "" : key + "=").append(value);
        }
        return text;
    }
    std::string Run(const IncomingSync& sync) {
        SimulatedHost::StartSync(sync);
        SimulatedClock::Settle();
        return DescribeLast(++count);
    }

    const Welmo::Test::RootFolder root;
    SimulatedClock clock;
    Ref<SnapSvcDltTransport> transport;
    size_t count = 0;
};

TEST_F(SnapshotTransport, CopiesTheMetadataFilesOfASnapshot) {
    Create();
    Create();
    // The later rounds replace the file of the round before. With at most 2 bytes per read, the 25
    // bytes of kText take at least 13 reads.
    for (const uint64_t maxBytesPerRead : {0, 0, 2}) {
        IncomingSync sync = Sync();
        sync.maxBytesPerRead = maxBytesPerRead;
        EXPECT_EQ(Run(sync), "0 successSync");
        EXPECT_EQ(ListFiles(), (Files{{"vm1.zelt", kText}}));
    }
    IncomingSync more = Sync();
    std::string large;
    large.resize(25'000'003, 'x');
    more.machines.front().files.push_back({.kind = DP_NVRAM, .path = "vm1.nvram", .bytes = large});
    more.machines.push_back({kOther, {{.path = "/empty.zelt"}}});
    EXPECT_EQ(Run(more), "0 successSync");
    EXPECT_EQ(ListFiles(), (Files{{"vm1.zelt", kText}, {"vm1.nvram", large}, {"empty.zelt", ""}}));
    // A full sync reports the key successFullSync with an empty value and no entry for the
    // snapshot, whereas SyncOp sets that entry in every result.
    more.type = DP_SYNC_FULL;
    EXPECT_EQ(Run(more), "0 successFullSync=");
}

TEST_F(SnapshotTransport, LimitsHowManyFilesAreCopiedAtOnce) {
    Create();
    // Opening 200 files at once would exceed 100 descriptors, whereas 64 readers with one open
    // file each leave 36 for the rest of the process.
    const rlimit limit{100, 100};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    IncomingSync sync = Sync();
    sync.machines.clear();
    // Three-digit numbers complete the last group of the uuid to 12 digits. They also serve as
    // distinct file names, because a sync with two equal names fails.
    for (int number = 100; number < 300; ++number) {
        const std::string name = std::to_string(number);
        sync.machines.push_back({"3a000000-0000-0000-0000-000000000" + name, {{.path = name, .bytes = kText}}});
    }
    EXPECT_EQ(Run(sync), "0 successSync");
    EXPECT_EQ(ListFiles().size(), 200U);

    CallGate::Reset();
    CallGate::Hold("DpTransport_ReadPeFileMetadata");
    SimulatedHost::StartSync(sync);
    SimulatedClock::Settle();
    const std::vector<std::string> calls = CallGate::Calls();
    // While reads are held, no reader can finish and free its place, so the size requests count
    // the started readers: 64 of 200, while 136 wait.
    EXPECT_EQ(std::ranges::count(calls, "DpTransport_GetPeFileMetadataSize " + kSnapshot), 64);
    SimulatedHost::CancelSync(kSnapshot);
    SimulatedClock::Settle();
    CallGate::Release("DpTransport_ReadPeFileMetadata");
    SimulatedClock::Settle();
    // Status 1 means cancelled. The text is still successSync, because SyncOp writes failSync for
    // the failed status alone.
    EXPECT_EQ(DescribeLast(++count), "1 successSync");

    CallGate::Fail("DpTransport_GetPeFileMetadataSize", "", DP_FAILED, 0, 200);
    EXPECT_EQ(Run(sync), "2 failSync");
}

TEST_F(SnapshotTransport, ReportsFailedSyncsAndKeepsTheOldFiles) {
    Create();
    ASSERT_EQ(Run(Sync()), "0 successSync");
    const auto with = [](const std::function<void(IncomingSync&)>& change) {
        IncomingSync sync = Sync({.path = "vm1.zelt", .bytes = "newer"});
        change(sync);
        return sync;
    };
    const Files old = {{"vm1.zelt", kText}};
    struct Case {
        const char* name;
        IncomingSync sync;
        const char* outcome = "2 failSync";
    };
    for (const Case& c : {
             // Without files there are no readers, and RunSync() adds the key failSync to the
             // snapshot's own entry.
             Case{"no files", with([](auto& sync) { sync.machines.front().files.clear(); }), "2 failSync failSync="},
             Case{"no target", with([](auto& sync) { sync.target.clear(); })},
             Case{"target folder can't be created", with([](auto& sync) { sync.target = "/proc/1"; })},
             Case{"file is shorter than announced",
                  Sync({.path = "vm1.zelt", .bytes = "newer", .announced = 1ULL << 60})},
             Case{"more bytes than requested", with([](auto& sync) { sync.surplusBytes = 1; })},
             Case{"file name is the parent folder", Sync({.path = "vm1/..", .bytes = "newer"})},
             Case{"no file name", Sync({.path = "vm1/", .bytes = "newer"})},
             Case{"path is too long", Sync({.path = std::string(10'000, 'x'), .bytes = "newer"})},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Run(c.sync), c.outcome);
        EXPECT_EQ(ListFiles(), old);
    }

    // The folders differ, but both files would become vm.zelt in the target folder. Its contents
    // aren't compared here, since the first file to finish is already in place when the second one
    // is refused.
    IncomingSync sameName = Sync({.path = "a/vm.zelt", .bytes = "one"});
    sameName.machines.push_back({kOther, {{.path = "b/vm.zelt", .bytes = "two"}}});
    EXPECT_EQ(Run(sameName), "2 failSync");
}

TEST_F(SnapshotTransport, CanCancelASync) {
    Create();
    EXPECT_EQ(Run(Sync()), "0 successSync");
    // Holding the read stops the sync with a running reader. Holding the count stops it in
    // MakeReaders(), before there are readers to cancel, so the cancellation must be remembered
    // until they are due to start.
    for (const char* call : {"DpTransport_ReadPeFileMetadata", "DpTransport_GetPeFileMetadataCount"}) {
        SCOPED_TRACE(call);
        CallGate::Hold(call);
        SimulatedHost::StartSync(Sync({.path = "vm1.zelt", .bytes = "newer"}));
        SimulatedClock::Settle();
        // The refused sync ends while the first one is still held, so it is counted first.
        EXPECT_EQ(Run(Sync()), "2 failSync") << "the snapshot is already being synchronized";
        SimulatedHost::CancelSync(kSnapshot);
        SimulatedClock::Settle();
        CallGate::Release(call);
        SimulatedClock::Settle();
        EXPECT_EQ(DescribeLast(++count), "1 successSync");
        EXPECT_EQ(ListFiles(), (Files{{"vm1.zelt", kText}}));
    }
    SimulatedHost::StartSync(Sync());
    SimulatedHost::CancelSync(kSnapshot);
    SimulatedClock::Settle();
    EXPECT_EQ(DescribeLast(++count), "1 successSync");
}

TEST_F(SnapshotTransport, RetriesTheRegistrationUntilItSucceeds) {
    // Covers the 180 attempts of the first series and the first two of the second, so attempt 183
    // succeeds.
    CallGate::Fail("DpTransport_Create", "", DP_FAILED, 0, 180 + 2);
    Create();
    SimulatedClock::Advance(1800 * kSecond);
    // Attempts are 10 seconds apart, so the 180th comes after 1790 seconds. The series then ends,
    // which is why a later Create() can begin a new one.
    EXPECT_EQ(CallGate::Calls().size(), 180U);
    Create();
    Create();
    EXPECT_EQ(CallGate::Calls().size(), 181U) << "only one registration at a time";
    SimulatedClock::Advance(20 * kSecond);
    EXPECT_EQ(CallGate::Calls().size(), 183U);
    EXPECT_EQ(Run(Sync()), "0 successSync");
}

TEST_F(SnapshotTransport, StopsRetryingDuringShutdown) {
    CallGate::Fail("DpTransport_Create", "", DP_FAILED, 0, 180);
    Create();
    // The fixture's destructor calls Stop() again, so it must accept a second call.
    transport->Stop();
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(CallGate::Calls().size(), 1U);
}

}  // namespace
}  // namespace PexaService
