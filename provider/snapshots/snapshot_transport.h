// Receives replicated snapshots of virtual machines: registers this host with the transport library, and copies the
// machines' metadata files to this host.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/snapshots/sync_op.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace PexaService {

/// Registers with the transport library when the daemon starts, if the snapshot service is enabled. Once registered,
/// this object is never deleted, because the library may call it until the process exits.
class SnapSvcDltTransport : public Hostsvc::Component {
public:
    SnapSvcDltTransport(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                        const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    void StartLocked() override;
    void Stop() override;

    /// Registers with the transport library on another thread, unless this has already been done. After a failure,
    /// retries every 10 s for half an hour.
    void Create();

private:
    void BeginCreation();
    void TryCreation(int iteration);

    void SyncStart(DpSyncData* data, const DpTransportSyncSpec& spec);
    void StartDeltaSync(const std::string& snapId, DpSyncData* data, const DpTransportSyncSpec& spec);
    void SyncCancel(DpSyncData* data, uint32_t cancelType);
    /// Reports the result of a sync to the transport library. The caller must not hold a lock.
    void SyncDone(SyncStatus status, DpSyncData* data, const SyncResult& result);

    const std::string _name = "SnapshotServiceDltTransport";
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Hostsvc::DelayedWork _retry{10s};
    Welmo::System::MutexValue _lock;
    DpTransport* _handle GUARDED_BY(_lock) = nullptr;
    /// Keeps this object alive while the transport library uses it.
    Welmo::Ref<SnapSvcDltTransport> _registered GUARDED_BY(_lock);
    bool _creationInProgress GUARDED_BY(_lock) = false;
    bool _isStopped GUARDED_BY(_lock) = false;
    std::map<std::string, std::shared_ptr<SyncOp>> _syncOps GUARDED_BY(_lock);  // running syncs, by snapshot id
};

}  // namespace PexaService
