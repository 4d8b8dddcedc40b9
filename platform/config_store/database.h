#pragma once

#include <sqlite3.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace TekuSettingStore {

/// One connection to the store's file, which is made with its tables when it is missing. Every failure is a
/// `SettingStoreException`.
class Database {
public:
    explicit Database(const std::string& path);
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    void Execute(const char* operation, const char* sql);
    /// Never fails: what the file still holds of the transaction is undone when it is next read.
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

/// A prepared statement, made when it is first bound. Texts that are bound must live until the last step.
class Statement {
public:
    Statement(Database& database, const char* operation, const char* sql)
        : _database(database), _operation(operation), _sql(sql) {}
    ~Statement() { sqlite3_finalize(_statement); }
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;

    /// Starts anew with these parameters, from the first on.
    template <typename... Values>
    Statement& Bind(const Values&... values) {
        Prepare();
        int index = 0;
        (BindOne(++index, values), ...);
        return *this;
    }

    /// True: a row is there to be read.
    bool Step();
    /// Runs a statement that gives no rows.
    void Run() {
        while (Step()) {
        }
    }

    int Kind(int column) const { return sqlite3_column_type(_statement, column); }
    int64_t Integer(int column) const { return sqlite3_column_int64(_statement, column); }
    /// Valid until the next step.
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
