// Mounts by itself what this host owns and nobody unmounted on purpose.
#pragma once

#include "provider/disks/claim_queue.h"
#include "provider/host_state/datastore_refresh.h"
#include "provider/host_state/host_state.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// After the start, and 100 s after each refresh, in case a disk has returned. What can't be mounted yet is tried again
/// after 2, 4, 8 … 128 s, and then every 128 s. Nobody waits for it.
class Claims : public Component {
public:
    using DiskGroupRequest = Pexasvc::ClaimUnmountedDGReq;
    using PoolRequest = KelmCtl::Pexa::ClaimUnmountedSpDiskReq;
    /// Makes sure that the encryption keys are there. False: they aren't yet.
    using KeyLoader = std::function<bool()>;

    Claims(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend,
           const Welmo::Ref<HostState>& state, const Welmo::Ref<DatastoreRefresh>& datastoreRefresh, KeyLoader loadKeys,
           const Welmo::Ref<Welmo::Service::Logger>& logger);

    void StartLocked() override REQUIRES(theProviderLock);
    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    void ClaimUnmountedDiskGroup(const DiskGroupRequest& request);
    void ClaimUnmountedStoragePoolDisk(const PoolRequest& request);
    /// Disks may have returned.
    void HandleStorageEvent();
    /// The next claim takes them back, encrypted.
    void ScheduleUnmountUnencryptedSpDisks();

private:
    void UnmountUnencryptedSpDisks();
    /// True: nothing is left to do.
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
    DelayedWork _unmountAgain{30s};
    DelayedWork _eventAgain{30s};
};

}  // namespace Hostsvc
