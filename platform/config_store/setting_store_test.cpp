/*
 * Tests the store through its public functions, and uses its file directly where those functions
 * can't show or cause a state. Each test has a root folder of its own. Save() and Delete() run
 * whole transactions, while the fixture's store serves for transactions that a test begins and
 * ends itself. Stored() reads through a new connection, so it shows only what has been committed.
 */
#include "platform/config_store/transaction.h"

#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <filesystem>
#include <limits>

#include "platform/runtime/files.h"
#include "platform/runtime/testing/root_folder.h"

namespace TekuSettingStore {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::ThrowsMessage;

SettingStoreObjectId Id(const std::string& instance, const std::string& key = "key") {
    return {key, "group", "component", instance};
}

class SettingStoreTest : public testing::Test {
protected:
    static std::shared_ptr<SettingStore> Open() { return SettingStore::GetStore(sGlobalNamespace); }

    static void Write(SettingStore& to, const std::string& instance, const std::string& text) {
        const auto object = std::make_shared<SettingStoreObject>(Id(instance));
        object->SetValue("text", text);
        to.SetObject(object, 0);
    }

    /// Each of the next functions makes a change in a transaction of its own.
    static void Save(const std::shared_ptr<SettingStoreObject>& object) {
        RunTransaction([&](SettingStore& to) { to.SetObject(object, 0); });
    }
    static void Save(const std::string& instance, const std::string& text) {
        RunTransaction([&](SettingStore& to) { Write(to, instance, text); });
    }
    static void Delete(const std::string& instance) {
        RunTransaction([&](SettingStore& from) { from.DeleteObjects(FilterSpecObject(Id(instance))); });
    }

    /// Returns all objects that a new connection reads, as "instance=text".
    static std::vector<std::string> Stored() {
        std::vector<std::string> stored;
        // The empty instance matches all objects with the key "key", but none with another key.
        for (const auto& object : Open()->GetObjects(FilterSpecObject(Id("")))) {
            std::string text;
            object->GetValue("text", text);
            stored.push_back(object->GetSettingStoreObjectId().instanceId + "=" + text);
        }
        return stored;
    }

    /// Changes the store's file directly, without the store.
    static void RunSql(const char* sql) {
        // Must not run while a transaction is open. This connection doesn't wait for locks, so the
        // statement would fail at once.
        sqlite3* file = nullptr;
        ASSERT_EQ(sqlite3_open(Welmo::System::RealPath("/etc/orvanta/settingstore.db").c_str(), &file), SQLITE_OK);
        EXPECT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sqlite3_errmsg(file);
        sqlite3_close(file);
    }

    // Must be declared before store, which opens its file under this root and must be closed
    // before the root is destroyed.
    const Welmo::Test::RootFolder root;
    std::shared_ptr<SettingStore> store = Open();
};

TEST_F(SettingStoreTest, StoresValuesUnchanged) {
    using namespace std::string_literals;
    // The suffix s keeps the zero byte and what follows it; a plain literal would end after "a".
    // The byte 0xff never occurs in valid UTF-8.
    const std::string bytes = "a\0b\xff\n"s;
    const auto object = std::make_shared<SettingStoreObject>(Id(bytes));
    object->SetValue("bytes", bytes);
    object->SetValue("empty", "");
    object->SetValue("lowest", std::numeric_limits<int64_t>::min());
    object->SetValue(bytes, 1);
    object->CreateSubObject({"sub", "b"})->SetValue("text", "second");
    // Has no values, so only its placeholder row can bring it back.
    object->CreateSubObject({"sub", "a"});
    object->CreateSubObject({"other", ""})->SetValue("", "nameless");
    Save(object);

    const auto read = Open()->GetObject(Id(bytes));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetSettingStoreObjectId().instanceId, bytes);
    EXPECT_EQ(read->Values(), object->Values());
    EXPECT_THAT(read->GetSubObjectInstances({"sub", kEmptyString, kEmptyString, ""}), testing::SizeIs(2));
    EXPECT_THAT(read->GetSubObject({"sub", "a"})->Values(), IsEmpty());
    EXPECT_EQ(read->GetSubObject({"sub", "b"})->Values(), object->GetSubObject({"sub", "b"})->Values());
    EXPECT_EQ(read->GetSubObject({"other", ""})->Values(), object->GetSubObject({"other", ""})->Values());
    EXPECT_FALSE(read->GetSubObject({"sub", "c"}));

    std::string text = "unchanged";
    // A missing name gives false, but a value of the wrong type throws. Neither changes the
    // variable.
    EXPECT_FALSE(read->GetValue("missing", text));
    EXPECT_THROW(read->GetValue("lowest", text), SettingStoreException);
    EXPECT_EQ(text, "unchanged");
}

TEST_F(SettingStoreTest, FindsObjectsByInstance) {
    Delete("");
    for (const char* instance : {"b", "", "B", "aa", "a"}) Save(instance, "1");
    Save(std::make_shared<SettingStoreObject>(Id("a", "other key")));
    // The order is that of the bytes: "B" is 0x42 and "a" is 0x61, and "a" comes before the longer
    // "aa".
    EXPECT_THAT(Stored(), ElementsAre("=1", "B=1", "a=1", "aa=1", "b=1"));
    // In GetObject(), the empty id names one object, while as a filter it matches all.
    EXPECT_EQ(store->GetObject(Id(""))->GetSettingStoreObjectId().instanceId, "");
    EXPECT_FALSE(store->GetObject(Id("c")));

    // A second write replaces the whole object, including its sub-objects.
    const auto object = std::make_shared<SettingStoreObject>(Id("a"));
    object->CreateSubObject({"sub", ""});
    Save(object);
    Save("a", "2");
    EXPECT_FALSE(store->GetObject(Id("a"))->GetSubObject({"sub", ""}));

    Delete("b");
    EXPECT_THAT(Stored(), ElementsAre("=1", "B=1", "a=2", "aa=1"));
    Delete("");
    EXPECT_THAT(Stored(), IsEmpty());
    EXPECT_TRUE(store->GetObject(Id("a", "other key")));
}

TEST_F(SettingStoreTest, RejectsChangesOutsideATransaction) {
    Save("a", "old");
    EXPECT_THROW(Write(*store, "a", "new"), SettingStoreException);
    EXPECT_THROW(store->DeleteObjects(FilterSpecObject(Id(""))), SettingStoreException);
    EXPECT_THAT(Stored(), ElementsAre("a=old"));
}

TEST_F(SettingStoreTest, CommitsAllOfATransactionOrNothing) {
    Save("a", "old");
    store->BeginTransaction();
    Write(*store, "a", "new");
    Write(*store, "b", "new");
    // Another connection still reads the old state, without waiting for the open transaction.
    EXPECT_THAT(Stored(), ElementsAre("a=old"));
    EXPECT_THROW(Save("c", "would wait for itself"), SettingStoreException);
    store->CommitTransaction();
    EXPECT_THAT(Stored(), ElementsAre("a=new", "b=new"));

    store->BeginTransaction();
    store->DeleteObjects(FilterSpecObject(Id("")));
    store->AbortTransaction();
    store->AbortTransaction();
    store->BeginTransaction();
    Write(*store, "b", "dropped");
    // The new connection is opened first. Then the old one is destroyed, which rolls back its
    // transaction and releases the mutex; otherwise, Save() below would throw.
    store = Open();
    EXPECT_THAT(Stored(), ElementsAre("a=new", "b=new"));
    EXPECT_THROW(store->CommitTransaction(), SettingStoreException);
    Save("a", "newer");
    EXPECT_THAT(Stored(), ElementsAre("a=newer", "b=new"));
}

// In this test, a trigger makes writes fail. "ABORT" undoes only the failed statement, and "ROLLBACK" ends the whole
// transaction, like a full disk.
TEST_F(SettingStoreTest, FailedWritesChangeNothing) {
    Save("a", "old");
    for (const std::string refusal : {"ABORT", "ROLLBACK"}) {
        SCOPED_TRACE(refusal);
        RunSql(("CREATE TRIGGER refuse BEFORE INSERT ON fields WHEN new.value = 'bad'"
                " BEGIN SELECT RAISE(" +
                refusal + ", 'refused'); END")
                   .c_str());
        EXPECT_THAT([&] { Save("a", "bad"); }, ThrowsMessage<SettingStoreException>(HasSubstr("refused")));
        EXPECT_THAT(Stored(), ElementsAre("a=old"));

        store->BeginTransaction();
        Write(*store, "b", "good");
        EXPECT_THROW(Write(*store, "a", "bad"), SettingStoreException);
        // After ABORT, SQLite's transaction is still open and would accept this write. After
        // ROLLBACK, it is gone, and the write would be committed alone.
        EXPECT_THROW(Write(*store, "c", "good"), SettingStoreException);
        EXPECT_THROW(store->CommitTransaction(), SettingStoreException);
        // Still needed after the failures, to release the mutex for the next round.
        store->AbortTransaction();
        EXPECT_THAT(Stored(), ElementsAre("a=old"));
        RunSql("DROP TRIGGER refuse");
    }
    Save("a", "new");
    EXPECT_THAT(Stored(), ElementsAre("a=new"));
}

TEST_F(SettingStoreTest, MarksObjectsForBoot) {
    Save("a", "1");
    Save("b", "1");
    // Marks both a and b, because the instance id is ignored.
    for (const auto& object : SettingStore::GetDesiredUserConfigInstances(Id("ignored"), 0)) {
        SettingStore::SetBootStatus(object->GetSettingStoreObjectId(), true);
    }
    SettingStore::SetBootStatus(Id("a"), false);
    SettingStore::SetBootStatus(Id("absent"), true);
    // No function of the store returns the mark, so deleting the marked rows shows which they are.
    // Only b is marked by now: a was unmarked again, and "absent" was never created.
    RunSql("DELETE FROM objects WHERE boot = 1");
    EXPECT_THAT(Stored(), ElementsAre("a=1"));
}

TEST_F(SettingStoreTest, ProtectsItsFileAndRejectsDamagedOnes) {
    struct stat file = {};
    ASSERT_EQ(stat(Welmo::System::RealPath("/etc/orvanta/settingstore.db").c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600U);

    RunSql("PRAGMA user_version = 2");
    // Version 2 is neither 0, as in a new file, nor the known 1, so the tables are left as they
    // are and the constructor throws.
    EXPECT_THAT(Open, ThrowsMessage<SettingStoreException>("GetStore: the store has an unknown format"));
    // Keeps only the header, which takes the first 100 bytes of an SQLite file.
    std::filesystem::resize_file(Welmo::System::RealPath("/etc/orvanta/settingstore.db"), 100);
    EXPECT_THAT(Open, ThrowsMessage<SettingStoreException>(HasSubstr("/etc/orvanta/settingstore.db: ")));
    // The namespace is checked before the file is opened, so the damage doesn't cause this
    // exception.
    EXPECT_THROW(SettingStore::GetStore("another"), SettingStoreException);
}

}  // namespace
}  // namespace TekuSettingStore
