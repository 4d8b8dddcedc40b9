// The kernel's encryption of the storage pool: turned on, given other keys, turned off.
#pragma once

#include "platform/runtime/log.h"
#include "provider/encryption/update_spec.h"

namespace Hostsvc {

/// What the kernel's encryption is configured with.
struct EncryptionConfig {
#define ENCRYPTION_SETTING(Name, field) std::string field{};
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
    uint32_t dekGenerationId = 0;
    bool isInCldx = false;      // where a host needs no key of its own
    bool usesCloudKms = false;  // which has no key servers to name
};

// Rules. They throw PexaCtlException.

/// What the host must know to be encrypted from now on: the present data key, or under the all-zero KEK the old one.
void ValidateEncryptionEnableSpec(const EncryptionUpdateSpec& specification);
/// A configuration without one of these couldn't open the data after a reboot, or would take no other key.
void ValidateEnabledEncryptionConfig(const EncryptionConfig& config, const Welmo::Service::Logger& logger);
/// Whether the keys can become these: one deep rekey at a time, and each new key with all that belongs to it.
void ValidateEncryptionRekeySpec(const EncryptionUpdateSpec& specification, const EncryptionConfig& present,
                                 const Welmo::Service::Logger& logger);

/// What has to be written to get from the present configuration to the wanted one.
HostCtl::Pexa::PexaEncryptionConfig PlanEnabling(const EncryptionUpdateSpec& specification);
HostCtl::Pexa::PexaEncryptionConfig PlanChange(const EncryptionUpdateSpec& specification,
                                               const EncryptionConfig& present, const Welmo::Service::Logger& logger);

/// Keys that a change has put out of use, by their ids in the key cache; empty for none.
struct RetiredKeys {
    std::string kek, dek;
};

/// Everything is checked before the first change, and the settings are written in one step, once a new KEK is at hand;
/// the old key servers are forgotten last. What the kernel refuses is logged and thrown as PexaCtlException. After a
/// failure the same call does what is still missing.
class KernelEncryption {
public:
    KernelEncryption(const KelmCtl::Pexa::PexaInfoEncrypt& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    EncryptionConfig Read() const;
    void EnableEncryptionConfig(const EncryptionUpdateSpec& specification) const;
    RetiredKeys ChangeEncryptionConfig(const EncryptionUpdateSpec& specification) const;
    /// While encryption is `changing`, puts the data key under the all-zero KEK, so that the objects can be converted.
    /// Otherwise turns encryption off, which the kernel refuses while an object needs its key. Throws PexaFault during
    /// a deep rekey.
    RetiredKeys DisableEncryptionConfig(const EncryptionUpdateSpec& specification) const;

private:
    /// Makes these changes, for which the specification names the key servers.
    void Write(const EncryptionUpdateSpec& specification, const EncryptionConfig& present,
               const HostCtl::Pexa::PexaEncryptionConfig& changes) const;
    // The two steps of turning it off. They return the key that has retired.
    std::string PutUnderAllZeroKek(const EncryptionConfig& present, HostCtl::Pexa::PexaEncryptionConfig& changes) const;
    std::string TurnOff(const EncryptionConfig& present, HostCtl::Pexa::PexaEncryptionConfig& changes) const;
    /// The kernel knows the objects that are on this host. Those on others are lost with the key too.
    static void RequireNoNeedForOldKey(const EncryptionConfig& present);
    /// Nothing needs them under the all-zero KEK.
    void ForgetKeyServers() const;

    const KelmCtl::Pexa::PexaInfoEncrypt& _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
