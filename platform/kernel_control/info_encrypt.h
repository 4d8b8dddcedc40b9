// Controls how the storage kernel encrypts the host's data, and manages the keys for it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/directory/pexa_uuid.h"
#include "platform/object_framework/array.h"
#include "platform/object_framework/values.h"

namespace HostCtl::Pexa {

/// A key server. `keyProviderId` identifies the cluster of key servers that it belongs to.
struct KmsInfo {
    std::string name{};
    std::string keyProviderId{};
    std::string address{};
    int32_t port = -1;
    Welmo::Ref<Ardel::DataArray<Ardel::KeyAnyValue>> settings{};  // secret
    bool skip = false;
};

/// The key servers, and the credentials for connecting to them.
struct KmsContext {
    std::vector<KmsInfo> servers{};
    std::string clientKey{};
    std::string clientCert{};
    std::vector<std::string> serverCerts{};
};

/// Encryption settings to change in one step. Fields without a value are left unchanged.
struct PexaEncryptionConfig {
#define ENCRYPTION_SETTING(Name, field) std::optional<std::string> field{};
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
    std::optional<uint32_t> dekGenerationId{};
    std::optional<bool> enabled{}, changing{}, syncing{}, eraseDisksBeforeUse{};
};

/// The operation for which GenerateClusterKeys() generates keys.
enum class PexaEncrOperation : uint32_t { Enablement = 0, ShallowRekey = 1, DeepRekey = 2, Disablement = 3 };

struct ClusterKeysInfo {
    std::string kekId, kekVerifier, wrappedDek, dekVerifier, oldWrappedDek, oldDekVerifier, hostKeyId;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa {

/// Reads and changes the host's encryption settings and keys.
///
/// A data encryption key (DEK) encrypts the data. The key itself is stored in wrapped form, which means that it is
/// encrypted with a key-encryption key (KEK). The all-zero KEK, which everybody knows, has an empty id.
///
/// An operation that fails changes nothing and throws PexaCtlException. Setters that take a Config never throw. The
/// client key and the settings of the key servers are kept only in this process's memory.
class PexaInfoEncrypt {
public:
    using Config = HostCtl::Pexa::PexaEncryptionConfig;

    // Each setting has two setters. The one with a `config` parameter only stores the value there, for a later call of
    // UpdateEncryptionConfig(). The other one changes the host's configuration immediately.

#define ENCRYPTION_SETTING(Name, field)             \
    std::string Get##Name() const;                  \
    void Set##Name(const std::string& value) const; \
    void Set##Name(const std::string& value, Config& config) const { config.field = value; }
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
    uint32_t GetDekGenerationId() const;
    void SetDekGenerationId(uint32_t id) const;
    void SetDekGenerationId(uint32_t id, Config& config) const { config.dekGenerationId = id; }
    bool IsEncryptionEnabled() const;
    bool IsEncryptionChanging() const;
    void SetEncryptionEnabled(bool isEnabled, bool isChanging) const;
    void SetEncryptionEnabled(bool isEnabled, bool isChanging, Config& config) const {
        config.enabled = isEnabled;
        config.changing = isChanging;
    }
    bool IsEncryptionSyncing() const;
    void SetEncryptionSyncing(bool isSyncing) const;
    void SetEncryptionSyncing(bool isSyncing, Config& config) const { config.syncing = isSyncing; }
    bool IsEraseDisksBeforeUseNeeded() const;
    void SetEraseDisksBeforeUseNeeded(bool isNeeded) const;
    void SetEraseDisksBeforeUseNeeded(bool isNeeded, Config& config) const { config.eraseDisksBeforeUse = isNeeded; }

    /// Applies all changes in one step. Setting the id of a data key to an empty text removes the key. Throws and
    /// changes nothing if an object on this host still needs a data key that would be removed or replaced, or if a data
    /// key can't be decrypted with its KEK or doesn't match its verifier.
    void UpdateEncryptionConfig(const Config& config) const;
    /// Clears the configuration, which turns encryption off. If the host is in a cluster, throws if an object on this
    /// host still needs its data key, or if a disk is still encrypted. If `isChanging` is true, such disks keep their
    /// keys instead, and encryption is marked as changing. `isKrenn` has no effect.
    void ClearEncryptionConfig(bool isChanging, bool isKrenn) const;

    // The next functions configure the key servers. Key servers that were replaced can be used until
    // ClearOldEncryptionConfig() is called.
    //
    // If `replace` is true, the certificates and the client key are for the next cluster of key servers. If this
    // process exits before that cluster is configured, the previous certificates become valid again.

    void UpdateKmsClientKeyAndCert(const std::string& key, const std::string& cert, bool replace) const;
    void UpdateKmsServerCerts(const std::vector<std::string>& certs, bool replace) const;
    /// Sets the key servers of one key-server cluster. Returns the ids of the other key-server clusters that the host
    /// still knows. May return an id only in the call that replaces this cluster. `servers` must not be empty.
    std::vector<std::string> UpdateKms(const std::vector<HostCtl::Pexa::KmsInfo>& servers, bool replace) const;
    /// Removes the key servers of these clusters, except those of the configured cluster.
    void ClearOldEncryptionConfig(const std::vector<std::string>& clusters) const;
    /// Returns the configured key servers. May also return those that were replaced. The flag has no effect.
    std::vector<HostCtl::Pexa::KmsInfo> GetKmsInfo(bool flag) const;
    std::vector<std::string> GetKmsServerCerts() const;
    void GetKmsClientKeyAndCert(std::string& key, std::string& cert) const;

    // The next functions manage the keys and the key cache. The cache is empty after a reboot. A key that isn't cached
    // when it is needed is fetched from the key servers.

    /// Returns the id under which a KEK is cached, or an empty string for the all-zero KEK. Data keys are cached under
    /// their own ids.
    std::string KeyIdForKek(const std::string& cluster, const std::string& kekId) const;
    /// Fetches a KEK from the key servers and caches it.
    void FetchKeyFromKms(const std::string& cluster, const std::string& kekId) const;
    /// Returns the bytes of the configured host key.
    std::string RetrieveHostKey() const;
    /// Caches the configured KEK and the keys of the disk groups. Returns false if a key is unavailable.
    bool CheckAndLoadKeys() const;
    /// Caches the configured KEK and the data keys, if there are any. Returns false if a key is unavailable, or if the
    /// host has no storage pool.
    bool CheckAndLoadKeysPexa2() const;
    /// Caches the cluster's current data key, or its old one if `old` is true.
    void AddClusterDekIntoKeyCache(bool old) const;
    void RefreshKekInKeyCache() const;
    void RemoveKeyFromKeyCache(const std::string& keyId) const;
    /// Removes the key from the cache, unless a disk or the configuration still needs it.
    void TryRemoveKeyFromKeyCache(const std::string& keyId) const;
    /// Returns true if the host key that the host agent has installed is the configured one.
    bool IsHostKeyMatchKeyCache() const;

    /// Encrypts the keys of disk groups with the configured KEK. `cacheDisks` selects the groups by their cache disks;
    /// an empty list means all groups. Skips groups that aren't mounted. Returns true if every group now uses the
    /// configured KEK. If `isKekUnchanged` is true, may do nothing and return true.
    bool ShallowRekey(const std::vector<std::string>& cacheDisks, bool isKekUnchanged) const;
    /// Performs the first step of turning encryption off: the current data key becomes the old one, encrypted with the
    /// all-zero KEK. Returns the id under which the previous KEK is cached.
    std::string ShallowRekeyWithAllZeroKEK() const;
    /// Generates the keys that the whole cluster will be configured with. Doesn't change this host's configuration.
    void GenerateClusterKeys(const std::string& cluster, const std::string& kekId, const std::string& hostKeyId,
                             const std::string& kmsCluster, const HostCtl::Pexa::KmsContext& context,
                             const PEXAUUID& iv, HostCtl::Pexa::PexaEncrOperation operation,
                             HostCtl::Pexa::ClusterKeysInfo& keys) const;

    /// Assigns the current data key to the disks of the storage pool.
    void RestampStoragePoolDiskEncrInfo() const;
    /// Writes the ids of this host's data keys to the cluster directory. The entry survives reboots.
    void PublishQuilmEncrDekEntry() const;

    /// Returns the credentials for the host's cloud account that were given to the kernel.
    void QueryPexaAwsCredentials(std::string& accessKeyId, std::string& secretAccessKey, std::string& sessionToken,
                                 std::string& region) const;

    /// Returns true if the host runs in the hosted cloud service.
    bool IsInCldx() const;
    bool IsEncryptionUseCloudKms() const;
    /// Returns true if the host gets its keys through the key-management exchange (Trovek) instead of asking the key
    /// servers itself. The id of its host key then also contains the id of the cluster of key servers.
    bool IsTrovek() const;
    bool IsTrovek(bool& isTrustedKeyProvider) const;
    std::string MakeTrovekHostKeyId(const std::string& cluster, const std::string& hostKeyId) const;
    bool TrovekHostKeyIdMatch(const std::string& hostKeyId, const std::string& made) const;
    /// Returns the id under which the key servers know the configured host key.
    std::string GetRealHostKeyId() const;
};

}  // namespace KelmCtl::Pexa
