#include "provider/backend/old_keys.h"

#include <algorithm>

#include "platform/config_store/transaction.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/key_servers.h"

namespace Pexasvc {

using KelmCtl::Pexa::PexaInfoEncrypt;
using TekuSettingStore::FilterSpecObject;
using TekuSettingStore::SettingStore;
using TekuSettingStore::SettingStoreObject;

namespace {

/// Returns the id of a key's record in the configuration store. If `key` is empty, selects all records.
TekuSettingStore::SettingStoreObjectId MakeRecordId(const std::string& key) {
    return {"replaced_key", "encryption", "pexa", key};
}

/// Calls `use`, which reads or changes the records. If that fails, only logs it, and returns false.
bool UseRecords(const std::function<void()>& use) {
    try {
        use();
        return true;
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_WARNING, "Failed to access the records of replaced keys: %1", e);
        return false;
    }
}

bool ChangeRecords(const std::function<void(SettingStore& store)>& change) {
    return UseRecords([&] { TekuSettingStore::RunTransaction(change); });
}

}  // namespace

void OldKeys::Load() {
    if (_isLoaded) return;
    _isLoaded = UseRecords([&] {
        const std::shared_ptr<SettingStore> store = SettingStore::GetStore(TekuSettingStore::sGlobalNamespace);
        for (const auto& record : store->GetObjects(FilterSpecObject(MakeRecordId("")))) {
            Key key;  // keeps these values if an earlier release has written the record
            record->GetValue("keyServers", key.keyServers);
            int64_t isNeeded = 1;
            record->GetValue("isNeeded", isNeeded);
            key.isNeeded = isNeeded != 0;
            _keys.try_emplace(record->GetSettingStoreObjectId().instanceId, key);
        }
    });
}

void OldKeys::Save() {
    _isSaved = ChangeRecords([&](SettingStore& store) {
        for (const auto& [id, key] : _keys) {
            const auto record = std::make_shared<SettingStoreObject>(MakeRecordId(id));
            record->SetValue("keyServers", key.keyServers);
            record->SetValue("isNeeded", int64_t{key.isNeeded});
            store.SetObject(record, 0);
        }
    });
}

OldKeys::Keys OldKeys::GetReplaced(const std::string& kek) {
    Load();
    Keys replaced = _keys;
    replaced.erase(kek);
    return replaced;
}

void OldKeys::Add(const std::string& key, const std::string& keyServers) {
    Load();
    if (key.empty()) return;
    const Key added{.keyServers = keyServers, .isNeeded = true};
    const auto [known, isNew] = _keys.try_emplace(key, added);
    if (isNew || std::exchange(known->second, added) != added) Save();
}

void OldKeys::MarkUnneeded(const std::string& kek) {
    if (!AreNeeded(kek)) return;
    for (auto& [id, key] : _keys) key.isNeeded = id == kek;
    Save();
}

bool OldKeys::RemoveFromCache(const PexaInfoEncrypt& kernel, const std::string& kek) {
    if (!_isSaved) Save();
    bool areRemoved = true;
    for (const auto& [id, key] : GetReplaced(kek)) {
        try {
            kernel.TryRemoveKeyFromKeyCache(id);
        } catch (const std::exception& e) {
            Log().Log(Welmo::LEVEL_ERROR, "Failed to remove old key from key cache: %1", e);
            areRemoved = false;
        }
    }
    return areRemoved;
}

void OldKeys::Forget() {
    if (_keys.empty()) return;
    _keys.clear();
    _isSaved = true;
    ChangeRecords([](SettingStore& store) { store.DeleteObjects(FilterSpecObject(MakeRecordId(""))); });
}

bool OldKeys::MayExist(const std::string& kek) { return !GetReplaced(kek).empty() || !_isLoaded; }

bool OldKeys::AreNeeded(const std::string& kek) {
    return std::ranges::any_of(GetReplaced(kek), [](const auto& entry) { return entry.second.isNeeded; });
}

std::vector<std::string> OldKeys::ListKeyServers(const PexaInfoEncrypt& kernel, const std::string& kek,
                                                 bool onlyNeeded) {
    std::map<std::string, bool> areNeeded;
    for (const auto& [id, key] : GetReplaced(kek)) areNeeded[key.keyServers] |= key.isNeeded;
    // The kernel may list replaced key servers, too. Without a record of their keys, it is unknown whether they are
    // needed.
    for (const std::string& cluster : ListOldKeyServers(kernel)) areNeeded.try_emplace(cluster, true);
    areNeeded.erase(kernel.GetKmsClusterId());
    areNeeded.erase("");  // records of earlier releases don't name the key servers
    std::vector<std::string> clusters;
    for (const auto& [cluster, isNeeded] : areNeeded) {
        if (isNeeded || !onlyNeeded) clusters.push_back(cluster);
    }
    return clusters;
}

}  // namespace Pexasvc
