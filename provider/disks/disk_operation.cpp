#include "provider/disks/disk_operation.h"

#include "platform/base_types/faults.h"
#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/decommission.h"
#include "platform/object_framework/base_faults.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/agent_connection/task_progress.h"
#include "provider/disks/decommission_fault.h"
#include "provider/util/deferred_work.h"
#include "types/directory/payload_records.h"

namespace Hostsvc {

using Ardel::MethodFault;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Kor::Pexa::Host::DecommissionMode;
using Welmo::Ref;
using Welmo::Service::Logger;
using Welmo::System::ScopedLock;

namespace {

constexpr int kRetrySeconds = 30;
// The kernel is still carrying out a cancel.
constexpr std::uint32_t kCancelling = 9;
constexpr std::uint32_t kCleaningUp = 10;

}  // namespace

std::string GetDataEvacuationMode(const Kor::Host::MaintenanceSpec* specification) {
    if (specification == nullptr || !specification->pexaMode) return "NoAction";
    const std::string& action = specification->pexaMode->objectAction;
    if (action == DecommissionMode::OBJECTACTION_NOACTION) return "NoAction";
    if (action == DecommissionMode::OBJECTACTION_ENSUREOBJECTACCESSIBILITY) return "EnsureObjectAccessibility";
    if (action == DecommissionMode::OBJECTACTION_EVACUATEALLDATA) return "EvacuateAllData";
    Ardel::ThrowInvalidArgument("objectAction");
}

/// Why the operation must stop. It outlives the operation, because cancels and time-outs may come late; then they find
/// that it has ended.
class DiskOperation::StopRecord : public Welmo::ObjectImpl {
public:
    explicit StopRecord(const Ref<Logger>& logger) : _logger(logger) {}

    void Cancel() {
        if (!Store(new Ardel::Fault::RequestCanceled)) return;
        _logger->Log(Welmo::LEVEL_WARNING, "Cancelling in-progress disk decommissing operation");
        _logger->Log(Welmo::LEVEL_INFO, "No disk decommission operation found Skipping QUILM stop handler");
    }
    void TimeOut() {
        if (!Store(new Kor::Fault::Timedout)) return;
        _logger->Log(Welmo::LEVEL_INFO, "No disk decommission operation found.  Skipping QUILM stop handler");
    }
    void Check() const {
        Ref<MethodFault> fault;
        {
            const ScopedLock guard(_lock);
            fault = _fault;
        }
        if (fault) fault->Raise();
    }
    void End() {
        const ScopedLock guard(_lock);
        _ended = true;
    }

private:
    /// False when the operation has ended, or has been stopped already: the first reason counts.
    bool Store(MethodFault* newFault) {
        const Ref<MethodFault> fault(newFault);
        const ScopedLock guard(_lock);
        if (_ended || _fault) return false;
        _fault = fault;
        return true;
    }

    const Ref<Logger> _logger;
    mutable Welmo::System::MutexValue _lock;
    Ref<MethodFault> _fault GUARDED_BY(_lock);
    bool _ended GUARDED_BY(_lock) = false;
};

DiskOperation::DiskOperation(const Ref<DecommissionFlag>& flag, Kor::Task* task, const Ref<Logger>& logger)
    : _flag(flag), _task(task), _logger(logger), _stop(new StopRecord(logger)) {
    const ProviderGuard guard(_flag->lock);
    if (_flag->isSet) {
        _logger->Log(Welmo::LEVEL_ERROR, "Decom flag: another decommission operation already in progress");
        Ref<MethodFault> fault;
        MakeDecommissionFault(KELM_ALREADY_IN_PROGRESS, fault);
        fault->Raise();
    }
    _flag->isSet = true;
}

DiskOperation::~DiskOperation() {
    _stop->End();
    if (_timeout) _timeout->Cancel();
    const ProviderGuard guard(_flag->lock);
    _flag->isSet = false;
}

void DiskOperation::StopWithin(int timeoutSeconds) {
    if (_task) StopUponCancel();
    if (timeoutSeconds <= 0) return;
    Pexa::PyPexaCommonUtil::ScheduleTimerWrapper([stop = _stop] { stop->TimeOut(); },
                                                 timeoutSeconds * std::int64_t{1'000'000}, _timeout);
}

void DiskOperation::StopUponCancel() {
    Pexa::PyPexaMOProviderUtil::RegisterTaskChangeListener(
        _task.Get(), [stop = _stop](Kor::Task*, const std::string&) { stop->Cancel(); });
    // The listener hears of a cancel that came before it only later, and by then the first disk could be gone.
    Ref<Kor::TaskInfo> info;
    _task->GetInfo(info);
    if (info->cancelled) _stop->Cancel();
}

/// By setting the same progress again.
void DiskOperation::ShowThatItIsAlive() const {
    Ref<Kor::TaskInfo> info;
    _task->GetInfo(info);
    _task->SetProgress(info->progress.GetValueOr(0));
}

void DiskOperation::CheckStopped() const { _stop->Check(); }

Pexasvc::OperationItem DiskOperation::MakeItem(std::size_t count, std::uint32_t index) const {
    return {GetTaskText(_task.Get()), static_cast<std::uint32_t>(count), index, [stop = _stop] { stop->Check(); }};
}

void DiskOperation::WaitForEarlierCancel() const {
    QuilmDecomStateEntry entry{};
    while (PexaUtil::FindDiskDecommEntryWithoutUuid(entry, true)) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Disk decommission state: %1", entry.decomState);
        if (entry.decomState != kCancelling && entry.decomState != kCleaningUp) return;
        CheckStopped();
        _logger->Log(Welmo::LEVEL_INFO, "Decommission cancel is ongoing, retry after %1 seconds", kRetrySeconds);
        if (_task) ShowThatItIsAlive();
        if (!Welmo::Clock::Sleep(kRetrySeconds * std::int64_t{1'000'000})) {
            Ref<MethodFault>(new Ardel::Fault::RequestCanceled)->Raise();  // the daemon stops
        }
    }
}

}  // namespace Hostsvc
