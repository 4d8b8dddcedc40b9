#pragma once

#include <sqlite3.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace TekuSettingStore {

/// A connection to the SQLite file of the configuration store. Creates the file and its tables if they don't exist. All
/// errors are thrown as SettingStoreException. The message begins with `operation`, the name of the failed call.
class Database {
public:
    explicit Database(const std::string& path);
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    void Execute(const char* operation, const char* sql);
    /// Rolls back the open transaction, if there is one. Ignores errors, because SQLite also rolls back an unfinished
    /// transaction when the file is next read.
    void Rollback() {
        if (InTransaction()) sqlite3_exec(_connection.get(), "ROLLBACK", nullptr, nullptr, nullptr);
    }
    bool InTransaction() const { return sqlite3_get_autocommit(_connection.get()) == 0; }
    [[noreturn]] void Fail(const char* operation) const;

private:
    friend class Statement;

    void CreateTables();

    std::unique_ptr<sqlite3, int (*)(sqlite3*)> _connection{nullptr, sqlite3_close_v2};
};

/// An SQL statement with parameters. It is compiled when Bind() is first called. Strings that are passed to Bind() must
/// stay valid until the last Step().
class Statement {
public:
    Statement(Database& database, const char* operation, const char* sql)
        : _database(database), _operation(operation), _sql(sql) {}
    ~Statement() { sqlite3_finalize(_statement); }
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;

    /// Restarts the statement with these values for its parameters.
    template <typename... Values>
    Statement& Bind(const Values&... values) {
        Prepare();
        int index = 0;
        (BindOne(++index, values), ...);
        return *this;
    }

    /// Executes the statement up to its next result row. Returns false if there are no more rows.
    bool Step();
    /// Executes a statement that returns no rows.
    void Run() {
        while (Step()) {
        }
    }

    int Kind(int column) const { return sqlite3_column_type(_statement, column); }
    int64_t Integer(int column) const { return sqlite3_column_int64(_statement, column); }
    /// Returns the string in this column of the current row. It is valid until the next Step().
    std::string_view Text(int column) const;

private:
    void BindOne(int index, std::string_view text);
    void BindOne(int index, int64_t number);
    void BindOne(int index, std::nullptr_t);
    void Prepare();

    Database& _database;
    const char* _operation;
    const char* _sql;
    sqlite3_stmt* _statement = nullptr;
};

}  // namespace TekuSettingStore
