// What the encryption settings of an update mean for this host.
#pragma once

#include "provider/capacity/trackers.h"
#include "provider/directory/entry_subscription.h"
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

    void Stop() override { _diskStatus.Unsubscribe(); }

    /// Turns encryption on or off, or changes keys, as the configuration says; a host that isn't enabled, or is in
    /// another cluster, ignores it. Gives the provider lock back for a while. Throws what the kernel refuses, as
    /// PexaCtlException or SystemError; the same call then does what is still missing. Without toBeNodePersonality the
    /// host's present one counts.
    void ReconfigureEncryption(bool isEnabled, uint32_t toBeNodePersonality,
                               const Kor::Pexa::Host::ConfigInfoEx& config) REQUIRES(theProviderLock);

private:
    bool IsConfigForCurrentCluster(const Kor::Pexa::Host::ConfigInfoEx& config) const;

    void EnforceDiskGroupEncryption(const EncryptionUpdateSpec& specification) REQUIRES(theProviderLock);
    void StartEnforceEncryption() REQUIRES(theProviderLock);
    void UponEnforceEncryptionQuilmSubscription(KELM_ReturnStatus status);
    void RecountCapacity();

    void EnforcePexa2Encryption(const EncryptionUpdateSpec& specification) REQUIRES(theProviderLock);
    RetiredKeys UpdatePexa2Encryption(const EncryptionUpdateSpec& specification) REQUIRES(theProviderLock);
    /// Has the key cache and the cluster's directory follow the configuration.
    void SettleKeys(const EncryptionUpdateSpec& specification, const RetiredKeys& retired) const;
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
    EntrySubscription _diskStatus;
};

}  // namespace Hostsvc
