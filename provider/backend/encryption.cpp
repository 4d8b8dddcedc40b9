#include "provider/backend/encryption.h"

#include <algorithm>

#include "provider/backend/backend_log.h"
#include "provider/backend/key_servers.h"
#include "provider/backend/log_failure.h"
#include "provider/backend/timed_lock.h"
#include "provider/util/text.h"

namespace Pexasvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::KmsInfo;
using KelmCtl::Pexa::PexaInfoEncrypt;

namespace {

/// Returns the id of the configured key-encryption key (KEK) in the kernel's key cache.
std::string GetCachedKekId(const PexaInfoEncrypt& kernel) {
    return kernel.KeyIdForKek(kernel.GetKmsClusterId(), kernel.GetKekId());
}

constexpr int64_t kKeyChangeTimeout = 5'000'000;  // short, because the evacuation of a disk can hold the lock for hours

void Require(bool condition, const char* failure) {
    if (!condition) throw PexaCtlException(failure);
}

void CheckKeyServers(const EncryptionUpdateSpec& wanted) {
    if (!wanted.kmsList.IsSet()) return;
    const std::vector<KmsInfo>& servers = wanted.kmsList.GetValue();
    Require(!servers.empty(), "No KMS in the cluster");
    const std::string& cluster = servers.front().keyProviderId;
    Require(!cluster.empty(), "Empty KMS cluster ID");
    Require(std::ranges::all_of(servers, [&](const KmsInfo& server) { return server.keyProviderId == cluster; }),
            "Found KMS from different clusters");
}

void CheckCerts(const EncryptionUpdateSpec& wanted) {
    Require(!wanted.kmsServerCerts.IsSet() || std::ranges::count(wanted.kmsServerCerts.GetValue(), "") == 0,
            "Empty KMS CA cert");
}

void Check(const EncryptionUpdateSpec& wanted) {
    CheckKeyServers(wanted);
    Require(!wanted.kekId.IsSet() || !wanted.kekId.GetValue().empty(), "Empty KEK ID");
    Require(!wanted.hostKeyId.IsSet() || !wanted.hostKeyId.GetValue().empty(), "Empty host key ID");
    CheckCerts(wanted);
}

/// Returns the id of the cluster of key servers that the host uses after the change. `current` is the id of the
/// cluster that it uses now.
std::string GetNewCluster(const EncryptionUpdateSpec& wanted, const std::string& current) {
    return wanted.kmsList.IsSet() ? wanted.kmsList.GetValue().front().keyProviderId : current;
}

/// Returns the ids of the clusters of key servers that have the keys of the disk groups. Normally, this is only the
/// configured cluster. While encryption is being turned off, none is configured.
std::vector<std::string> ListCurrentKeyServers(const PexaInfoEncrypt& kernel, OldKeys& oldKeys) {
    const std::string configured = kernel.GetKmsClusterId();
    return configured.empty() ? oldKeys.ListKeyServers(kernel, "", true) : std::vector{configured};
}

/// Turns encryption off. If disk groups are still encrypted, this takes two steps. The first step sets `changing` to
/// true: the groups keep their keys, and still need their key servers. The second step sets `changing` to false.
void TurnOff(const KelmCtl::Pexa::PexaInfo& info, const EncryptionUpdateSpec& wanted, OldKeys& oldKeys) {
    const PexaInfoEncrypt& kernel = info.GetInfoEncrypt();
    const bool isEnabled = kernel.IsEncryptionEnabled();
    const bool wasChanging = !isEnabled && kernel.IsEncryptionChanging();
    const bool isChanging = wanted.changing.GetValueOr(wasChanging);
    if (isEnabled) {
        Check(wanted);
    } else if (isChanging) {
        // Don't check the key ids here. They are empty while encryption is off, and a client may send back the settings
        // that it has read.
        CheckKeyServers(wanted);
        CheckCerts(wanted);
    }
    // If encryption is already off and `changing` is false, no disk group is encrypted.
    if ((isEnabled || wasChanging) && isChanging && wanted.kmsList.IsSet()) {
        const std::string obstacle =
            FindObstacleToNewKeyServers(info, ListCurrentKeyServers(kernel, oldKeys), GetNewCluster(wanted, ""));
        if (!obstacle.empty()) throw PexaCtlException(obstacle);
    }
    // The kernel refuses to clear its configuration while a disk group is still encrypted, unless `isChanging` is true.
    const auto clear = [&] {
        if (isEnabled || !isChanging) kernel.ClearEncryptionConfig(isChanging, false);
    };
    if (isChanging) {
        const std::string cluster = kernel.GetKmsClusterId();
        ChangeKeyServers(kernel, wanted, !cluster.empty() && GetNewCluster(wanted, cluster) != cluster,
                         oldKeys.ListKeyServers(kernel, GetCachedKekId(kernel), true), clear);
    } else if (isEnabled || wasChanging) {
        clear();
    }
    if (isEnabled || isChanging != wasChanging) {
        kernel.SetEncryptionEnabled(false, isChanging);
        if (!isEnabled) Log().Log(Welmo::LEVEL_INFO, "Encryption changing is set to %1", isChanging);
    } else {
        Log().Log(Welmo::LEVEL_INFO, "Encryption is not enabled, ignore update");
    }
    UpdateEraseDisksBeforeUse(kernel, wanted);
    if (!isChanging) oldKeys.MarkUnneeded("");
    if (oldKeys.RemoveFromCache(kernel, "") && !isChanging) oldKeys.Forget();
}

}  // namespace

void UpdateEraseDisksBeforeUse(const PexaInfoEncrypt& kernel, const EncryptionUpdateSpec& wanted) {
    const bool isNeeded = kernel.IsEraseDisksBeforeUseNeeded();
    const bool isWanted = wanted.eraseDisksBeforeUse.GetValueOr(isNeeded);
    if (isWanted != isNeeded) kernel.SetEraseDisksBeforeUseNeeded(isWanted);
}

EncryptionUpdateSpec PexaManagerImpl::GetEncryptionInfo(bool refresh) const {
    if (refresh) _info->Refresh();
    const PexaInfoEncrypt& kernel = _info->GetInfoEncrypt();
    EncryptionUpdateSpec info;
    info.enabled = kernel.IsEncryptionEnabled();
    info.changing = kernel.IsEncryptionChanging();
    info.eraseDisksBeforeUse = kernel.IsEraseDisksBeforeUseNeeded();
    info.kekId = kernel.GetKekId();
    info.hostKeyId = kernel.GetHostKeyId();
    info.kmsList = ReadKeyServers(kernel);
    info.kmsServerCerts = kernel.GetKmsServerCerts();
    std::string clientKey;
    std::string clientCert;
    kernel.GetKmsClientKeyAndCert(clientKey, clientCert);
    info.clientKey = clientKey;
    info.clientCert = clientCert;
    info.dekGenerationId = kernel.GetDekGenerationId();
    info.dekId = kernel.GetDekId();
    info.wrappedDek = kernel.GetWrappedDek();
    info.oldDekId = kernel.GetOldDekId();
    info.oldWrappedDek = kernel.GetOldWrappedDek();
    info.kekVerifier = kernel.GetKekVerifier();
    info.dekVerifier = kernel.GetDekVerifier();
    info.oldDekVerifier = kernel.GetOldDekVerifier();
    info.iv = kernel.GetIv();
    info.syncing = kernel.IsEncryptionSyncing();
    return info;
}

ClaimUnmountedDGReq PexaManagerImpl::UpdateEncryption(const EncryptionUpdateSpec& wanted) {
    const Welmo::System::ScopedLock keyServers(_keyServersLock);
    const PexaInfoEncrypt& kernel = _info->GetInfoEncrypt();
    const std::string cluster = kernel.GetKmsClusterId();
    _oldKeys.Add(GetCachedKekId(kernel), cluster);
    if (!wanted.enabled.GetValueOr(true)) {
        TurnOff(*_info, wanted, _oldKeys);
        return {};
    }
    Check(wanted);
    bool isTrustedKeyProvider = false;
    const bool usesTrovek = kernel.IsTrovek(isTrustedKeyProvider);
    if (usesTrovek && isTrustedKeyProvider) {
        constexpr const char* kRefusal =
            "Enabling pexa data-at-rest encryption with Trusted Key Provider is not supported";
        Log().Log(Welmo::LEVEL_ERROR, kRefusal);
        throw PexaCtlException(kRefusal);
    }

    const std::string newCluster = GetNewCluster(wanted, cluster);
    const std::vector<std::string> currentServers = ListCurrentKeyServers(kernel, _oldKeys);
    // If a daemon was killed while it turned encryption on again, `currentServers` contains both the old cluster and
    // the new one.
    const bool isReplaced =
        std::ranges::any_of(currentServers, [&](const std::string& present) { return present != newCluster; });
    const std::string kek = kernel.GetKekId();
    const std::string newKek = wanted.kekId.GetValueOr(kek);
    const std::string hostKey = kernel.GetHostKeyId();
    std::string newHostKey = wanted.hostKeyId.GetValueOr(hostKey);
    if (usesTrovek && wanted.hostKeyId.IsSet()) {
        // With the key-management exchange (Trovek), the id of the host key also contains the id of the cluster of key
        // servers.
        newHostKey = kernel.TrovekHostKeyIdMatch(newHostKey, hostKey)
                         ? hostKey
                         : kernel.MakeTrovekHostKeyId(newCluster, newHostKey);
    }
    // Without these ids, no disk group could be mounted after a reboot.
    Require(!newKek.empty(), "Empty KEK ID");
    if (!kernel.IsInCldx()) {
        Require(!newHostKey.empty(), "Empty host key ID");
        Require(!newCluster.empty() || kernel.IsEncryptionUseCloudKms(), "Empty KMS cluster ID");
    }
    const uint32_t generation = kernel.GetDekGenerationId();
    const uint32_t newGeneration = wanted.dekGenerationId.GetValueOr(generation);
    ClaimUnmountedDGReq claim;
    claim.encPostCheck = true;
    claim.keyChanged = isReplaced || (newKek != kek && !kek.empty());
    claim.deepRekey = newGeneration != generation;
    claim.oldKeyId = kernel.KeyIdForKek(cluster, kek);
    PexaInfoEncrypt::Config config;
    kernel.SetKmsClusterId(newCluster, config);
    kernel.SetKekId(newKek, config);
    kernel.SetHostKeyId(newHostKey, config);
    kernel.SetDekGenerationId(newGeneration, config);
    kernel.SetEncryptionEnabled(true, wanted.changing.GetValueOr(false), config);
    kernel.SetEraseDisksBeforeUseNeeded(wanted.eraseDisksBeforeUse.GetValueOr(false), config);
    const std::vector<std::string> oldServers = _oldKeys.ListKeyServers(kernel, claim.oldKeyId, true);
    claim.oldKmsIds = ChangeKeyServers(kernel, wanted, isReplaced, oldServers, [&] {
        // Fetch the new key-encryption key (KEK) before the configuration depends on it. If this fails, the old KEK is
        // kept.
        const bool isNewKek = !newKek.empty() && (newCluster != cluster || newKek != kek);
        if (isNewKek && !usesTrovek && !kernel.IsEncryptionUseCloudKms()) {
            LogFailure(Log(), "Failed to get key from kms: %1", [&] { kernel.FetchKeyFromKms(newCluster, newKek); });
        }
        kernel.UpdateEncryptionConfig(config);
    });
    if (newCluster != cluster || newKek != kek) ++_kekChanges;
    if (isReplaced) Log().Log(Welmo::LEVEL_INFO, "Replace kms cluster %1", isReplaced);
    if (newKek != kek && !kek.empty()) Log().Log(Welmo::LEVEL_INFO, "KEK %1 is rekeyed with KEK %2", kek, newKek);
    if (newHostKey != hostKey) {
        Log().Log(Welmo::LEVEL_INFO,
                  usesTrovek ? "HostKey %1 rekeyed with %2 through troveka" : "HostKey %1 rekeyed with %2", hostKey,
                  newHostKey);
    }
    return claim;
}

void PexaManagerImpl::ForgetEncryption(bool isKrenn) {
    const Welmo::System::ScopedLock keyServers(_keyServersLock);
    const PexaInfoEncrypt& kernel = _info->GetInfoEncrypt();
    for (const std::string& key : {GetCachedKekId(kernel), kernel.GetDekId(), kernel.GetOldDekId()}) {
        _oldKeys.Add(key, kernel.GetKmsClusterId());
    }
    kernel.ClearEncryptionConfig(false, isKrenn);
    kernel.SetEncryptionEnabled(false, false);
    _oldKeys.MarkUnneeded("");
    if (_oldKeys.RemoveFromCache(kernel, "")) _oldKeys.Forget();
}

bool PexaManagerImpl::RewrapDiskGroups(bool keyChanged) {
    const PexaInfoEncrypt& kernel = _info->GetInfoEncrypt();
    uint64_t kekChanges = 0;
    {
        const Welmo::System::ScopedLock keyServers(_keyServersLock);
        kekChanges = _kekChanges;
        // An earlier change may not be finished yet. Its record may be missing, but the kernel may still list the old
        // key servers.
        keyChanged = keyChanged || _oldKeys.MayExist(GetCachedKekId(kernel)) || !ListOldKeyServers(kernel).empty();
    }
    const bool isRewrapped = kernel.ShallowRekey({}, !keyChanged);
    const Welmo::System::ScopedLock keyServers(_keyServersLock);
    // If another request has replaced the KEK or turned encryption off meanwhile, disk groups still need the old KEK.
    if (!isRewrapped || _kekChanges != kekChanges || !kernel.IsEncryptionEnabled()) return false;
    _oldKeys.MarkUnneeded(GetCachedKekId(kernel));
    return true;
}

std::string PexaManagerImpl::FindNeedForOldKeyServers() {
    const auto listNeeded = [this] {
        const Welmo::System::ScopedLock keyServers(_keyServersLock);
        const PexaInfoEncrypt& kernel = _info->GetInfoEncrypt();
        return _oldKeys.ListKeyServers(kernel, GetCachedKekId(kernel), true);
    };
    if (listNeeded().empty()) return "";
    try {
        PexaSynchronized guard(_changeLock, "", kKeyChangeTimeout);
        if (!_info->GetInfoEncrypt().IsEncryptionEnabled() || RewrapDiskGroups(false)) return "";
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to encrypt disk groups with the new key: %1", e);
    }
    const std::vector<std::string> needed = listNeeded();
    if (needed.empty()) return "";
    return "Some disk groups may not be encrypted with the new key yet. They still need the key servers of " +
           Hostsvc::JoinNames(needed);
}

bool PexaManagerImpl::RunEncryptionPostCheck(const ClaimUnmountedDGReq& request, bool areGroupsMounted) {
    try {
        PexaSynchronized guard(_changeLock, "", kKeyChangeTimeout);
        Log().Log(Welmo::LEVEL_INFO, "Running post check");
        const PexaInfoEncrypt& kernel = _info->GetInfoEncrypt();
        if (!kernel.IsEncryptionEnabled()) return true;  // disk groups that are still encrypted keep their keys
        const bool isRewrapped = RewrapDiskGroups(request.keyChanged);
        const Welmo::System::ScopedLock keyServers(_keyServersLock);
        const std::string kek = GetCachedKekId(kernel);
        // Another request may have replaced the KEK since then. In that case, disk groups still need the previous one.
        const bool isDone = isRewrapped && areGroupsMounted && !_oldKeys.AreNeeded(kek);
        if (isDone) kernel.ClearOldEncryptionConfig(_oldKeys.ListKeyServers(kernel, kek, false));
        const bool areRemoved = _oldKeys.RemoveFromCache(kernel, kek);
        if (isDone && areRemoved) _oldKeys.Forget();
        return isDone && areRemoved;
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Mount diskgroup failed with exception %1 ", e);
        return false;
    }
}

}  // namespace Pexasvc
