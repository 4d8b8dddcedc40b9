// Measures how long a script waits for a statistics query with many rows. Compares this with the time that SQLite alone
// needs, with a Python script that processes the rows itself, and with several queries at the same time.
#include <sqlite3.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/testing/compare.h"
#include "platform/runtime/testing/root_folder.h"

namespace {

constexpr int kRounds = 21;
constexpr const char* kStatement = "select * from s";

constexpr const char* kScript = R"script(
import sqlite3, threading, time
import PexaPerfQuery

METRICS = [f"metric{i}" for i in range(12)]
with sqlite3.connect(database) as connection:
    connection.execute(f"create table s(timeIndex integer, nodeId text, {', '.join(METRICS)})")
    rows = ((5666000 + sample, f"52d4e7c1-8a0b-1f3e-9c55-0123456789{host}",
             *(sample * host * i % 1000003 for i in range(12)))
            for sample in range(1250) for host in range(10, 74))
    connection.executemany(f"insert into s values(?,?{',?' * 12})", rows)
connection.close()

specification = {"host:*": {"sqlList": [(database, statement)], "interval": "300"}}

def query():
    return PexaPerfQuery.ExecEntityQuery(specification, 1)

def query_in_parallel(count):
    threads = [threading.Thread(target=query) for _ in range(count)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()

def query_in_python():
    entities = {}
    for index, host, *values in sqlite3.connect(database).execute(statement):
        if host not in entities:
            entities[host] = [], [[] for _ in METRICS]
        times, metrics = entities[host]
        times.append(time.strftime("%Y-%m-%d %H:%M:%S", time.gmtime(index * 300)))
        for metric, value in zip(metrics, values):
            metric.append(str(value))
    return {"host:" + host: (",".join(times), [",".join(metric) for metric in metrics])
            for host, (times, metrics) in entities.items()
}

found = {entity.entityRefId: (entity.sampleInfo, [series.values for series in entity.value]) for entity in query()}
assert found == query_in_python() and len(found) == 64
)script";

void ReadRowsOnly(const std::string& path) {
    sqlite3* database = nullptr;
    sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READWRITE, nullptr);
    const auto ignoreRow = [](void*, int, char**, char**) { return 0; };
    if (sqlite3_exec(database, kStatement, ignoreRow, nullptr, nullptr) != SQLITE_OK) std::abort();
    sqlite3_close(database);
}

}  // namespace

int main() {
    using PyCppArdel::PyRef;
    const Welmo::Test::RootFolder folder;
    const std::string database = folder.GetPath() + "/stats.db";
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    bool areWithinBounds = true;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    {
        PyCppArdel::TestInterpreter python;
        python.Set("database", PyRef(PyUnicode_FromString(database.c_str())));
        python.Set("statement", PyRef(PyUnicode_FromString(kStatement)));
        python.Run("import sys; sys.path.append('" + (program.parent_path().parent_path() / "lib").string() + "')");
        python.Run(kScript);
        const auto run = [&](const char* call) { return [&python, call] { python.Eval(call); }; };
        using Welmo::Test::Compare;
        areWithinBounds &= Compare("statistics query, 80,000 rows", {"", run("query()")},
                                   {"SQLite, rows ignored", [&] { ReadRowsOnly(database); }}, 1.5, kRounds);
        areWithinBounds &= Compare("statistics query, 80,000 rows", {"", run("query()")},
                                   {"in a Python script", run("query_in_python()")}, 1 / 3.5, kRounds);
        areWithinBounds &= Compare("8 parallel statistics queries", {"", run("query_in_parallel(8)")},
                                   {"a single query", run("query()")}, 3, kRounds);
    }
    return areWithinBounds ? 0 : 1;
}
