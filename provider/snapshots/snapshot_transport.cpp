#include "provider/snapshots/snapshot_transport.h"

#include <utility>

#include "platform/kernel_control/switches.h"
#include "platform/runtime/on_exit.h"
#include "provider/util/deferred_work.h"
#include "types/kor/pexa/cluster_settings.h"

namespace PexaService {

using Welmo::Ref;
using Welmo::System::ScopedLock;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

constexpr int kCreateRetries = 180;

const char* SyncStatusToString(SyncStatus status) {
    switch (status) {
        case SyncStatus::Success:
            return "Sync operation succeeded";
        case SyncStatus::Cancelled:
            return "Sync operation was cancelled from transport library.";
        case SyncStatus::Failed:
            return "Sync operation failed with an error.";
    }
    return "Unknown error";
}

const char* CancelTypeToString(uint32_t type) {
    constexpr const char* kTexts[] = {"canceled, full sync required", "canceled, snapshot not valid",
                                      "canceled, operation can be resumed"};
    return type < std::size(kTexts) ? kTexts[type] : "invalid";
}

std::string GetSnapId(DpSyncData* data) {
    const DpUuid uuid = DpTransport_GetSyncSnapshotId(data);
    if (uuid == DpUuid{}) return "nil";
    char text[kDpUuidTextSize];
    DpUuid_ToString(&uuid, text, sizeof(text));
    return text;
}

/// Converts the result of a sync for the transport library. Returns null if the result is empty or there isn't enough
/// memory. The library accepts null, and still gets the sync's status.
DpMetadata* MakeMetadata(const SyncResult& result) {
    DpMetadata* metadata = result.empty() ? nullptr : DpTransport_CreateMetadata();
    if (metadata == nullptr) return nullptr;
    for (const auto& [key, value] : result) DpTransport_AddMetadataItem(metadata, key.c_str(), value.c_str());
    return metadata;
}

}  // namespace

void SnapSvcDltTransport::StartLocked() {
    const auto& cluster = _kernel->GetInfoCluster();
    const bool isWanted = cluster.IsPexaKrennEnabled(true) ||
                          (PexaUtil::IsPexaDP2FssEnabled() && cluster.GetModeConfig() == Kor::Pexa::MODE_MODE_COMPUTE);
    if (isWanted && _kernel->GetSnapService()) Create();
}

void SnapSvcDltTransport::Stop() {
    std::map<std::string, std::shared_ptr<SyncOp>> running;
    {
        const ScopedLock guard(_lock);
        _isStopped = true;
        running = _syncOps;
    }
    _retry.Stop();
    for (const auto& [snapId, op] : running) op->Cancel();
}

void SnapSvcDltTransport::Create() {
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<SnapSvcDltTransport>(this)] { self->BeginCreation(); });
}

void SnapSvcDltTransport::BeginCreation() {
    {
        const ScopedLock guard(_lock);
        if (_handle != nullptr) return;
        if (std::exchange(_creationInProgress, true)) {
            _logger->Log(Welmo::LEVEL_ERROR, "%1", "Another Dlt transport creation operation already in progress");
            return;
        }
    }
    TryCreation(1);
}

void SnapSvcDltTransport::TryCreation(int iteration) {
    static constexpr DpTransportCallbacks kCallbacks = {
        .connected = [](void*) {},
        .disconnected = nullptr,
        .idle = nullptr,
        .syncStart =
            [](void* context, DpSyncData* data, const DpTransportSyncSpec& spec) {
                static_cast<SnapSvcDltTransport*>(context)->SyncStart(data, spec);
            },
        .syncCancel = [](void* context, DpSyncData* data, uint32_t cancelType) -> int32_t {
            static_cast<SnapSvcDltTransport*>(context)->SyncCancel(data, cancelType);
            return 0;
        }};

    Welmo::OnExit end([&] {
        const ScopedLock guard(_lock);
        _creationInProgress = false;
    });
    DpTransport* handle = nullptr;
    const DpStatus status = DpTransport_Create(&kCallbacks, _name.c_str(), this, 0, 0, 1, &handle);
    if (status == DP_OK) {
        _logger->Log(Welmo::LEVEL_INFO, "Transport API handle created successfully with status %1", int32_t{status});
        const ScopedLock guard(_lock);
        _handle = handle;
        _registered = this;
        return;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Retrying to create transport API handle, iteration: %1, status: %2", iteration,
                 int32_t{status});
    if (iteration == kCreateRetries) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to register transport API handle after %1 iterations", iteration);
    } else if (_retry.Request(
                   [self = Ref<SnapSvcDltTransport>(this), iteration] { self->TryCreation(iteration + 1); })) {
        end.Dismiss();
    }
}

void SnapSvcDltTransport::SyncStart(DpSyncData* data, const DpTransportSyncSpec& spec) {
    _logger->Log(Welmo::LEVEL_INFO, "Starting sync operation for metadata files");
    if (spec.syncType != DP_SYNC_DELTA) {
        _logger->Log(Welmo::LEVEL_INFO, "Skipping full sync operation");
        return SyncDone(SyncStatus::Success, data, {{"successFullSync", ""}});
    }
    std::string snapId;
    try {
        snapId = GetSnapId(data);
        StartDeltaSync(snapId, data, spec);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to start the delta sync operation for snapId %1: %2", snapId, e);
        SyncDone(SyncStatus::Failed, data, {{snapId, "failSync"}});
    }
}

void SnapSvcDltTransport::StartDeltaSync(const std::string& snapId, DpSyncData* data, const DpTransportSyncSpec& spec) {
    const auto op = std::make_shared<SyncOp>(snapId, data, &spec, _logger);
    DpTransport_SetSyncConsumerData(data, op.get());
    {
        const ScopedLock guard(_lock);
        if (_isStopped) throw Welmo::Exception("The daemon is shutting down");
        if (!_syncOps.try_emplace(snapId, op).second) throw Welmo::Exception("The sync is already running");
    }
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<SnapSvcDltTransport>(this), op, data] {
        op->RunSync(
            [self, data](SyncStatus status, const SyncResult& result) { self->SyncDone(status, data, result); });
    });
}

void SnapSvcDltTransport::SyncCancel(DpSyncData* data, uint32_t cancelType) {
    const std::string snapId = GetSnapId(data);
    _logger->Log(Welmo::LEVEL_INFO, "Snapshot sync operation canceled for snapshot id %1, cancel types %2", snapId,
                 CancelTypeToString(cancelType));
    const void* consumerData = DpTransport_GetSyncConsumerData(data);
    std::shared_ptr<SyncOp> op;
    {
        const ScopedLock guard(_lock);
        const auto found = _syncOps.find(snapId);
        if (found != _syncOps.end() && found->second.get() == consumerData) op = found->second;
    }
    if (op) return op->Cancel();
    _logger->Log(Welmo::LEVEL_WARNING, "Snapshot sync operation already canceled for '%1', ignoring", snapId);
}

void SnapSvcDltTransport::SyncDone(SyncStatus status, DpSyncData* data, const SyncResult& result) {
    _logger->Log(Welmo::LEVEL_INFO, "SyncDone called");
    const std::string snapId = GetSnapId(data);
    {
        const ScopedLock guard(_lock);
        std::erase_if(_syncOps, [&](const auto& known) { return known.second->GetData() == data; });
    }
    DpTransport_SetSyncConsumerData(data, nullptr);
    DpTransport_SyncComplete(data, static_cast<uint32_t>(status), MakeMetadata(result));
    _logger->Log(Welmo::LEVEL_INFO, "Snapshot sync operation for snapId %1 completes with status %2", snapId,
                 SyncStatusToString(status));
}

}  // namespace PexaService
