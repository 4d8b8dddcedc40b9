// Makes this host a consumer of replicated snapshots: their machines' metadata files are brought here.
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

/// Begins with the daemon where the snapshot service is on. Once registered, the transport library may call it as long
/// as the process lives, so it stays then.
class SnapSvcDltTransport : public Hostsvc::Component {
public:
    SnapSvcDltTransport(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                        const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    void StartLocked() override;
    void Stop() override;

    /// Registers with the library, on another thread, unless it is. What fails is tried again every 10 s, for half an
    /// hour.
    void Create();

private:
    void BeginCreation();
    void TryCreation(int iteration);

    void SyncStart(DpSyncData* data, const DpTransportSyncSpec& spec);
    void StartDeltaSync(const std::string& snapId, DpSyncData* data, const DpTransportSyncSpec& spec);
    void SyncCancel(DpSyncData* data, uint32_t cancelType);
    /// Tells the library how the sync has ended. Hold no lock.
    void SyncDone(SyncStatus status, DpSyncData* data, const SyncResult& result);

    const std::string _name = "SnapshotServiceDltTransport";
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Hostsvc::DelayedWork _retry{10s};
    Welmo::System::MutexValue _lock;
    DpTransport* _handle GUARDED_BY(_lock) = nullptr;
    Welmo::Ref<SnapSvcDltTransport> _registered GUARDED_BY(_lock);  // itself, for the library
    bool _creationInProgress GUARDED_BY(_lock) = false;
    bool _isStopped GUARDED_BY(_lock) = false;
    std::map<std::string, std::shared_ptr<SyncOp>> _syncOps GUARDED_BY(_lock);  // by snapshot id
};

}  // namespace PexaService
