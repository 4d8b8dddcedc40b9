#include <algorithm>

#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"
#include "provider/wipe/wipe_task.h"

namespace Hostsvc {

using Luns = KelmCtl::Pexa::PexaInfoDisk::Luns;
using Welmo::Ref;
using Welmo::System::ScopedLock;

void DiskWipes::WipeStoragePoolDisks(const Luns& disks, const HostCtl::Pexa::TaskProgressCbData& data) {
    _logger->Log(Welmo::LEVEL_VERBOSE, "WipeStoragePoolDisks starts.");
    Luns byKernel;
    // The disks of `byKernel` that reported no successful wipe before this one. If the kernel fails, the other disks
    // count as failed, because they may still report the result of an earlier wipe.
    std::set<std::string> unerased;
    Ref<WipeDiskTask> wipe;
    // Stores the results of the disks that the kernel erases. `isErased` returns true if a disk was erased. Call this
    // even if the wipe fails. Otherwise, the records would say indefinitely that the disks are being erased.
    const auto endKernelDisks = [&](const std::function<bool(const std::string&)>& isErased) REQUIRES(_wipeLock) {
        if (!wipe->erasedByKernel) {
            std::set<std::string>& erased = wipe->erasedByKernel.emplace();
            for (const auto& disk : byKernel) {
                Welmo::System::RunGuarded("Check of an erased disk", [&] {
                    if (isErased(disk->name)) erased.insert(disk->name);
                });
            }
        }
        for (size_t i = 0; i < std::min(byKernel.size(), wipe->records.size()); ++i) UpdateDiskRecord(*wipe, i);
    };
    const Welmo::OnExit giveUp([&] {
        if (std::uncaught_exceptions() == 0 || !wipe) return;
        const ScopedLock guard(_wipeLock);
        endKernelDisks([&](const std::string& disk) { return unerased.contains(disk) && IsErased(disk); });
    });
    try {
        {
            const ScopedLock guard(_wipeLock);
            RestoreLocked();
            const Luns distinct = GetDistinct(disks, [](const auto& disk) { return disk->name; });
            std::vector<std::string> names;
            for (const auto& disk : distinct) names.push_back(disk->name);
            WipeChecks checks(*_kernel, names);
            std::vector<std::string> bySanitize;
            for (const auto& disk : distinct) {
                if (const auto* rule = checks.FindObstacle(disk->name, WipeChecks::Purpose::PoolWipe)) {
                    ThrowWipeDiskFault(*_logger, disk->name, rule->key);
                }
                if (checks.GetSupport() == HostCtl::Storage::Lun::SUPPORTED) {
                    bySanitize.push_back(disk->name);
                } else {
                    byKernel.push_back(disk);
                }
            }
            wipe = new WipeDiskTask(nullptr, distinct.size(), data);
            StartMonitoring(wipe);
            for (const auto& disk : byKernel) {
                Welmo::System::RunGuarded("Check of a disk before its wipe", [&] {
                    if (!IsErased(disk->name)) unerased.insert(disk->name);
                });
                wipe->records.push_back(_records.AddOrUpdateWipeDiskInfo(disk->name, false));
            }
            SendRequests(bySanitize, *wipe);
        }
        if (!byKernel.empty()) {
            _kernel->GetInfoDisk().WipeDisks(byKernel, wipe->progress);
            const ScopedLock guard(_wipeLock);
            endKernelDisks([](const std::string&) { return true; });
        }
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Exception happened while running WipeStoragePoolDisks: %1", e);
        throw;
    }
    const ScopedLock guard(_wipeLock);
    while (!wipe->isOver && !_isStopped) _wipesChecked->Wait(_wipeLock);
    if (!wipe->isOver)
        throw HostCtl::Lib::Pexa::PexaCtlException("The daemon is shutting down while disks are still being erased");
    _logger->Log(Welmo::LEVEL_VERBOSE, "WipeStoragePoolDisks done.");
}

}  // namespace Hostsvc
