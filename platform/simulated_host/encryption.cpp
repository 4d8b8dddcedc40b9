/*
 * Simulates the host's encryption keys: a key encryption key (KEK) from key servers wraps up to
 * two data keys, and disks and objects refer to keys by id. Disks in disk groups use the KEK's
 * cache id, pool disks use the current data key. Mounting or claiming a disk goes through
 * LoadKey(), which needs the key servers only for keys that aren't in the host's cache yet.
 * Configure() validates new settings completely before it replaces the old ones, and the functions
 * that clear settings go through it too.
 */
#include "platform/simulated_host/encryption.h"

#include <algorithm>
#include <array>
#include <map>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;

namespace {

/// The encryption settings contain two data keys, the current one and the old one. This structure refers to the fields
/// of one of them.
struct DataKey {
    std::string Encryption::* id;
    std::string Encryption::* wrapped;
    std::string Encryption::* verifier;
};
// The current key comes first. If both keys had the same id, UnwrapAll() and UnwrapDataKey() would
// use the current one.
constexpr std::array kDataKeys = {
    DataKey{&Encryption::dekId, &Encryption::wrappedDek, &Encryption::dekVerifier},
    DataKey{&Encryption::oldDekId, &Encryption::oldWrappedDek, &Encryption::oldDekVerifier},
};

// Nothing is really decrypted. The data key is the text after the first slash, and wrapping it
// again must reproduce the stored value, which fails for a different KEK.
std::string Unwrap(const Encryption& encryption, const DataKey& key) {
    const std::string& id = encryption.*key.id;
    const std::string& wrapped = encryption.*key.wrapped;
    // If there is no slash, find() returns npos, and adding 1 wraps around to 0. The check below
    // treats a start of 0 as a failure.
    const size_t start = wrapped.find('/') + 1;
    const std::string unwrapped = wrapped.substr(start);
    if (start == 0 || wrapped != WrapKey(encryption.kekId, unwrapped)) {
        throw PexaCtlException("Data key " + id + " can't be unwrapped with KEK \"" + encryption.kekId + "\"");
    }
    if (encryption.*key.verifier != MakeVerifier(unwrapped)) {
        throw PexaCtlException("Data key " + id + " doesn't match its verifier");
    }
    return unwrapped;
}

// An empty verifier means that the KEK isn't checked.
void CheckKek(const Encryption& encryption) {
    if (encryption.kekVerifier.empty() || encryption.kekVerifier == MakeVerifier(encryption.kekId)) return;
    throw PexaCtlException("KEK \"" + encryption.kekId + "\" doesn't match its verifier");
}

/// Returns the data keys that can be unwrapped, by id.
std::map<std::string, std::string> UnwrapAll(const Encryption& encryption) {
    std::map<std::string, std::string> keys;
    // A key that can't be unwrapped is left out instead of reported, because CheckDataKeys() only
    // compares what is usable before and after.
    for (const DataKey& key : kDataKeys) {
        try {
            keys.emplace(encryption.*key.id, Unwrap(encryption, key));
        } catch (const PexaCtlException&) {
        }
    }
    return keys;
}

/// Throws if a data key that this host needs is missing from the new settings. The host needs the keys of all objects
/// that it owns or has a copy of.
void CheckDataKeys(const Host& state, const Encryption& encryption) {
    if (GetOwnCluster(state) == nullptr) return;
    const auto hasCopy = [&](const Copy& copy) {
        return std::ranges::find(state.disks, copy.disk, &Disk::storageUuid) != state.disks.end();
    };
    const auto isHere = [&](const Object& object) {
        return object.owner == state.nodeUuid || std::ranges::any_of(object.copies, hasCopy);
    };
    const std::map<std::string, std::string> before = UnwrapAll(state.encryption);
    const std::map<std::string, std::string> after = UnwrapAll(encryption);
    for (const Object& object : state.objects) {
        const auto known = before.find(object.dekId);
        // A key that was already unusable can't be lost by the new settings, so it doesn't block
        // them. Unencrypted objects usually end here as well.
        if (known == before.end() || !isHere(object)) continue;
        const auto kept = after.find(object.dekId);
        // The value must match, not just the id. Moving a key from the current to the old place is
        // fine, since both places are searched.
        if (kept != after.end() && kept->second == known->second) continue;
        throw PexaCtlException("Object " + object.uuid + " still needs the data key " + object.dekId);
    }
}

/// Calls `action`. If it throws PexaCtlException, throws a PexaStorageException that names the disk instead.
template <class Action>
void ForDisk(const Disk& disk, Action action) {
    try {
        action();
    } catch (const PexaCtlException& e) {
        // The reason starts with a verb because RefuseDisk() puts the disk's name in front of it.
        RefuseDisk(disk.name, "has no available key: " + e.GetMessage());
    }
}

void ClearFormerCerts(Encryption& encryption) {
    encryption.isReplacing = false;
    encryption.formerClientCert.clear();
    encryption.formerServerCerts.clear();
}

std::string GetKekCacheId(const Host& state) {
    return GetCacheId(state.encryption.kmsClusterId, state.encryption.kekId);
}

// Keeps the rule that a disk is encrypted exactly if it has a key id.
void SetKey(Disk& disk, const std::string& id) {
    disk.keyId = id;
    disk.encrypted = !id.empty();
}

void UpdateKeyOfPoolDisk(const Host& state, Disk& disk) {
    SetKey(disk, state.encryption.enabled ? state.encryption.dekId : "");
}

void UnlockPoolDisk(Host& state, Disk& disk) {
    if (state.encryption.enabled) {
        // Objects in the pool may still use the old data key, so both are needed. If loading
        // fails, the disk's key id stays unchanged.
        for (const DataKey& key : kDataKeys) LoadKey(state, state.encryption.*key.id);
    }
    UpdateKeyOfPoolDisk(state, disk);
}

}  // namespace

// For the KEK "K" and the data key "D", the result is the uuid made from "wrapped K/D", followed
// by "/D". Unwrap() depends on this format.
std::string WrapKey(const std::string& kekId, const std::string& dataKey) {
    return MakeUuid("wrapped " + kekId + "/" + dataKey) + "/" + dataKey;
}

std::string MakeVerifier(const std::string& key) { return key.empty() ? "" : MakeUuid("verifier " + key); }

// An empty KEK id gives an empty cache id, which LoadKey() ignores.
std::string GetCacheId(const std::string& cluster, const std::string& kekId) {
    return kekId.empty() ? "" : cluster + "/" + kekId;
}

void RequireKeyServers(const Host& state, const std::string& cluster, const std::string& key) {
    if (state.cloudKms) return;
    const auto& servers = state.encryption.servers;
    if (std::ranges::find(servers, cluster, &KeyServer::cluster) == servers.end()) {
        throw PexaCtlException("The key servers for " + key + " are not known");
    }
    const auto reachable = state.keyServers.find(cluster);
    // A cluster without an entry counts as reachable.
    if (reachable != state.keyServers.end() && !reachable->second) {
        throw PexaCtlException("The key servers for " + key + " can't be reached");
    }
}

void LoadKey(Host& state, const std::string& id) {
    // A cached key stays usable even if the key servers can't be reached.
    if (id.empty() || state.cached.keys.contains(id)) return;
    const Encryption& encryption = state.encryption;
    if (id == encryption.dekId || id == encryption.oldDekId) {
        UnwrapDataKey(state, id);
    } else {
        // The KEK may belong to a cluster other than the current one, so the cluster is derived
        // from the id. The slash prevents the cluster "a" from matching "ab/k".
        const auto mayHaveIt = [&](const KeyServer& server) { return id.starts_with(server.cluster + "/"); };
        const auto server = std::ranges::find_if(encryption.servers, mayHaveIt);
        RequireKeyServers(state, server != encryption.servers.end() ? server->cluster : "", id);
    }
    state.cached.keys.insert(id);
}

void LoadKek(Host& state) {
    CheckKek(state.encryption);
    LoadKey(state, GetKekCacheId(state));
}

// A former KEK is still needed as long as a disk uses it, for example before RewrapGroups() has
// reached its group.
bool IsKeyNeeded(const Host& state, const std::string& id) {
    return id == GetKekCacheId(state) || id == state.encryption.dekId || id == state.encryption.oldDekId ||
           std::ranges::find(state.disks, id, &Disk::keyId) != state.disks.end();
}

std::string UnwrapDataKey(Host& state, const std::string& id) {
    for (const DataKey& key : kDataKeys) {
        if (id.empty() || state.encryption.*key.id != id) continue;
        // The KEK is needed only if the data key isn't cached. Calling LoadKey() with the data
        // key's id here would recurse endlessly.
        if (!state.cached.keys.contains(id)) LoadKek(state);
        return Unwrap(state.encryption, key);
    }
    throw PexaCtlException("There is no data key \"" + id + "\"");
}

// Works on a copy and assigns it only after all checks, so the state is unchanged if this throws.
void Configure(Host& state, Encryption encryption) {
    CheckKek(encryption);
    for (const DataKey& key : kDataKeys) {
        if (!(encryption.*key.id).empty()) {
            Unwrap(encryption, key);
            continue;
        }
        // Callers can remove a data key by clearing only its id, so clear the key's other fields here.
        std::string& wrapped = encryption.*key.wrapped;
        // A wrapped key without an id is accepted only as a leftover of the present settings. A
        // different value would be a new key that nothing could refer to.
        if (!wrapped.empty() && wrapped != state.encryption.*key.wrapped) {
            throw PexaCtlException("A data key has no id");
        }
        wrapped.clear();
        (encryption.*key.verifier).clear();
    }
    // Must run before the assignment below, because it compares the new settings with those still
    // in the state.
    CheckDataKeys(state, encryption);
    if (encryption.kmsClusterId != state.encryption.kmsClusterId) ClearFormerCerts(encryption);
    const bool wasEnabled = state.encryption.enabled;
    state.encryption = std::move(encryption);
    if (wasEnabled && !state.encryption.enabled) UpdateKeysOfPoolDisks(state);
}

void SaveCerts(Encryption& encryption) {
    // Sets the flag and returns its former value. A second call before the replacement ends thus
    // keeps the certificates that were saved first.
    if (std::exchange(encryption.isReplacing, true)) return;
    encryption.formerClientCert = encryption.clientCert;
    encryption.formerServerCerts = encryption.serverCerts;
}

void RestoreCerts(Encryption& encryption) {
    if (!encryption.isReplacing) return;
    encryption.clientCert = encryption.formerClientCert;
    encryption.serverCerts = encryption.formerServerCerts;
    ClearFormerCerts(encryption);
}

void ClearConfiguration(Host& state, bool changing) {
    Encryption cleared;
    cleared.changing = changing;
    const bool isAlone = GetOwnCluster(state) == nullptr;
    if (isAlone) {
        // Outside a cluster, CheckDataKeys() protects no objects, so they are turned into
        // unencrypted ones before the keys disappear.
        for (Object& object : state.objects) object.dekId.clear();
    }
    for (Disk& disk : state.disks) {
        if (!disk.encrypted) continue;
        if (isAlone) {
            SetKey(disk, "");
        } else if (changing) {
            // Encrypted disks must remain unlockable during the change. The servers are enough to
            // find their KEK, because LoadKey() takes the cluster from the disk's key id.
            cleared.servers = state.encryption.servers;
            cleared.serverCerts = state.encryption.serverCerts;
            cleared.clientCert = state.encryption.clientCert;
        } else {
            RefuseDisk(disk.name, "is still encrypted");
        }
    }
    Configure(state, cleared);
    state.eraseBeforeUse = false;
}

void EncryptNewDisk(Host& state, Disk& disk) {
    ForDisk(disk, [&] {
        if (disk.pool) return UnlockPoolDisk(state, disk);
        if (!state.encryption.enabled) return;
        // Without this check, LoadKek() would ignore the empty id and the disk would silently stay
        // unencrypted.
        if (state.encryption.kekId.empty()) throw PexaCtlException("Encryption is enabled, but no KEK is configured");
        LoadKek(state);
        SetKey(disk, GetKekCacheId(state));
    });
}

void UnlockDisk(Host& state, Disk& disk) {
    ForDisk(disk, [&] {
        if (disk.pool) return UnlockPoolDisk(state, disk);
        if (!disk.encrypted) return;
        // The disk may still use a former KEK, so its own key is loaded first. It then moves to
        // the current KEK, but only if that one is already cached.
        LoadKey(state, disk.keyId);
        if (state.cached.keys.contains(GetKekCacheId(state))) SetKey(disk, GetKekCacheId(state));
    });
}

void UpdateKeysOfPoolDisks(Host& state) {
    for (Disk& disk : state.disks) {
        if (disk.pool) UpdateKeyOfPoolDisk(state, disk);
    }
}

// Returns true only if no encrypted disk of any group uses another KEK. If s1 and s2 both have old
// keys and only s1 is asked for, its mounted disks are rewrapped, but the result is false because
// of s2.
bool RewrapGroups(Host& state, const std::vector<std::string>& cacheDisks) {
    const std::string kek = GetKekCacheId(state);
    bool isDone = true;
    for (const DiskGroup& group : state.groups) {
        const bool isAsked = cacheDisks.empty() || std::ranges::count(cacheDisks, group.cacheDisk) != 0;
        for (Disk& disk : state.disks) {
            const bool isMember =
                disk.name == group.cacheDisk || std::ranges::count(group.capacityDisks, disk.name) != 0;
            if (!isMember || !disk.encrypted || disk.keyId == kek) continue;
            if (isAsked && disk.mounted && !kek.empty()) {
                LoadKek(state);
                SetKey(disk, kek);
            } else {
                isDone = false;
            }
        }
    }
    return isDone;
}

bool HasDataKey(const Host& state, const Object& object) {
    return object.dekId.empty() || object.dekId == state.encryption.dekId || object.dekId == state.encryption.oldDekId;
}

// The generation counts too: an object with the current key but an older generation isn't up to
// date.
bool UsesCurrentKey(const Host& state, const Object& object) {
    return object.dekId == state.encryption.dekId && object.generation == state.encryption.dekGenerationId;
}

// An object with the current key and the current generation 3 gives 0x400 + 0x200 + 0x100 = 0x700.
// With the old key and generation 2, only 0x400 remains.
uint32_t GetEncryptionBits(const Host& state, const Object& object) {
    return (object.dekId.empty() ? 0 : 0x400U) | (UsesCurrentKey(state, object) ? 0x200U : 0) |
           (object.generation % 2 != 0 ? 0x100U : 0);
}

}  // namespace SimulatedHost
