#include "perfquery/perf_db.h"

#include <charconv>
#include <cstring>
#include <filesystem>
#include <system_error>
#include <utility>

#include "perfquery/environment.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/files.h"

namespace PexaPerfQuery {

namespace {

/// Waits 10 ms for another process that has locked the database. SQLite calls this after each failed attempt, and tries
/// again if the result is 1. Returns 0 after about 5 s, and when the daemon shuts down.
int WaitForWriter(void*, int attempts) {
    constexpr int kPauseMicros = 10'000;
    constexpr int kTimeoutMicros = 5'000'000;
    return attempts * kPauseMicros < kTimeoutMicros && Welmo::Clock::Sleep(kPauseMicros) ? 1 : 0;
}

/// Returns true if the file system of the database supports locks.
bool HasLocks(sqlite3* database) {
    sqlite3_file* file = nullptr;
    sqlite3_file_control(database, nullptr, SQLITE_FCNTL_FILE_POINTER, &file);
    if (file->pMethods == nullptr) return true;  // a temporary database, which has no file yet
    const int result = file->pMethods->xLock(file, SQLITE_LOCK_SHARED);
    if (result == SQLITE_OK) file->pMethods->xUnlock(file, SQLITE_LOCK_NONE);
    if (result != SQLITE_BUSY) return result == SQLITE_OK;
    // Either another process has locked the file, or the file system has returned ENOLCK. In the second case, this call
    // fails, too.
    int isReserved = 0;
    return file->pMethods->xCheckReservedLock(file, &isReserved) == SQLITE_OK;
}

/// Opens a database without locks, and returns SQLite's result code. The connection is read-only. Otherwise, SQLite
/// would mistake a change that another process is making for one that a crash has left unfinished, and undo it.
int OpenWithoutLocks(const std::string& realPath, sqlite3*& opened) {
    // Don't read an empty file. If another process is about to create the first tables, SQLite would delete the journal
    // of that process, even without write access.
    std::error_code error;
    if (std::filesystem::file_size(realPath, error) == 0) return SQLITE_CANTOPEN;
    return sqlite3_open_v2(realPath.c_str(), &opened, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX, "unix-none");
}

}  // namespace

PerfDb OpenPerfDb(const std::string& path) {
    const std::string realPath = Welmo::System::RealPath(path);
    sqlite3* opened = nullptr;
    // Opens the file with write access, so that SQLite can undo an unfinished change if the writing process has
    // crashed.
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX;
    int result = sqlite3_open_v2(realPath.c_str(), &opened, flags, nullptr);
    if (result == SQLITE_OK && !HasLocks(opened)) {
        sqlite3_close(std::exchange(opened, nullptr));
        result = OpenWithoutLocks(realPath, opened);
    }
    if (result != SQLITE_OK) {
        sqlite3_close(opened);
        Log().Log(Welmo::LEVEL_ERROR, "Failed to open sqlite DB: %1, error code: %2", path, result);
        return nullptr;
    }
    sqlite3_busy_handler(opened, &WaitForWriter, nullptr);
    Log().Log(Welmo::LEVEL_INFO, "Open sqlite DB: %1 successfully", path);
    return PerfDb(opened);
}

void ClosePerfDb::operator()(sqlite3* database) const {
    sqlite3_close(database);
    Log().Log(Welmo::LEVEL_INFO, "Close opened sqlite DB successfully");
}

int Row::FindColumn(const char* name, const char* reason) const {
    for (int i = 0; i < GetColumnCount(); i++) {
        if (std::strcmp(GetName(i), name) == 0) return i;
    }
    Log().Log(Welmo::LEVEL_ERROR, reason);
    throw QueryError(sqlite3_errstr(SQLITE_ABORT), SQLITE_ABORT);
}

bool Row::AppendText(int column, std::string& text) const {
    // sqlite3_column_value() isn't thread-safe, but only one thread at a time uses this database connection.
    sqlite3_value* value = sqlite3_column_value(_statement, column);
    switch (sqlite3_value_type(value)) {
        case SQLITE_NULL:
            return false;
        case SQLITE_INTEGER: {  // for integers, which are most values, this is faster than SQLite's conversion
            char digits[24];
            text.append(digits, std::to_chars(digits, digits + sizeof(digits), sqlite3_value_int64(value)).ptr);
            return true;
        }
        default: {
            const auto* converted = reinterpret_cast<const char*>(sqlite3_value_text(value));
            if (converted == nullptr) throw QueryError(sqlite3_errstr(SQLITE_NOMEM), SQLITE_NOMEM);
            text += converted;
            return true;
        }
    }
}

namespace {

void RunStatements(sqlite3* database, const std::string& sql, const std::function<RowHandler(const Row&)>& getHandler) {
    int result = SQLITE_OK;
    for (const char* rest = sql.c_str(); *rest != '\0' && (result == SQLITE_OK || result == SQLITE_DONE);) {
        sqlite3_stmt* prepared = nullptr;
        result = sqlite3_prepare_v2(database, rest, -1, &prepared, &rest);
        if (prepared == nullptr) continue;  // a syntax error, or only a comment
        const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> statement(prepared, &sqlite3_finalize);
        const Row row(prepared);
        RowHandler handler;
        while ((result = sqlite3_step(prepared)) == SQLITE_ROW) {
            if (!handler) handler = getHandler(row);
            handler(row);
        }
    }
    if (result != SQLITE_OK && result != SQLITE_DONE) throw QueryError(sqlite3_errmsg(database), result);
}

}  // namespace

void ExecQuery(sqlite3* database, const std::string& sql, const std::function<RowHandler(const Row&)>& getHandler,
               const std::function<void(int code)>& report) {
    Log().Log(Welmo::LEVEL_VERBOSE, "Ready to exec query: %1", sql);
    Log().Log(Welmo::LEVEL_VERBOSE, "Incoming query %1", sql);
    try {
        RunStatements(database, sql, getHandler);
    } catch (const QueryError& error) {
        Log().Log(Welmo::LEVEL_WARNING, "Failed to perform query: %1, error code: %2, error message: %3", sql,
                  error.GetCode(), error.GetMessage());
        report(error.GetCode());
        throw;
    }
    report(SQLITE_OK);
}

}  // namespace PexaPerfQuery
