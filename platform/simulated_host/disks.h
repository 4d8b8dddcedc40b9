// The simulated host's disks, and what the storage kernel does with them. The functions change only the state that they
// are given. Pass a copy of the host's state, and discard it if a function throws.
#pragma once

#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/records.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// The newest disk format version.
inline constexpr uint8_t kFormatVersion = 20;

/// Throws PexaCtlException if the disks or disk groups are inconsistent.
void CheckDisks(const Host& state);

/// Finds a disk by its canonical name, even if it is lost, or by "pexa:" followed by its storage uuid. Returns null if
/// there is no such disk.
const Disk* FindDisk(const Host& state, const std::string& name);
/// Returns true if the disk is the cache disk of a disk group.
bool IsCacheDisk(const Host& state, const Disk& disk);
HostCtl::Pexa::PexaDiskRecord DescribeDisk(const Disk& disk);
std::vector<HostCtl::Pexa::DiskGroupRecord> DescribeGroups(const Host& state, bool withLostCacheDisk);

// On failure, the next functions throw PexaStorageException with the disk's name.

/// Returns true if the disk is mounted. If `cacheDisk` isn't empty, the disk must also belong to the disk group of this
/// cache disk.
bool IsMounted(const Host& state, const std::string& name, const std::string& cacheDisk = "");

/// Creates a disk group. If the cache disk already has one, adds the capacity disks to it.
void FormatGroup(Host& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks);
void RemoveCapacityDisk(Host& state, const std::string& name);
void RemoveGroup(Host& state, const std::string& cacheDisk);
/// Removes a lost disk from its disk group. If it is the cache disk, removes the whole disk group.
void RemoveByUuid(Host& state, const std::string& uuid);
void UnmountGroup(Host& state, const std::string& cacheDisk);
void UpgradeGroupFormat(Host& state, const std::string& cacheDisk);
/// Mounts all disks of the group that are present. Returns their number.
size_t RestampGroup(Host& state, const std::string& cacheDisk);
/// Mounts the cache disk, and those of the given capacity disks that are present.
void RestampMembers(Host& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks);

/// Returns true if a disk of a disk group is present but not mounted, and wasn't unmounted on purpose. MountDisks() may
/// be unable to mount it yet, for example because its key is unavailable.
bool HasDisksToMount(const Host& state);
/// Mounts the disks of all disk groups, except those that were unmounted on purpose. Skips disks whose keys are
/// unavailable. If a cache disk can't be mounted, its whole group is skipped.
void MountDisks(Host& state);

// The next functions claim and mount single disks. A disk can't be claimed while it is being erased.

bool IsBeingErased(const Disk& disk);
/// Returns the disk with this name. Throws if it can't be claimed.
Disk& GetFreeDisk(Host& state, const std::string& name);
/// Claims the disk: gives it a new storage uuid, mounts it without data, and encrypts it if encryption is enabled.
/// Throws if `disk.pool` doesn't match the host's architecture: disk groups or a storage pool. If the host has no
/// personality, the disks that are already claimed determine its architecture.
void Claim(Host& state, Disk& disk);
void Free(Disk& disk);
/// Mounts the disk if it is present, even if it was unmounted on purpose. Throws if the disk's key is unavailable.
void Mount(Host& state, Disk& disk);
/// Like Mount(), but does nothing if the disk was unmounted on purpose or its key is unavailable.
void MountIfPossible(Host& state, Disk& disk);
/// Throws if there is no disk with this name.
Disk& GetDisk(Host& state, const std::string& name);
/// Throws if there is no disk with this name, or if it is lost.
Disk& GetPresentDisk(Host& state, const std::string& name);
/// Throws PexaStorageException with a message that consists of the disk's name and the reason.
[[noreturn]] void RefuseDisk(const std::string& name, const std::string& reason);

/// Throws if a claimed disk doesn't match this personality. A host with this personality would not mount the disk.
/// Personality 0 matches all disks.
void CheckArchitecture(const Host& state, uint32_t personality);

void SetCapacityFlash(Host& state, const std::string& name, bool tagged);

/// Simulates that a disk is pulled out of the host. If it is a cache disk, its disk group is unmounted.
void PullDisk(Host& state, const std::string& name);
/// Simulates that a pulled disk is put back. It still contains its data, but isn't mounted.
void ReturnDisk(Host& state, const std::string& name);

}  // namespace SimulatedHost
