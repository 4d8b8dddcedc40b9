#include "provider/disks/disk_groups.h"

#include <algorithm>

#include "platform/object_framework/base_faults.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/for_each_item.h"
#include "provider/backend/mapping_rules.h"

namespace Hostsvc {

using Ardel::DataArray;
using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Pexa::Host::DiskMapping;
using Kor::Pexa::Host::DiskMapResult;
using Kor::Pexa::Host::DiskResult;
using Pexasvc::ForEachItem;
using Welmo::Ref;

namespace {

constexpr const char* kNotMarkedError = "Disk is not marked as capacity flash";

}  // namespace

template <class Change>
Ref<MethodFault> DiskGroups::ChangeEachMapping(const Mappings& mappings, const DiskOperation& operation,
                                               DataArray<DiskMapResult>& results, Change change) {
    return ForEachItem(mappings, [&](DiskMapping* mapping, std::uint32_t index) {
        operation.CheckStopped();
        Ref<MethodFault> fault =
            _changes.Run([&] { return change(mapping, operation.MakeItem(mappings.size(), index)); });
        const Ref<DiskMapResult> result(new DiskMapResult);
        result->mapping = mapping;
        result->error = fault;
        results.push_back(result);
        return fault;
    });
}

void DiskGroups::QueryDisksForPexa(const Names* names, Ref<Pexasvc::DiskResults>& results) {
    Ref<HostDisks> agentDisks = _changes.state->GetAgentDisks().Get(false);
    const HostDisks* known = agentDisks.Get();
    _backend->QueryDisksForPexa(names != nullptr ? std::vector<std::string>(*names) : std::vector<std::string>(),
                                agentDisks, results);
    if (agentDisks.Get() != known) _changes.state->GetAgentDisks().Set(agentDisks);
}

void DiskGroups::CheckClaimable(const std::vector<std::string>& disks) {
    _wipes->CheckNotWiping(disks);
    _backend->CheckNotReserved(disks);
}

void DiskGroups::AddDisks(HostDisks* disks, Kor::Task* task, Result& result) {
    std::vector<std::string> names;
    if (disks != nullptr) std::ranges::transform(*disks, std::back_inserter(names), Pexasvc::GetCanonicalName);
    CheckClaimable(names);
    const Welmo::OnExit added(_changes.onDisksAdded);  // some disks may have been added, even if others failed
    _changes.Run([&] {
        Ref<Pexasvc::DiskMapResults> results;
        _backend->AddDisks(disks, GetTaskText(task), results);
        result = results.Get();
    });
}

void DiskGroups::InitializeDisks(Mappings* mappings, const Welmo::Optional<std::uint8_t>& formatMode, Kor::Task* task,
                                 Result& result) {
    Pexasvc::CheckMappingsGiven(mappings);
    for (const DiskMapping* mapping : *mappings) CheckClaimable(Pexasvc::GetDiskNames(*mapping));
    const Welmo::OnExit added(_changes.onDisksAdded);
    _changes.Run([&] {
        Ref<Pexasvc::DiskMapResults> results;
        _backend->InitializeDisks(mappings, formatMode, GetTaskText(task), results);
        result = results.Get();
    });
}

void DiskGroups::AddEligibleDisks(Kor::Task* task) {
    try {
        _changes.Run([&] { _backend->AddEligibleDisks(GetTaskText(task)); });
    } catch (const Welmo::Exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Unexpected exception while adding eligible disks: %1", e);
    }
}

std::vector<std::string> DiskGroups::RecreateDiskGroup(const std::vector<std::string>& disks, bool isLwbEnabled,
                                                       bool allowMissingDisks) {
    std::vector<std::string> formed =
        _changes.Run([&] { return _backend->RecreateDiskGroup(disks, std::uint8_t{isLwbEnabled}, allowMissingDisks); });
    if (!formed.empty()) _changes.onDisksAdded();
    return formed;
}

void DiskGroups::UnmountDiskMapping(Mappings* mappings, Kor::Task* task, Result& result) {
    _changes.Run([&] {
        Ref<Pexasvc::DiskMapResults> results;
        _backend->UnmountDiskMappings(mappings, GetTaskText(task), results);
        result = results.Get();
    });
}

Ref<DiskResult> DiskGroups::DescribeRemovedDisk(Kor::Host::ScsiDisk* disk) {
    const std::string name = Pexasvc::GetCanonicalName(disk);
    Ref<DiskResult> result;
    if (Pexasvc::HasPexaDiskPrefix(name)) {
        result = new DiskResult;
        result->disk = disk;
        result->state = DiskResult::STATE_INUSE;
        result->pexaUuid = Pexasvc::ExtractPexaDiskUuid(name);
    } else {
        try {
            const Ref<Names> names(new Names{name});
            Ref<Pexasvc::DiskResults> results;
            QueryDisksForPexa(names.Get(), results);
            if (results->size() == 1) {
                result = results->front();
                // The query reports why the disk can't be used again. This doesn't mean that its removal failed.
                result->error = nullptr;
            }
        } catch (const std::exception& e) {  // the removal itself has succeeded
            _logger->Log(Welmo::LEVEL_WARNING, "The state of disk %1 after its removal is unknown: %2", name, e);
        }
    }
    return result;
}

void DiskGroups::RemoveDisk(HostDisks* disks, Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                            int timeoutSeconds, Kor::Task* task, Result& result) {
    const std::string mode = GetDataEvacuationMode(specification);
    DiskOperation operation(_decommission, mode, cluster, task, _logger);
    _logger->Log(Welmo::LEVEL_INFO, "Retrieved data evacuation mode: %1 time out %2", mode, timeoutSeconds);
    operation.StopWithin(timeoutSeconds);
    operation.WaitForEarlierCancel();

    const Ref<DataArray<DiskResult>> results(new DataArray<DiskResult>);
    const Ref<MethodFault> failed = ForEachItem(*disks, [&](Kor::Host::ScsiDisk* disk, std::uint32_t index) {
        operation.CheckStopped();
        Ref<MethodFault> fault = _changes.Run([&] {
            return _backend->RemoveDisks(Pexasvc::GetCanonicalName(disk), mode,
                                         operation.MakeItem(disks->size(), index));
        });
        const Ref<DiskResult> described = fault ? nullptr : DescribeRemovedDisk(disk);
        if (described) results->push_back(described);
        return fault;
    });
    if (failed) operation.GetFault(failed)->Raise();
    result = results.Get();
}

void DiskGroups::RemoveDiskMapping(Mappings* mappings, Kor::Host::MaintenanceSpec* specification,
                                   const RequestCluster& cluster, const std::string& reason, int timeoutSeconds,
                                   Kor::Task* task, Result& result, bool isStep) {
    const std::string mode = GetDataEvacuationMode(specification);
    DiskOperation operation(_decommission, mode, cluster, task, _logger);
    _logger->Log(Welmo::LEVEL_INFO, "Retrieved data evacuation mode: %1", mode);
    operation.StopWithin(timeoutSeconds);
    operation.WaitForEarlierCancel();

    const Ref<DataArray<DiskMapResult>> results(new DataArray<DiskMapResult>);
    const Ref<MethodFault> failed =
        ChangeEachMapping(*mappings, operation, *results, [&](DiskMapping* mapping, Pexasvc::OperationItem item) {
            if (isStep) item.task.clear();
            return _backend->RemoveDiskMapping(mapping, mode, reason, item);
        });
    if (failed) operation.GetFault(failed)->Raise();
    result = results.Get();
}

void DiskGroups::UnmountDiskMappingEx(Mappings* mappings, Kor::Host::MaintenanceSpec* specification,
                                      const RequestCluster& cluster, int timeoutSeconds, const std::string& reason,
                                      Kor::Task* task, Result& result) {
    const std::string mode = GetDataEvacuationMode(specification);
    DiskOperation operation(_decommission, mode, cluster, task, _logger);
    _logger->Log(Welmo::LEVEL_INFO, "Retrieved data evacuation mode: %1", mode);
    operation.StopWithin(timeoutSeconds);

    const Ref<DataArray<DiskMapResult>> results(new DataArray<DiskMapResult>);
    result = results.Get();
    const Ref<MethodFault> failed = operation.GetFault(ChangeEachMapping(
        *mappings, operation, *results, [&](DiskMapping* mapping, const Pexasvc::OperationItem& item) {
            return _backend->UnmountDiskMapping(mapping, mode, reason, item);
        }));
    if (!failed) return;
    _logger->Log(Welmo::LEVEL_ERROR, "UnmountDiskMapping failed with exception: %1", failed->ToString());
    failed->Raise();
}

void DiskGroups::UpdateCapacityFlashStatusForDisks(const Names* names, bool isCapacityFlash) {
    if (names == nullptr || names->empty()) {
        _logger->Log(Welmo::LEVEL_ERROR, "DeviceNames is required");
        Ardel::ThrowInvalidArgument("Update capacity flash status deviceNames is required");
    }
    const ProviderGuard guard(_lock);
    std::vector<HostCtl::Pexa::PexaDiskRecord> records;
    _kernel->GetInfoDisk().QueryDisks(*names, records, false);
    for (const HostCtl::Pexa::PexaDiskRecord& record : records) {
        if (record.capacityFlash == isCapacityFlash) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "Disk %1 capacity flash status is not changed.", record.name);
        } else if (isCapacityFlash) {
            AddCapacityFlashTagForDisk(record.name);
        } else {
            RemoveCapacityFlashTagForDisk(record.name);
        }
    }
}

void DiskGroups::AddCapacityFlashTagForDisk(const std::string& name) { _kernel->GetInfoDisk().TagCapacityFlash(name); }

void DiskGroups::RemoveCapacityFlashTagForDisk(const std::string& name) {
    try {
        _kernel->GetInfoDisk().UntagCapacityFlash(name);
    } catch (const PexaCtlException& e) {
        if (e.GetMessage().find(kNotMarkedError) == std::string::npos) throw;
    }
}

}  // namespace Hostsvc
