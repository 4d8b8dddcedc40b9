// Adds, removes and unmounts disks of the storage pool. Each disk in the pool is independent: it doesn't belong to a
// disk group.
#include <algorithm>
#include <optional>

#include "platform/object_framework/base_faults.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/disk_records.h"
#include "provider/backend/pexa_manager.h"
#include "provider/backend/timed_lock.h"

namespace Pexasvc {

using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::EqualSequentialProgress;
using HostCtl::Pexa::PexaDiskRecord;
using HostCtl::Pexa::SequentialProgressStep;
using Welmo::Ref;

namespace {

constexpr const char* kUnmountFailure = "Error unmounting storage pool disk: %1";

/// Creates a Timedout fault for disks that could not be mounted because another change took too long. The fault has one
/// message for each disk. Omits disks that another operation has mounted in the meantime, and returns null if no disk
/// is left.
Ref<MethodFault> MakeTimeoutFault(const KelmCtl::Pexa::PexaInfo& info, const std::vector<std::string>& disks) {
    // The records are read again, because the change that held the lock may have mounted some of
    // these disks during the wait.
    const DiskRecordList present = ReadDiskRecords(info, disks);
    const Ref<MethodFault> fault(new Kor::Fault::Timedout);
    for (const std::string& disk : disks) {
        const PexaDiskRecord* record = FindDiskRecord(present, disk);
        // A disk must be both in use and not switched off to count as mounted. A disk without a
        // record counts as not mounted and gets its message.
        const bool isMounted =
            record != nullptr && record->state2 == PexaDiskRecord::IN_USE && record->reason2 != PexaDiskRecord::OFF;
        if (isMounted) continue;
        fault->GetFaultMessages()->push_back(
            MakePexaMessage(fault->_GetTypeInfo().name, {{"disk", disk}, {"reason", ExplainLockTimeout(disk)}}));
    }
    // The list of messages is touched only for disks that are left, so it's still null if all of
    // them were skipped.
    return fault->faultMessages ? fault : nullptr;
}

}  // namespace

// Sorts the disks by the way in which the kernel has to add them: lost ones by UUID, known ones
// that are off by mounting them again, and the others as new disks. A timeout or an unknown name
// doesn't stop the remaining parts; such failures are collected and raised at the end. Other
// exceptions from the lost or returned part leave the method at once.
void PexaManagerImpl::AddStoragePoolDisks(const PoolDisks& disks, const std::string& task,
                                          const std::function<void()>& onDisksAdded) {
    std::vector<std::string> names;
    for (const auto& [name, type] : disks) {
        // All names are checked before the first change, so a malformed name leaves the pool as it
        // was.
        if (const Ref<MethodFault> fault = CheckDiskName(name)) fault->Raise();
        names.push_back(name);
    }
    const DiskRecordList records = ReadDiskRecords(*_info, names);
    std::vector<std::string> lost;
    PoolDisks returned;
    PoolDisks fresh;
    std::optional<std::string> unknown;
    for (const auto& disk : disks) {
        const std::string& name = disk.first;
        const PexaDiskRecord* record = FindDiskRecord(records, name);
        // The prefix is checked before the record, because a lost disk may have no record and
        // would then be taken for an unknown one.
        if (HasPexaDiskPrefix(name)) {
            lost.push_back(ExtractPexaDiskUuid(name));
            Log().Log(Welmo::LEVEL_INFO, "Given PDL'd disk input (PEXA UUID: '%1')", lost.back());
        } else if (record == nullptr) {
            // Only the first unknown name is kept. If x1 and x2 are both unknown, the fault names
            // x1.
            if (!unknown) unknown = name;
        } else if (record->reason2 == PexaDiskRecord::OFF) {
            returned.push_back(disk);
        } else {
            fresh.push_back(disk);
        }
    }
    // Each part that has disks is one step, however many disks it has. One lost disk and three new
    // ones give 1 + 0 + 1 = 2 steps: the lost disk is step 0 and the new ones are step 1.
    const uint32_t steps = (lost.empty() ? 0 : 1) + (returned.empty() ? 0 : 1) + (fresh.empty() ? 0 : 1);
    const EqualSequentialProgress progress{task, steps};
    uint32_t step = 0;
    // Empty parts don't use up a step number, so the numbers run from 0 to `steps` - 1 without
    // gaps. The callback runs after each successful part, so the caller learns of those disks even
    // if a later part fails.
    const auto add = [&](const auto& some, const auto& change) {
        if (some.empty()) return;
        change(SequentialProgressStep(step++, progress));
        onDisksAdded();
    };
    Ref<MethodFault> failures;
    // The lock is taken only for parts that need it. A call with nothing but new disks doesn't
    // wait for other changes.
    if (!lost.empty() || !returned.empty()) {
        try {
            PexaSynchronized guard(_changeLock);
            add(lost, [&](const auto& part) { _info->AddLostStoragePoolDisks(lost, part, false, true); });
            add(returned, [&](const auto& part) { _info->ReaddStoragePoolDisks(returned, part, false, true); });
        } catch (const Kor::Fault::Timedout::Exception&) {
            std::vector<std::string> waiting;
            waiting.reserve(lost.size() + returned.size());
            // If the lock wasn't free in time, neither part has run, so the disks of both are
            // listed. Lost disks were kept as UUIDs and need their prefixed names back for the
            // messages.
            for (const std::string& uuid : lost) waiting.push_back(MakePexaDiskName(uuid));
            for (const auto& disk : returned) waiting.push_back(disk.first);
            failures = MakeTimeoutFault(*_info, waiting);
        }
    }
    try {
        // Add new disks without holding _changeLock. The kernel itself checks whether they can be used. It may also
        // erase them first, which would block all other changes for hours.
        add(fresh, [&](const auto& part) { _info->AddStoragePoolDisks(fresh, part); });
    } catch (const PexaCtlException& e) {
        // If nothing failed before, the exception goes on unchanged. Otherwise it's turned into a
        // fault and merged, so that the caller also hears about the disks that timed out.
        if (!failures) throw;
        AccumulateDiskOpFault(MapPexaCtlExceptionToFault(e).Get(), failures);
    }
    // The unknown disk is reported only now, so that it doesn't keep the other disks from being
    // added.
    if (unknown) AccumulateDiskOpFault(MakeUnknownDiskFault(*unknown).Get(), failures);
    if (failures) failures->Raise();
}

Ref<MethodFault> PexaManagerImpl::RemoveStoragePoolDisks(const std::string& uuid, const std::string& mode,
                                                         const OperationItem& item) {
    return ChangeItem(item, MakePexaDiskName(uuid), "Error removing PEXA storage pool disk: %1",
                      [&](const SequentialProgressStep& step) {
                          _info->RemoveStoragePoolDisk(uuid, mode, step, false);
                          // Null means that the step has no fault of its own to hand over. A
                          // failure can reach ChangeItem only as an exception.
                          return nullptr;
                      });
}

Ref<MethodFault> PexaManagerImpl::UnmountStoragePoolDisks(const std::string& uuid, const std::string& mode, bool force,
                                                          const std::string& reason, const OperationItem& item) {
    return ChangeItem(item, MakePexaDiskName(uuid), kUnmountFailure, [&](const SequentialProgressStep& step) {
        _info->UnmountStoragePoolDisk(uuid, mode, step, true, force, reason);
        return nullptr;
    });
}

// Passes the name on as it is, both to ChangeItem and to the kernel, whereas the variant above
// first builds a name from the UUID.
Ref<MethodFault> PexaManagerImpl::UnmountStoragePoolDisksByName(const std::string& name, const std::string& mode,
                                                                bool force, const std::string& reason,
                                                                const OperationItem& item) {
    return ChangeItem(item, name, kUnmountFailure, [&](const SequentialProgressStep& step) {
        _info->UnmountStoragePoolDiskByName(name, mode, step, true, force, reason);
        return nullptr;
    });
}

}  // namespace Pexasvc
