#include "provider/disks/storage_pool.h"

#include <algorithm>

#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/for_each_item.h"

namespace Hostsvc {

using Ardel::KeyAnyValue;
using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Host::ScsiDisk;
using Kor::Pexa::Host::DiskResultEx;
using Kor::Pexa::Host::StoragePoolDiskInfo;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

constexpr const char* kAddFailure = "Add storage pool disk task failed with error %1";
constexpr const char* kDeleteFailure = "Delete storage pool disk task failed with error %1";
constexpr const char* kUnmountFailure = "Unmount storage pool disk task failed with error %1";

void AddValue(Ardel::DataArray<KeyAnyValue>& values, const char* key, const Ref<Ardel::Any>& value) {
    const Ref<KeyAnyValue> entry(new KeyAnyValue);
    entry->key = std::string(key);
    entry->value = value;
    values.push_back(entry);
}

Ref<KeyAnyValue> MakeStoragePoolDiskResultEntry(DiskResultEx* result) {
    const Ref<Ardel::DataArray<KeyAnyValue>> values(new Ardel::DataArray<KeyAnyValue>);
    AddValue(*values, "DiskResult", result);
    AddValue(*values, "StoragePoolDiskState",
             new Ardel::Primitive<std::string>(result->storagePoolDiskState.GetValueOr("")));
    if (result->storagePoolDiskError) AddValue(*values, "StoragePoolDiskError", result->storagePoolDiskError);
    const Ref<KeyAnyValue> entry(new KeyAnyValue);
    entry->key = Pexasvc::GetCanonicalName(result->disk.Get());
    entry->value = values;
    return entry;
}

/// Creates a fault for the disk in the exception, with the kernel's message as its reason.
Ref<MethodFault> MakeFault(const PexaCtlException& exception) {
    const auto* ofDisk = dynamic_cast<const HostCtl::Lib::Pexa::PexaStorageException*>(&exception);
    const std::string disk = ofDisk != nullptr ? ofDisk->GetDiskName() : "";
    Ref<MethodFault> fault = Pexasvc::MakeDiskFault<Kor::Fault::PexaDiskFault>(disk);
    fault->faultMessages = new Ardel::DataArray<Ardel::LocalizableMessage>;
    fault->faultMessages->push_back(
        Pexasvc::MakePexaMessage(fault->_GetTypeInfo().name, {{"disk", disk}, {"reason", exception.GetMessage()}}));
    return fault;
}

/// Creates a placeholder for a disk of the storage pool that the host has lost.
Ref<ScsiDisk> MakeAbsentDisk(const std::string& uuid) {
    Ref<ScsiDisk> disk = Pexasvc::MakeAbsentScsiDisk(uuid, true);
    disk->displayName = "Absent Pexa Disk (Pexa UUID:" + uuid + ")";
    return disk;
}

/// Returns a copy of the host agent's disk. If the disk is lost, returns a placeholder. Returns null if the disk is
/// unknown.
Ref<ScsiDisk> FindDevice(const HostCtl::Pexa::StoragePoolDiskInfo& record, const HostDisks& agentDisks) {
    if (Pexasvc::HasPexaDiskPrefix(record.name)) {
        return record.pexaUuid.empty() ? nullptr : MakeAbsentDisk(record.pexaUuid);
    }
    const ScsiDisk* disk = Pexasvc::FindScsiDiskByName(record.name, agentDisks);
    return disk != nullptr ? Pexasvc::TrimScsiDiskCopy(*disk) : nullptr;
}

void MarshalStoragePoolDiskInfos(const Welmo::Service::Logger& logger, const HostDisks& agentDisks,
                                 const std::vector<HostCtl::Pexa::StoragePoolDiskInfo>& records,
                                 StoragePool::Infos& infos) {
    for (const HostCtl::Pexa::StoragePoolDiskInfo& record : records) {
        const Ref<ScsiDisk> disk = FindDevice(record, agentDisks);
        if (!disk) {
            logger.Log(Welmo::LEVEL_ERROR, "Error getting an null ScisiDisk.");
            continue;
        }
        disk->pexaDiskInfo = Pexasvc::MakeDiskInfo(record.pexaUuid, record.formatVersion);
        const Ref<StoragePoolDiskInfo> info(new StoragePoolDiskInfo);
        info->disk = disk;
        info->pexaUuid = record.pexaUuid;
        info->isMounted = record.isMounted;
        info->isEncrypted = record.isEncrypted;
        info->dekId = record.keyId;
        std::string type;
        PexaUtil::StoragePoolDiskTypeToString(record.diskType, type);
        info->diskType = type;
        infos.push_back(info);
    }
}

}  // namespace

void StoragePool::Describe(const Names& names, Entries& entries) {
    try {
        Ref<Pexasvc::DiskResults> results;
        _diskGroups->QueryDisksForPexa(&names, results);
        for (DiskResultEx* result : *results) {
            result->error = nullptr;
            entries.push_back(MakeStoragePoolDiskResultEntry(result));
        }
    } catch (const std::exception& e) {  // the operation on the disks isn't affected
        _logger->Log(Welmo::LEVEL_WARNING, "The state of the storage pool's disks is unknown: %1", e);
    }
}

void StoragePool::DescribeAbsentDisk(const std::string& identifier, MethodFault* fault, Entries& entries) {
    const std::string uuid = Pexasvc::ExtractPexaDiskUuid(identifier);
    const Ref<DiskResultEx> result(new DiskResultEx);
    try {
        const Ref<HostDisks> agentDisks = _changes.state->GetAgentDisks().Get(false);
        result->disk = Pexasvc::FindScsiDiskByName(identifier, *agentDisks);
    } catch (const std::exception& e) {  // the operation on the disks isn't affected
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to read the host agent's disks: %1", e);
    }
    if (!result->disk) result->disk = MakeAbsentDisk(uuid);
    result->pexaUuid = uuid;
    result->storagePoolDiskState = std::string(Kor::Pexa::Host::DiskResult::STATE_INUSE);
    result->storagePoolDiskError = fault;
    entries.push_back(MakeStoragePoolDiskResultEntry(result.Get()));
}

void StoragePool::AddStoragePoolDisk(Kor::Pexa::Host::AddStoragePoolDiskSpec* specification, Kor::Task* task,
                                     Result& result) {
    const Ref<Names> names(new Names);
    Pexasvc::PexaManagerImpl::PoolDisks disks;
    if (specification->disks) {
        for (const Kor::Pexa::Host::StoragePoolDisk* disk : *specification->disks) {
            if (std::ranges::count(*names, disk->diskName) != 0) continue;
            names->push_back(disk->diskName);
            disks.emplace_back(disk->diskName, PexaUtil::StringToStoragePoolDiskType(disk->diskType));
        }
    }
    try {
        _wipes->CheckNotWiping(*names);
        _backend->CheckNotReserved(*names);
        _changes.Run([&] { _backend->AddStoragePoolDisks(disks, GetTaskText(task), _changes.onDisksAdded); });
    } catch (const MethodFault::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, kAddFailure, e);
        throw;
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, kAddFailure, e);
        MakeFault(e)->Raise();
    }
    const Ref<Entries> entries(new Entries);
    if (!names->empty()) Describe(*names, *entries);
    result = entries;
}

template <class Items, class Attempt>
void StoragePool::MoveData(const Items& items, const std::string& mode, const RequestCluster& cluster,
                           int timeoutSeconds, Kor::Task* task, const char* failure, const Attempt& attempt) {
    DiskOperation operation(_decommission, mode, cluster, task, _logger);
    operation.StopWithin(timeoutSeconds);
    operation.WaitForEarlierCancel();
    Ref<MethodFault> failed;
    try {
        failed = Pexasvc::ForEachItem(items, [&](const std::string& item, uint32_t index) {
            operation.CheckStopped();
            return attempt(item, operation.MakeItem(items.size(), index));
        });
    } catch (const PexaCtlException& e) {
        failed = MakeFault(e);
    }
    failed = operation.GetFault(failed);
    if (!failed) return;
    _logger->Log(Welmo::LEVEL_ERROR, failure, failed->ToString());
    failed->Raise();
}

std::string StoragePool::GetDiskIdentifier(const std::string& uuid) const {
    std::string identifier;
    PexaUtil::FetchPexa2DiskIdentifierFromUuid(uuid, identifier, true);
    if (!identifier.empty()) return identifier;
    _logger->Log(Welmo::LEVEL_ERROR, "Failed to get pexa disk identifier for pexa disk uuid %1 ", uuid);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("Pexa storage pool disk uuid not found : " + uuid);
}

void StoragePool::DeleteStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                        const RequestCluster& cluster, int timeoutSeconds, Kor::Task* task,
                                        Result& result) {
    const std::string mode = GetDataEvacuationMode(specification->maintenanceSpec.Get());
    const Ref<Entries> entries(new Entries);
    _logger->Log(Welmo::LEVEL_INFO, "Retrieved data evacuation mode: %1", mode);
    MoveData(*specification->GetDiskUuids(), mode, cluster, timeoutSeconds, task, kDeleteFailure,
             [&](const std::string& uuid, const Pexasvc::OperationItem& item) {
                 const std::string identifier = GetDiskIdentifier(uuid);
                 const Ref<MethodFault> fault =
                     _changes.Run([&] { return _backend->RemoveStoragePoolDisks(uuid, mode, item); });
                 if (Pexasvc::HasPexaDiskPrefix(identifier)) {
                     DescribeAbsentDisk(identifier, fault.Get(), *entries);
                 } else {
                     if (!fault) _logger->Log(Welmo::LEVEL_INFO, "Delete storage pool disk deleted %1", identifier);
                     const Ref<Names> names(new Names{identifier});
                     Describe(*names, *entries);
                 }
                 return fault;
             });
    result = entries;
}

void StoragePool::UnmountStoragePoolDisk(Kor::Pexa::Host::DeleteStoragePoolDiskSpec* specification,
                                         const RequestCluster& cluster, bool force, const std::string& reason,
                                         Kor::Task* task, Result& result) {
    const std::string mode = GetDataEvacuationMode(specification->maintenanceSpec.Get());
    MoveData(
        *specification->GetDiskUuids(), force ? "NoAction" : mode, cluster, 0, task, kUnmountFailure,
        [&](const std::string& uuid, const Pexasvc::OperationItem& item) {
            GetDiskIdentifier(uuid);
            return _changes.Run([&] { return _backend->UnmountStoragePoolDisks(uuid, mode, force, reason, item); });
        });
    result = nullptr;
}

void StoragePool::UnmountStoragePoolDisksByName(const Names& names, const RequestCluster& cluster, bool force,
                                                const std::string& mode, const std::string& reason, Kor::Task* task) {
    MoveData(names, force ? "NoAction" : mode, cluster, 0, task, kUnmountFailure,
             [&](const std::string& name, const Pexasvc::OperationItem& item) {
                 return _changes.Run(
                     [&] { return _backend->UnmountStoragePoolDisksByName(name, mode, force, reason, item); });
             });
}

void StoragePool::UpdateStoragePoolDisk(const Kor::Pexa::Host::UpdateStoragePoolDiskSpec& specification) {
    if (!specification.diskUuids || specification.diskUuids->empty()) return;
    _kernel->GetInfoDisk().UpdateStoragePoolDisks(*specification.diskUuids,
                                                  static_cast<int32_t>(specification.diskFormatVersion.GetValueOr(0)));
}

void StoragePool::QueryStoragePoolDisks(Infos& infos) {
    std::vector<HostCtl::Pexa::StoragePoolDiskInfo> records;
    _kernel->GetInfoDisk().QueryStoragePoolDisksNoLock(records);
    Ref<HostDisks> agentDisks;
    const auto isUnreported = [&](const HostCtl::Pexa::StoragePoolDiskInfo& record) {
        return !Pexasvc::HasPexaDiskPrefix(record.name) && !Pexasvc::FindScsiDiskByName(record.name, *agentDisks);
    };
    try {
        AgentDisks& agent = _changes.state->GetAgentDisks();
        agentDisks = agent.Get(false);
        if (std::ranges::any_of(records, isUnreported)) agentDisks = agent.Get(true);
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error getting disks from quayd when marshalling disk results: %1", e);
        throw;
    }
    try {
        MarshalStoragePoolDiskInfos(*_logger, *agentDisks, records, infos);
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Cannot marshal StoragePoolDiskInfo due to %1", e);
        throw;
    }
}

}  // namespace Hostsvc
