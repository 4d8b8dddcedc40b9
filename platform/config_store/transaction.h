#pragma once

#include <functional>

#include "platform/config_store/setting_store.h"

namespace TekuSettingStore {

/// Opens the configuration store, and calls `change` in a transaction. `change` must make all its changes through the
/// connection that it gets. If it throws an exception, or the store fails, this function aborts the transaction and
/// passes on the exception.
inline void RunTransaction(const std::function<void(SettingStore& store)>& change) {
    const std::shared_ptr<SettingStore> store = SettingStore::GetStore(sGlobalNamespace);
    try {
        store->BeginTransaction();
        change(*store);
        store->CommitTransaction();
    } catch (...) {
        try {
            store->AbortTransaction();
        } catch (...) {
            // Ignore this exception, because the caller already gets another one. The transaction is also aborted when
            // the store is closed.
        }
        throw;
    }
}

}  // namespace TekuSettingStore
