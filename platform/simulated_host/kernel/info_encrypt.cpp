/*
 * Implements the encryption calls of a simulated kernel as reads and changes of one shared host
 * state. A call usually enters the call gate first, then reads a snapshot from World or changes
 * the state in a callback for World's Apply. Partial configurations are laid over the current one
 * and handed to SimulatedHost::Configure, which can refuse the result. The client key and the
 * settings of key servers are held outside that state, in a store with its own mutex, and the
 * settings are matched to the host's servers by cluster name and position. Removing servers from
 * the state therefore requires a cleanup of that store afterwards.
 */
#include "platform/kernel_control/info_encrypt.h"

#include <algorithm>
#include <map>
#include <random>

#include "platform/directory/payload_codec.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/kernel/operation.h"
#include "platform/simulated_host/secrets.h"

namespace KelmCtl::Pexa {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::KmsInfo;
using HostCtl::Pexa::PexaEncrOperation;
using HostCtl::Pexa::PexaEncryptionConfig;
using SimulatedHost::Encryption;
using SimulatedHost::Host;
using SimulatedHost::KeyServer;
using SimulatedHost::World;
using Welmo::System::ScopedLock;

namespace {

using Settings = decltype(KmsInfo::settings);

/// The secrets that callers pass to the simulated kernel. They may be real, so they are kept in memory only and never
/// become part of the host's saved state.
struct Secrets {
    Welmo::System::MutexValue mutex;
    // There is one client key for the whole host, not one per cluster of key servers.
    std::string clientKey GUARDED_BY(mutex);
    // The settings of all key servers, grouped by the cluster of key servers.
    std::map<std::string, std::vector<Settings>> settings GUARDED_BY(mutex);
};
// The object is allocated on first use and not deleted, so code that runs while static objects are
// being destroyed can still use it.
Secrets& GetSecrets() {
    static Secrets* const secrets = new Secrets;
    return *secrets;
}

/// Deletes the secrets of all key servers that are no longer configured.
void ForgetOldSecrets() {
    // The snapshot is taken before the mutex is locked, and the settings are compared with this
    // one view of the host. Call this after the change that removed servers, or their secrets
    // still count as configured.
    const World::Snapshot host = World::Get().Read();
    const auto& servers = host->encryption.servers;
    Secrets& secrets = GetSecrets();
    const ScopedLock lock(secrets.mutex);
    // The client key belongs to no particular cluster, so it is kept as long as at least one key
    // server is left.
    if (servers.empty()) secrets.clientKey.clear();
    // If the store has settings for kms-a and kms-b but the host only knows servers of kms-b, the
    // entry for kms-a is erased with the settings of all its servers.
    std::erase_if(secrets.settings, [&](const auto& entry) {
        return std::ranges::find(servers, entry.first, &KeyServer::cluster) == servers.end();
    });
}

// Lays the fields that are set in `config` over the current configuration. An unset field means
// "keep the current value". An empty string is a set value, so it clears the field.
void Change(const PexaEncryptionConfig& config) {
    World::Get().Apply([&](Host& state) {
        // The changes are collected in a copy, so that Configure can compare the finished result
        // with the configuration that is still in `state`.
        Encryption encryption = state.encryption;
// Expands to one `if` for each entry of the included list. For the field dekId, it becomes `if
// (config.dekId) encryption.dekId = *config.dekId;`. A string setting that is added to the list is
// thus also handled here.
#define ENCRYPTION_SETTING(Name, field) \
    if (config.field) encryption.field = *config.field;
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
        encryption.dekGenerationId = config.dekGenerationId.value_or(encryption.dekGenerationId);
        encryption.enabled = config.enabled.value_or(encryption.enabled);
        encryption.changing = config.changing.value_or(encryption.changing);
        encryption.syncing = config.syncing.value_or(encryption.syncing);
        state.eraseBeforeUse = config.eraseDisksBeforeUse.value_or(state.eraseBeforeUse);
        // Configure must see all changes together. A new KEK id alone is refused while the data
        // key is still wrapped with the former KEK, but the same id is accepted together with the
        // matching verifier and the rewrapped data key.
        SimulatedHost::Configure(state, std::move(encryption));
    });
}

/// Sets certificates for key servers. If `replace` is false, they are for the configured key servers. Otherwise, they
/// are for other key servers that will be configured next, and `former` keeps the current certificates until then.
template <class Value>
void SetCerts(Value Encryption::* present, Value Encryption::* former, const Value& value, bool replace) {
    World::Get().Apply([&](Host& state) {
        Encryption& encryption = state.encryption;
        // The current certificates must be saved before the assignment below overwrites one of
        // them.
        if (replace) SimulatedHost::SaveCerts(encryption);
        // During a replacement, a certificate for the configured key servers must also become the
        // former value. Otherwise, a later return to the former certificates would bring back an
        // outdated one.
        if (!replace && encryption.isReplacing) encryption.*former = value;
        encryption.*present = value;
        // Both pairs have to match. If the client certificate has its former value again but the
        // server certificates still differ, the replacement goes on.
        if (encryption.clientCert == encryption.formerClientCert &&
            encryption.serverCerts == encryption.formerServerCerts) {
            // All certificates have their former values again, so no replacement is in progress.
            SimulatedHost::RestoreCerts(encryption);
        }
    });
}

// The class of the member pointer selects this overload or the one for Host. The value is returned
// as a copy, so it stays valid after the temporary snapshot is gone. The gate comes first: if it
// throws, nothing is read.
template <class Value>
Value Read(const char* call, Value Encryption::* field) {
    EnterGate(call);
    return World::Get().Read()->encryption.*field;
}
template <class Value>
Value Read(const char* call, Value Host::* field) {
    EnterGate(call);
    // Unlike `->`, the operator `->*` isn't provided by the standard smart pointers, so the raw
    // pointer is needed here.
    return World::Get().Read().get()->*field;
}

/// Loads the configured key-encryption key (KEK) and the keys whose ids `list` returns into the key cache. Returns
/// false if any of them is unavailable.
bool LoadKeys(const std::function<std::vector<std::string>(const Host& state)>& list) {
    // Keeps the message of the last failure. Earlier ones are overwritten, so the log gets at most
    // one line per call.
    std::string missing;
    World::Get().Apply([&](Host& state) {
        const auto attempt = [&](const auto& load) {
            // Exceptions are caught for each key separately and inside the callback. One
            // unavailable key thus doesn't stop the attempts for the remaining keys, and the keys
            // that could be loaded stay in the cache.
            try {
                load();
            } catch (const PexaCtlException& e) {
                missing = e.GetMessage();
            }
        };
        attempt([&] { SimulatedHost::LoadKek(state); });
        // The ids are computed from the state that is being changed, not from an older snapshot.
        // The list can contain empty or repeated ids, for example if there is no old data key or
        // if several disks share a key.
        for (const std::string& id : list(state)) attempt([&] { SimulatedHost::LoadKey(state, id); });
    });
    if (!missing.empty()) LogLibraryLine(Welmo::LEVEL_WARNING, missing);
    return missing.empty();
}

// Makes a new data key from four random numbers, so two calls give different keys. Nothing in the
// host state goes into it, and it can't be derived again later.
std::string MakeDataKey() {
    std::random_device device;
    std::string text;
    // The space keeps the numbers apart. Without it, 1 and 23 would give the same text as 12 and
    // 3.
    for (int i = 0; i < 4; ++i) text += std::to_string(device()) + " ";
    return SimulatedHost::MakeUuid(text);
}

// Removes the part up to the first slash: for "kms-a/h1", find() returns 5 and the result starts
// at 6, which gives "h1". Without a slash, find() returns npos, npos + 1 wraps around to 0, and
// the whole id is returned.
std::string RealHostKeyId(const std::string& id) { return id.substr(id.find('/') + 1); }

}  // namespace

// Defines a getter and an immediate setter for each string setting in the list. For dekId,
// SetDekId(value) passes a configuration to Change() in which only dekId is set, so the other
// settings stay as they are, but the result can still be refused.
#define ENCRYPTION_SETTING(Name, field)                                                                              \
    std::string PexaInfoEncrypt::Get##Name() const { return Read("PexaInfoEncrypt.Get" #Name, &Encryption::field); } \
    void PexaInfoEncrypt::Set##Name(const std::string& value) const {                                                \
        EnterGate("PexaInfoEncrypt.Set" #Name);                                                                      \
        Change({.field = value});                                                                                    \
    }
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING

uint32_t PexaInfoEncrypt::GetDekGenerationId() const {
    return Read("PexaInfoEncrypt.GetDekGenerationId", &Encryption::dekGenerationId);
}
void PexaInfoEncrypt::SetDekGenerationId(uint32_t id) const {
    EnterGate("PexaInfoEncrypt.SetDekGenerationId");
    Change({.dekGenerationId = id});
}

bool PexaInfoEncrypt::IsEncryptionEnabled() const {
    return Read("PexaInfoEncrypt.IsEncryptionEnabled", &Encryption::enabled);
}
bool PexaInfoEncrypt::IsEncryptionChanging() const {
    return Read("PexaInfoEncrypt.IsEncryptionChanging", &Encryption::changing);
}
// Both flags go into one change, so a reader can't see the new value of one together with the old
// value of the other.
void PexaInfoEncrypt::SetEncryptionEnabled(bool isEnabled, bool isChanging) const {
    EnterGate("PexaInfoEncrypt.SetEncryptionEnabled");
    Change({.enabled = isEnabled, .changing = isChanging});
}

bool PexaInfoEncrypt::IsEncryptionSyncing() const {
    return Read("PexaInfoEncrypt.IsEncryptionSyncing", &Encryption::syncing);
}
void PexaInfoEncrypt::SetEncryptionSyncing(bool isSyncing) const {
    EnterGate("PexaInfoEncrypt.SetEncryptionSyncing");
    Change({.syncing = isSyncing});
}

// This flag is a member of Host and not of Encryption, so the second overload of Read() is used.
// Change() treats it specially for the same reason.
bool PexaInfoEncrypt::IsEraseDisksBeforeUseNeeded() const {
    return Read("PexaInfoEncrypt.IsEraseDisksBeforeUseNeeded", &Host::eraseBeforeUse);
}
void PexaInfoEncrypt::SetEraseDisksBeforeUseNeeded(bool isNeeded) const {
    EnterGate("PexaInfoEncrypt.SetEraseDisksBeforeUseNeeded");
    Change({.eraseDisksBeforeUse = isNeeded});
}

void PexaInfoEncrypt::UpdateEncryptionConfig(const Config& config) const {
    EnterGate("PexaInfoEncrypt.UpdateEncryptionConfig");
    Change(config);
}

// Fails if the host still needs its keys; `isChanging` relaxes this for encrypted disks, but not
// for objects that need a data key. The second argument is ignored.
void PexaInfoEncrypt::ClearEncryptionConfig(bool isChanging, bool) const {
    EnterGate("PexaInfoEncrypt.ClearEncryptionConfig");
    World::Get().Apply([&](Host& state) { SimulatedHost::ClearConfiguration(state, isChanging); });
    // Must follow the change, because it looks for the servers that are left. If the change is
    // refused with an exception, this isn't reached and the secrets are kept.
    ForgetOldSecrets();
}

// Splits the pair: the certificate goes into the host state, and the key goes into the memory-only
// store. A key has no former value, so it is replaced at once even if `replace` is true.
void PexaInfoEncrypt::UpdateKmsClientKeyAndCert(const std::string& key, const std::string& cert, bool replace) const {
    EnterGate("PexaInfoEncrypt.UpdateKmsClientKeyAndCert");
    SetCerts(&Encryption::clientCert, &Encryption::formerClientCert, cert, replace);
    Secrets& secrets = GetSecrets();
    const ScopedLock lock(secrets.mutex);
    secrets.clientKey = key;
}

// The lists are compared as a whole when SetCerts() looks for a return to the former values, so
// the same certificates in another order count as different.
void PexaInfoEncrypt::UpdateKmsServerCerts(const std::vector<std::string>& certs, bool replace) const {
    EnterGate("PexaInfoEncrypt.UpdateKmsServerCerts");
    SetCerts(&Encryption::serverCerts, &Encryption::formerServerCerts, certs, replace);
}

// Replaces the servers of one cluster and keeps those of other clusters. Returns the names of
// other clusters that the caller may have to clean up later with ClearOldEncryptionConfig().
std::vector<std::string> PexaInfoEncrypt::UpdateKms(const std::vector<KmsInfo>& servers, bool) const {
    EnterGate("PexaInfoEncrypt.UpdateKms");
    if (servers.empty()) throw PexaCtlException("There are no key servers to set");
    const std::string cluster = servers.front().keyProviderId;
    // A set, so that a cluster with several servers is reported once. The returned names are
    // therefore sorted.
    std::set<std::string> others;
    World::Get().Apply([&](Host& state) {
        std::vector<KeyServer>& known = state.encryption.servers;
        // Drops the former servers of this cluster first. Otherwise, setting the same cluster
        // twice would list its servers twice.
        std::erase_if(known, [&](const KeyServer& server) { return server.cluster == cluster; });
        for (const KeyServer& server : known) {
            // The cluster that is still configured is reported even if the host hides old key
            // servers. For example, if kms-a is configured and kms-b is set here, the result
            // contains kms-a in both cases.
            const bool isReplaced = server.cluster == state.encryption.kmsClusterId;
            if (isReplaced || !state.hidesOldKeyServers) others.insert(server.cluster);
        }
        for (const KmsInfo& server : servers) {
            if (server.keyProviderId != cluster) throw PexaCtlException("The key servers belong to different clusters");
            // New servers go to the end of the list. GetKmsInfo() relies on this: it takes the
            // cluster of the last entry as the one that was set most recently.
            known.push_back({cluster, server.name, server.address, server.port, server.skip});
        }
    });
    Secrets& secrets = GetSecrets();
    const ScopedLock lock(secrets.mutex);
    std::vector<Settings>& settings = secrets.settings[cluster];
    settings.clear();
    // A server without settings gets a null entry. This keeps the positions equal to those of the
    // cluster's servers in the host state, which GetKmsInfo() uses to find the settings again.
    for (const KmsInfo& server : servers) settings.emplace_back(server.settings ? server.settings->_Clone() : nullptr);
    return {others.begin(), others.end()};
}

void PexaInfoEncrypt::ClearOldEncryptionConfig(const std::vector<std::string>& clusters) const {
    EnterGate("PexaInfoEncrypt.ClearOldEncryptionConfig");
    World::Get().Apply([&](Host& state) {
        std::erase_if(state.encryption.servers, [&](const KeyServer& server) {
            // The configured cluster is kept even if the caller names it. With kms-b configured,
            // the list {"kms-a", "kms-b"} removes only the servers of kms-a.
            return server.cluster != state.encryption.kmsClusterId && std::ranges::count(clusters, server.cluster) != 0;
        });
    });
    ForgetOldSecrets();
}

std::vector<KmsInfo> PexaInfoEncrypt::GetKmsInfo(bool) const {
    EnterGate("PexaInfoEncrypt.GetKmsInfo");
    const World::Snapshot host = World::Get().Read();
    Secrets& secrets = GetSecrets();
    const ScopedLock lock(secrets.mutex);
    std::vector<KmsInfo> infos;
    for (const KeyServer& server : host->encryption.servers) {
        // Inside the loop there is at least one server, so back() is valid. While kms-b is
        // replacing kms-a, kms-a is still configured and kms-b is last, so neither counts as old.
        const bool isOld = server.cluster != host->encryption.kmsClusterId &&
                           server.cluster != host->encryption.servers.back().cluster;  // the last ones that were set
        if (isOld && host->hidesOldKeyServers) continue;
        // This may insert an empty list for a cluster without settings. References to the elements
        // of a std::map survive such insertions.
        const std::vector<Settings>& known = secrets.settings[server.cluster];
        // Counts the servers of the same cluster that were already added, which gives the position
        // within the cluster: 0 for the first server of kms-a and 1 for the second. Hidden servers
        // don't disturb this, because a cluster is hidden as a whole.
        const auto index = static_cast<size_t>(std::ranges::count(infos, server.cluster, &KmsInfo::keyProviderId));
        // The store can have fewer entries than the host has servers, because settings aren't
        // saved with the host. Such servers are returned without settings.
        const Settings settings = index < known.size() ? known[index] : nullptr;
        infos.push_back({server.name, server.cluster, server.address, server.port,
                         settings ? settings->_Clone() : nullptr, server.skip});
    }
    return infos;
}

std::vector<std::string> PexaInfoEncrypt::GetKmsServerCerts() const {
    return Read("PexaInfoEncrypt.GetKmsServerCerts", &Encryption::serverCerts);
}

// The certificate is read first, because that read enters the gate. If the gate throws, both
// output arguments are still unchanged.
void PexaInfoEncrypt::GetKmsClientKeyAndCert(std::string& key, std::string& cert) const {
    cert = Read("PexaInfoEncrypt.GetKmsClientKeyAndCert", &Encryption::clientCert);
    Secrets& secrets = GetSecrets();
    const ScopedLock lock(secrets.mutex);
    key = secrets.clientKey;
}

// Only builds the id, such as "kms-a/k1" for the KEK k1 of kms-a. It neither enters the gate nor
// looks at the host.
std::string PexaInfoEncrypt::KeyIdForKek(const std::string& cluster, const std::string& kekId) const {
    return SimulatedHost::GetCacheId(cluster, kekId);
}

void PexaInfoEncrypt::FetchKeyFromKms(const std::string& cluster, const std::string& kekId) const {
    EnterGate("PexaInfoEncrypt.FetchKeyFromKms");
    const std::string id = SimulatedHost::GetCacheId(cluster, kekId);
    if (id.empty()) throw PexaCtlException("There is no KEK to fetch");
    World::Get().Apply([&](Host& state) {
        // Without its cache entry, the key really has to come from the key servers. This makes the
        // call a test of whether they can deliver the KEK.
        state.cached.keys.erase(id);
        SimulatedHost::LoadKey(state, id);
    });
}

std::string PexaInfoEncrypt::RetrieveHostKey() const {
    EnterGate("PexaInfoEncrypt.RetrieveHostKey");
    const World::Snapshot host = World::Get().Read();
    // This refers to a string inside the snapshot, so `host` has to stay alive until the end of
    // the method.
    const std::string& id = host->encryption.hostKeyId;
    if (id.empty()) throw PexaCtlException("There is no host key");
    SimulatedHost::RequireKeyServers(*host, host->encryption.kmsClusterId, "host key " + id);
    // The key is derived from the id alone, so the same id gives the same key again. A UUID has 36
    // characters; without its 4 hyphens, 32 are left. The key isn't put into the key cache here.
    std::string key = SimulatedHost::MakeUuid("host key " + id);
    std::erase(key, '-');
    return key;
}

bool PexaInfoEncrypt::CheckAndLoadKeys() const {
    EnterGate("PexaInfoEncrypt.CheckAndLoadKeys");
    return LoadKeys([](const Host& state) {
        std::vector<std::string> ids;
        for (const SimulatedHost::Disk& disk : state.disks) {
            // Disks of a storage pool are left out. Their keys are handled by
            // CheckAndLoadKeysPexa2().
            if (!disk.pool) ids.push_back(disk.keyId);
        }
        return ids;
    });
}

bool PexaInfoEncrypt::CheckAndLoadKeysPexa2() const {
    EnterGate("PexaInfoEncrypt.CheckAndLoadKeysPexa2");
    if (World::Get().Read()->personality != 2) return false;  // only a storage pool has data keys
    // Both data keys are needed while data moves from the old one to the current one. If one of
    // them isn't configured, its id is empty, which doesn't make the check fail.
    return LoadKeys([](const Host& state) { return std::vector{state.encryption.dekId, state.encryption.oldDekId}; });
}

void PexaInfoEncrypt::AddClusterDekIntoKeyCache(bool old) const {
    EnterGate("PexaInfoEncrypt.AddClusterDekIntoKeyCache");
    World::Get().Apply([&](Host& state) {
        const std::string id = old ? state.encryption.oldDekId : state.encryption.dekId;
        state.cached.keys.erase(id);  // the cached key may be outdated
        // Throws if the data key can't be unwrapped or doesn't match its verifier. The id is
        // inserted afterwards, so a key that failed this test isn't marked as cached.
        SimulatedHost::UnwrapDataKey(state, id);
        state.cached.keys.insert(id);
    });
}

void PexaInfoEncrypt::RefreshKekInKeyCache() const {
    EnterGate("PexaInfoEncrypt.RefreshKekInKeyCache");
    World::Get().Apply([](Host& state) {
        // Erases the configured KEK so that it is loaded again. FetchKeyFromKms() does the same
        // for a KEK that the caller names, which may not be configured yet.
        state.cached.keys.erase(SimulatedHost::GetCacheId(state.encryption.kmsClusterId, state.encryption.kekId));
        SimulatedHost::LoadKek(state);
    });
}

void PexaInfoEncrypt::RemoveKeyFromKeyCache(const std::string& keyId) const {
    EnterGate("PexaInfoEncrypt.RemoveKeyFromKeyCache");
    World::Get().Apply([&](Host& state) { state.cached.keys.erase(keyId); });
}

void PexaInfoEncrypt::TryRemoveKeyFromKeyCache(const std::string& keyId) const {
    EnterGate("PexaInfoEncrypt.TryRemoveKeyFromKeyCache");
    World::Get().Apply([&](Host& state) {
        // Unlike RemoveKeyFromKeyCache(), this leaves a key in the cache if the host still needs
        // it, and reports no error.
        if (!SimulatedHost::IsKeyNeeded(state, keyId)) state.cached.keys.erase(keyId);
    });
}

bool PexaInfoEncrypt::IsHostKeyMatchKeyCache() const {
    EnterGate("PexaInfoEncrypt.IsHostKeyMatchKeyCache");
    const World::Snapshot host = World::Get().Read();
    const std::string& id = host->encryption.hostKeyId;
    // An empty id must be ruled out first, or a host without a host key could match an empty
    // cache. With `trovek`, the configured id is "kms-a/h1" while the cache holds "h1", so the
    // prefix is removed before the comparison.
    return !id.empty() && host->cached.hostKeyId == (host->trovek ? RealHostKeyId(id) : id) &&
           host->cached.hostKeyProvider == host->encryption.kmsClusterId;
}

// Wraps the keys of disk groups with the configured KEK. Returns false if some disk still needs
// the former KEK, for example because it is missing; the caller can then repeat the call later.
bool PexaInfoEncrypt::ShallowRekey(const std::vector<std::string>& cacheDisks, bool isKekUnchanged) const {
    EnterGate("PexaInfoEncrypt.ShallowRekey", cacheDisks);
    if (isKekUnchanged) return true;
    bool isDone = false;
    World::Get().Apply([&](Host& state) { isDone = SimulatedHost::RewrapGroups(state, cacheDisks); });
    return isDone;
}

// Moves the current data key into the place of the old one and removes the KEK from the
// configuration. Returns the cache id of the KEK that was configured before, such as "kms-a/k1".
std::string PexaInfoEncrypt::ShallowRekeyWithAllZeroKEK() const {
    EnterGate("PexaInfoEncrypt.ShallowRekeyWithAllZeroKEK");
    std::string before;
    World::Get().Apply([&](Host& state) {
        // The data key has to be unwrapped while its KEK is still configured, so this precedes the
        // changes below.
        const std::string key = SimulatedHost::UnwrapDataKey(state, state.encryption.dekId);
        Encryption encryption = state.encryption;
        // There is room for one old data key. Overwriting it would lose the key of the data that
        // still uses it.
        if (!encryption.oldDekId.empty()) {
            throw PexaCtlException("There is an old data key already: " + encryption.oldDekId);
        }
        encryption.oldDekId = std::exchange(encryption.dekId, "");
        encryption.oldDekVerifier = std::exchange(encryption.dekVerifier, "");
        // The wrapping has to fit the KEK id that is cleared below, because Configure checks both
        // together.
        encryption.oldWrappedDek = SimulatedHost::WrapKey("", key);
        encryption.wrappedDek.clear();
        before =
            SimulatedHost::GetCacheId(std::exchange(encryption.kmsClusterId, ""), std::exchange(encryption.kekId, ""));
        encryption.kekVerifier.clear();
        SimulatedHost::Configure(state, std::move(encryption));
    });
    return before;
}

// Computes the wrapped keys and verifiers for an operation without changing the host; the caller
// applies them with UpdateEncryptionConfig(). The ids of the data keys aren't part of the result,
// so the caller has to choose them.
void PexaInfoEncrypt::GenerateClusterKeys(const std::string&, const std::string& kekId, const std::string& hostKeyId,
                                          const std::string& kmsCluster, const HostCtl::Pexa::KmsContext& context,
                                          const PEXAUUID& iv, PexaEncrOperation operation,
                                          HostCtl::Pexa::ClusterKeysInfo& keys) const {
    EnterGate("PexaInfoEncrypt.GenerateClusterKeys", PexaUuidToText(iv));
    // A private copy of the host. The key servers and cached keys that are added to it below
    // vanish when the method returns.
    Host state = *World::Get().Read();
    const std::string dekId = state.encryption.dekId;
    const std::string oldDekId = state.encryption.oldDekId;
    // Clears leftovers from an earlier call, so that fields that don't apply to this operation are
    // empty.
    keys = {};
    const auto wrap = [&](const std::string& key, std::string& wrapped, std::string& verifier) {
        // Reads keys.kekId at the time of the call. It is still empty for a disablement, and for
        // the other operations it must be assigned before the first wrap.
        wrapped = SimulatedHost::WrapKey(keys.kekId, key);
        verifier = SimulatedHost::MakeVerifier(key);
    };
    const auto wrapOld = [&](const std::string& id) {
        if (!id.empty()) wrap(SimulatedHost::UnwrapDataKey(state, id), keys.oldWrappedDek, keys.oldDekVerifier);
    };
    // A disablement needs no KEK, so it returns before the checks below. It wraps the current data
    // key as the old one. If there is no current one, as after ShallowRekeyWithAllZeroKEK(), it
    // takes the existing old one.
    if (operation == PexaEncrOperation::Disablement) return wrapOld(dekId.empty() ? oldDekId : dekId);

    // Check that the key servers have the key-encryption key (KEK). Otherwise, the data keys that are wrapped with it
    // here could never be unwrapped again.
    if (kekId.empty()) throw PexaCtlException("There is no KEK to wrap the data keys with");
    // The servers in `context` may not be configured on the host yet. Their cluster name is enough
    // for loading the KEK into this copy.
    for (const KmsInfo& server : context.servers) state.encryption.servers.push_back({server.keyProviderId});
    SimulatedHost::LoadKey(state, SimulatedHost::GetCacheId(kmsCluster, kekId));
    keys.kekId = kekId;
    keys.kekVerifier = SimulatedHost::MakeVerifier(kekId);
    keys.hostKeyId = hostKeyId;
    // A shallow rekey keeps the data keys and only wraps them again. With d1 as the current and d0
    // as the old data key, both are unwrapped with the configured KEK and wrapped with the new
    // one.
    if (operation == PexaEncrOperation::ShallowRekey) {
        wrap(SimulatedHost::UnwrapDataKey(state, dekId), keys.wrappedDek, keys.dekVerifier);
        return wrapOld(oldDekId);
    }
    wrap(MakeDataKey(), keys.wrappedDek, keys.dekVerifier);
    // A deep rekey makes the current data key the old one, because existing data still uses it. An
    // enablement has no earlier key to keep.
    if (operation == PexaEncrOperation::DeepRekey) wrapOld(dekId);
}

void PexaInfoEncrypt::RestampStoragePoolDiskEncrInfo() const {
    EnterGate("PexaInfoEncrypt.RestampStoragePoolDiskEncrInfo");
    World::Get().Apply(SimulatedHost::UpdateKeysOfPoolDisks);
}

void PexaInfoEncrypt::PublishQuilmEncrDekEntry() const {
    EnterGate("PexaInfoEncrypt.PublishQuilmEncrDekEntry");
    World::Get().Apply([](Host& state) {
        // The record below only points to the characters of the ids, so this copy has to live
        // until MakePayload() has read them.
        Encryption encryption = state.encryption;
        const QuilmEncrDek record{0, encryption.dekId.data(), encryption.oldDekId.data()};
        // Pass false for `byThisHost`, so that a reboot doesn't delete the entry.
        SimulatedHost::WriteNodeEntry(state, QUILM_TYPE_ENCR_DEK, state.nodeUuid, MakePayload(record), false);
    });
}

bool PexaInfoEncrypt::IsInCldx() const { return Read("PexaInfoEncrypt.IsInCldx", &Host::cldx); }
bool PexaInfoEncrypt::IsEncryptionUseCloudKms() const {
    return Read("PexaInfoEncrypt.IsEncryptionUseCloudKms", &Host::cloudKms);
}
bool PexaInfoEncrypt::IsTrovek() const { return Read("PexaInfoEncrypt.IsTrovek", &Host::trovek); }
bool PexaInfoEncrypt::IsTrovek(bool& isTrustedKeyProvider) const {
    isTrustedKeyProvider = Read("PexaInfoEncrypt.IsTrovek", &Host::trustedKeyProvider);
    // Reads the state directly, because the gate was already entered above. Using Read() again
    // would count as a second call.
    return World::Get().Read()->trovek;
}

std::string PexaInfoEncrypt::MakeTrovekHostKeyId(const std::string& cluster, const std::string& hostKeyId) const {
    // RealHostKeyId() undoes this by cutting at the first slash, so it returns the host key id
    // correctly only if the cluster name contains no slash.
    return cluster + "/" + hostKeyId;
}
bool PexaInfoEncrypt::TrovekHostKeyIdMatch(const std::string& hostKeyId, const std::string& made) const {
    return RealHostKeyId(made) == hostKeyId;
}
std::string PexaInfoEncrypt::GetRealHostKeyId() const {
    const std::string id = Read("PexaInfoEncrypt.GetRealHostKeyId", &Encryption::hostKeyId);
    // The prefix is removed only with `trovek`. Otherwise, a slash is treated as part of the id
    // itself.
    return World::Get().Read()->trovek ? RealHostKeyId(id) : id;
}

void PexaInfoEncrypt::QueryPexaAwsCredentials(std::string& accessKeyId, std::string& secretAccessKey,
                                              std::string& sessionToken, std::string& region) const {
    EnterGate("PexaInfoEncrypt.QueryPexaAwsCredentials");
    accessKeyId = SimulatedHost::GetSecret("accessKeyId");
    secretAccessKey = SimulatedHost::GetSecret("secretAccessKey");
    sessionToken = SimulatedHost::GetSecret("sessionToken");
    region = SimulatedHost::GetSecret("region");
}

}  // namespace KelmCtl::Pexa
