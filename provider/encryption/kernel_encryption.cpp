/*
 * Carries out requests to enable, change or disable encryption in the kernel's configuration.
 * Enabling and changing validate the request, plan the changes as a set of optional fields and
 * pass them to Write(), which checks the resulting configuration before it updates the kernel.
 * Disabling has two stages, chosen by the request: WrapWithAllZeroKek() gives up the KEK while
 * encryption stays enabled, and TurnOff() ends it once only an old DEK is left. Throughout, a key
 * leaves the key cache only after the kernel has stopped using it, and an old DEK only if no
 * object needs it.
 */
#include "provider/encryption/kernel_encryption.h"

#include "provider/backend/disk_faults.h"
#include "provider/backend/key_servers.h"
#include "provider/backend/log_failure.h"
#include "provider/encryption/object_check.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaEncryptionConfig;
using Pexasvc::LogFailure;
using Welmo::Service::Logger;
using Text = Welmo::Optional<std::string>;

namespace {

// The log shows this text instead of wrapped keys. They are secret, because anyone can unwrap a key that was wrapped
// with the all-zero KEK.
constexpr const char* kHidden = "<secret>";

// Unset and empty are treated alike. The message contains the name of the field but not its value.
void Require(const Text& text, const char* name) {
    if (text.GetValueOr("").empty()) throw PexaCtlException(std::string(name) + " is empty");
}
// Checks a field of a complete configuration, whereas Require() checks one of a request.
void RequireConfigured(const std::string& text, const char* name) {
    if (text.empty()) throw PexaCtlException(std::string("encryption was enabled with empty ") + name);
}

// Returns the configuration as it will be after the changes; config is a copy, so the caller's
// present one stays intact. An unset change keeps the old value, but an empty string overwrites
// it: with kekId "k1", no value leaves "k1" and "" clears it. Read() expands the same list of
// settings, so a setting added there reaches both.
EncryptionConfig Apply(const PexaEncryptionConfig& changes, EncryptionConfig config) {
#define ENCRYPTION_SETTING(Name, field) config.field = changes.field.value_or(config.field);
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
    return config;
}

}  // namespace

// Accepts two kinds of requests. With a KEK, the request needs its verifier and the complete
// present DEK, and an old DEK is optional. Without a KEK, the old DEK is mandatory. An iv is
// needed in both cases.
void ValidateEncryptionEnableSpec(const EncryptionUpdateSpec& specification) {
    const bool hasKek = !specification.kekId.GetValueOr("").empty();
    if (hasKek) {
        Require(specification.kekVerifier, "kekVerifier");
        Require(specification.dekId, "dekId");
        Require(specification.dekVerifier, "dekVerifier");
        Require(specification.wrappedDek, "wrappedDek");
    }
    // An old DEK is usable only with its verifier and wrapped form, so naming its id makes the
    // other two mandatory.
    if (!hasKek || !specification.oldDekId.GetValueOr("").empty()) {
        Require(specification.oldDekId, "old dekId");
        Require(specification.oldDekVerifier, "old dekVerifier");
        Require(specification.oldWrappedDek, "old wrappedDek");
    }
    Require(specification.iv, "iv");
}

// All four of these fields must be empty to count as the all-zero KEK, which then needs just an
// iv. If even one is set, the complete set is required. For example, a kekId without a
// kmsClusterId throws, unless a cloud key service is used.
void ValidateEnabledEncryptionConfig(const EncryptionConfig& config, const Logger& logger) {
    if (config.kmsClusterId.empty() && config.hostKeyId.empty() && config.kekId.empty() && config.kekVerifier.empty()) {
        logger.Log(Welmo::LEVEL_INFO, "Using all zero kek");
    } else {
        if (!config.usesCloudKms) RequireConfigured(config.kmsClusterId, "kms cluster id");
        // EnsureHostCryptoState() returns early in Cldx, so no host key is needed there.
        if (!config.isInCldx) RequireConfigured(config.hostKeyId, "host key id");
        RequireConfigured(config.kekId, "kek id");
        RequireConfigured(config.kekVerifier, "kek verifier");
        RequireConfigured(config.dekId, "dek id");
        RequireConfigured(config.wrappedDek, "wrapped dek");
        RequireConfigured(config.dekVerifier, "dek verifier");
    }
    RequireConfigured(config.iv, "iv");
}

// Checks a change against the present configuration, which must itself be valid. A new KEK alone
// is a shallow rekey. A new DEK is a deep rekey, during which the former DEK stays available as
// the old one.
void ValidateEncryptionRekeySpec(const EncryptionUpdateSpec& specification, const EncryptionConfig& present,
                                 const Logger& logger) {
    ValidateEnabledEncryptionConfig(present, logger);
    const std::string kek = specification.kekId.GetValueOr("");
    const std::string dek = specification.dekId.GetValueOr("");
    // A request that doesn't mention the old DEK keeps the present one.
    const std::string oldDek = specification.oldDekId.GetValueOr(present.oldDekId);
    if (kek.empty()) throw PexaCtlException("no kekId in spec config");
    const bool isDekNew = !dek.empty() && dek != present.dekId;
    if (!present.dekId.empty()) {
        // An old DEK that is still present means that the last deep rekey hasn't ended. Until
        // then, the request must name the present DEK.
        if (!present.oldDekId.empty() && dek != present.dekId) throw PexaCtlException("deep rekey re-entrance");
        // The present DEK has to become the old one, or else its data would become unreadable.
        // With d1 in use, a request for d2 must therefore have oldDekId d1; without it, oldDek is
        // empty here and this throws.
        if (isDekNew && oldDek != present.dekId) throw PexaCtlException("unexpected deep rekey");
    }

    const bool isKekNew = kek != present.kekId;
    if (isKekNew) Require(specification.kekVerifier, "kekVerifier");
    // A new KEK wraps the same DEK differently, so the wrapped form is needed even if the DEK id
    // stays.
    if (isKekNew || isDekNew) {
        Require(specification.dekVerifier, "dekVerifier");
        Require(specification.wrappedDek, "wrappedDek");
    }
    // The old DEK is wrapped with the KEK too, so a new KEK also needs a new wrapped form of it.
    if (!oldDek.empty() && (isKekNew || oldDek != present.oldDekId)) {
        Require(specification.oldDekVerifier, "old dekVerifier");
        Require(specification.oldWrappedDek, "old wrappedDek");
    }
}

// Plans the changes for enabling. Fields that are left unset here, such as the host key id of a
// request with a KEK but no host key, keep their present value in Apply().
PexaEncryptionConfig PlanEnabling(const EncryptionUpdateSpec& specification) {
    const auto copy = [](const auto& from, auto& to) {
        if (from.IsSet()) to = from.GetValue();
    };
    PexaEncryptionConfig changes;
    // Clear the keys that the request doesn't contain: keys left over from an earlier encryption must not be mixed with
    // the new ones.
    changes.kekId = specification.kekId.GetValueOr("");
    changes.kekVerifier = specification.kekVerifier.GetValueOr("");
    changes.dekId = specification.dekId.GetValueOr("");
    changes.dekVerifier = specification.dekVerifier.GetValueOr("");
    changes.wrappedDek = specification.wrappedDek.GetValueOr("");
    changes.oldDekId = specification.oldDekId.GetValueOr("");
    changes.oldDekVerifier = specification.oldDekVerifier.GetValueOr("");
    changes.oldWrappedDek = specification.oldWrappedDek.GetValueOr("");
    changes.iv = specification.iv.GetValueOr("");
    if (changes.kekId->empty()) {
        // Clears all that ValidateEnabledEncryptionConfig() looks at to recognize the all-zero
        // KEK. A leftover cluster or host key id would make it demand a complete set of keys.
        changes.kmsClusterId = changes.hostKeyId = changes.kekVerifier = "";
    } else {
        if (specification.kmsList.IsSet()) changes.kmsClusterId = GetKeyProviderId(specification);
        copy(specification.hostKeyId, changes.hostKeyId);
    }
    copy(specification.dekGenerationId, changes.dekGenerationId);
    copy(specification.eraseDisksBeforeUse, changes.eraseDisksBeforeUse);
    changes.enabled = true;
    // Both flags get a value in any case, so EnableEncryptionConfig() can read syncing without a
    // check.
    changes.changing = specification.changing.GetValueOr(true);
    changes.syncing = specification.syncing.GetValueOr(true);
    return changes;
}

// Plans only real differences: a field that is unset in the request or equal to the present value
// stays unset in the result. The flags for changing and erasing are the exception and are taken
// over whenever the request has them.
PexaEncryptionConfig PlanChange(const EncryptionUpdateSpec& specification, const EncryptionConfig& present,
                                const Logger& logger) {
    const auto takeOver = [](const auto& wanted, const auto& now, auto& changed) {
        if (!wanted.IsSet() || wanted.GetValue() == now) return false;
        changed = wanted.GetValue();
        return true;
    };
    const auto change = [&](const auto& wanted, const auto& now, auto& changed, const char* line) {
        if (takeOver(wanted, now, changed)) logger.Log(Welmo::LEVEL_INFO, line, now, wanted.GetValue());
    };
    // Like change(), but keeps both values out of the log.
    const auto changeHidden = [&](const auto& wanted, const auto& now, auto& changed, const char* line) {
        if (takeOver(wanted, now, changed)) logger.Log(Welmo::LEVEL_INFO, line, kHidden, kHidden);
    };
    PexaEncryptionConfig changes;
    const Text cluster = specification.kmsList.IsSet() ? Text(GetKeyProviderId(specification)) : Text();
    change(cluster, present.kmsClusterId, changes.kmsClusterId, "Replace kms cluster from %1 to %2");
    change(specification.kekId, present.kekId, changes.kekId, "KEK %1 is rekeyed with KEK %2");
    change(specification.kekVerifier, present.kekVerifier, changes.kekVerifier, "KEK Verifier %1 changes to %2");
    change(specification.dekGenerationId, present.dekGenerationId, changes.dekGenerationId,
           "DEK GenNum %1 changes to %2");
    // Syncing belongs to a new generation. If the generation goes from 4 to 5 and the request says
    // nothing about syncing, it becomes true; if it stays 4, syncing isn't touched.
    if (changes.dekGenerationId) {
        changes.syncing = specification.syncing.GetValueOr(true);
        logger.Log(Welmo::LEVEL_INFO, "Encryption syncing is set to %1", *changes.syncing);
    }
    change(specification.dekId, present.dekId, changes.dekId, "DEK %1 is rekeyed with DEK %2");
    change(specification.dekVerifier, present.dekVerifier, changes.dekVerifier, "DEK Verifier %1 changes to %2");
    // A wrapped DEK is accepted only together with a verifier in the request.
    if (specification.dekVerifier.IsSet()) {
        changeHidden(specification.wrappedDek, present.wrappedDek, changes.wrappedDek,
                     "Wrapped DEK %1 is rekeyed with wrapped DEK %2");
    }
    change(specification.oldDekId, present.oldDekId, changes.oldDekId, "Old DEK %1 changes to %2");
    change(specification.oldDekVerifier, present.oldDekVerifier, changes.oldDekVerifier,
           "Old DEK Verifier %1 changes to %2");
    changeHidden(specification.oldWrappedDek, present.oldWrappedDek, changes.oldWrappedDek,
                 "Old Wrapped DEK %1 changes to %2");
    change(specification.iv, present.iv, changes.iv, "Old Iv %1 changes to %2");
    change(specification.hostKeyId, present.hostKeyId, changes.hostKeyId, "HostKey %1 rekeyed with %2");
    if (specification.changing.IsSet()) {
        changes.enabled = true;
        changes.changing = specification.changing.GetValue();
    }
    if (specification.eraseDisksBeforeUse.IsSet()) {
        changes.eraseDisksBeforeUse = specification.eraseDisksBeforeUse.GetValue();
    }
    return changes;
}

EncryptionConfig KernelEncryption::Read() const {
    EncryptionConfig config;
// Each entry of the list becomes one assignment from the kernel's getter of that name.
#define ENCRYPTION_SETTING(Name, field) config.field = _kernel.Get##Name();
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
    config.dekGenerationId = _kernel.GetDekGenerationId();
    // These two aren't changed by requests. They decide which fields
    // ValidateEnabledEncryptionConfig() requires.
    config.isInCldx = _kernel.IsInCldx();
    config.usesCloudKms = _kernel.IsEncryptionUseCloudKms();
    return config;
}

void KernelEncryption::EnableEncryptionConfig(const EncryptionUpdateSpec& specification) const {
    LogFailure(*_logger, "Failed to enable encryption config %1", [&] {
        ValidateEncryptionEnableSpec(specification);
        const PexaEncryptionConfig changes = PlanEnabling(specification);
        _logger->Log(Welmo::LEVEL_INFO, "Encryption syncing is set to %1", *changes.syncing);
        // Read() supplies the configuration from before the change, so Write() can tell which
        // leftover keys have to go.
        Write(specification, Read(), changes);
    });
}

bool KernelEncryption::ChangeEncryptionConfig(const EncryptionUpdateSpec& specification) const {
    return LogFailure(*_logger, "Failed to change encryption config %1", [&] {
        // Validation, plan and Write() share this one reading, so they judge the same state.
        const EncryptionConfig present = Read();
        ValidateEncryptionRekeySpec(specification, present, *_logger);
        const PexaEncryptionConfig changes = PlanChange(specification, present, *_logger);
        Write(specification, present, changes);
        // True if an existing old DEK was cleared or replaced: d1 to "" gives true, while "" to
        // d1, the start of a deep rekey, gives false.
        return changes.oldDekId && !present.oldDekId.empty();
    });
}

// Everything that can reject the change comes before the update of the kernel, and everything that
// removes keys comes after it.
void KernelEncryption::Write(const EncryptionUpdateSpec& specification, const EncryptionConfig& present,
                             const PexaEncryptionConfig& changes) const {
    const EncryptionConfig config = Apply(changes, present);
    ValidateEnabledEncryptionConfig(config, *_logger);
    // The old DEK goes away if it is in neither place afterwards. With dekId d2 and oldDekId d1,
    // clearing oldDekId removes d1. An empty old id can get here too, but both CheckOldKeyUnused()
    // and RemoveOldKey() ignore it.
    const bool removesOldDek = present.oldDekId != config.dekId && present.oldDekId != config.oldDekId;
    if (removesOldDek) CheckOldKeyUnused(present);
    const std::string oldKek = _kernel.KeyIdForKek(present.kmsClusterId, present.kekId);
    // The ids are built from cluster and KEK, so the same KEK id in another cluster is compared as
    // a separate key.
    const bool removesOldKek = oldKek != _kernel.KeyIdForKek(config.kmsClusterId, config.kekId);
    const auto update = [&] {
        _kernel.UpdateEncryptionConfig(changes);
        // If the update throws, this isn't reached, and the keys that are still configured stay in
        // the cache.
        if (removesOldKek) RemoveOldKey("kek", oldKek);
        if (removesOldDek) RemoveOldKey("dek", present.oldDekId);
    };
    // Without a KEK there is no key to fetch, so the key servers stay as they are.
    if (config.kekId.empty()) return update();
    // A first cluster replaces nothing: "" to "kms-a" gives false, "kms-a" to "kms-b" gives true.
    const bool replaces = !present.kmsClusterId.empty() && config.kmsClusterId != present.kmsClusterId;
    const std::vector<std::string> oldServers = Pexasvc::ChangeKeyServers(_kernel, specification, replaces, {}, [&] {
        // Fetch the new KEK first to make sure that it is available. Hosts that use Trovek or a cloud key service can't
        // do this, because they don't contact key servers themselves.
        if ((changes.kmsClusterId || changes.kekId) && !_kernel.IsTrovek() && !_kernel.IsEncryptionUseCloudKms()) {
            // If this throws, update() isn't called and the kernel keeps its present
            // configuration.
            _kernel.FetchKeyFromKms(config.kmsClusterId, config.kekId);
        }
        update();
    });
    // The old servers are cleared last, when the kernel no longer refers to them.
    if (!oldServers.empty()) _kernel.ClearOldEncryptionConfig(oldServers);
}

// The request's changing flag selects the stage. The first stage returns false, and the second
// returns whether there was an old DEK that has now been removed.
bool KernelEncryption::DisableEncryptionConfig(const EncryptionUpdateSpec& specification) const {
    return LogFailure(*_logger, "Failed to disable encryption config %1", [&] {
        const EncryptionConfig present = Read();
        // Two DEKs at once mean that objects are still moving from one to the other.
        if (!present.dekId.empty() && !present.oldDekId.empty()) {
            _logger->Log(Welmo::LEVEL_ERROR, "Pexa Krenn encryption can not be disabled when deep rekey is ongoing");
            Pexasvc::MakePexaMessageFault(
                "orvanta.pexa.clustermgmt.dataencryption.msg.pexakrennencryptiondisablenotallowed")
                ->Raise();
        }
        PexaEncryptionConfig changes;
        if (specification.eraseDisksBeforeUse.IsSet()) {
            changes.eraseDisksBeforeUse = specification.eraseDisksBeforeUse.GetValue();
        }
        if (specification.syncing.GetValue()) {
            changes.syncing = true;
            _logger->Log(Welmo::LEVEL_INFO, "Encryption syncing is set to true in disable");
        }
        if (specification.changing.GetValue()) {
            changes.dekGenerationId = specification.dekGenerationId.GetValueOr(0);
            WrapWithAllZeroKek(present, changes);
            return false;
        }
        TurnOff(present, changes);
        return !present.oldDekId.empty();
    });
}

// First stage of disabling. Data is still encrypted with the DEK, so enabled stays true, but
// neither a KEK nor key servers are needed any more.
void KernelEncryption::WrapWithAllZeroKek(const EncryptionConfig& present, PexaEncryptionConfig& changes) const {
    if (!present.kekId.empty()) {
        _logger->Log(Welmo::LEVEL_INFO, "Disable Encryption: Clear kms %1 and kekId %2", present.kmsClusterId,
                     present.kekId);
        ValidateEnabledEncryptionConfig(present, *_logger);
        // The rekey returns the id of the former KEK, which can leave the cache now that the DEK
        // no longer depends on it.
        RemoveOldKey("kek", _kernel.ShallowRekeyWithAllZeroKEK());
    }
    changes.hostKeyId = "";
    // Without a wish in the request, erasing is switched off instead of keeping an earlier
    // setting.
    changes.eraseDisksBeforeUse = changes.eraseDisksBeforeUse.value_or(false);
    changes.enabled = changes.changing = true;
    _kernel.UpdateEncryptionConfig(changes);
    RemoveKeyServers();
}

// Second stage of disabling. The present DEK must already be gone from the configuration, so that
// at most an old DEK remains. The checks come first and leave everything unchanged if they throw.
void KernelEncryption::TurnOff(const EncryptionConfig& present, PexaEncryptionConfig& changes) const {
    if (!present.dekId.empty()) throw PexaCtlException("Invalid Dek id when disabling encryption");
    if (!present.dekVerifier.empty()) throw PexaCtlException("Invalid Dek verifier when disabling encryption");
    if (!present.wrappedDek.empty()) throw PexaCtlException("Invalid wrapped dek when disabling encryption");
    CheckOldKeyUnused(present);
    _logger->Log(Welmo::LEVEL_INFO, "Disable Encryption: Clear dekId %1", present.oldDekId);
    RemoveKeyServers();
    changes.enabled = changes.changing = false;
    changes.oldDekId = changes.oldDekVerifier = changes.oldWrappedDek = changes.iv = "";
    _kernel.UpdateEncryptionConfig(changes);
    // present still holds the old id, although the kernel's configuration has just been cleared.
    RemoveOldKey("dek", present.oldDekId);
}

void KernelEncryption::RemoveOldKey(const char* type, const std::string& keyId) const {
    if (keyId.empty()) return;
    _logger->Log(Welmo::LEVEL_INFO, "Remove old %1 %2 from key cache", type, keyId);
    _hostKey->RemoveKeyFromKeyCache(keyId);
}

// The reason why an object still needs the old key becomes the message of the exception. An empty
// reason means that the key can go.
void KernelEncryption::CheckOldKeyUnused(const EncryptionConfig& present) {
    if (present.oldDekId.empty()) return;
    const std::string need = FindNeedForOldKey({present.dekId, present.dekGenerationId}, present.oldDekId);
    if (!need.empty()) throw PexaCtlException(need);
}

// Runs the three steps independently, so that a failure in one is logged and doesn't keep the
// others from running. Callers can therefore rely on it not to interrupt the disabling.
void KernelEncryption::RemoveKeyServers() const {
    const auto attempt = [&](const auto& removeSome) {
        try {
            removeSome();
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_WARNING, "Failed to remove unused key servers: %1", e);
        }
    };
    attempt([&] { _kernel.UpdateKmsClientKeyAndCert("", "", false); });
    attempt([&] { _kernel.UpdateKmsServerCerts({}, false); });
    attempt([&] { _kernel.ClearOldEncryptionConfig(Pexasvc::ListOldKeyServers(_kernel)); });
}

}  // namespace Hostsvc
