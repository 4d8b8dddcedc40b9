// The simulated host's disks, and what its storage kernel would do with them. Functions without side effects beyond the
// state they are given: whoever calls them works on a copy, and drops it when one throws.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/records.h"

namespace SimulatedHost {

struct Disk {
    std::string name;
    uint64_t size = 0;  // bytes
    bool ssd = false;
    bool capacityFlash = false;
    bool directTagged = false;
    bool present = true;
    bool local = true;
    bool usb = false;
    bool partitions = false;
    bool sector4k = false;
    std::string storageUuid{};  // empty for a free disk
    uint8_t formatVersion = 0;
    bool mounted = false;
    bool heldUnmounted = false;  // unmounted on purpose

    bool IsClaimed() const { return !storageUuid.empty(); }
    bool operator==(const Disk&) const = default;
};

/// Disks by name. A group is mounted when its cache disk is.
struct DiskGroup {
    std::string cacheDisk;
    std::vector<std::string> capacityDisks;

    bool operator==(const DiskGroup&) const = default;
};

struct HostState {
    std::string nodeUuid;
    std::string mode = "Mode_None";
    std::map<std::string, bool> switches;  // false unless set
    int64_t evacuationSeconds = 0;         // how long it takes to move the data off a disk or a group
    int64_t formatSeconds = 0;             // how long it takes until each disk of a group is reported as finished
    uint32_t formatCount = 0;              // makes storage uuids new
    std::vector<Disk> disks;
    std::vector<DiskGroup> groups;  // in the order of claiming

    bool operator==(const HostState&) const = default;
};

// The one list of each structure's fields: saved state and controls name them alike.

template <class Visitor>
void VisitFields(Disk& disk, Visitor&& visit) {
    visit("name", disk.name);
    visit("size", disk.size);
    visit("ssd", disk.ssd);
    visit("capacityFlash", disk.capacityFlash);
    visit("directTagged", disk.directTagged);
    visit("present", disk.present);
    visit("local", disk.local);
    visit("usb", disk.usb);
    visit("partitions", disk.partitions);
    visit("sector4k", disk.sector4k);
    visit("storageUuid", disk.storageUuid);
    visit("formatVersion", disk.formatVersion);
    visit("mounted", disk.mounted);
    visit("heldUnmounted", disk.heldUnmounted);
}

template <class Visitor>
void VisitFields(DiskGroup& group, Visitor&& visit) {
    visit("cacheDisk", group.cacheDisk);
    visit("capacityDisks", group.capacityDisks);
}

template <class Visitor>
void VisitFields(HostState& state, Visitor&& visit) {
    visit("nodeUuid", state.nodeUuid);
    visit("mode", state.mode);
    visit("switches", state.switches);
    visit("evacuationSeconds", state.evacuationSeconds);
    visit("formatSeconds", state.formatSeconds);
    visit("formatCount", state.formatCount);
    visit("disks", state.disks);
    visit("groups", state.groups);
}

/// Two flash and four hard disks, all free.
HostState MakeDefaultHost();
/// Throws PexaCtlException when the state contradicts itself.
void CheckState(const HostState& state);

/// Whether the host knows the disk by this name: the canonical one while it is present, or "pexa:" + storage uuid.
bool IsCalled(const Disk& disk, const std::string& name);
/// By canonical name, also of a lost disk, or by "pexa:" + storage uuid. Null for none.
const Disk* FindDisk(const HostState& state, const std::string& name);
HostCtl::Pexa::PexaDiskRecord DescribeDisk(const Disk& disk);
std::vector<HostCtl::Pexa::DiskGroupRecord> DescribeGroups(const HostState& state, bool withLostCacheDisk);

// What follows throws PexaStorageException with the disk's name.

/// With a cache disk: mounted as part of that disk's group.
bool IsMounted(const HostState& state, const std::string& name, const std::string& cacheDisk = "");

void FormatGroup(HostState& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks);
void RemoveCapacityDisk(HostState& state, const std::string& name);
void RemoveGroup(HostState& state, const std::string& cacheDisk);
/// A capacity disk, or the whole group of a cache disk.
void RemoveByUuid(HostState& state, const std::string& uuid);
void UnmountGroup(HostState& state, const std::string& cacheDisk);
/// Mounts the present ones of the group's disks, and returns their number.
size_t RestampGroup(HostState& state, const std::string& cacheDisk);
/// Mounts the cache disk and the present ones of these.
void RestampMembers(HostState& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks);

/// A present disk of a group is unmounted, though not on purpose.
bool HasDisksToMount(const HostState& state);
/// Mounts such disks. Those of a group whose cache disk is lost stay as they are.
void MountDisks(HostState& state);

void SetCapacityFlash(HostState& state, const std::string& name, bool tagged);

/// The host loses the disk. Without its cache disk a group is unmounted.
void PullDisk(HostState& state, const std::string& name);
/// The disk is there again, with what it holds, and unmounted.
void ReturnDisk(HostState& state, const std::string& name);

}  // namespace SimulatedHost
