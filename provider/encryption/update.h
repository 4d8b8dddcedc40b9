// Applies the encryption settings of a configuration update to this host.
#pragma once

#include "provider/capacity/trackers.h"
#include "provider/disks/claims.h"
#include "provider/encryption/host_key.h"
#include "provider/encryption/kernel_encryption.h"

namespace Hostsvc {

class EncryptionUpdate : public Component {
public:
    EncryptionUpdate(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                     const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                     const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend, const Welmo::Ref<HostState>& state,
                     const Welmo::Ref<DatastoreRefresh>& datastoreRefresh,
                     const Welmo::Ref<PexaCapacity::Trackers>& capacity, const Welmo::Ref<Claims>& claims,
                     const Welmo::Ref<HostKey>& hostKey, const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// Enables or disables encryption or changes its keys, as requested in `config`. Does nothing if `config` is meant
    /// for another cluster, or if `isEnabled` is false, which means that the product is disabled on this host. A
    /// `toBeNodePersonality` of 0 means the host's current personality. Releases the provider lock for some time.
    /// Throws PexaCtlException, SystemError or a PexaFault if a change is rejected, and passes on the exceptions of the
    /// host agent. After a failure, repeat the same call to complete the remaining steps.
    void ReconfigureEncryption(bool isEnabled, uint32_t toBeNodePersonality,
                               const Kor::Pexa::Host::ConfigInfoEx& config) REQUIRES(theProviderLock);
    /// Clears the encryption settings of a host that has left its cluster, and removes the cluster's keys from the
    /// kernel's key cache. `isKrenn` is true if the host had a storage pool. Throws PexaCtlException.
    void ForgetCluster(bool isKrenn) REQUIRES(theProviderLock) {
        _publishedState.reset();  // the entry in the next cluster may be another one
        _backend->ForgetEncryption(isKrenn);
    }

private:
    /// The settings that the kernel publishes together with the ids of the data keys.
    struct KeyState {
        std::uint32_t generation;
        bool isChanging, isSyncing;

        bool operator==(const KeyState&) const = default;
    };

    bool IsConfigForCurrentCluster(const Kor::Pexa::Host::ConfigInfoEx& config) const;

    void EnforceDiskGroupEncryption(const EncryptionUpdateSpec& specification) REQUIRES(theProviderLock);
    /// Counts this host's capacity again, on another thread.
    void RecountCapacity() const;

    void EnforcePexa2Encryption(const EncryptionUpdateSpec& specification) REQUIRES(theProviderLock);
    /// Changes the configuration. Returns true if the old data key was removed or became the current one again.
    bool UpdatePexa2Encryption(const EncryptionUpdateSpec& specification) REQUIRES(theProviderLock);
    /// Loads the configured data keys into the key cache, and publishes their ids in the cluster's directory.
    /// `isOldKeyGone` is the result of UpdatePexa2Encryption().
    void PublishDataKeys(const EncryptionUpdateSpec& specification, bool isOldKeyGone) REQUIRES(theProviderLock);
    void PublishEncrDekEntry(bool deleteClusterEncrState) const;

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<PexaCapacity::Trackers> _capacity;
    const Welmo::Ref<Claims> _claims;
    const Welmo::Ref<HostKey> _hostKey;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const KernelEncryption _encryption;
    /// The state that was published last. Unset if this daemon hasn't published any yet, or if its last attempt failed.
    std::optional<KeyState> _publishedState GUARDED_BY(theProviderLock);
};

}  // namespace Hostsvc
