// The simulated host's disks, and what its storage kernel would do with them. Functions without side effects beyond the
// state they are given: whoever calls them works on a copy, and drops it when one throws.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/records.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// The newest.
inline constexpr uint8_t kFormatVersion = 20;

/// Throws PexaCtlException when the disks or groups contradict each other.
void CheckDisks(const Host& state);

/// Whether the host knows the disk by this name: the canonical one while it is present, or "pexa:" + storage uuid.
bool IsCalled(const Disk& disk, const std::string& name);
/// By canonical name, also of a lost disk, or by "pexa:" + storage uuid. Null for none.
const Disk* FindDisk(const Host& state, const std::string& name);
/// Of a group.
bool IsCacheDisk(const Host& state, const Disk& disk);
HostCtl::Pexa::PexaDiskRecord DescribeDisk(const Disk& disk);
std::vector<HostCtl::Pexa::DiskGroupRecord> DescribeGroups(const Host& state, bool withLostCacheDisk);

// What follows throws PexaStorageException with the disk's name.

/// With a cache disk: mounted as part of that disk's group.
bool IsMounted(const Host& state, const std::string& name, const std::string& cacheDisk = "");

void FormatGroup(Host& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks);
void RemoveCapacityDisk(Host& state, const std::string& name);
void RemoveGroup(Host& state, const std::string& cacheDisk);
/// A capacity disk, or the whole group of a cache disk.
void RemoveByUuid(Host& state, const std::string& uuid);
void UnmountGroup(Host& state, const std::string& cacheDisk);
void UpgradeGroupFormat(Host& state, const std::string& cacheDisk);
/// Mounts the present ones of the group's disks, and returns their number.
size_t RestampGroup(Host& state, const std::string& cacheDisk);
/// Mounts the cache disk and the present ones of these.
void RestampMembers(Host& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks);

/// A present disk of a group is unmounted, though not on purpose.
bool HasDisksToMount(const Host& state);
/// Mounts such disks. Those whose key can't be had stay as they are, and the group of a cache disk that does.
void MountDisks(Host& state);

// Claiming single disks. Nobody claims one while it is being erased.

/// Whether something erases the disk now.
bool IsBeingErased(const Disk& disk);
/// The disk of this name, free and fit for use.
Disk& GetFreeDisk(Host& state, const std::string& name);
/// Gives the disk a new storage uuid and mounts it, empty, and encrypted while that is on. The host claims disks of one
/// kind only, for the storage pool or for disk groups: its architecture decides, without one the disks that it has.
void Claim(Host& state, Disk& disk);
void Free(Disk& disk);
/// Mounts the disk if it is there, also when it was unmounted on purpose. Throws when its key can't be had.
void Mount(Host& state, Disk& disk);
/// Mounts the disk if it is there, its key can be had, and nobody unmounted it on purpose.
void MountIfPossible(Host& state, Disk& disk);
/// Throws for an unknown disk, the second also for a lost one.
Disk& GetDisk(Host& state, const std::string& name);
Disk& GetPresentDisk(Host& state, const std::string& name);
[[noreturn]] void RefuseDisk(const std::string& name, const std::string& reason);

/// Throws for a claimed disk that a host of this personality would not mount; never for 0.
void CheckArchitecture(const Host& state, uint32_t personality);

void SetCapacityFlash(Host& state, const std::string& name, bool tagged);

/// The host loses the disk. Without its cache disk a group is unmounted.
void PullDisk(Host& state, const std::string& name);
/// The disk is there again, with what it holds, and unmounted.
void ReturnDisk(Host& state, const std::string& name);

}  // namespace SimulatedHost
