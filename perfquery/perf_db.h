// Reads the statistics databases. They are SQLite files, to which other processes may write at the same time.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/runtime/exception.h"

namespace PexaPerfQuery {

/// Thrown when a statistics query fails. The code is an error code of SQLite, 0 for invalid arguments, or -1 for an
/// invalid entity id.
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

/// Opens an existing database. Returns null and logs the reason if the file doesn't exist or can't be opened. Only one
/// thread at a time may use the database. If its file system has no locks, queries can fail while another process
/// writes to it.
PerfDb OpenPerfDb(const std::string& path);

/// The current row of a running SQL statement. All rows of a statement have the same columns.
class Row {
public:
    explicit Row(sqlite3_stmt* statement) : _statement(statement) {}

    int GetColumnCount() const { return sqlite3_column_count(_statement); }
    const char* GetName(int column) const { return sqlite3_column_name(_statement, column); }
    /// Returns the position of the first column with this name. If there is none, logs `reason` and throws QueryError
    /// with the code SQLITE_ABORT.
    int FindColumn(const char* name, const char* reason) const;

    bool IsNull(int column) const { return sqlite3_column_type(_statement, column) == SQLITE_NULL; }
    /// Returns the value as an integer. If the value is text, returns the number at its beginning, or 0 if there is
    /// none.
    std::int64_t GetInteger(int column) const { return sqlite3_column_int64(_statement, column); }
    /// Appends the value to `text`. Returns false if the value is NULL. Throws QueryError if there is not enough
    /// memory.
    bool AppendText(int column, std::string& text) const;

private:
    sqlite3_stmt* const _statement;
};

using RowHandler = std::function<void(const Row&)>;

/// Runs all SQL statements in `sql`. For each statement, calls `getHandler` with the first row. The function that
/// `getHandler` returns is then called with every row of the statement, including the first.
///
/// Waits up to 5 s if another process has locked the database. Throws QueryError if a statement fails, and any
/// exception that the given functions throw. Calls `report` with SQLite's result code after the last statement, or
/// before it throws QueryError.
void ExecQuery(sqlite3* database, const std::string& sql, const std::function<RowHandler(const Row&)>& getHandler,
               const std::function<void(int code)>& report);

}  // namespace PexaPerfQuery
