// How the storage kernel encrypts the host's data, and the keys that it has for that.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/directory/pexa_uuid.h"
#include "platform/object_framework/array.h"
#include "platform/object_framework/values.h"

namespace HostCtl::Pexa {

/// A key server of the cluster `keyProviderId`.
struct KmsInfo {
    std::string name{};
    std::string keyProviderId{};
    std::string address{};
    int32_t port = -1;
    Welmo::Ref<Ardel::DataArray<Ardel::KeyAnyValue>> settings{};  // secret
    bool skip = false;
};

/// How to reach key servers.
struct KmsContext {
    std::vector<KmsInfo> servers{};
    std::string clientKey{};
    std::string clientCert{};
    std::vector<std::string> serverCerts{};
};

/// Changes of the encryption's configuration, to be made in one step. What isn't set stays.
struct PexaEncryptionConfig {
#define ENCRYPTION_SETTING(Name, field) std::optional<std::string> field{};
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
    std::optional<uint32_t> dekGenerationId{};
    std::optional<bool> enabled{}, changing{}, syncing{}, eraseDisksBeforeUse{};
};

/// What GenerateClusterKeys makes keys for.
enum class PexaEncrOperation : uint32_t { Enablement = 0, ShallowRekey = 1, DeepRekey = 2, Disablement = 3 };

struct ClusterKeysInfo {
    std::string kekId, kekVerifier, wrappedDek, dekVerifier, oldWrappedDek, oldDekVerifier, hostKeyId;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa {

/// All operations throw PexaCtlException and have then changed nothing; those that only fill a configuration in never
/// do. A data key (DEK) is wrapped with a key-encryption key (KEK); the all-zero KEK, which everybody has, has the
/// empty id. Client key and settings of key servers are kept in memory, for this process only.
class PexaInfoEncrypt {
public:
    using Config = HostCtl::Pexa::PexaEncryptionConfig;

    // Each setter acts at once, or only fills a configuration in.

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

    /// All or nothing. Refused while an object of this host needs a data key that would go or become another one, and
    /// for a key that doesn't open with its KEK or fit its verifier. A data key without an id is forgotten.
    void UpdateEncryptionConfig(const Config& config) const;
    /// Empties the configuration, and turns encryption off. In a cluster this is refused while a disk is encrypted,
    /// unless encryption is changing from then on: then such disks keep their keys. The flag has no effect.
    void ClearEncryptionConfig(bool isChanging, bool isKrenn) const;

    // Key servers. What is replaced stays usable until it is cleared. Certificates and client key that `replace` others
    // are for the next cluster of key servers: if this process ends before that is configured, the next one finds the
    // former.

    void UpdateKmsClientKeyAndCert(const std::string& key, const std::string& cert, bool replace) const;
    void UpdateKmsServerCerts(const std::vector<std::string>& certs, bool replace) const;
    /// Returns the other clusters of key servers that the host still knows; for an empty list, which changes nothing,
    /// all.
    std::vector<std::string> UpdateKms(const std::vector<HostCtl::Pexa::KmsInfo>& servers, bool replace) const;
    /// Forgets these clusters, except the configured one.
    void ClearOldEncryptionConfig(const std::vector<std::string>& clusters) const;
    std::vector<HostCtl::Pexa::KmsInfo> GetKmsInfo(bool flag) const;
    std::vector<std::string> GetKmsServerCerts() const;
    void GetKmsClientKeyAndCert(std::string& key, std::string& cert) const;

    // Keys. The cache is empty after a reboot; what needs a key later takes it from there or from the key servers.

    /// A KEK's id in the cache, where a data key has its own. Empty for the all-zero one.
    std::string KeyIdForKek(const std::string& cluster, const std::string& kekId) const;
    /// Brings a KEK into the cache.
    void FetchKeyFromKms(const std::string& cluster, const std::string& kekId) const;
    /// The bytes of the configured host key.
    std::string RetrieveHostKey() const;
    /// Caches the configured KEK, and those of the disk groups. False: something is missing.
    bool CheckAndLoadKeys() const;
    /// Caches the configured KEK, and the data keys if there are any. False: something is missing.
    bool CheckAndLoadKeysPexa2() const;
    /// The present or the old one.
    void AddClusterDekIntoKeyCache(bool old) const;
    void RefreshKekInKeyCache() const;
    void RemoveKeyFromKeyCache(const std::string& keyId) const;
    /// Keeps a key that a disk or the configuration needs.
    void TryRemoveKeyFromKeyCache(const std::string& keyId) const;
    /// The host agent has made the host safe with the configured host key.
    bool IsHostKeyMatchKeyCache() const;

    /// Wraps the mounted groups of these cache disks, or all, with the configured KEK. True: no group needs another one
    /// any more. The flag has no effect.
    bool ShallowRekey(const std::vector<std::string>& cacheDisks, bool flag) const;
    /// The first step of turning encryption off: the data key becomes the old one, under the all-zero KEK. Returns the
    /// cache id of the KEK before.
    std::string ShallowRekeyWithAllZeroKEK() const;
    /// Makes what the whole cluster is then configured with. Changes nothing.
    void GenerateClusterKeys(const std::string& cluster, const std::string& kekId, const std::string& hostKeyId,
                             const std::string& kmsCluster, const HostCtl::Pexa::KmsContext& context,
                             const PEXAUUID& iv, HostCtl::Pexa::PexaEncrOperation operation,
                             HostCtl::Pexa::ClusterKeysInfo& keys) const;

    /// Puts the disks of the storage pool under the present data key.
    void RestampStoragePoolDiskEncrInfo() const;
    /// Tells the cluster of this host's data keys, again after each reboot too.
    void PublishQuilmEncrDekEntry() const;

    /// What the host's cloud account needs, as it was handed to the kernel.
    void QueryPexaAwsCredentials(std::string& accessKeyId, std::string& secretAccessKey, std::string& sessionToken,
                                 std::string& region) const;

    /// The host runs in the hosted service.
    bool IsInCldx() const;
    bool IsEncryptionUseCloudKms() const;
    /// Keys come through the key-management exchange, where a host key's id also names the key servers.
    bool IsTrovek() const;
    bool IsTrovek(bool& isTrustedKeyProvider) const;
    std::string MakeTrovekHostKeyId(const std::string& cluster, const std::string& hostKeyId) const;
    bool TrovekHostKeyIdMatch(const std::string& hostKeyId, const std::string& made) const;
    /// The configured one as the key servers know it.
    std::string GetRealHostKeyId() const;
};

}  // namespace KelmCtl::Pexa
