#include "perfquery/query_specs.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/resource.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "perfquery/perf_db.h"
#include "perfquery/result_document.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"

namespace PexaPerfQuery {
namespace {

using Welmo::CallGate;

/// Creates a statistics database and a connection that writes to it.
class QuerySpecs : public testing::Test {
protected:
    QuerySpecs() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        sqlite3_open((_folder + "/stats.db").c_str(), &_writer);
        Write(
            "CREATE TABLE s (timeIndex, nodeId, m);"
            "WITH RECURSIVE n(i) AS (VALUES(1) UNION ALL SELECT i + 1 FROM n WHERE i < 20000)"
            "INSERT INTO s SELECT i, 'A', 1 FROM n");
    }
    ~QuerySpecs() override { sqlite3_close(_writer); }

    void Write(const char* sql) {
        EXPECT_EQ(sqlite3_exec(_writer, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sqlite3_errmsg(_writer);
    }

    /// Returns the values of the first metric, or "code: message" if the query fails.
    std::string Query(const std::string& entityId, const std::string& sql) const {
        try {
            const auto entities = RunQuerySpecs({{entityId, {"", 300}, {{_folder + "/stats.db", sql}}}});
            return entities->front()->GetValue()->front()->values.GetValue();
        } catch (const QueryError& e) {
            return std::to_string(e.GetCode()) + ": " + e.GetMessage();
        }
    }

    Welmo::Test::SimulatedClock _clock;
    const Welmo::Test::RootFolder _root;
    const std::string& _folder = _root.GetPath();
    sqlite3* _writer = nullptr;
};

TEST_F(QuerySpecs, WaitsForAWriterToCommitOrReportsALockedDatabase) {
    const std::string sum = "SELECT 0, nodeId, sum(m) AS m FROM s";
    // The changes don't fit into this small cache, so SQLite writes a part of them to the file before the commit.
    Write("PRAGMA cache_size = 5; BEGIN; UPDATE s SET m = 2");
    EXPECT_EQ(Query("host:A", sum), "5: database is locked");
    Welmo::Ref<Welmo::System::ScheduledItem> item;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>([&](auto*) { Write("COMMIT"); }, 2'000'000, item);
    EXPECT_EQ(Query("host:A", sum), "40000");
}

int lockError = 0;

int FailToLock(int, int, ...) {
    errno = lockError;
    return -1;
}

/// Makes SQLite's locks fail with this error, except for connections that don't use any.
void DisableLocks(int error) {
    lockError = error;
    sqlite3_vfs* const files = sqlite3_vfs_find("unix");
    files->xSetSystemCall(files, "fcntl", reinterpret_cast<sqlite3_syscall_ptr>(&FailToLock));
}

TEST_F(QuerySpecs, ReadsDatabasesOnAFileSystemWithoutLocks) {
    const std::string sum = "SELECT 0, nodeId, sum(m) AS m FROM s";
    for (const int error : {ENOTSUP, ENOSYS, EINVAL, ENOLCK}) {
        DisableLocks(error);
        EXPECT_EQ(Query("host:A", sum), "20000") << std::strerror(error);
    }
}

TEST_F(QuerySpecs, LeavesChangesOfOtherProcessesIntactWithoutLocks) {
    DisableLocks(ENOTSUP);
    const std::string path = _folder + "/stats.db";
    const auto reopen = [&] {
        sqlite3_close(_writer);
        sqlite3_open_v2(path.c_str(), &_writer, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, "unix-none");
    };
    reopen();
    const std::string sum = "SELECT 0, nodeId, sum(m) AS m FROM s";
    Write("PRAGMA cache_size = 5; BEGIN; UPDATE s SET m = 2");
    EXPECT_EQ(Query("host:A", sum), "8: attempt to write a readonly database");
    Write("COMMIT");
    EXPECT_EQ(Query("host:A", sum), "40000");

    std::filesystem::remove(path);
    reopen();
    Write("BEGIN; CREATE TABLE s (timeIndex, nodeId, m)");
    RunQuerySpecs({{"host:A", {"", 300}, {{path, sum}}}});
    Write("INSERT INTO s VALUES (1, 'A', 1); COMMIT");
    EXPECT_EQ(Query("host:A", sum), "1");
}

TEST_F(QuerySpecs, AcceptsAnEmptyDatabasePath) {
    EXPECT_EQ(RunQuerySpecs({{"host:A", {"", 300}, {{"", "SELECT 0, 'A' AS nodeId, 1 AS m"}}}})->size(), 1U);
}

TEST_F(QuerySpecs, LogsTheStatementThatFailed) {
    const Welmo::Test::LogCapture log;
    EXPECT_EQ(Query("host:A", "SELECT m FROM s"), "4: query aborted");
    EXPECT_EQ(log.Count("No nodeId from query result"), 1);
    EXPECT_EQ(log.Count("Failed to perform query: SELECT m FROM s, error code: 4, error message: query aborted"), 1);
}

TEST_F(QuerySpecs, LogsEachStep) {
    const Welmo::Test::LogCapture log;
    Welmo::Service::Logger::sDefaultLogger->SetLevel(Welmo::LEVEL_VERBOSE);
    const std::string missing = _folder + "/missing.db";
    const std::vector<SqlSource> sources = {{missing, "SELECT 1"}, {_folder + "/stats.db", "SELECT * FROM s"}};
    RunQuerySpecs({{"host:A", {"g", 300}, sources}, {"host:*", {"g", 300}, sources}});
    EXPECT_EQ(log.Count("Failed to open " + missing), 2);
    EXPECT_EQ(log.Count("Failed to open " + missing + ", skip it"), 1);
    EXPECT_EQ(log.Count("Set group g for : m"), 2);
}

TEST_F(QuerySpecs, FailsIfAValueNeedsTooMuchMemory) {
    sqlite3_hard_heap_limit64(20'000'000);
    // SQLite allocates the memory for this value only when the value is read.
    const std::string sql = "SELECT timeIndex, nodeId, zeroblob(40000000 + timeIndex) AS m FROM s";
    EXPECT_EQ(Query("host:A", sql), "7: out of memory");
    EXPECT_EQ(Query("host:*", sql), "7: out of memory");
    EXPECT_EQ(Query("host:A", "SELECT 0, nodeId, sum(m) AS m FROM s"), "20000");
}

TEST_F(QuerySpecs, FailsIfTheKernelCannotNameTheCluster) {
    CallGate::Fail("PexaInfoCluster.GetFirstClusterUuid", "", 5);
    const std::string sql =
        "SELECT timeIndex, 'S' AS serverClusterUuid, NULL AS pexaEnabledClientClusterUuid, nodeId, m FROM s";
    EXPECT_THROW(Query("host-remotedobmclient:*", sql), HostCtl::Lib::Pexa::PexaCtlException);
    Write("DROP TABLE s");  // fails if the query still has the table open
}

TEST_F(QuerySpecs, GivesEachDocumentAnUnusedName) {
    const std::string prefix =
        _folder + "/pexaperfquery-" + std::to_string(Welmo::Clock::UtcMicros() / 1'000'000) + "-";
    for (int number = 1; number <= 1000; number++) {
        if (number != 500) std::ofstream(prefix + std::to_string(number)) << "another document";
    }
    EXPECT_EQ(WriteResultDocument(new EntityArray, _folder), prefix + "500");
    const std::string next = WriteResultDocument(new EntityArray, _folder);
    EXPECT_EQ(TakeResultDocument(next)->size(), 0U);
    EXPECT_FALSE(std::filesystem::exists(next));
}

TEST_F(QuerySpecs, DeletesADocumentThatCannotBeWritten) {
    const auto entities = RunQuerySpecs({{"host:A", {"", 300}, {{_folder + "/stats.db", "SELECT * FROM s"}}}});
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{4096, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limit);
    const std::string folder = _folder + "/documents";
    std::filesystem::create_directory(folder);
    EXPECT_THROW(WriteResultDocument(entities, folder), Welmo::FileIOException);
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}

}  // namespace
}  // namespace PexaPerfQuery
