#include "provider/backend/host_agent_disks.h"

#include "platform/object_framework/base_faults.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/backend/backend_log.h"

namespace Pexasvc::Util {

using Kor::Host::ScsiDisk;
using Welmo::Ref;

namespace {

Ref<Kor::Host::StorageDeviceInfo> ReadStorageDeviceInfo() {
    constexpr char kFailure[] = "[%1] Failed to get storage device info: %2";
    try {
        Ref<Kor::Host::StorageDeviceInfo> info;
        PexaMgmt::QuaydConnection::GetInstance()->GetStorageSystem()->GetStorageDeviceInfo(info);
        return info;
    } catch (const Ardel::MethodFault::Exception& e) {
        Log().Log(4, kFailure, "GetDisksFromQuayd", e.GetFault());
        throw;
    } catch (const Welmo::Exception& e) {
        Log().Log(4, kFailure, "GetDisksFromQuayd", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

}  // namespace

void PexaUtil::GetDisksFromQuayd(Ref<Ardel::DataArray<ScsiDisk>>& disks) {
    const Ref<Kor::Host::StorageDeviceInfo> info = ReadStorageDeviceInfo();
    Ref<Ardel::DataArray<ScsiDisk>> found(new Ardel::DataArray<ScsiDisk>);
    if (info && info->scsiLun) {
        for (Kor::Host::ScsiLun* lun : *info->scsiLun) {
            if (auto* disk = dynamic_cast<ScsiDisk*>(lun)) found->push_back(disk);
        }
    }
    disks = found;
}

uint32_t GetRuntimeInfoMemberCount(const Kor::Pexa::Host::PexaRuntimeInfo* info) {
    return info != nullptr && info->membershipList ? info->membershipList->size() : 0;
}

uint32_t GetClusterStatusMemberCount(const Kor::Pexa::Host::ClusterStatus* status) {
    return status != nullptr && status->memberUuids ? status->memberUuids->size() : 0;
}

}  // namespace Pexasvc::Util
