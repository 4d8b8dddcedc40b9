#include "provider/disks/rebuild.h"

#include <algorithm>

#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/on_exit.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/disk_records.h"
#include "provider/util/text.h"

namespace Hostsvc {

using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaDiskRecord;
using Kor::Host::ScsiDisk;
using Kor::Pexa::Host::DiskMapping;
using Kor::Pexa::Host::TrimDiskEntry;
using Kor::Pexa::Host::TrimDiskSpec;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

std::string MakeKey(const char* name) { return std::string("orvanta.pexa.diskmgmt.msg.") + name; }

[[noreturn]] void Refuse(const char* name) { Pexasvc::MakePexaMessageFault(MakeKey(name))->Raise(); }

Ref<MethodFault> MakeReasonFault(const std::string& reason) {
    const Ref<MethodFault> fault = Pexasvc::MakePexaMessageFault(MakeKey("unexpectedError"), {{"reason", reason}});
    fault->faultMessages->front()->message = "Unexpected error happending during rebuild disk group. " + reason;
    return fault;
}

/// Converts an exception to a PexaFault. Logs the exception, unless it already is a PexaFault.
Ref<MethodFault> ToFault(const std::exception_ptr& failure, const Welmo::Service::Logger& logger) {
    try {
        std::rethrow_exception(failure);
    } catch (const Kor::Fault::PexaFault::Exception& e) {
        return e.GetFault();
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        logger.Log(Welmo::LEVEL_ERROR, "Got SystemError while rebuilding disk group: %1", e);
        return MakeReasonFault(dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason);
    } catch (const std::exception& e) {
        logger.Log(Welmo::LEVEL_ERROR, "Failed to rebuild disk group: %1", e);
        Ref<MethodFault> fault = MakeReasonFault(e.what());
        const auto* thrown = dynamic_cast<const MethodFault::Exception*>(&e);
        // The exception's text contains only the type of the fault, so add the fault's messages.
        if (thrown != nullptr && thrown->GetFault()->faultMessages) {
            Pexasvc::AccumulateDiskOpFault(thrown->GetFault(), fault);
        }
        return fault;
    }
}

std::string ToLogName(const ScsiDisk* disk) {
    const std::string name = Pexasvc::GetCanonicalName(disk);
    return name.empty() ? "<unset>" : name;
}

void AddTrimEntry(TrimDiskSpec& specification, const ScsiDisk* disk, const char* type) {
    const Ref<TrimDiskEntry> entry(new TrimDiskEntry);
    entry->diskName = Pexasvc::GetCanonicalName(disk);
    entry->diskType = std::string(type);
    specification.GetDisks()->push_back(entry);
}

/// Loads the configured key-encryption key (KEK), with which the kernel encrypts new disk groups. Returns false if the
/// KEK is unavailable.
bool LoadKek(const KelmCtl::Pexa::PexaInfoEncrypt& encryption, const Welmo::Service::Logger& logger) {
    if (encryption.CheckAndLoadKeys()) return true;
    // The missing key may belong to an existing disk group. If that key is lost, a rebuild is the only remedy, so
    // require only the KEK. Hosts that use Trovek or a cloud key service can't fetch the KEK themselves, so they can't
    // find out which key is missing.
    if (encryption.IsTrovek() || encryption.IsEncryptionUseCloudKms()) return false;
    try {
        encryption.FetchKeyFromKms(encryption.GetKmsClusterId(), encryption.GetKekId());
        return true;
    } catch (const PexaCtlException& e) {
        logger.Log(Welmo::LEVEL_ERROR, "Failed to get key from kms: %1", e);
        return false;
    }
}

/// Throws a fault if this host doesn't have one of the disks. Skips lost disks, whose names begin with "pexa:".
void CheckDisksKnown(const KelmCtl::Pexa::PexaInfoDisk& kernel, const TrimDiskSpec& specification) {
    if (!specification.disks) return;
    std::vector<HostCtl::Pexa::PexaDiskRecord> records;
    kernel.QueryDisks({}, records, true);
    for (const TrimDiskEntry* disk : *specification.disks) {
        if (Pexasvc::HasPexaDiskPrefix(disk->diskName)) continue;
        if (Pexasvc::FindDiskRecord(records, disk->diskName) != nullptr) continue;
        Pexasvc::MakeUnknownDiskFault(disk->diskName)->Raise();
    }
}

}  // namespace

void DiskRebuild::SetProgress(Kor::Task* task, int percent) const {
    if (task == nullptr) return;
    try {
        task->SetProgress(percent);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
    }
}

void DiskRebuild::RebuildDiskGroup(const std::string& objectAction, const RequestCluster& cluster,
                                   const std::string& ssd, const std::string& uuid, const std::string& trim,
                                   Kor::Task* task, const std::string& reason) {
    _logger->Log(Welmo::LEVEL_VERBOSE,
                 "Invoke rebuild with evacuaton mode: %1, ssd: %2, uuid: %3, trim: %4, evacuation reason: %5",
                 objectAction, ssd, uuid, trim, reason);
    try {
        Rebuild(objectAction, cluster, ssd, uuid, trim, task, reason);
    } catch (const std::exception&) {
        ToFault(std::current_exception(), *_logger)->Raise();
    }
}

Ref<DiskMapping> DiskRebuild::FindMapping(const std::string& ssd, const std::string& uuid) {
    _parts.refresh();
    Ref<Kor::Pexa::Host::ConfigInfo> config;
    _parts.state->GetConfig(config, true);
    if (!config || !config->storageInfo) throw Welmo::Exception("Failed to get Pexa config");
    if (config->storageInfo->diskMapping) {
        for (DiskMapping* mapping : *config->storageInfo->diskMapping) {
            const ScsiDisk* cacheDisk = mapping->ssd.Get();
            if (cacheDisk == nullptr) continue;
            const bool isMatch =
                !ssd.empty() ? Pexasvc::GetCanonicalName(cacheDisk) == ssd
                             : !uuid.empty() && cacheDisk->pexaDiskInfo && cacheDisk->pexaDiskInfo->pexaUuid == uuid;
            if (isMatch) return mapping;
        }
    }
    _logger->Log(Welmo::LEVEL_ERROR, "Cannot find the disk mapping: %1, %2, %3", ssd, uuid, config->ToString());
    Refuse("cannotFindDiskMapping");
}

RebuiltGroup DiskRebuild::Describe(const DiskMapping& mapping) {
    const std::string cacheDisk = Pexasvc::GetCanonicalName(mapping.ssd.Get());
    RebuiltGroup group;
    group.disks.push_back({cacheDisk, _parts.wipes->GetLastStart(cacheDisk)});
    for (const ScsiDisk* disk : *mapping.nonSsd) {
        if (disk->deviceName != "unknown" || disk->deviceType != "unknown") {
            const std::string name = Pexasvc::GetCanonicalName(disk);
            group.disks.push_back({name, _parts.wipes->GetLastStart(name)});
            continue;
        }
        _logger->Log(Welmo::LEVEL_INFO, "Remove capacity disk %1 from disks mapping %2, cause it is not accessible.",
                     ToLogName(disk), ToLogName(mapping.ssd.Get()));
    }
    if (group.disks.size() == 1) Refuse("noCapacityDisks");
    try {
        group.isLwbEnabled = PexaUtil::IsLwbEnabledForDisk(PexaUtil::GetPexaDisk(cacheDisk));
    } catch (const PexaCtlException&) {
        Refuse("noSsdDisk");
    }
    return group;
}

void DiskRebuild::Rebuild(const std::string& objectAction, const RequestCluster& cluster, const std::string& ssd,
                          const std::string& uuid, const std::string& trim, Kor::Task* task,
                          const std::string& reason) {
    if (_parts.kernel->GetInfoCluster().IsPexaKrennEnabled(true)) Refuse("rebuildnotsupported");
    const Ref<DiskMapping> mapping = FindMapping(ssd, uuid);
    mapping->GetNonSsd();  // creates the list if it is missing
    RebuiltGroup group = Describe(*mapping);
    const std::string cacheDiskName = ToLogName(mapping->ssd.Get());
    Names disks;
    for (const RebuiltGroup::Disk& disk : group.disks) disks.push_back(disk.name);
    const KelmCtl::Pexa::PexaInfoEncrypt& encryption = _parts.kernel->GetInfoEncrypt();
    if (!_parts.loadKeys() || (encryption.IsEncryptionEnabled() && !LoadKek(encryption, *_logger))) {
        const std::string servers = encryption.GetKmsClusterId();  // empty if a cloud service provides the keys
        MakeReasonFault("The disk group of " + cacheDiskName +
                        " was not deleted, because the keys to create it again are unavailable" +
                        (servers.empty() ? "" : " from the key servers of " + servers))
            ->Raise();
    }
    SetProgress(task, 20);

    // Continue without the record if it can't be written, because only the next daemon would need it.
    const bool isRecorded = _records->Add(group);
    const Welmo::OnExit forget([&] {
        if (!_isStopping) _records->Remove(group.id);
    });
    _parts.backend->ReserveDisks(disks);
    const Welmo::OnExit release([&] { _parts.backend->ReleaseDisks(disks); });

    // This is the last step that can be canceled, and canceling it leaves the group unchanged. If a later step could be
    // canceled, the disks would be left without a group.
    _logger->Log(Welmo::LEVEL_INFO, "Remove disk mapping: %1", cacheDiskName);
    const Ref<DiskGroups::Mappings> mappings(new DiskGroups::Mappings);
    mappings->push_back(mapping);
    const Ref<Kor::Host::MaintenanceSpec> specification(new Kor::Host::MaintenanceSpec);
    specification->pexaMode = new Kor::Pexa::Host::DecommissionMode;
    specification->pexaMode->objectAction = objectAction;
    Ref<Ardel::Any> result;
    _parts.diskGroups->RemoveDiskMapping(mappings.Get(), specification.Get(), cluster, reason, 0, task, result, true);
    SetProgress(task, 40);
    SetProgress(task, 60);

    Ref<MethodFault> failures;
    if (!trim.empty()) {
        _logger->Log(Welmo::LEVEL_INFO, "Trim disk mapping: %1", cacheDiskName);
        TrimDiskSpec trimmed;
        AddTrimEntry(trimmed, mapping->ssd.Get(), "cacheDisk");
        for (const ScsiDisk* disk : *mapping->nonSsd) AddTrimEntry(trimmed, disk, "capacityDisk");
        try {
            Trim(trimmed, trim, nullptr);
        } catch (const std::exception&) {
            failures = ToFault(std::current_exception(), *_logger);
        }
    }
    _logger->Log(Welmo::LEVEL_INFO, "Add disk mapping: %1", cacheDiskName);
    Pexasvc::AccumulateDiskOpFault(RecreateGroup(disks, group.isLwbEnabled, isRecorded, task).Get(), failures);
    SetProgress(task, 100);
    if (failures) failures->Raise();
}

Ref<MethodFault> DiskRebuild::RecreateGroup(const Names& disks, bool isLwbEnabled, bool isRecorded, Kor::Task* task) {
    Ref<MethodFault> failures;
    int retries = 12;  // one every 5 s, because a disk may be missing for a moment
    while (true) {
        SetProgress(task, 80);  // shows that the task is still active
        try {
            if (!_parts.diskGroups->RecreateDiskGroup(disks, isLwbEnabled, retries == 0).empty()) return nullptr;
            failures = MakeReasonFault("The cache disk " + disks.front() + " or all capacity disks are missing");
        } catch (const Kor::Fault::Timedout::Exception& e) {  // another change to the disks is taking too long
            _logger->Log(Welmo::LEVEL_WARNING, "The disk group of %1 can't be created yet: %2", disks.front(), e);
            if (!_isStopping) continue;
            failures = ToFault(std::current_exception(), *_logger);
        } catch (const std::exception&) {  // a disk may have disappeared just now, so try again
            failures = ToFault(std::current_exception(), *_logger);
        }
        if (retries-- == 0 || !Welmo::Clock::Sleep(5'000'000)) break;
    }
    const Names free = ListFree(disks);
    if (free.empty()) return failures;
    const std::string left =
        _isStopping && isRecorded
            ? "When the management daemon starts again, it will create the disk group from these disks: "
            : "The disk group was deleted and could not be created again. These disks are free now: ";
    _logger->Log(Welmo::LEVEL_ERROR, "%1%2", left, JoinNames(free));
    Pexasvc::AccumulateDiskOpFault(MakeReasonFault(left + JoinNames(free)).Get(), failures);
    return failures;
}

DiskRebuild::Names DiskRebuild::ListFree(const Names& disks) const {
    try {
        std::vector<PexaDiskRecord> records;
        _parts.kernel->GetInfoDisk().QueryDisks(disks, records, false);
        Names free;
        for (const PexaDiskRecord& record : records) {
            if (record.state == PexaDiskRecord::ELIGIBLE) free.push_back(record.name);
        }
        return free;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to read the disks of a group: %1", e);
        return disks;
    }
}

// The next functions finish the rebuilds of an earlier daemon.

void DiskRebuild::StartLocked() {
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<DiskRebuild>(this)] { self->FinishEarlierRebuilds(); });
}

void DiskRebuild::Stop() {
    _isStopping = true;
    _finishLater.Stop();
    _records->Stop();
}

std::exception_ptr DiskRebuild::DeleteFinishedRebuilds(const std::function<bool(RebuiltGroup& group)>& isOver) {
    if (!_unfinished) _unfinished = _records->ReadEarlier();
    std::exception_ptr failure;
    std::erase_if(*_unfinished, [&](RebuiltGroup& group) {
        try {
            if (!isOver(group)) return false;
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to finish the rebuild of a disk group: %1", e);
            failure = std::current_exception();
            return false;
        }
        _records->Remove(group.id);
        return true;
    });
    return failure;
}

void DiskRebuild::ForgetExistingGroups() {
    const Welmo::System::ScopedLock guard(_earlierLock);
    const std::exception_ptr failure =
        DeleteFinishedRebuilds([&](RebuiltGroup& group) { return !NeedsRebuild(group); });
    if (failure) std::rethrow_exception(failure);
}

void DiskRebuild::FinishEarlierRebuilds() {
    const Welmo::System::ScopedLock guard(_earlierLock);
    try {
        DeleteFinishedRebuilds([&](RebuiltGroup& group) { return FinishEarlierRebuild(group); });
        if (_unfinished->empty()) return;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to read which disk groups are being rebuilt: %1", e);
    }
    _finishLater.Request([self = Ref<DiskRebuild>(this)] { self->FinishEarlierRebuilds(); });
}

bool DiskRebuild::NeedsRebuild(RebuiltGroup& group) const {
    if (_parts.kernel->GetInfoCluster().IsPexaKrennEnabled(true)) return false;
    const std::string cacheDisk = group.disks.front().name;
    std::vector<PexaDiskRecord> records;
    _parts.kernel->GetInfoDisk().QueryDisks({}, records, true);
    // Disks that were used or erased in the meantime no longer belong to this group, even if they are unused again.
    std::erase_if(group.disks, [&](const RebuiltGroup::Disk& disk) {
        const auto record = std::ranges::find(records, disk.name, &PexaDiskRecord::name);
        return (record != records.end() && record->state != PexaDiskRecord::ELIGIBLE) ||
               _parts.backend->IsReserved(disk.name) || _parts.wipes->GetLastStart(disk.name) != disk.lastWipe;
    });
    return group.disks.size() >= 2 && group.disks.front().name == cacheDisk;
}

bool DiskRebuild::FinishEarlierRebuild(RebuiltGroup& group) {
    const std::string cacheDisk = group.disks.front().name;
    if (!NeedsRebuild(group)) return true;
    if (!_parts.loadKeys()) return false;
    Names disks;
    for (const RebuiltGroup::Disk& disk : group.disks) disks.push_back(disk.name);
    const Names formed = _parts.diskGroups->RecreateDiskGroup(disks, group.isLwbEnabled, group.retries == 0);
    if (formed.empty() && group.retries-- > 0) return false;
    if (formed.empty()) {
        _logger->Log(Welmo::LEVEL_ERROR, "The disk group of %1 was being rebuilt, but can't be created again: %2",
                     cacheDisk, "its cache disk or all capacity disks are missing");
        return true;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Finished the rebuild of a disk group: %1", JoinNames(formed));
    _parts.datastore->Queue();
    return true;
}

// The next functions trim disks.

void DiskRebuild::Trim(const TrimDiskSpec& specification, const std::string& option, Kor::Task* task) {
    std::vector<KelmCtl::Pexa::TrimmedDisk> disks;
    if (specification.disks) {
        for (const TrimDiskEntry* disk : *specification.disks) {
            disks.emplace_back(disk->diskName, disk->diskType.GetValueOr("") == "cacheDisk");
        }
    }
    _parts.kernel->GetInfoDisk().TrimDisks(disks, option == Kor::Pexa::Host::PEXADISKTRIMOPTION_FULLDISK,
                                           GetTaskText(task));
}

void DiskRebuild::TrimPexaDisks(const TrimDiskSpec& specification, const std::string& option, Kor::Task* task) {
    try {
        CheckDisksKnown(_parts.kernel->GetInfoDisk(), specification);
        Trim(specification, option, task);
    } catch (const PexaCtlException& e) {
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

}  // namespace Hostsvc
