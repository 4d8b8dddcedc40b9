#include <gtest/gtest.h>
#include <sqlite3.h>

#include <deque>

#include "perfquery/query_specs.h"
#include "perfquery/result_document.h"
#include "platform/runtime/application.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"

namespace PexaPerfQuery {
namespace {

TEST(QuerySpecsRace, ParallelQueriesWriteSeparateDocuments) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const std::string path = root.GetPath() + "/stats.db";
    sqlite3* database = nullptr;
    sqlite3_open(path.c_str(), &database);
    sqlite3_exec(database, "CREATE TABLE s (timeIndex, nodeId, m); INSERT INTO s VALUES (5, 'A', 1), (5, 'B', 2)",
                 nullptr, nullptr, nullptr);
    sqlite3_close(database);

    std::deque<Welmo::System::Thread> threads;
    for (int i = 0; i < 8; i++) {
        threads.emplace_back("query", [&path, i] {
            for (int j = 0; j < 20; j++) {
                const std::string entity = std::to_string(i * 20 + j) + ":";
                const auto written = RunQuerySpecs({{entity + "*", {"", 300}, {{path, "SELECT * FROM s"}}}});
                const auto read = TakeResultDocument(WriteResultDocument(written, {}));
                ASSERT_TRUE(read);
                ASSERT_EQ(read->size(), 2U);
                EXPECT_EQ((*read)[1]->entityRefId, entity + "B");
            }
        });
    }
    threads.clear();
}

}  // namespace
}  // namespace PexaPerfQuery
