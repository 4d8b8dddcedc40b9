// Enables and disables the kernel's encryption of the storage pool, and changes its keys. The data key (DEK) encrypts
// the data. It is stored wrapped, which means encrypted with the key-encryption key (KEK).
#pragma once

#include "platform/runtime/log.h"
#include "provider/encryption/host_key.h"
#include "provider/encryption/update_spec.h"

namespace Hostsvc {

/// The kernel's current encryption settings.
struct EncryptionConfig {
#define ENCRYPTION_SETTING(Name, field) std::string field{};
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
    uint32_t dekGenerationId = 0;
    bool isInCldx = false;      // the host runs in the hosted service, and needs no host key
    bool usesCloudKms = false;  // keys come from a cloud service instead of key servers
};

// The following three functions check keys and settings. They throw PexaCtlException if something is missing or not
// allowed.

/// Checks that a request to enable encryption contains all required keys. An empty `kekId` means the all-zero KEK, a
/// placeholder that is used while the cluster is disabling encryption. In that case, the old data key is required
/// instead of the current one.
void ValidateEncryptionEnableSpec(const EncryptionUpdateSpec& specification);
/// Checks that the configuration is complete. Without one of these settings, the host could not read its data after a
/// reboot, or could not change its keys later.
void ValidateEnabledEncryptionConfig(const EncryptionConfig& config, const Welmo::Service::Logger& logger);
/// Checks that the host can change from its `present` keys to the requested ones. Only one replacement of the data key
/// (deep rekey) may be in progress at a time. Each new key must come with its verifier and, for a data key, its wrapped
/// form.
void ValidateEncryptionRekeySpec(const EncryptionUpdateSpec& specification, const EncryptionConfig& present,
                                 const Welmo::Service::Logger& logger);

/// Returns the settings to write when encryption is enabled.
HostCtl::Pexa::PexaEncryptionConfig PlanEnabling(const EncryptionUpdateSpec& specification);
/// Returns the settings that must be written to the kernel to change the `present` configuration into the requested
/// one.
HostCtl::Pexa::PexaEncryptionConfig PlanChange(const EncryptionUpdateSpec& specification,
                                               const EncryptionConfig& present, const Welmo::Service::Logger& logger);

/// Changes the kernel's encryption configuration. Each change is checked completely before anything is written. Then a
/// new KEK is fetched, all settings are written in one step, and the replaced keys and key servers are removed. Errors
/// of the kernel are logged and thrown as PexaCtlException. After an error, repeat the same call to complete the
/// remaining steps.
class KernelEncryption {
public:
    KernelEncryption(const KelmCtl::Pexa::PexaInfoEncrypt& kernel, const Welmo::Ref<HostKey>& hostKey,
                     const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _hostKey(hostKey), _logger(logger) {}

    EncryptionConfig Read() const;
    void EnableEncryptionConfig(const EncryptionUpdateSpec& specification) const;
    /// Returns true if this has removed the old data key, or has made it the current one again.
    bool ChangeEncryptionConfig(const EncryptionUpdateSpec& specification) const;
    /// Disables encryption in two calls. The first call, with `changing` set to true, wraps the data key with the
    /// all-zero KEK, so that the objects can be decrypted without key servers. The second call, with `changing` set to
    /// false, turns encryption off. It fails while an object still needs the data key. Throws a PexaFault while the
    /// data key is being replaced (deep rekey). Returns true if this has removed the data key.
    bool DisableEncryptionConfig(const EncryptionUpdateSpec& specification) const;

private:
    /// Writes `changes`, and replaces the key servers if `specification` names new ones.
    void Write(const EncryptionUpdateSpec& specification, const EncryptionConfig& present,
               const HostCtl::Pexa::PexaEncryptionConfig& changes) const;
    // These two functions are the two steps of disabling encryption.
    void WrapWithAllZeroKek(const EncryptionConfig& present, HostCtl::Pexa::PexaEncryptionConfig& changes) const;
    void TurnOff(const EncryptionConfig& present, HostCtl::Pexa::PexaEncryptionConfig& changes) const;
    /// Removes a key that is no longer needed from the kernel's key cache. Does nothing if `keyId` is empty. `type` is
    /// "kek" or "dek". Call this immediately after the configuration was changed: if another step failed first, a
    /// repeated update would no longer know the key's id. Errors are only logged.
    void RemoveOldKey(const char* type, const std::string& keyId) const;
    /// Throws PexaCtlException if an object in the cluster still needs the old data key. The kernel itself checks only
    /// the objects on this host, but objects on other hosts would be lost without the key, too.
    static void CheckOldKeyUnused(const EncryptionConfig& present);
    /// Removes all key servers and their certificates. With the all-zero KEK, the host doesn't need them. Errors are
    /// only logged, because encryption can be turned off even if the kernel keeps them.
    void RemoveKeyServers() const;

    const KelmCtl::Pexa::PexaInfoEncrypt& _kernel;
    const Welmo::Ref<HostKey> _hostKey;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
