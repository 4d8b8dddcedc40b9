#include "perfquery/query_arguments.h"

#include <cstdlib>
#include <utility>

#include "perfquery/environment.h"
#include "perfquery/perf_db.h"
#include "platform/interpreter_bridge/py_text.h"

namespace PexaPerfQuery {

using PyCppArdel::GetText;

namespace {

constexpr int kDefaultInterval = 300;

template <class... Arguments>
[[noreturn]] void Refuse(std::string_view reason, const Arguments&... arguments) {
    Log().Log(Welmo::LEVEL_WARNING, reason, arguments...);
    Log().Log(Welmo::LEVEL_WARNING, "Invalid querySpecDict received");
    throw QueryError("Invalid parameters", 0);
}

std::vector<SqlSource> ReadSqlList(PyObject* list) {
    if (!PyList_Check(list)) Refuse("Invalid value for sqlList");
    Log().Log(Welmo::LEVEL_VERBOSE, "Get list size %1", PyList_GET_SIZE(list));
    std::vector<SqlSource> sources;
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(list); i++) {
        PyObject* pair = PyList_GET_ITEM(list, i);
        if (!PyTuple_Check(pair) || PyTuple_GET_SIZE(pair) != 2 || !PyUnicode_Check(PyTuple_GET_ITEM(pair, 0)) ||
            !PyUnicode_Check(PyTuple_GET_ITEM(pair, 1))) {
            Refuse("Invalid tuple at %1", i);
        }
        SqlSource source{GetText(PyTuple_GET_ITEM(pair, 0)), GetText(PyTuple_GET_ITEM(pair, 1))};
        // SQLite ignores everything after a null character, so it would run a different query.
        if (source.database.find('\0') != std::string::npos || source.sql.find('\0') != std::string::npos) {
            Refuse("Invalid tuple at %1", i);
        }
        sources.push_back(std::move(source));
    }
    return sources;
}

/// Returns the number at the beginning of the text, or the default interval if that number isn't positive.
int ReadInterval(const std::string& text) {
    const int interval = static_cast<int>(std::strtol(text.c_str(), nullptr, 10));
    return interval > 0 ? interval : kDefaultInterval;
}

QuerySpecEntry ReadEntry(const std::string& entityId, PyObject* specification) {
    QuerySpecEntry entry{entityId, {"", kDefaultInterval}, {}};
    PyObject* key = nullptr;
    PyObject* value = nullptr;
    for (Py_ssize_t position = 0; PyDict_Next(specification, &position, &key, &value) != 0;) {
        if (!PyUnicode_Check(key)) Refuse("Invalid inner key at %1", position);
        const std::string name = GetText(key);
        if (name == "sqlList") {
            entry.sources = ReadSqlList(value);
            continue;
        }
        if (!PyUnicode_Check(value)) Refuse("Invalid inner value at %1", position);
        const std::string text = GetText(value);
        Log().Log(Welmo::LEVEL_VERBOSE, "Get key %1, value %2 at %3", name, text, position);
        if (name == "group") {
            entry.metrics.group = text;
        } else if (name == "interval") {
            entry.metrics.interval = ReadInterval(text);
        } else {
            Log().Log(Welmo::LEVEL_WARNING, "Unsupported key %1, value %2", name, text);
        }
    }
    return entry;
}

}  // namespace

std::vector<QuerySpecEntry> ReadQuerySpecs(PyObject* specifications) {
    if (!PyDict_Check(specifications)) Refuse("No valid querySpecDict provided");
    std::vector<QuerySpecEntry> entries;
    PyObject* key = nullptr;
    PyObject* value = nullptr;
    for (Py_ssize_t position = 0; PyDict_Next(specifications, &position, &key, &value) != 0;) {
        if (!PyUnicode_Check(key)) Refuse("Invalid key at %1", position);
        const std::string entityId = GetText(key);
        Log().Log(Welmo::LEVEL_VERBOSE, "Get entity %1 at %2", entityId, position);
        if (!PyDict_Check(value)) Refuse("Invalid value at %1", position);
        entries.push_back(ReadEntry(entityId, value));
    }
    Log().Log(Welmo::LEVEL_VERBOSE, "Got %1 query spec", entries.size());
    return entries;
}

}  // namespace PexaPerfQuery
