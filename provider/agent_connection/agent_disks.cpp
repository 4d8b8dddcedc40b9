/*
 * Reads the host's disks through the shared connection to the host agent, and caches them.
 * GetDisksFromQuayd() asks for all storage devices and keeps only the disks. AgentDisks::Get()
 * returns the cached array or fetches a new one, which it stores with Set(). The guard covers only
 * the copy or swap of the reference, never the call to the agent.
 */
#include "provider/agent_connection/agent_disks.h"

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/log.h"
#include "provider/agent_connection/quayd_connection.h"

using Welmo::Ref;

namespace Pexasvc::Util {

namespace {

Ref<Kor::Host::StorageDeviceInfo> ReadStorageDeviceInfo() {
    const Welmo::Service::Logger& logger = *Welmo::Service::Logger::sDefaultLogger;
    constexpr char kFailure[] = "[%1] Failed to get storage device info: %2";
    try {
        Ref<Kor::Host::StorageDeviceInfo> info;
        PexaMgmt::QuaydConnection::GetInstance()->GetStorageSystem()->GetStorageDeviceInfo(info);
        return info;
    } catch (const Ardel::MethodFault::Exception& e) {
        logger.Log(Welmo::LEVEL_WARNING, kFailure, "GetDisksFromQuayd", e.GetFault());
        // Rethrows the same exception object, so that callers can still catch the specific fault.
        throw;
    } catch (const Welmo::Exception& e) {
        logger.Log(Welmo::LEVEL_WARNING, kFailure, "GetDisksFromQuayd", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

}  // namespace

Ref<HostDisks> GetDisksFromQuayd() {
    const Ref<Kor::Host::StorageDeviceInfo> info = ReadStorageDeviceInfo();
    Ref<HostDisks> disks(new HostDisks);
    // If the agent reports no devices, the result is an empty array. Get() caches that too,
    // because only null means that nothing is cached.
    if (info && info->scsiLun) {
        for (Kor::Host::ScsiLun* lun : *info->scsiLun) {
            if (auto* disk = dynamic_cast<Kor::Host::ScsiDisk*>(lun)) disks->push_back(disk);
        }
    }
    return disks;
}

}  // namespace Pexasvc::Util

namespace Hostsvc {

Ref<HostDisks> AgentDisks::Get(bool refresh) {
    Ref<HostDisks> disks;
    {
        const Welmo::AtomicGuard guard(_guard);
        disks = _disks;
    }
    if (disks && !refresh) return disks;
    disks = Pexasvc::Util::GetDisksFromQuayd();
    Set(disks);
    return disks;
}

void AgentDisks::Set(const Ref<HostDisks>& disks) {
    // Takes over the old array in the swap. It is declared before the guard, so it releases that
    // array after the guard is gone.
    Ref<HostDisks> held = disks;
    const Welmo::AtomicGuard guard(_guard);
    held.Swap(_disks);
}

}  // namespace Hostsvc
