/*
 * Lists, mounts, restamps and removes the disks and disk groups of the simulated host. Queries
 * describe a snapshot, while changes run inside World::Apply or, for removals, through
 * ChangeAfterEvacuation. Restamping reports the disks it mounted as one step of a longer task. The
 * two callback setters fill static hooks, one of which decides how RunDiskJobs runs its jobs.
 */
#include "platform/kernel_control/info_disk.h"

#include <algorithm>

#include "platform/runtime/call_gate.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::PexaDiskRecord;
using HostCtl::Pexa::RestampProgressInfo;
using HostCtl::Pexa::SequentialProgressStep;
using SimulatedHost::Disk;
using SimulatedHost::Host;
using SimulatedHost::World;

namespace {

void RestampGroup(const std::string& cacheDisk, const RestampProgressInfo& info) {
    size_t mounted = 0;
    // The number of mounted disks is carried out of the callback, because logging and progress
    // reports follow after the change.
    World::Get().Apply([&](Host& state) { mounted = SimulatedHost::RestampGroup(state, cacheDisk); });
    LogLibraryLine(Welmo::LEVEL_INFO, "Mounted the disk group of " + cacheDisk + " again");
    const HostCtl::Pexa::EqualSequentialProgress progress{info.task, info.count};
    // `info` places this group within a task of `info.count` steps, so the reports for this group
    // cover step `info.index` and not the whole task.
    ReportFinishedDisks(SequentialProgressStep(info.index, progress), mounted);
}

}  // namespace

void PexaInfoDisk::QueryDisks(const std::vector<std::string>& names, std::vector<PexaDiskRecord>& records,
                              bool withLost) const {
    EnterGate("PexaInfoDisk.QueryDisks", names);
    const World::Snapshot state = World::Get().Read();
    // Results replace the old contents of `records`. They are not appended.
    records.clear();
    for (const Disk& disk : state->disks) {
        // A missing disk can only be identified by its storage uuid, which only claimed disks have.
        if (!disk.present && !(withLost && disk.IsClaimed())) continue;
        const PexaDiskRecord record = SimulatedHost::DescribeDisk(disk);
        // An empty list of names selects all disks. The comparison uses the name in the record, so
        // a lost disk must be asked for by the name that DescribeDisk gives it. Repeated names
        // don't repeat a record, since the loop runs over the disks.
        if (names.empty() || std::ranges::count(names, record.name) != 0) records.push_back(record);
    }
}

void PexaInfoDisk::ListDiskGroups(std::vector<DiskGroupRecord>& groups, bool withLostCacheDisk) const {
    EnterGate("PexaInfoDisk.ListDiskGroups");
    groups = SimulatedHost::DescribeGroups(*World::Get().Read(), withLostCacheDisk);
}

void PexaInfoDisk::ListDiskMappings(const Luns&, std::vector<DiskGroupRecord>& groups, bool) const {
    EnterGate("PexaInfoDisk.ListDiskMappings");
    // The disks passed in and the flag are ignored. Groups whose cache disk is lost are always
    // included, whereas ListDiskGroups leaves that to its caller.
    groups = SimulatedHost::DescribeGroups(*World::Get().Read(), true);
}

bool PexaInfoDisk::IsPexaDiskMounted(const Luns&, const std::string& name, const std::string& cacheDisk) const {
    EnterGate("PexaInfoDisk.IsPexaDiskMounted", name);
    return SimulatedHost::IsMounted(*World::Get().Read(), name, cacheDisk);
}

void PexaInfoDisk::RemoveCapacityDisk(const std::string& name, const std::string& mode, const std::string& reason,
                                      const SequentialProgressStep& step) const {
    EnterGate("PexaInfoDisk.RemoveCapacityDisk", name);
    // The removal is passed as a callback so that ChangeAfterEvacuation can handle `mode` and
    // `step` around it. If it throws, the log line below is not written.
    ChangeAfterEvacuation(name, mode, step, [&](Host& state) { SimulatedHost::RemoveCapacityDisk(state, name); });
    LogLibraryLine(Welmo::LEVEL_INFO, "Removed disk " + name + ", reason: " + reason);
}

void PexaInfoDisk::RemoveDiskGroup(const std::string& cacheDisk, const std::string& mode, const std::string& reason,
                                   const SequentialProgressStep& step) const {
    EnterGate("PexaInfoDisk.RemoveDiskGroup", cacheDisk);
    ChangeAfterEvacuation(cacheDisk, mode, step, [&](Host& state) { SimulatedHost::RemoveGroup(state, cacheDisk); });
    // The reason is used just for the log and has no influence on the removal.
    LogLibraryLine(Welmo::LEVEL_INFO, "Removed the disk group of " + cacheDisk + ", reason: " + reason);
}

void PexaInfoDisk::RestampDiskGroupByUuid(const std::string& cacheDiskUuid, const RestampProgressInfo& info) const {
    EnterGate("PexaInfoDisk.RestampDiskGroupByUuid", cacheDiskUuid);
    // The prefix turns the uuid into the same kind of name that ListGroups returns for a group
    // with an absent cache disk.
    RestampGroup("pexa:" + cacheDiskUuid, info);
}

void PexaInfoDisk::RestampDiskGroupMembers(const std::string& cacheDisk,
                                           const std::vector<std::string>& capacityDisks) const {
    EnterGate("PexaInfoDisk.RestampDiskGroupMembers", cacheDisk);
    // Enters the gate a second time with the names of the capacity disks. Without capacity disks,
    // the call passes the gate just once.
    if (!capacityDisks.empty()) EnterGate("PexaInfoDisk.RestampDiskGroupMembers", capacityDisks);
    World::Get().Apply([&](Host& state) { SimulatedHost::RestampMembers(state, cacheDisk, capacityDisks); });
}

void PexaInfoDisk::RestampDiskGroup(const std::string& cacheDisk, const RestampProgressInfo& info, bool) const {
    EnterGate("PexaInfoDisk.RestampDiskGroup", cacheDisk);
    RestampGroup(cacheDisk, info);
}

bool PexaInfoDisk::ClaimUnmountedDiskgroup() const {
    // Calls the gate directly, because here a nonzero status has to become the return value false.
    if (Welmo::CallGate::Enter("PexaInfoDisk.ClaimUnmountedDiskgroup") != 0) return false;
    bool done = false;
    World::Get().Apply([&](Host& state) {
        SimulatedHost::MountDisks(state);
        // Checked in the same Apply as the mounting, so the answer describes the state right after
        // it. False means that disks are still left to mount.
        done = !SimulatedHost::HasDisksToMount(state);
    });
    return done;
}

void PexaInfoDisk::TagCapacityFlash(const std::string& name) const {
    EnterGate("PexaInfoDisk.TagCapacityFlash", name);
    World::Get().Apply([&](Host& state) { SimulatedHost::SetCapacityFlash(state, name, true); });
}

void PexaInfoDisk::UntagCapacityFlash(const std::string& name) const {
    EnterGate("PexaInfoDisk.UntagCapacityFlash", name);
    World::Get().Apply([&](Host& state) { SimulatedHost::SetCapacityFlash(state, name, false); });
}

void PexaInfoDisk::SetDiskOpEnqueuer(std::function<void(std::function<void()>)> enqueuer) const {
    EnterGate("PexaInfoDisk.SetDiskOpEnqueuer");
    // The hook is static, so this const method can set it, and it then applies to all objects of
    // the class. An enqueuer must run each job or drop it, and must release it afterwards:
    // RunDiskJobs waits until every job object has been destroyed.
    _diskOpEnqueuer = std::move(enqueuer);
}

void PexaInfoDisk::SetWipeStoragePoolDisksCallback(
    std::function<void(const Luns&, HostCtl::Pexa::TaskProgressCbData)> callback) const {
    EnterGate("PexaInfoDisk.SetWipeStoragePoolDisksCallback");
    _wipeStoragePoolDisks = std::move(callback);
}

}  // namespace KelmCtl::Pexa
