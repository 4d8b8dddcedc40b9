/*
 * Keeps objects in an SQLite file, split into one row for the object and one for each value. Each
 * store has its own connection. Reads need no transaction, but SetObject() and DeleteObjects()
 * work only between Begin() and Commit() or End(). During that time, the thread holds a mutex of
 * the whole process, and SQLite's write lock keeps out other processes. After a write has failed
 * halfway, the store refuses further writes and the commit until End() is called, so that no
 * partly written object is saved.
 */
#include "platform/config_store/setting_store.h"

#include <string>

#include "platform/config_store/database.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/files.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/on_exit.h"

namespace TekuSettingStore {

namespace {

using Welmo::CallGate;
using ObjectHandle = SettingStore::ObjectHandle;

constexpr char kPath[] = "/etc/orvanta/settingstore.db";

// Held while this process writes to the store. Without this mutex, the threads of the process would have to poll
// SQLite's lock on the file, as separate processes do.
constinit Welmo::System::MutexValue writerMutex;

void RequireNoFlags(const char* operation, int flags) {
    if (flags != 0) throw SettingStoreException(std::string(operation) + ": unknown flags");
}

/// Reads objects from rows with the columns instance, sub_key, sub_instance, name and value. The rows must be sorted by
/// instance.
std::vector<ObjectHandle> ReadObjects(Statement& rows, const SettingStoreObjectId& key) {
    std::vector<ObjectHandle> objects;
    while (rows.Step()) {
        if (objects.empty() || objects.back()->GetSettingStoreObjectId().instanceId != rows.Text(0)) {
            objects.push_back(std::make_shared<SettingStoreObject>(
                SettingStoreObjectId(key.key, key.group, key.component, std::string(rows.Text(0)))));
        }
        StoreObject* owner = objects.back().get();
        // An empty sub_key marks a value of the object itself. An object without fields also gets
        // here with an empty key, because the LEFT JOIN supplies NULLs for it.
        if (const SubObjectId subId{std::string(rows.Text(1)), std::string(rows.Text(2))}; !subId.key.empty()) {
            std::shared_ptr<StoreObject>& subObject = objects.back()->SubObjects()[subId];
            if (!subObject) subObject = std::make_shared<StoreObject>();
            owner = subObject.get();
        }
        // A NULL adds no value. The row of an empty sub-object has one, but the sub-object was
        // already created above, so it isn't lost.
        const int kind = rows.Kind(4);
        if (kind == SQLITE_INTEGER) owner->Values()[std::string(rows.Text(3))] = rows.Integer(4);
        if (kind == SQLITE_TEXT) owner->Values()[std::string(rows.Text(3))] = std::string(rows.Text(4));
    }
    return objects;
}

class SqliteStore final : public SettingStore {
public:
    SqliteStore() : _database(Welmo::System::RealPath(kPath)) {}
    // Without this, the mutex would stay locked after the connection is gone, and other threads
    // could never write again.
    ~SqliteStore() override { End(); }

    ObjectHandle GetObject(const SettingStoreObjectId& id) override {
        CallGate::Enter("SettingStore.GetObject", id.instanceId);
        Statement rows(_database, "GetObject",
                       "SELECT instance, sub_key, sub_instance, name, value"
                       " FROM objects LEFT JOIN fields ON object = id"
                       " WHERE component = ? AND \"group\" = ? AND key = ? AND instance = ?");
        const auto objects = ReadObjects(rows.Bind(id.component, id.group, id.key, id.instanceId), id);
        // An object without fields still yields one row, so an empty list means that the object
        // doesn't exist.
        return objects.empty() ? nullptr : objects.front();
    }

    void SetObject(const ObjectHandle& object, int flags) override {
        const SettingStoreObjectId& id = object->GetSettingStoreObjectId();
        CallGate::Enter("SettingStore.SetObject", id.instanceId);
        RequireNoFlags("SetObject", flags);
        RequireWholeTransaction("SetObject");
        // Stays true if one of the next statements throws. SQLite may then undo only that
        // statement, and a commit would save the object with some of its fields missing.
        _halfWritten = true;
        _addObject.Bind(id.component, id.group, id.key, id.instanceId).Step();
        const int64_t row = _addObject.Integer(0);
        // Finishes the statement, but only after the id was read from its row. SQLite refuses to
        // commit while a writing statement is unfinished.
        _addObject.Run();
        _deleteFields.Bind(row).Run();
        AddFields(row, {}, *object);
        for (const auto& [subId, subObject] : object->SubObjects()) {
            // An empty sub-object has no values that could show its existence, so it gets a row
            // with an empty name and NULL.
            if (subObject->Values().empty()) _addField.Bind(row, subId.key, subId.instanceId, "", nullptr).Run();
            AddFields(row, subId, *subObject);
        }
        _halfWritten = false;
    }

    void DeleteObjects(const FilterSpecObject& filter) override {
        const SettingStoreObjectId& id = filter.id;
        CallGate::Enter("SettingStore.DeleteObjects", id.key);
        RequireWholeTransaction("DeleteObjects");
        // The delete_fields trigger removes the fields. _halfWritten isn't needed here, because
        // SQLite undoes a single failed statement completely. The parameter ?4 is used twice but
        // bound once; if it is empty, every instance matches.
        Statement(_database, "DeleteObjects",
                  "DELETE FROM objects WHERE component = ? AND \"group\" = ? AND key = ?"
                  " AND (?4 = '' OR instance = ?4)")
            .Bind(id.component, id.group, id.key, id.instanceId)
            .Run();
    }

    std::vector<ObjectHandle> GetObjects(const FilterSpecObject& filter) override {
        const SettingStoreObjectId& id = filter.id;
        CallGate::Enter("SettingStore.GetObjects", id.key);
        Statement rows(_database, "GetObjects",
                       "SELECT instance, sub_key, sub_instance, name, value"
                       " FROM objects LEFT JOIN fields ON object = id"
                       " WHERE component = ? AND \"group\" = ? AND key = ? AND (?4 = '' OR instance = ?4)"
                       " ORDER BY instance");
        return ReadObjects(rows.Bind(id.component, id.group, id.key, id.instanceId), id);
    }

    void BeginTransaction() override {
        CallGate::Enter("SettingStore.BeginTransaction");
        Begin("BeginTransaction");
    }

    void CommitTransaction() override {
        CallGate::Enter("SettingStore.CommitTransaction");
        Commit("CommitTransaction");
    }

    void AbortTransaction() override {
        CallGate::Enter("SettingStore.AbortTransaction");
        End();
    }

    void MarkForBoot(const SettingStoreObjectId& id, bool neededAtBoot) {
        Begin("SetBootStatus");
        // Rolls back if the update or the commit throws. After a successful commit, End() finds no
        // open transaction and does nothing.
        const Welmo::OnExit abort([this] { End(); });
        Statement(_database, "SetBootStatus",
                  "UPDATE objects SET boot = ? WHERE component = ? AND \"group\" = ? AND key = ? AND instance = ?")
            .Bind(int64_t{neededAtBoot}, id.component, id.group, id.key, id.instanceId)
            .Run();
        Commit("SetBootStatus");
    }

private:
    // Begins a transaction, and holds the mutex until End() is called. Clang's thread-safety analysis can't follow
    // that, so it is turned off.
    void Begin(const char* operation) NO_THREAD_SAFETY_ANALYSIS {
        if (writerMutex.IsHeld()) {
            throw SettingStoreException(std::string(operation) + ": this thread already has an open transaction");
        }
        writerMutex.Lock();
        _open = true;
        try {
            // IMMEDIATE takes SQLite's write lock now instead of at the first write. Another
            // process therefore can't change what this transaction has read before it writes.
            _database.Execute(operation, "BEGIN IMMEDIATE");
        } catch (...) {
            End();
            throw;
        }
    }

    void Commit(const char* operation) {
        RequireWholeTransaction(operation);
        _database.Execute(operation, "COMMIT");
        End();
    }

    /// Ends the transaction: rolls it back unless it was committed, and releases the mutex. Does nothing if no
    /// transaction is open.
    void End() NO_THREAD_SAFETY_ANALYSIS {
        if (!_open) return;
        // Must come before Unlock(). Otherwise, the next thread could run into this transaction's
        // lock on the file and would have to poll for it.
        _database.Rollback();
        _halfWritten = false;
        _open = false;
        writerMutex.Unlock();
    }

    /// Throws if no transaction is open, or if an earlier write of the transaction failed. If the disk is full or
    /// fails, SQLite rolls back the transaction on its own, and later writes would be saved without the earlier ones.
    void RequireWholeTransaction(const char* operation) {
        // _halfWritten detects a failed SetObject() whose transaction is still open in SQLite.
        // InTransaction() detects that SQLite has ended the transaction itself, for instance
        // during DeleteObjects().
        if (_open && !_halfWritten && _database.InTransaction()) return;
        throw SettingStoreException(std::string(operation) + ": no transaction is open, or an earlier write failed");
    }

    void AddFields(int64_t row, const SubObjectId& owner, const StoreObject& object) {
        for (const auto& [name, value] : object.Values()) {
            // The type of the held value selects the BindOne() overload, so integers and strings
            // keep their types in the file.
            std::visit([&](const auto& held) { _addField.Bind(row, owner.key, owner.instanceId, name, held).Run(); },
                       value);
        }
    }

    Database _database;
    // The update changes nothing, but with DO NOTHING, RETURNING would give no row for an existing
    // object. The row keeps its id and its boot mark.
    Statement _addObject{_database, "SetObject",
                         "INSERT INTO objects (component, \"group\", key, instance) VALUES (?, ?, ?, ?)"
                         " ON CONFLICT DO UPDATE SET key = key RETURNING id"};
    Statement _deleteFields{_database, "SetObject", "DELETE FROM fields WHERE object = ?"};
    Statement _addField{_database, "SetObject", "INSERT INTO fields VALUES (?, ?, ?, ?, ?)"};
    bool _open = false;
    bool _halfWritten = false;
};

}  // namespace

std::shared_ptr<SettingStore> SettingStore::GetStore(std::string_view storeNamespace) {
    CallGate::Enter("SettingStore.GetStore");
    if (storeNamespace != sGlobalNamespace) throw SettingStoreException("GetStore: unknown namespace");
    return std::make_shared<SqliteStore>();
}

std::vector<ObjectHandle> SettingStore::GetDesiredUserConfigInstances(const SettingStoreObjectId& id, int flags) {
    CallGate::Enter("SettingStore.GetDesiredUserConfigInstances", id.key);
    RequireNoFlags("GetDesiredUserConfigInstances", flags);
    return GetStore(sGlobalNamespace)->GetObjects(FilterSpecObject(id.key, id.group, id.component, ""));
}

void SettingStore::SetBootStatus(const SettingStoreObjectId& id, bool neededAtBoot) {
    CallGate::Enter("SettingStore.SetBootStatus", id.instanceId);
    // Uses a connection of its own, so it throws if the calling thread has a transaction open on
    // another one.
    SqliteStore().MarkForBoot(id, neededAtBoot);
}

}  // namespace TekuSettingStore
