#include "provider/disks/disk_decommission.h"

#include "platform/base_types/faults.h"
#include "platform/kernel_control/advanced_options.h"
#include "platform/kernel_control/decommission.h"
#include "platform/object_framework/base_faults.h"
#include "provider/backend/decommission_fault.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"

namespace Hostsvc {

using Ardel::MethodFault;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr std::int64_t kSecond = 1'000'000;
constexpr std::int64_t kDefaultAbortWait = 1800;
constexpr std::int64_t kMaxFailedSeconds = 120;
constexpr std::int64_t kMaxCleaningSeconds = 600;
/// The error code of a failed record that can be deleted immediately.
constexpr std::uint32_t kRemovalAllowed = KELM_WAIT_INTERRUPTED;

/// Selects the decommissioning record of one disk, or the records of all disks of this host if `disk` is zero.
QuilmQuery MakeDiskQuery(const PEXAUUID& disk = {}) {
    return disk.IsZero() ? OwnEntries(QUILM_TYPE_DISK_DECOM_STATE) : OwnEntry(QUILM_TYPE_DISK_DECOM_STATE, disk);
}

/// Returns the phase that asks the kernel to cancel an evacuation. This is DECOM_CANCEL_REQUESTED, or DECOM_NONE (the
/// disk isn't being decommissioned) if the cluster's disk format is too old for that phase.
std::uint32_t GetCancelPhase() {
    constexpr std::uint32_t kFirstVersion = 7;
    const bool isKnown = PexaUtil::GetMaxDiskVersionInCluster() >= kFirstVersion ||
                         PexaUtil::GetPexaFormatVersionForCluster() >= kFirstVersion;
    return isKnown ? DECOM_CANCEL_REQUESTED : DECOM_NONE;
}

bool IsMoving(std::uint32_t phase) { return phase != DECOM_FAILED && !IsCanceling(phase); }

std::int64_t ReadAbortWait(const Welmo::Service::Logger& logger) {
    try {
        return KelmCtl::Adv::AdvancedOptionApi::AdvOptGetIntegerValue("PEXA", "PexaDecomAbortWaitTime");
    } catch (const std::exception& e) {
        logger.Log(Welmo::LEVEL_WARNING, "Failed to read advanced setting /PEXA/PexaDecomAbortWaitTime: %1", e);
        return kDefaultAbortWait;
    }
}

}  // namespace

bool DiskEvacuation::Stop(MethodFault* reason) {
    const Ref<MethodFault> fault(reason);
    const ScopedLock guard(_lock);
    if (_hasEnded || _reason) return false;
    _reason = fault;
    CancelAbortTimerLocked();
    _stopped->Broadcast();
    return true;
}

void DiskEvacuation::CancelDiskDecommission() {
    if (!Stop(new Ardel::Fault::RequestCanceled)) return;
    _logger->Log(Welmo::LEVEL_WARNING, "Cancelling in-progress disk decommissing operation");
    if (UpdateDiskDecomEntry()) return;
    _logger->Log(Welmo::LEVEL_INFO, "No disk decommission operation found Skipping QUILM stop handler");
}

void DiskEvacuation::StopDiskDecommissionOnTimeout() { StopOnTimeout(new Kor::Fault::Timedout); }

void DiskEvacuation::StopOnTimeout(MethodFault* reason) {
    if (!Stop(reason) || UpdateDiskDecomEntry()) return;
    _logger->Log(Welmo::LEVEL_INFO, "No disk decommission operation found.  Skipping QUILM stop handler");
}

Ref<MethodFault> DiskEvacuation::GetReason() const {
    const ScopedLock guard(_lock);
    return _reason;
}

bool DiskEvacuation::Sleep(std::int64_t micros) const {
    const std::int64_t end = Welmo::Clock::MonotonicMicros() + micros;
    const ScopedLock guard(_lock);
    return _reason || _stopped->SleepFor(_lock, micros) || Welmo::Clock::MonotonicMicros() >= end;
}

void DiskEvacuation::BeginDisk(const std::string& disk) {
    const ScopedLock guard(_lock);
    if (_reason) _reason->Raise();
    PexaUuidFromText(disk, _disk);
}

void DiskEvacuation::EndDisk() {
    const ScopedLock guard(_lock);
    _disk = {};
    CancelAbortTimerLocked();
}

PEXAUUID DiskEvacuation::End() {
    {
        const ScopedLock guard(_lock);
        _hasEnded = true;
    }
    _retry.Stop();
    const ScopedLock writeGuard(_writeLock);
    if (_canceled.IsZero()) return {};
    // If the kernel had just finished this disk when the request to cancel was written, the request is still there.
    // Delete it, because it would stop the next evacuation of this disk.
    try {
        bool isLeft = false;
        const auto compare = [&, phase = _phase](const QUILMEntryHeader&, const QuilmDecomStateEntry& record) {
            isLeft = record.decomState == phase;
            return false;
        };
        const KELM_ReturnStatus status = VisitDecommissionEntries(MakeDiskQuery(_canceled), *_logger, compare);
        if (isLeft) PexaUtil::DeleteDiskDecomEntry(PexaUuidToText(_canceled));
        if (status == KELM_OK) return {};
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to delete QUILM disk decom entry: %1", e);
    }
    return _canceled;
}

bool DiskEvacuation::UpdateDiskDecomEntry() {
    const ScopedLock writeGuard(_writeLock);
    PEXAUUID disk;
    {
        const ScopedLock guard(_lock);
        if (_disk.IsZero()) return false;
        disk = _disk;
    }
    bool isFound = false;
    std::optional<std::uint32_t> written;
    try {
        const auto cancel = [&](const QUILMEntryHeader&, const QuilmDecomStateEntry& record) {
            const std::uint32_t phase = record.decomState;
            isFound = phase != DECOM_NONE && phase != DECOM_FAILED && phase != DECOM_DONE;
            if (!isFound || IsCanceling(phase)) return false;
            _logger->Log(Welmo::LEVEL_INFO, "Disk decom state changed to %1", phase);
            _logger->Log(Welmo::LEVEL_INFO, "Stop disk decommissioning for UUID: %1", PexaUuidToText(disk));
            QuilmDecomStateEntry changed = record;
            written = changed.decomState = GetCancelPhase();
            PublishDecomStateEntry(QUILM_TYPE_DISK_DECOM_STATE, disk, changed, _context, _logger);
            return false;
        };
        VisitDecommissionEntries(MakeDiskQuery(disk), *_logger, cancel);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to stop disk decommissioning: %1", e);
    }
    if (written) {
        _canceled = disk;
        _phase = *written;
    }
    _retry.Request([self = Ref<DiskEvacuation>(this)] { self->UpdateDiskDecomEntry(); });
    return isFound;
}

void DiskEvacuation::CancelAbortTimerLocked() {
    ++_progressCount;
    if (_abortTimer) _abortTimer->Cancel();
    _abortTimer = nullptr;
}

void DiskEvacuation::ScheduleDecomAbortTimer(const EntryEvent& event) {
    const bool isGone = event.status == KELM_NOT_FOUND || event.status == KELM_IS_DISABLED;
    const std::int64_t wait = isGone ? 0 : ReadAbortWait(*_logger);
    const ScopedLock guard(_lock);
    if (_reason || _disk.IsZero() || (isGone && event.entry != nullptr && event.entry->uuid != _disk)) return;
    CancelAbortTimerLocked();
    if (isGone) return _logger->Log(Welmo::LEVEL_INFO, "Canceling timer");
    Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(
        [self = Ref<DiskEvacuation>(this), progressCount = _progressCount, wait] { self->Abort(progressCount, wait); },
        std::chrono::seconds(wait), _abortTimer);
}

void DiskEvacuation::Abort(std::uint64_t progressCount, std::int64_t seconds) {
    std::string disk;
    {
        const ScopedLock guard(_lock);
        if (progressCount != _progressCount) return;
        disk = PexaUuidToText(_disk);
    }
    _logger->Log(Welmo::LEVEL_WARNING, "The evacuation of disk %1 shows no progress", disk);
    StopOnTimeout(Ardel::MakeFaultWithMsg<Kor::Fault::Timedout>(
                      "The storage kernel has shown no progress for " + std::to_string(seconds) +
                      " seconds while it moved data off the disk with storage uuid " + disk)
                      .Get());
}

void DiskEvacuation::Shutdown() {
    _retry.Stop();
    _context->Stop();
}

void DiskDecommission::Begin(const Ref<DiskEvacuation>& operation) {
    {
        const ScopedLock guard(_lock);
        if (_isStopped) operation->Shutdown();
        if (!_running) {
            _running = operation;
            return;
        }
    }
    _logger->Log(Welmo::LEVEL_ERROR, "Decom flag: another decommission operation already in progress");
    Ref<MethodFault> fault;
    MakeDecommissionFault(KELM_ALREADY_IN_PROGRESS, fault);
    fault->Raise();
}

void DiskDecommission::End(const PEXAUUID& leftCancel) {
    const ScopedLock guard(_lock);
    _running = nullptr;
    if (!leftCancel.IsZero()) _leftCancel = leftCancel;
}

Ref<DiskEvacuation> DiskDecommission::GetRunning() const {
    const ScopedLock guard(_lock);
    return _running;
}

void DiskDecommission::Stop() {
    _checkNow.Stop();
    _checkAgain.Stop();
    const ScopedLock guard(_lock);
    _isStopped = true;
    if (_running) _running->Shutdown();
}

void DiskDecommission::QUILMDiskDecommEntryUpdate(const EntryEvent& event) {
    _logger->Log(Welmo::LEVEL_TRIVIA, "Updated status code %1", KelmStatusToString(event.status));
    if (const Ref<DiskEvacuation> operation = GetRunning()) operation->ScheduleDecomAbortTimer(event);
    if (event.entry != nullptr && event.status == KELM_NOT_FOUND) {
        const ScopedLock guard(_lock);
        if (_watched.disk == event.entry->uuid) _watched = {};
    }
    if (event.status == KELM_IS_DISABLED || _checkAgain.IsWaiting()) return;
    _checkNow.Request([self = Ref<DiskDecommission>(this)] { self->DeleteQuilmDiskDecomEntry(); });
}

void DiskDecommission::DeleteQuilmDiskDecomEntry() {
    _logger->Log(Welmo::LEVEL_INFO, "Querying QUILM disk decom entry");
    KELM_ReturnStatus status = KELM_FAILURE;
    bool isFound = false;
    try {
        const auto deleteIfStuck = [&](const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record) {
            if (record.evacReason != 0) return true;
            isFound = true;
            // This record isn't stuck. If its disk is being evacuated, continue with the next record. Otherwise, end
            // the search: the record may get stuck later, and `_watched` holds the times of only one record.
            if (!IsStuck(entry.uuid, record)) return IsMoving(record.decomState);
            PexaUtil::DeleteDiskDecomEntry(PexaUuidToText(entry.uuid));
            const ScopedLock guard(_lock);
            _leftCancel = {};
            return false;
        };
        status = VisitDecommissionEntries(MakeDiskQuery(), *_logger, deleteIfStuck);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to delete QUILM disk decom entry: %1", e);
    }
    if (!isFound && (status == KELM_OK || status == KELM_SHUTTING_DOWN)) {
        const ScopedLock guard(_lock);
        _watched = {};
        if (status == KELM_OK) _leftCancel = {};
        return;
    }
    _checkAgain.Request([self = Ref<DiskDecommission>(this)] { self->DeleteQuilmDiskDecomEntry(); });
}

bool DiskDecommission::IsStuck(const PEXAUUID& disk, const QuilmDecomStateEntry& record) {
    const std::int64_t now = Welmo::Clock::MonotonicMicros();
    const auto countSeconds = [&](std::optional<std::int64_t>& since) {
        if (!since) since = now;
        return (now - *since) / kSecond;
    };
    const ScopedLock guard(_lock);
    if (IsMoving(record.decomState)) {
        if (_watched.disk == disk) _watched = {};
        return false;
    }
    if (_watched.disk != disk) _watched = {.disk = disk};
    if (IsCanceling(record.decomState)) {
        if (_leftCancel == disk) return true;
        const std::int64_t seconds = countSeconds(_watched.cleaningSince);
        if (seconds <= kMaxCleaningSeconds) return false;
        _logger->Log(Welmo::LEVEL_INFO,
                     "Disk decom state is in CLEANUP for %1 seconds. Deleting long existing QUILM disk decom entry",
                     seconds);
        return true;
    }
    const std::int64_t seconds = countSeconds(_watched.failedSince);
    if (record.errorCode == kRemovalAllowed) {
        _logger->Log(Welmo::LEVEL_INFO, "Error code set to allow removal, deleting QUILM disk decom entry");
    } else if (_watched.cleaningSince) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "The failed status changes from CLEANUP to FAILED, deleting QUILM disk decom entry");
    } else if (seconds > kMaxFailedSeconds) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Disk decom state is in FAILED for %1 seconds. Deleting long existing QUILM disk decom entry",
                     seconds);
    } else {
        return false;
    }
    return true;
}

}  // namespace Hostsvc
