#include "provider/disks/rebuild.h"

#include <algorithm>

#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "provider/agent_connection/task_end.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"

namespace Hostsvc {

using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Host::ScsiDisk;
using Kor::Pexa::Host::DiskMapping;
using Kor::Pexa::Host::TrimDiskEntry;
using Kor::Pexa::Host::TrimDiskSpec;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

std::string MakeKey(const char* name) { return std::string("orvanta.pexa.diskmgmt.msg.") + name; }

[[noreturn]] void Refuse(const char* name) { Pexasvc::MakePexaMessageFault(MakeKey(name))->Raise(); }

[[noreturn]] void RefuseWithReason(const std::string& reason) {
    const Ref<MethodFault> fault = Pexasvc::MakePexaMessageFault(MakeKey("unexpectedError"), {{"reason", reason}});
    fault->faultMessages->front()->message = "Unexpected error happending during rebuild disk group. " + reason;
    fault->Raise();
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

/// Throws for a disk that this host hasn't. Lost ones, which have another name, are known.
void CheckDisksKnown(const KelmCtl::Pexa::PexaInfoDisk& kernel, const TrimDiskSpec& specification) {
    if (!specification.disks) return;
    std::vector<HostCtl::Pexa::PexaDiskRecord> records;
    kernel.QueryDisks({}, records, false);
    for (const TrimDiskEntry* disk : *specification.disks) {
        if (Pexasvc::HasPexaDiskPrefix(disk->diskName)) continue;
        if (std::ranges::find(records, disk->diskName, &HostCtl::Pexa::PexaDiskRecord::name) != records.end()) continue;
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

void DiskRebuild::RebuildDiskGroup(const std::string& mode, const RequestCluster& cluster, const std::string& ssd,
                                   const std::string& uuid, const std::string& trim, Kor::Task* task,
                                   const std::string& reason) {
    _logger->Log(Welmo::LEVEL_VERBOSE,
                 "Invoke rebuild with evacuaton mode: %1, ssd: %2, uuid: %3, trim: %4, evacuation reason: %5", mode,
                 ssd, uuid, trim, reason);
    try {
        Rebuild(mode, cluster, ssd, uuid, trim, task, reason);
    } catch (const Kor::Fault::PexaFault::Exception&) {
        throw;
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Got SystemError while rebuilding disk group: %1", e);
        RefuseWithReason(dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to rebuild disk group: %1", e);
        RefuseWithReason(e.what());
    }
}

Ref<DiskMapping> DiskRebuild::FindMapping(const std::string& ssd, const std::string& uuid) {
    _refresh();
    Ref<Kor::Pexa::Host::ConfigInfo> config;
    _state->GetConfig(config, true);
    if (!config || !config->storageInfo) throw Welmo::Exception("Failed to get Pexa config");
    if (config->storageInfo->diskMapping) {
        for (DiskMapping* mapping : *config->storageInfo->diskMapping) {
            const ScsiDisk* cacheDisk = mapping->ssd.Get();
            if (cacheDisk == nullptr) continue;
            const bool isMeant =
                !ssd.empty() ? Pexasvc::GetCanonicalName(cacheDisk) == ssd
                             : !uuid.empty() && cacheDisk->pexaDiskInfo && cacheDisk->pexaDiskInfo->pexaUuid == uuid;
            if (isMeant) return mapping;
        }
    }
    _logger->Log(Welmo::LEVEL_ERROR, "Cannot find the disk mapping: %1, %2, %3", ssd, uuid, config->ToString());
    Refuse("cannotFindDiskMapping");
}

void DiskRebuild::Rebuild(const std::string& mode, const RequestCluster& cluster, const std::string& ssd,
                          const std::string& uuid, const std::string& trim, Kor::Task* task,
                          const std::string& reason) {
    if (_kernel->GetInfoCluster().IsPexaKrennEnabled(true)) Refuse("rebuildnotsupported");
    const Ref<DiskMapping> mapping = FindMapping(ssd, uuid);
    const ScsiDisk* cacheDisk = mapping->ssd.Get();
    const std::string cacheDiskName = ToLogName(cacheDisk);

    const Ref<HostDisks> accessible(new HostDisks);
    for (ScsiDisk* disk : *mapping->GetNonSsd()) {
        if (disk->deviceName != "unknown" || disk->deviceType != "unknown") {
            accessible->push_back(disk);
            continue;
        }
        _logger->Log(Welmo::LEVEL_INFO, "Remove capacity disk %1 from disks mapping %2, cause it is not accessible.",
                     ToLogName(disk), cacheDiskName);
    }
    if (accessible->empty()) Refuse("noCapacityDisks");
    bool isLwbEnabled = false;
    try {
        isLwbEnabled = PexaUtil::IsLwbEnabledForDisk(PexaUtil::GetPexaDisk(Pexasvc::GetCanonicalName(cacheDisk)));
    } catch (const PexaCtlException&) {
        Refuse("noSsdDisk");
    }
    SetProgress(task, 20);

    // The last step that a cancel stops, and then the group stays as it is: later it would be left in pieces.
    _logger->Log(Welmo::LEVEL_INFO, "Remove disk mapping: %1", cacheDiskName);
    const Ref<DiskGroups::Mappings> mappings(new DiskGroups::Mappings);
    mappings->push_back(mapping);
    const Ref<Kor::Host::MaintenanceSpec> specification(new Kor::Host::MaintenanceSpec);
    specification->pexaMode = new Kor::Pexa::Host::DecommissionMode;
    specification->pexaMode->objectAction = mode;
    Ref<Ardel::Any> result;
    _diskGroups->RemoveDiskMapping(mappings.Get(), specification.Get(), cluster, reason, 0, task, result, true);
    SetProgress(task, 40);

    const Ref<TrimDiskSpec> trimmed(new TrimDiskSpec);
    AddTrimEntry(*trimmed, cacheDisk, "cacheDisk");
    for (const ScsiDisk* disk : *mapping->nonSsd) AddTrimEntry(*trimmed, disk, "capacityDisk");
    mapping->nonSsd = accessible;
    SetProgress(task, 60);
    std::exception_ptr trimFailure;
    if (!trim.empty()) {
        _logger->Log(Welmo::LEVEL_INFO, "Trim disk mapping: %1", cacheDiskName);
        try {
            Trim(*trimmed, trim, nullptr);
        } catch (const std::exception&) {
            trimFailure = std::current_exception();
        }
    }
    SetProgress(task, 80);
    _logger->Log(Welmo::LEVEL_INFO, "Add disk mapping: %1", cacheDiskName);
    _diskGroups->InitializeDisks(mappings.Get(), std::uint8_t{isLwbEnabled}, nullptr, result);
    SetProgress(task, 100);
    if (trimFailure) std::rethrow_exception(trimFailure);
}

void DiskRebuild::Trim(const TrimDiskSpec& specification, const std::string& option, Kor::Task* task) {
    std::vector<KelmCtl::Pexa::TrimmedDisk> disks;
    if (specification.disks) {
        for (const TrimDiskEntry* disk : *specification.disks) {
            disks.emplace_back(disk->diskName, disk->diskType.GetValueOr("") == "cacheDisk");
        }
    }
    _kernel->GetInfoDisk().TrimDisks(disks, option == Kor::Pexa::Host::PEXADISKTRIMOPTION_FULLDISK, GetTaskText(task));
}

void DiskRebuild::TrimPexaDisks(const TrimDiskSpec& specification, const std::string& option, Kor::Task* task) {
    try {
        CheckDisksKnown(_kernel->GetInfoDisk(), specification);
        Trim(specification, option, task);
    } catch (const PexaCtlException& e) {
        Pexa::PyPexaMOProviderUtil::EndTask(*_logger, task, nullptr, Ardel::MakeSystemError(e.GetMessage()).Get());
    }
}

}  // namespace Hostsvc
