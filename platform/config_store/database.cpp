#include "platform/config_store/database.h"

#include <sys/stat.h>

#include <filesystem>
#include <system_error>

#include "platform/config_store/store_object.h"
#include "platform/runtime/thread.h"

namespace TekuSettingStore {

namespace {

constexpr int kFormat = 1;
constexpr int kWaitMillis = 10'000;

// In `fields`, an object's own values have an empty sub_key. A sub-object without values has one row with a null value.
constexpr char kTables[] = R"(
    CREATE TABLE objects (
        id INTEGER PRIMARY KEY, component, "group", key, instance, boot INTEGER NOT NULL DEFAULT 0,
        UNIQUE (component, "group", key, instance));
    CREATE TABLE fields (
        object INTEGER, sub_key, sub_instance, name, value,
        PRIMARY KEY (object, sub_key, sub_instance, name)) WITHOUT ROWID;
    CREATE TRIGGER delete_fields AFTER DELETE ON objects BEGIN DELETE FROM fields WHERE object = old.id; END;
    PRAGMA user_version = 1;
)";

// Creates the file if it doesn't exist, accessible only to its owner. SQLite would let other users read it. This
// function uses mknod(), which doesn't open the file: closing any descriptor of the file would release all locks that
// this process has on it.
void CreateFileFor(const std::string& path) {
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), error);
    mknod(path.c_str(), S_IFREG | S_IRUSR | S_IWUSR, 0);
}

/// Repeats an SQLite call while another process has locked the file, for up to 10 s. Returns the result of the last
/// call.
template <typename Call>
int RetryWhileBusy(Call call) {
    for (int waitedMillis = 0;;) {
        const int result = call();
        if (result != SQLITE_BUSY || waitedMillis >= kWaitMillis) return result;
        const Welmo::System::ExternalWait outside;
        waitedMillis += sqlite3_sleep(waitedMillis < 20 ? 1 : 10);
    }
}

}  // namespace

Database::Database(const std::string& path) {
    CreateFileFor(path);
    sqlite3* connection = nullptr;
    const int result = sqlite3_open_v2(path.c_str(), &connection, SQLITE_OPEN_READWRITE, nullptr);
    _connection.reset(connection);
    if (result != SQLITE_OK) throw SettingStoreException("GetStore: " + path + ": " + sqlite3_errstr(result));
    // The reasons for these settings:
    // - journal_mode: SQLite syncs a truncated journal to disk before the commit returns, but not a deleted one.
    // - cache_spill: Changes are written to the file only at the commit, so that other processes can read the file
    //   during the transaction.
    // - temp_store: Data for rolling back single statements is kept in memory, which makes large writes a third faster.
    Execute("GetStore",
            "PRAGMA journal_mode = TRUNCATE; PRAGMA synchronous = FULL;"
            "PRAGMA cache_spill = OFF; PRAGMA temp_store = MEMORY");
    CreateTables();
}

void Database::CreateTables() {
    const auto version = [this] {
        Statement statement(*this, "GetStore", "PRAGMA user_version");
        statement.Bind().Step();
        return statement.Integer(0);
    };
    if (version() == kFormat) return;
    Execute("GetStore", "BEGIN IMMEDIATE");
    // Check the version again, because another process may have created the tables in the meantime.
    if (version() == 0) Execute("GetStore", kTables);
    Execute("GetStore", "COMMIT");
    if (version() != kFormat) throw SettingStoreException("GetStore: the store has an unknown format");
}

void Database::Execute(const char* operation, const char* sql) {
    const int result = RetryWhileBusy([&] { return sqlite3_exec(_connection.get(), sql, nullptr, nullptr, nullptr); });
    if (result != SQLITE_OK) Fail(operation);
}

void Database::Fail(const char* operation) const {
    throw SettingStoreException(std::string(operation) + ": " + sqlite3_db_filename(_connection.get(), "main") + ": " +
                                sqlite3_errmsg(_connection.get()));
}

void Statement::Prepare() {
    if (_statement) {
        sqlite3_reset(_statement);
        return;
    }
    const int result =
        RetryWhileBusy([&] { return sqlite3_prepare_v2(_database._connection.get(), _sql, -1, &_statement, nullptr); });
    if (result != SQLITE_OK) _database.Fail(_operation);
}

void Statement::BindOne(int index, std::string_view text) {
    // SQLite would store NULL for a null pointer, instead of an empty string.
    const char* data = text.data() ? text.data() : "";
    if (sqlite3_bind_text64(_statement, index, data, text.size(), SQLITE_STATIC, SQLITE_UTF8) != SQLITE_OK) {
        _database.Fail(_operation);
    }
}

void Statement::BindOne(int index, int64_t number) {
    if (sqlite3_bind_int64(_statement, index, number) != SQLITE_OK) _database.Fail(_operation);
}

void Statement::BindOne(int index, std::nullptr_t) { sqlite3_bind_null(_statement, index); }

bool Statement::Step() {
    const int result = RetryWhileBusy([&] { return sqlite3_step(_statement); });
    if (result != SQLITE_ROW && result != SQLITE_DONE) _database.Fail(_operation);
    return result == SQLITE_ROW;
}

std::string_view Statement::Text(int column) const {
    const void* data = sqlite3_column_blob(_statement, column);
    return {static_cast<const char*>(data), static_cast<size_t>(sqlite3_column_bytes(_statement, column))};
}

}  // namespace TekuSettingStore
