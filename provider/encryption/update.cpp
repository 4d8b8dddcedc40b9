/*
 * Applies a requested encryption configuration to this host. ReconfigureEncryption drops requests
 * that don't concern the host, then picks the disk group path or the Pexa2 path by storage
 * architecture. The disk group path hands the whole change to the backend, while the Pexa2 path
 * first changes the kernel's encryption settings and then publishes the resulting key ids in the
 * directory. Both paths register follow-up work in OnExit objects, so the disks are handled even
 * when a later step throws. Publishing reads its values back from the kernel and compares them
 * with the directory and with _publishedState, so it has to run after the kernel update.
 */
#include "provider/encryption/update.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/deferred_work.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using KelmCtl::Pexa::PexaInfoEncrypt;
using enum KelmCtl::Pexa::Personality;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

/// Returns the storage architecture (one of the PERSONALITY constants) whose encryption settings have to be updated, or
/// PERSONALITY_NONE if it is unknown. A `toBeNodePersonality` of 0 means the host's current personality.
int32_t DetermineEncryptionUpdateActions(uint32_t toBeNodePersonality, const Welmo::Service::Logger& logger) {
    const uint32_t personality = toBeNodePersonality != 0 ? toBeNodePersonality : PexaUtil::GetPexaPersonality();
    // Only the low byte selects the architecture; higher bits are dropped, so 0x0102 gives 2. The
    // log line below still shows the full value.
    const int32_t architecture = personality & 0xff;
    const int32_t action = architecture <= PERSONALITY_KRENN ? architecture : PERSONALITY_NONE;
    logger.Log(Welmo::LEVEL_INFO, "DetermineEncryptionUpdateActions nodePersonality %1 encAction %2", personality,
               action);
    return action;
}

/// The ids of the data keys that this host has published in the cluster's directory.
struct PublishedKeys {
    std::string dekId, oldDekId;
};

std::optional<PublishedKeys> FindLocalEncrDekEntry(const Welmo::Service::Logger& logger) {
    // Nothing uses this object by name; it is there for its lifetime, which has to span the
    // directory access below.
    const PexaQuilmUtil::QuilmUtil directory;
    QuilmPayload<QuilmEncrDek> keys;
    // Any nonzero status ends up as nullopt, so callers can tell an entry that could not be read
    // from one that was read but holds empty ids.
    if (const KELM_ReturnStatus status = ReadEntry(OwnEntry(QUILM_TYPE_ENCR_DEK), keys)) {
        logger.Log(Welmo::LEVEL_INFO, "Failed to get local ENCR_DEK entry %1", KelmStatusToString(status));
        return std::nullopt;
    }
    // Building a std::string from a null pointer is undefined, so a null id becomes an empty
    // string, which the comparisons in PublishDataKeys treat as "no key".
    const auto text = [](const char* id) { return std::string(id != nullptr ? id : ""); };
    return PublishedKeys{text(keys->dekId), text(keys->oldDekId)};
}

}  // namespace

EncryptionUpdate::EncryptionUpdate(const Ref<Welmo::System::LockableObject>& providerLock,
                                   const Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                                   const Ref<Pexasvc::PexaManagerImpl>& backend, const Ref<HostState>& state,
                                   const Ref<DatastoreRefresh>& datastoreRefresh,
                                   const Ref<PexaCapacity::Trackers>& capacity, const Ref<Claims>& claims,
                                   const Ref<HostKey>& hostKey, const Ref<Welmo::Service::Logger>& logger)
    : _lock(providerLock),
      _kernel(kernel),
      _backend(backend),
      _state(state),
      _datastoreRefresh(datastoreRefresh),
      _capacity(capacity),
      _claims(claims),
      _hostKey(hostKey),
      _logger(logger),
      _encryption(kernel->GetInfoEncrypt(), hostKey, logger) {}

void EncryptionUpdate::ReconfigureEncryption(bool isEnabled, uint32_t toBeNodePersonality,
                                             const Kor::Pexa::Host::ConfigInfoEx& config) {
    if (!isEnabled) {
        _logger->Log(Welmo::LEVEL_WARNING, "Ignore encryption reconfiguration when Pexa is disabled.");
        return;
    }
    if (!IsConfigForCurrentCluster(config)) {
        _logger->Log(Welmo::LEVEL_WARNING, "Ignore encryption reconfiguration when cluster uuid mismatch.");
        return;
    }
    // The caller must have set config.encryptionInfo, since it is dereferenced here. The two
    // checks above need only the cluster part of the configuration.
    const EncryptionUpdateSpec specification = ToEncryptionUpdateSpec(*config.encryptionInfo);
    switch (const int32_t action = DetermineEncryptionUpdateActions(toBeNodePersonality, *_logger)) {
        case PERSONALITY_DISK_GROUPS:
            return EnforceDiskGroupEncryption(specification);
        case PERSONALITY_KRENN:
            return EnforcePexa2Encryption(specification);
        default:
            _logger->Log(Welmo::LEVEL_WARNING, "Ignore encryption reconfiguration %1.", action);
    }
}

// A request without cluster info, or with an unset or empty uuid, is accepted as meant for this
// host. Only a uuid that is present and different rejects it.
bool EncryptionUpdate::IsConfigForCurrentCluster(const Kor::Pexa::Host::ConfigInfoEx& config) const {
    const std::string wanted = config.clusterInfo ? config.clusterInfo->uuid.GetValueOr("") : "";
    if (wanted.empty()) return true;
    const std::string current = _kernel->GetInfoCluster().GetFirstClusterUuid();
    if (wanted == current) return true;
    _logger->Log(Welmo::LEVEL_INFO,
                 "Config cluster UUID %1 and current cluster UUID %2 are mismatched, ignore this update", wanted,
                 current);
    return false;
}

void EncryptionUpdate::EnforceDiskGroupEncryption(const EncryptionUpdateSpec& specification) {
    // Has to be read before UpdateEncryption changes the setting; afterwards a host that was just
    // switched off would look as if it had never been encrypted.
    const bool wasEnabled = _kernel->GetInfoEncrypt().IsEncryptionEnabled();
    // Disabling encryption changes the capacity, because unencrypted disks contribute to it again. Recount it even if a
    // later step fails.
    const Welmo::OnExit recount([&] {
        if (wasEnabled && !specification.enabled.GetValueOr(true)) RecountCapacity();
    });
    Pexasvc::ClaimUnmountedDGReq claim;
    try {
        claim = _backend->UpdateEncryption(specification);
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error updating PEXA encryption config: %1", e.GetMessage());
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
    // An unset `enabled` counts as true, so only an explicit false ends here. The claim request is
    // not used in that case.
    if (!specification.enabled.GetValueOr(true)) {
        if (!wasEnabled) return;
        _logger->Log(Welmo::LEVEL_INFO, "Refresh disk cache after turning off encryption");
        _state->InvalidateStorageInfoCacheLocked();
        _datastoreRefresh->QueueLater();
        return;
    }
    // Give the disk groups the new key even if the host key is unavailable now.
    const Welmo::OnExit claimGroups([&] { _claims->ClaimUnmountedDiskGroup(claim); });
    if (!specification.changing.GetValue()) RecountCapacity();
    _hostKey->SetHostCryptoSafe();
    // Declared after claimGroups and therefore destroyed before it: the pause is over by the time
    // the disk groups are claimed.
    const ProviderPause pause(_lock);
    const std::string need = _backend->FindNeedForOldKeyServers();
    // A non-empty result is itself the fault message. The new configuration stays in place and
    // claimGroups still runs while the fault propagates.
    if (!need.empty()) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(need);
}

void EncryptionUpdate::RecountCapacity() const {
    // The work item captures its own copy of _capacity instead of `this`, so it doesn't depend on
    // this object when it runs.
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([capacity = _capacity] {
        const PexaQuilmUtil::QuilmUtil directory;
        capacity->host->RestoreCapacityCache();
    });
}

void EncryptionUpdate::EnforcePexa2Encryption(const EncryptionUpdateSpec& specification) {
    // Both conditions are needed: a request with `enabled` true but no dekId changes other
    // settings only, so it starts no disk encryption and no restamping.
    const bool toBeEncrypted = specification.enabled.GetValueOr(true) && !specification.dekId.GetValueOr("").empty();
    // Encrypt the disks even if a step fails after the configuration was changed.
    const Welmo::OnExit encryptDisks([&] {
        if (!toBeEncrypted) return;
        _claims->ScheduleUnmountUnencryptedSpDisks();
        _claims->ClaimUnmountedStoragePoolDisk({});
    });
    // The update is an argument, so it finishes before PublishDataKeys starts reading the kernel.
    // If it throws, nothing is published and the exception goes to the caller untranslated.
    PublishDataKeys(specification, UpdatePexa2Encryption(specification));
    _state->InvalidateAllLocked();
    if (!toBeEncrypted || !specification.syncing.GetValueOr(true)) return;
    const ProviderPause pause(_lock);
    _kernel->GetInfoEncrypt().RestampStoragePoolDiskEncrInfo();
}

// Returns whether the old key is gone, which makes PublishDataKeys publish at once. The kernel's
// values are captured before the first write, so the decisions below all rest on the state before
// this request.
bool EncryptionUpdate::UpdatePexa2Encryption(const EncryptionUpdateSpec& specification) {
    const PexaInfoEncrypt& kernel = _kernel->GetInfoEncrypt();
    const bool isEncrypted = kernel.IsEncryptionEnabled();
    const bool toBeEncrypted = specification.enabled.GetValueOr(true);
    const std::string dekId = specification.dekId.GetValueOr("");
    const bool endsSyncing = !specification.syncing.GetValueOr(true) && kernel.IsEncryptionSyncing();
    const uint32_t generation = kernel.GetDekGenerationId();
    const bool isChanging = kernel.IsEncryptionChanging();
    const bool staysEncrypted = isEncrypted && toBeEncrypted;
    // True if the host stays encrypted, the request carries no dekId and it either ends syncing or
    // leaves the changing flag alone. With the kernel flag false, an unset or false `changing`
    // qualifies.
    const bool keepsKeys = staysEncrypted && !specification.dekId.IsSet() &&
                           (endsSyncing || specification.changing.GetValueOr(isChanging) == isChanging);
    const bool isNewGeneration = specification.dekGenerationId.GetValueOr(generation) != generation;
    // Checked before the first write, so a rejected request leaves the kernel untouched. For
    // example, with generation 4 in the kernel, a request for 5 that keeps the keys is rejected,
    // while 4 or an unset generation passes.
    if ((staysEncrypted && dekId.empty() && NamesKeys(specification)) || (keepsKeys && isNewGeneration)) {
        throw PexaCtlException("dekId is missing: it is required to change the keys or key servers of a storage pool");
    }
    // Must precede the branches below, because a request that merely ends syncing leaves through
    // the keepsKeys return.
    if (endsSyncing) {
        kernel.SetEncryptionSyncing(false);
        _logger->Log(Welmo::LEVEL_INFO, "Encryption syncing is set to false.");
    }
    if (!isEncrypted && !toBeEncrypted) {
        _logger->Log(Welmo::LEVEL_INFO, "Encryption is not enabled, only update dekGenerationId");
        // Here an unset generation means 0 rather than the current one: a host at generation 3 is
        // set back to 0.
        const uint32_t wanted = specification.dekGenerationId.GetValueOr(0);
        if (generation != wanted) kernel.SetDekGenerationId(wanted);
        Pexasvc::UpdateEraseDisksBeforeUse(kernel, specification);
        return false;
    }
    if (keepsKeys) {
        Pexasvc::UpdateEraseDisksBeforeUse(kernel, specification);
        return false;
    }

    bool isOldKeyGone = false;
    if (toBeEncrypted && !isEncrypted) {
        _encryption.EnableEncryptionConfig(specification);
        if (!specification.oldDekId.GetValueOr("").empty()) {
            _logger->Log(Welmo::LEVEL_INFO, "An unencrypted host moved into a disabling or deep rekey cluster");
        }
        _logger->Log(Welmo::LEVEL_INFO, "Enabling Pexa2 encryption, needRestampPexa2Disk: %1",
                     specification.syncing.GetValueOr(true));
    } else if (toBeEncrypted && !dekId.empty()) {
        // Logged before the change, so that the message shows the ids being replaced.
        _logger->Log(Welmo::LEVEL_INFO, "Changing Pexa2 Encryption, old DEK: %1, DEK: %2", kernel.GetOldDekId(),
                     kernel.GetDekId());
        isOldKeyGone = _encryption.ChangeEncryptionConfig(specification);
    } else {
        _logger->Log(Welmo::LEVEL_INFO, "Disabling Pexa2 Encryption");
        return _encryption.DisableEncryptionConfig(specification);
    }
    _hostKey->SetHostCryptoSafe();
    return isOldKeyGone;
}

void EncryptionUpdate::PublishDataKeys(const EncryptionUpdateSpec& specification, bool isOldKeyGone) {
    const PexaInfoEncrypt& kernel = _kernel->GetInfoEncrypt();
    const bool isEncrypted = kernel.IsEncryptionEnabled();
    const std::string dekId = kernel.GetDekId();
    const std::string oldDekId = kernel.GetOldDekId();
    // The keys go into the cache before the entry that names them is published. The flag selects
    // the old key (true) or the current one (false).
    if (isEncrypted) {
        if (!oldDekId.empty()) kernel.AddClusterDekIntoKeyCache(true);
        if (!dekId.empty()) kernel.AddClusterDekIntoKeyCache(false);
    }

    // Compare with the published keys, not only with this update's changes: an earlier update may have failed halfway.
    const std::optional<PublishedKeys> published = FindLocalEncrDekEntry(*_logger);
    // An id is obsolete once the kernel holds it in neither role. With "k1" published, a kernel
    // holding "k2" and old key "k1" still needs it; when the old id becomes empty, "k1" is
    // obsolete.
    const auto isObsolete = [&](const std::string& id) { return !id.empty() && id != dekId && id != oldDekId; };
    const bool isKeyObsolete =
        isOldKeyGone || (published && (isObsolete(published->dekId) || isObsolete(published->oldDekId)));
    const KeyState state{kernel.GetDekGenerationId(), kernel.IsEncryptionChanging(), kernel.IsEncryptionSyncing()};
    const bool areKeysCurrent = published && published->dekId == dekId && published->oldDekId == oldDekId;
    // An empty _publishedState never equals a state, so matching ids alone don't count as current
    // until this object has published once.
    const bool isCurrent = areKeysCurrent && _publishedState == state;
    const bool areKeysDistributed = areKeysCurrent && !state.isSyncing;
    // A new key is published only after all hosts have received it. Until then, a request that only changes other
    // settings must not publish it either.
    const bool keepsKeys =
        specification.enabled.GetValueOr(true) && !specification.dekId.IsSet() && !specification.oldDekId.IsSet();
    const bool isSyncing = isEncrypted && specification.syncing.GetValueOr(keepsKeys && state.isSyncing);
    // An obsolete key overrides the wait for syncing. Otherwise a new key with `syncing` true
    // returns here, and the later request with `syncing` false publishes it because the ids still
    // differ.
    if (!isKeyObsolete && (isCurrent || (isSyncing && !areKeysDistributed))) return;
    _publishedState.reset();  // unknown if publishing fails
    // The cluster's entry is deleted only when the host has ended up unencrypted; a key change on
    // an encrypted host rewrites just the host's own entry.
    PublishEncrDekEntry(isKeyObsolete && !isEncrypted);
    _publishedState = state;
}

void EncryptionUpdate::PublishEncrDekEntry(bool deleteClusterEncrState) const {
    const PexaQuilmUtil::QuilmUtil directory;
    PEXAUUID self{};
    QUILM_GetSelfUUID(&self);  // only for the log, so a failure doesn't matter
    _logger->Log(Welmo::LEVEL_INFO, "Publish encr dek entry node uuid: %1", FormatUuidLogArg(&self));
    // Publish the host's own entry last: it shows that everything before it is done.
    if (deleteClusterEncrState) {
        const std::string cluster = _kernel->GetInfoCluster().GetFirstClusterUuid();
        _logger->Log(Welmo::LEVEL_INFO, "Delete cluster encr state entry: %1", cluster);
        PexaUtil::DeleteQuilmClusterEncrStateEntry(cluster);
    }
    // No ids are passed, so the kernel must already hold the final keys at this point.
    _kernel->GetInfoEncrypt().PublishQuilmEncrDekEntry();
}

}  // namespace Hostsvc
