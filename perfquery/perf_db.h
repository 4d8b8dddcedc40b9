// The statistics databases: SQLite files that others write while they are read here.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/runtime/exception.h"

namespace PexaPerfQuery {

/// Why a query as a whole has failed. The code is SQLite's, or the module's own: 0 for wrong arguments, -1 for an
/// entity that can't be queried.
class QueryError : public Welmo::Exception {
public:
    QueryError(const std::string& message, int code) : Exception(message), _code(code) {}
    WELMO_EXCEPTION(QueryError)

    int GetCode() const { return _code; }

private:
    int _code;
};

struct ClosePerfDb {
    void operator()(sqlite3* database) const;
};
using PerfDb = std::unique_ptr<sqlite3, ClosePerfDb>;

/// Null, with a line in the log, when the file can't be opened; it is never created. For use by one thread at a time.
PerfDb OpenPerfDb(const std::string& path);

/// The current row of a statement. The columns are the same in all its rows.
class Row {
public:
    explicit Row(sqlite3_stmt* statement) : _statement(statement) {}

    int GetColumnCount() const { return sqlite3_column_count(_statement); }
    const char* GetName(int column) const { return sqlite3_column_name(_statement, column); }
    /// The first column of this name. When there is none, the reason is logged and the query ends with SQLite's error
    /// for one that was called off.
    int FindColumn(const char* name, const char* reason) const;

    bool IsNull(int column) const { return sqlite3_column_type(_statement, column) == SQLITE_NULL; }
    /// Of a text the number that it begins with.
    std::int64_t GetInteger(int column) const { return sqlite3_column_int64(_statement, column); }
    /// Appends the value as SQLite writes it. False for NULL. Throws QueryError when there is no memory for the text.
    bool AppendText(int column, std::string& text) const;

private:
    sqlite3_stmt* const _statement;
};

using RowHandler = std::function<void(const Row&)>;

/// Runs all statements of the text. When one has rows, `begin` sees the first and returns who takes them, from the
/// first on. Waits up to 5 s for those who write. Then `report` gets the result, SQLite's code. Throws QueryError, and
/// what the functions throw.
void ExecQuery(sqlite3* database, const std::string& sql, const std::function<RowHandler(const Row&)>& begin,
               const std::function<void(int code)>& report);

}  // namespace PexaPerfQuery
