#include "provider/backend/pexa_manager.h"

#include <algorithm>

#include "platform/object_framework/base_faults.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/timed_lock.h"

namespace Pexasvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaDiskRecord;
using Welmo::Ref;

namespace {

Ref<PexaManagerImpl>& Instance() {
    // Never deleted, because threads may still use it while the process exits.
    static auto& instance = *new Ref<PexaManagerImpl>;
    return instance;
}

}  // namespace

Welmo::Service::Logger& Log() {
    static const auto& logger = *new Ref<Welmo::Service::Logger>(
        Welmo::Service::Logger::CreateLogger(Welmo::Service::Logger::sDefaultLogger, "PexaPluginMgr"));
    return *logger;
}

bool InitPexaPluginMgr(const Ref<KelmCtl::Pexa::PexaInfo>& info) {
    if (!info) return false;
    Log().Log(Welmo::LEVEL_INFO, "CreatePexaManagerImpl instantiating kelmkernel provider.");
    if (Instance()) Welmo::Panic("VERIFY %s:%d \n", "PexaLibManager", 214);
    Instance() = new PexaManagerImpl(info);
    Log().Log(Welmo::LEVEL_INFO, "CreatePexaManagerImpl instantiated kelmkernel provider.");
    return true;
}

const Ref<PexaManagerImpl>& GetPexaManagerImpl() { return Instance(); }

void PexaManagerImpl::QueryDisksForPexa(const std::vector<std::string>& names, Ref<HostDisks>& hostDisks,
                                        Ref<DiskResults>& results) {
    const DiskRecordList records = ReadUsableDiskRecords(*_info, names);
    const auto isUnreported = [&](const PexaDiskRecord& record) {
        return !record.absent && FindScsiDiskByName(record.name, *hostDisks) == nullptr;
    };
    try {
        if (!hostDisks || std::ranges::any_of(records, isUnreported)) hostDisks = Util::GetDisksFromQuayd();
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        const std::string& reason = dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason;
        Log().Log(Welmo::LEVEL_ERROR, "Error getting disks from quayd when marshalling disk results: %1", reason);
        Log().Log(Welmo::LEVEL_WARNING, "Cannot marshal DiskResult due to %1", reason);
        throw;
    }
    results = MarshalHostCtlDiskResults(records, *hostDisks);
}

bool PexaManagerImpl::ClaimUnmountedDiskgroup() {
    PexaSynchronized guard(_changeLock);
    try {
        if (!_info->IsAutoMountRequired()) return true;
        Log().Log(Welmo::LEVEL_INFO, "Running auto-mount logic");
        return _info->GetInfoDisk().ClaimUnmountedDiskgroup();
    } catch (const PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Mount diskgroup failed with exception %1 ", e);
        return false;
    }
}

}  // namespace Pexasvc
