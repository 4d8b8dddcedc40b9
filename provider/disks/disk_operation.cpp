#include "provider/disks/disk_operation.h"

#include "platform/base_types/faults.h"
#include "platform/base_types/pexa_configuration.h"
#include "platform/directory/payload_records.h"
#include "platform/kernel_control/decommission.h"
#include "platform/object_framework/base_faults.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/agent_connection/task_progress.h"
#include "provider/backend/decommission_fault.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

using Ardel::MethodFault;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Kor::Pexa::Host::DecommissionMode;
using Welmo::Ref;
using Welmo::Service::Logger;

namespace {

constexpr int kRetrySeconds = 30;
constexpr const char* kNoAction = "NoAction";

}  // namespace

std::string GetDataEvacuationMode(const Kor::Host::MaintenanceSpec* specification) {
    if (specification == nullptr || !specification->pexaMode) return kNoAction;
    const std::string& action = specification->pexaMode->objectAction;
    if (action == DecommissionMode::OBJECTACTION_NOACTION) return kNoAction;
    if (action == DecommissionMode::OBJECTACTION_ENSUREOBJECTACCESSIBILITY) return "EnsureObjectAccessibility";
    if (action == DecommissionMode::OBJECTACTION_EVACUATEALLDATA) return "EvacuateAllData";
    Ardel::ThrowInvalidArgument("objectAction");
}

DiskOperation::DiskOperation(const Ref<DiskDecommission>& decommission, const std::string& mode,
                             const RequestCluster& cluster, Kor::Task* task, const Ref<Logger>& logger)
    : _decommission(decommission),
      _movesData(mode != kNoAction),
      _cluster(cluster),
      _task(task),
      _logger(logger),
      _evacuation(new DiskEvacuation(logger)) {
    _decommission->Begin(_evacuation);
}

DiskOperation::~DiskOperation() {
    if (_timeout) _timeout->Cancel();
    _decommission->End(_evacuation->End());
}

void DiskOperation::StopWithin(int timeoutSeconds) {
    if (_task) StopUponCancel();
    if (timeoutSeconds <= 0) return;
    Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(
        [evacuation = _evacuation] { evacuation->StopDiskDecommissionOnTimeout(); },
        std::chrono::seconds(timeoutSeconds), _timeout);
}

void DiskOperation::StopUponCancel() {
    Pexa::PyPexaMOProviderUtil::RegisterTaskChangeListener(
        _task.Get(),
        [evacuation = _evacuation](Kor::Task*, const std::string&) { evacuation->CancelDiskDecommission(); });
    // If the task was canceled before the listener was registered, the listener is notified late. The first disk could
    // already be removed by then, so check the task now.
    Ref<Kor::TaskInfo> info;
    _task->GetInfo(info);
    if (info && info->cancelled) _evacuation->CancelDiskDecommission();
}

/// Shows that the task is still active, by setting its current progress again.
void DiskOperation::KeepTaskAlive() const {
    try {
        Ref<Kor::TaskInfo> info;
        _task->GetInfo(info);
        if (info) _task->SetProgress(info->progress.GetValueOr(0));
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
    }
}

void DiskOperation::CheckStopped() const {
    if (const Ref<MethodFault> reason = _evacuation->GetReason()) reason->Raise();
}

Pexasvc::OperationItem DiskOperation::MakeItem(std::size_t count, std::uint32_t index) const {
    return {GetTaskText(_task.Get()), static_cast<std::uint32_t>(count), index,
            [evacuation = _evacuation, movesData = _movesData, cluster = _cluster](const std::string& disk) {
                std::string obstacle = movesData ? cluster.FindObstacle() : "";
                if (obstacle.empty()) evacuation->BeginDisk(disk);
                return obstacle;
            },
            [evacuation = _evacuation] { evacuation->EndDisk(); }};
}

Ref<MethodFault> DiskOperation::GetFault(const Ref<MethodFault>& itemFault) const {
    const Ref<MethodFault> reason = _evacuation->GetReason();
    return itemFault && reason ? reason : itemFault;
}

void DiskOperation::WaitForEarlierCancel() const {
    QuilmDecomStateEntry entry{};
    while (PexaUtil::FindDiskDecommEntryWithoutUuid(entry, true)) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Disk decommission state: %1", entry.decomState);
        if (!IsCanceling(entry.decomState)) return;
        CheckStopped();
        _logger->Log(Welmo::LEVEL_INFO, "Decommission cancel is ongoing, retry after %1 seconds", kRetrySeconds);
        if (_task) KeepTaskAlive();
        if (!_evacuation->Sleep(kRetrySeconds * std::int64_t{1'000'000})) {
            Ref<MethodFault>(new Ardel::Fault::RequestCanceled)->Raise();  // the daemon is shutting down
        }
    }
}

}  // namespace Hostsvc
