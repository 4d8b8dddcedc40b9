// Mounts this host's disks automatically, except those that were unmounted on purpose.
#pragma once

#include "provider/disks/claim_queue.h"
#include "provider/host_state/datastore_refresh.h"
#include "provider/host_state/host_state.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Mounts unmounted disks in the background: after the daemon has started, and 100 s after each refresh, because disks
/// may have returned. If some disks can't be mounted yet, tries again with a growing delay of up to 128 s.
class Claims : public Component {
public:
    using DiskGroupRequest = Pexasvc::ClaimUnmountedDGReq;
    using PoolRequest = KelmCtl::Pexa::ClaimUnmountedSpDiskReq;
    /// Loads the encryption keys that the disks need. Returns false if a key isn't available yet.
    using KeyLoader = std::function<bool()>;

    Claims(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend,
           const Welmo::Ref<HostState>& state, const Welmo::Ref<DatastoreRefresh>& datastoreRefresh, KeyLoader loadKeys,
           const Welmo::Ref<Welmo::Service::Logger>& logger);

    void StartLocked() override REQUIRES(theProviderLock);
    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    void ClaimUnmountedDiskGroup(const DiskGroupRequest& request);
    void ClaimUnmountedStoragePoolDisk(const PoolRequest& request);
    /// Handles an event after which disks may have returned. Mounts these disks 100 s later.
    void HandleStorageEvent();
    /// Unmounts the unencrypted disks of the storage pool in the background, and then mounts them again with
    /// encryption. Waits until the keys for this are available. Does nothing if encryption is off or being turned off.
    void ScheduleUnmountUnencryptedSpDisks();

private:
    void UnmountUnencryptedSpDisks();
    /// Loads the encryption keys, and then calls `mount`. Returns true if nothing is left to mount. If an exception is
    /// thrown, logs it with the message `kernelFailure` or `failure`, and returns false.
    bool Claim(const std::function<bool()>& mount, const char* kernelFailure, const char* failure);

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const KeyLoader _loadKeys;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    ClaimQueue<DiskGroupRequest> _diskGroups;
    ClaimQueue<PoolRequest> _poolDisks;
    DelayedWork _unmount{0s};
    DelayedWork _retryUnmount{30s};
    DelayedWork _retryEvent{30s};
};

}  // namespace Hostsvc
