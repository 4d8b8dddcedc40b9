#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/kernel_control/info_encrypt.h"

namespace Pexasvc {

/// The keys that were replaced, but that may still be in the kernel's key cache. A disk group that was missing or
/// unmounted while the key-encryption key (KEK) was replaced still needs its old KEK, and the key servers that have it.
///
/// Each key has a record in the configuration store, because the daemon may restart before the key can be removed. If
/// the store fails, this is only logged, and RemoveFromCache() tries again.
///
/// `kek` is always the id of the configured KEK in the key cache, or empty if none is configured. It isn't a replaced
/// key, even if it was added. The caller must not use an object on several threads at the same time.
class OldKeys {
public:
    /// Adds a key that is about to be replaced, unless `key` is empty. `keyServers` is the id of the cluster of key
    /// servers that has the key.
    void Add(const std::string& key, const std::string& keyServers);
    /// Records that no disk group needs a replaced key anymore. Call this when all disk groups use the configured KEK,
    /// or when none is encrypted.
    void MarkUnneeded(const std::string& kek);
    /// Removes the keys from the kernel's key cache, except those that the host still needs. Returns false if this
    /// fails for a key. Throws no exceptions.
    bool RemoveFromCache(const KelmCtl::Pexa::PexaInfoEncrypt& kernel, const std::string& kek);
    /// Deletes all keys and their records, but doesn't change the key cache.
    void Forget();

    /// Returns true if there are replaced keys, or if this is unknown because the records can't be read.
    bool MayExist(const std::string& kek);
    /// Returns true if a disk group may still need a replaced key.
    bool AreNeeded(const std::string& kek);
    /// Returns the ids of the clusters of key servers that were replaced. If `onlyNeeded` is true, returns only those
    /// that a disk group may still need. Throws PexaCtlException.
    std::vector<std::string> ListKeyServers(const KelmCtl::Pexa::PexaInfoEncrypt& kernel, const std::string& kek,
                                            bool onlyNeeded);

private:
    struct Key {
        std::string keyServers;
        bool isNeeded = true;

        bool operator==(const Key&) const = default;
    };
    using Keys = std::map<std::string, Key>;  // by the ids of the keys in the key cache

    Keys GetReplaced(const std::string& kek);
    /// Reads the records, unless this was already done.
    void Load();
    /// Writes the records of all keys.
    void Save();

    Keys _keys;
    bool _isLoaded = false;
    bool _isSaved = true;
};

}  // namespace Pexasvc
