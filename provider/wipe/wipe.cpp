#include "provider/wipe/wipe.h"

#include <algorithm>

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "provider/agent_connection/task_end.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/disk_faults.h"
#include "provider/util/deferred_work.h"
#include "provider/wipe/wipe_task.h"

namespace Hostsvc {

using namespace HostCtl::Storage::Lun;
using Ardel::MethodFault;
using HostCtl::Pexa::WipeDiskState;
using Kor::Pexa::Host::AbortWipeDiskStatus;
using Kor::Pexa::Host::WipeDiskStatus;
using Welmo::Ref;
using Welmo::System::ScopedLock;
namespace DiskLunApi = KelmCtl::Storage::DiskLunApi;
namespace TaskUtil = Pexa::PyPexaMOProviderUtil;

namespace {

/// A disk may be missing for this time, in microseconds, before its wipe counts as failed.
constexpr std::int64_t kMaxAbsence = 60'000'000;

Ref<Ardel::LocalizableMessage> MakeWipeDiskMessage(const std::string& disk, const std::string& key) {
    return Pexasvc::MakePexaMessage(kWipeKeyPrefix + key, {{"disk", disk}});
}

Ref<Ardel::DataArray<Ardel::LocalizableMessage>> MakeWipeDiskMessageArray(const std::string& disk,
                                                                          const std::string& key) {
    const Ref<Ardel::DataArray<Ardel::LocalizableMessage>> messages(new Ardel::DataArray<Ardel::LocalizableMessage>);
    messages->push_back(MakeWipeDiskMessage(disk, key));
    return messages;
}

Ref<MethodFault> MakeCancelFault() { return Pexasvc::MakePexaMessageFault(std::string(kWipeKeyPrefix) + "cancel"); }

}  // namespace

/// Changes to a task. They are collected while the wipe lock is held, and sent after it is released.
struct DiskWipes::TaskUpdate {
    Ref<Kor::Task> task{};
    int progress = 0;
    bool isOver = false;
    Ref<Ardel::Any> result{};
    Ref<MethodFault> fault{};
};

DiskWipes::DiskWipes(const Ref<KelmCtl::Pexa::PexaInfo>& kernel, DisksCheck checkNotReserved, bool isDaemon,
                     const Ref<Welmo::Service::Logger>& logger)
    : _kernel(kernel), _checkNotReserved(std::move(checkNotReserved)), _isDaemon(isDaemon), _logger(logger) {}

DiskWipes::~DiskWipes() = default;

void DiskWipes::StartLocked() {
    if (_isDaemon) Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<DiskWipes>(this)] { self->Restore(); });
}

void DiskWipes::Stop() {
    _restore.Stop();
    _monitor.Stop();
    const ScopedLock guard(_wipeLock);
    _isStopped = true;
    _wipesChecked->Broadcast();
}

void DiskWipes::Restore() {
    try {
        const ScopedLock guard(_wipeLock);
        RestoreLocked();
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to restore the wipe records: %1", e);
        _restore.Request([self = Ref<DiskWipes>(this)] { self->Restore(); });
    }
}

void DiskWipes::RestoreLocked() {
    if (!_isDaemon) return _records.Restore(true);
    if (_records.IsRestored()) return;
    _records.Restore(false);
    const std::vector<Record> wiping = _records.ListWiping();
    _logger->Log(Welmo::LEVEL_INFO, "%1 Restored %2 disks %3 wiping", "Restore", _records.GetCount(), wiping.size());
    if (wiping.empty()) return;
    const Ref<WipeDiskTask> wipe(new WipeDiskTask(nullptr, wiping.size()));
    wipe->records = wiping;
    // The kernel erases disks only while the process that requested it is running. That process has exited, so the
    // kernel hasn't finished any of these disks.
    wipe->erasedByKernel.emplace();
    StartMonitoring(wipe);
    _logger->Log(Welmo::LEVEL_INFO, "Created dummy wipe disk task to track wiping disk status");
}

void DiskWipes::StartMonitoring(const Ref<WipeDiskTask>& wipe) {
    _wipeTasks.push_back(wipe);
    _monitor.Request([self = Ref<DiskWipes>(this)] { self->MonitorWipeDiskTask(); });
}

void DiskWipes::Confirm(WipeDiskTask& wipe, size_t index) {
    wipe.begun.insert(index);
    try {
        _records.Confirm(wipe.records[index]);
    } catch (const std::exception& e) {  // the next check of this wipe tries again
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to record the start of a wipe: %1", e);
    }
}

void DiskWipes::End(const Record& record, WipeDiskState state) const {
    try {
        _records.End(record, state);
    } catch (const std::exception& e) {  // the next check of this wipe tries again
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to record the end of a wipe: %1", e);
    }
}

// ---- Starting wipes

void DiskWipes::SendRequests(const std::vector<std::string>& disks, WipeDiskTask& wipe) {
    for (const std::string& disk : disks) {
        if (*wipe.isCanceled) MakeCancelFault()->Raise();
        const Record record = _records.AddOrUpdateWipeDiskInfo(disk, true);
        wipe.records.push_back(record);
        if (*wipe.isCanceled) {  // storing the record may have taken a while
            End(record, WipeDiskState::Failure);
            MakeCancelFault()->Raise();
        }
        const LunSanitizeReturnStatus status = DiskLunApi::IssueSanitizeRequest(disk);
        if (status == SANITIZE_SUCCESS) {
            Confirm(wipe, wipe.records.size() - 1);
            continue;
        }
        _logger->Log(Welmo::LEVEL_ERROR, "Exception happened while running %1: %2 status %3",
                     wipe.task ? "WipeDisk" : "WipeStoragePoolDisks", disk, static_cast<int>(status));
        End(record, WipeDiskState::Failure);
        ThrowWipeDiskFault(*_logger, disk, "sanitizeFail");
    }
}

void DiskWipes::IssueWipeDisk(const Names& disks, Kor::Task* task) {
    if (task == nullptr) Ardel::ThrowInvalidArgument("task");
    const std::vector<std::string> names = GetDistinct<std::vector<std::string>>(disks, {});
    const Ref<WipeDiskTask> wipe(new WipeDiskTask(task, names.size()));
    Ref<MethodFault> fault;
    try {
        return StartWipe(names, wipe);
    } catch (const MethodFault::Exception& e) {
        fault = e.GetFault();
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Exception happened while running WipeDisk: %1", e);
        fault = Ardel::MakeSystemError(e.what());
    }
    bool isTaskEnded = false;
    {
        const ScopedLock guard(_wipeLock);
        wipe->isPreparing = false;  // disks that have already started are still monitored
        isTaskEnded = std::exchange(wipe->isTaskEnded, true);
    }
    if (!isTaskEnded) UpdateTask({.task = task, .progress = 100, .isOver = true, .fault = fault});
    fault->Raise();
}

void DiskWipes::StartWipe(const std::vector<std::string>& names, const Ref<WipeDiskTask>& wipe) {
    {
        const ScopedLock guard(_wipeLock);
        RestoreLocked();
        wipe->isPreparing = true;
        StartMonitoring(wipe);  // from now on, WipeDiskCancelCallback() finds this wipe
    }
    TaskUtil::RegisterTaskChangeListener(wipe->task.Get(), [self = Ref<DiskWipes>(this), isCanceled = wipe->isCanceled](
                                                               Kor::Task* task, const std::string&) {
        *isCanceled = true;
        self->WipeDiskCancelCallback(task);
    });
    Ref<Kor::TaskInfo> info;
    wipe->task->GetInfo(info);

    const ScopedLock guard(_wipeLock);
    if ((info && info->cancelled) || wipe->isTaskEnded) MakeCancelFault()->Raise();
    WipeChecks checks(*_kernel, names);
    for (const std::string& disk : names) {
        if (const auto* rule = checks.FindObstacle(disk, WipeChecks::Purpose::Wipe)) {
            ThrowWipeDiskFault(*_logger, disk, rule->key);
        }
    }
    _checkNotReserved(names);
    SendRequests(names, *wipe);
    wipe->isPreparing = false;
}

void DiskWipes::RequireRecords() {
    if (_records.IsRestored()) return;
    const ScopedLock guard(_wipeLock);
    RestoreLocked();
}

std::string DiskWipes::GetLastStart(const std::string& disk) {
    RequireRecords();
    const std::optional<WipeDiskInfoCache::Info> info = _records.Find(disk);
    return info ? info->startTime : "";
}

void DiskWipes::CheckNotWiping(const std::vector<std::string>& disks) {
    RequireRecords();
    for (const std::string& disk : disks) {
        const std::optional<WipeDiskInfoCache::Info> info = _records.Find(disk);
        if (info && info->state == WipeDiskState::Wiping) ThrowWipeDiskFault(*_logger, disk, "precheck.wiping");
    }
}

// ---- Monitoring wipes

void DiskWipes::MonitorWipeDiskTask() {
    std::vector<TaskUpdate> updates;
    {
        const ScopedLock guard(_wipeLock);
        std::erase_if(_wipeTasks, [&](const Ref<WipeDiskTask>& wipe) NO_THREAD_SAFETY_ANALYSIS {
            const bool isOver = CheckWipeDiskTaskProgress(*wipe, updates.emplace_back());
            wipe->isOver = isOver;
            return isOver;
        });
        _wipesChecked->Broadcast();
    }
    for (const TaskUpdate& update : updates) UpdateTask(update);
    const ScopedLock guard(_wipeLock);
    if (_wipeTasks.empty()) return;
    _monitor.Request([self = Ref<DiskWipes>(this)] { self->MonitorWipeDiskTask(); });
}

void DiskWipes::UpdateDiskRecord(WipeDiskTask& wipe, size_t index) {
    const Record& record = wipe.records[index];
    const WipeDiskInfoCache::Info info = _records.Get(record);
    if (info.state != WipeDiskState::Wiping) return;
    if (!info.isSanitize) {
        if (!wipe.erasedByKernel) return;
        const bool isErased = wipe.erasedByKernel->contains(info.diskName);
        return End(record, isErased ? WipeDiskState::Success : WipeDiskState::Failure);
    }
    LunSanitizeProgress progress;
    const LunSanitizeReturnStatus status = DiskLunApi::GetSanitizeProgress(info.diskName, progress);
    const std::int64_t now = Welmo::Clock::MonotonicMicros();
    if (status != SANITIZE_NO_DISK) {
        wipe.missingSince.erase(index);
    } else if (now - wipe.missingSince.emplace(index, now).first->second < kMaxAbsence) {
        return;  // the disk continues to erase itself when it is back
    }
    switch (status) {
        case SANITIZE_IN_PROGRESS:
            Confirm(wipe, index);
            _records.SetProgress(record, progress.percentage, progress.estimatedTime);
            wipe.progress.UpdateWholeProgress(index, progress.percentage);
            return;
        case SANITIZE_SUCCESS:
            if (wipe.begun.contains(index) || WipeDiskInfoCache::IsConfirmed(info)) {
                return End(record, WipeDiskState::Success);
            }
            _logger->Log(Welmo::LEVEL_ERROR, "The wipe of %1 counts as failed because it may never have begun",
                         info.diskName);
            return End(record, WipeDiskState::Failure);
        case SANITIZE_NOT_IN_PROGRESS:
        case SANITIZE_NO_DISK:
            _logger->Log(Welmo::LEVEL_ERROR, "GetSanitizeProgress %1 returns unexpected status %2", info.diskName,
                         DiskLunApi::LunSanitizeReturnStatusToString(status));
            [[fallthrough]];
        case SANITIZE_BUSY:
        case SANITIZE_FAILED:
            return End(record, WipeDiskState::Failure);
        default:
            return;  // the next check asks the disk again
    }
}

bool DiskWipes::CheckWipeDiskTaskProgress(WipeDiskTask& wipe, TaskUpdate& update) {
    const Ref<Names> erased(new Names);
    const Ref<Kor::Fault::PexaFault> fault(new Kor::Fault::PexaFault);
    fault->faultMessages = new Ardel::DataArray<Ardel::LocalizableMessage>;
    size_t finished = 0;
    bool hasFailed = wipe.isTaskEnded;  // the task ended early because a disk refused or a client canceled it
    for (size_t i = 0; i < wipe.records.size(); ++i) {
        try {
            UpdateDiskRecord(wipe, i);
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to check the progress of a wipe: %1", e);
        }
        const WipeDiskInfoCache::Info info = _records.Get(wipe.records[i]);
        if (info.isSanitize) erased->push_back(info.diskName);
        if (info.state == WipeDiskState::Wiping) continue;
        ++finished;
        wipe.progress.UpdateWholeProgress(i, 100);
        const bool isFailure = info.state == WipeDiskState::Failure;
        hasFailed = hasFailed || isFailure;
        fault->faultMessages->push_back(
            MakeWipeDiskMessage(info.diskName, isFailure ? "sanitizeFail" : "sanitizeSuccess"));
    }
    if (!wipe.isTaskEnded) update.task = wipe.task;
    update.progress = wipe.progress.GetWholePercent();
    if (wipe.isPreparing || finished < wipe.records.size()) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "task %1 progress %2", wipe.GetKey(), update.progress);
        return false;
    }
    update.isOver = wipe.isTaskEnded = true;
    if (hasFailed) {
        update.fault = fault;
        _logger->Log(Welmo::LEVEL_ERROR, "task %1 finished with error", wipe.GetKey());
    } else {
        update.result = erased;
        _logger->Log(Welmo::LEVEL_INFO, "task %1 finished with success", wipe.GetKey());
    }
    return true;
}

void DiskWipes::UpdateTask(const TaskUpdate& update) const {
    if (!update.task) return;
    try {
        update.task->SetProgress(update.isOver ? 100 : update.progress);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
    }
    if (update.isOver) TaskUtil::EndTask(*_logger, update.task.Get(), update.result.Get(), update.fault.Get());
}

// ---- Stopping wipes

Ref<AbortWipeDiskStatus> DiskWipes::Abort(const std::string& disk) const {
    LunSanitizeReturnStatus status = SANITIZE_FAILED;
    try {
        status = DiskLunApi::AbortSanitize(disk);
        _logger->Log(Welmo::LEVEL_INFO, "%1 DiskLunApi::AbortSanitize %2 %3", "AbortWipeDisk", disk,
                     DiskLunApi::LunSanitizeReturnStatusToString(status));
    } catch (const std::exception& e) {  // continue with the other disks
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to abort the wipe of %1: %2", disk, e);
    }
    const Ref<AbortWipeDiskStatus> answer(new AbortWipeDiskStatus);
    answer->disk = disk;
    answer->success = status == SANITIZE_SUCCESS;
    if (answer->success) return answer;
    answer->reason = MakeWipeDiskMessageArray(disk, status == SANITIZE_NO_DISK           ? "abort.notFound"
                                                    : status == SANITIZE_NOT_IN_PROGRESS ? "abort.notInProgress"
                                                    : status == SANITIZE_NOT_SUPPORTED   ? "abort.notSupported"
                                                                                         : "abort.fail");
    return answer;
}

Ref<DiskWipes::AbortStatuses> DiskWipes::AbortWipeDisk(const Names& disks) {
    const Ref<AbortStatuses> statuses(new AbortStatuses);
    for (const std::string& disk : disks) statuses->push_back(Abort(disk));
    return statuses;
}

void DiskWipes::WipeDiskCancelCallback(Kor::Task* task) {
    const std::string id = task->_GetRef()->GetId();
    _logger->Log(Welmo::LEVEL_INFO, "Wipe disk task %1 cancelled...", id);
    const Ref<MethodFault> fault = MakeCancelFault();
    {
        const ScopedLock guard(_wipeLock);
        for (const Ref<WipeDiskTask>& wipe : _wipeTasks) {
            if (!wipe->task || wipe->GetKey() != id) continue;
            wipe->isTaskEnded = true;
            _logger->Log(Welmo::LEVEL_INFO, "Abort wipe disks...");
            for (const Record& record : wipe->records) {
                const WipeDiskInfoCache::Info info = _records.Get(record);
                if (info.state != WipeDiskState::Wiping) continue;
                const Ref<AbortWipeDiskStatus> status = Abort(info.diskName);
                if (!status->success) fault->faultMessages->push_back((*status->reason)[0]);
            }
        }
    }
    TaskUtil::EndTask(*_logger, task, nullptr, fault.Get());
}

// ---- Status of wipes

Ref<DiskWipes::Statuses> DiskWipes::QueryWipeDiskStatus(const Names& disks) {
    if (!_isDaemon || !_records.IsRestored()) {
        const ScopedLock guard(_wipeLock);
        RestoreLocked();
    }
    const Ref<Statuses> statuses(new Statuses);
    WipeChecks checks(*_kernel, disks);
    for (const std::string& disk : disks) {
        const WipeChecks::Rule* obstacle = checks.FindObstacle(disk, WipeChecks::Purpose::Status);
        const WipeChecks::ShownState shown = obstacle != nullptr ? obstacle->state : WipeChecks::ShownState::Recorded;
        if (shown == WipeChecks::ShownState::Fault) ThrowWipeDiskFault(*_logger, disk, obstacle->key);
        const Ref<WipeDiskStatus> status(new WipeDiskStatus);
        statuses->push_back(status);
        status->disk = disk;
        status->eligible = obstacle != nullptr ? "No" : checks.GetSupport() == SUPPORT_UNDETERMINED ? "Unknown" : "Yes";
        if (obstacle != nullptr) status->ineligibleReason = MakeWipeDiskMessageArray(disk, obstacle->key);
        // Disks that are in use or can't be erased have no state, even if there is a record of an earlier wipe.
        if (shown == WipeChecks::ShownState::None) continue;
        const std::optional<WipeDiskInfoCache::Info> info = _records.Find(disk);
        // A recorded success is only shown as long as the disk contains no new data.
        if (!info || (info->state == WipeDiskState::Success && !IsErased(disk))) continue;
        status->wipeStartTime = Welmo::System::DateTime(info->startTime);
        if (info->state == WipeDiskState::Wiping) {
            status->wipeState = std::string("Wiping");
            status->percentageCompleted = int{info->percentage};
            status->estimatedTime = long{info->estimatedTime};
        } else {
            status->wipeState = std::string(info->state == WipeDiskState::Success ? "Success" : "Failure");
            status->wipeCompleteTime = Welmo::System::DateTime(info->completionTime);
        }
    }
    _logger->Log(Welmo::LEVEL_INFO, "%1 wipeDisksStatus.size %2", "QueryWipeDiskStatus", statuses->size());
    return statuses;
}

}  // namespace Hostsvc
