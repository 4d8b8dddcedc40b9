/*
 * Models how the simulated host claims, groups, mounts and loses its disks. Operations look disks
 * up by name, refuse invalid requests with an exception that names the disk, and then edit the
 * Host in place. Claim() and Free() begin and end a disk's membership, while Mount() and its
 * callers only change whether a claimed disk is in use. Groups refer to their disks by plain name,
 * so a group and its disks must change together; CheckDisks() verifies that they agree.
 */
#include "platform/simulated_host/disks.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "platform/runtime/clock.h"
#include "platform/simulated_host/encryption.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Lib::Pexa::PexaExceptionHasPartition;
using HostCtl::Lib::Pexa::PexaExceptionIncompatibleDiskMapping;
using HostCtl::Lib::Pexa::PexaExceptionLastRemainingHDD;
using HostCtl::Lib::Pexa::PexaStorageException;
using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::PexaDiskRecord;

namespace {

constexpr uint64_t kGigabyte = 1'000'000'000;
constexpr uint64_t kMinimumSize = 5 * kGigabyte;
constexpr uint32_t kKrenn = 2;  // the personality of hosts with a storage pool
constexpr size_t kMaxGroups = 5;
constexpr size_t kMaxCapacityDisks = 7;
const std::string kUuidPrefix = "pexa:";

// The default type suits most refusals. Callers pass another type for partitions, for the last
// capacity disk and for mixed flash and hard disks.
template <class Exception = PexaStorageException>
[[noreturn]] void Refuse(const std::string& disk, const std::string& reason) {
    throw Exception("Disk " + disk + " " + reason, disk);
}

// Takes the disk instead of a name, because groups store plain disk names, while the caller may
// have found the disk by its "pexa:" uuid.
DiskGroup* FindGroup(Host& state, const Disk& cacheDisk) {
    auto found = std::find_if(state.groups.begin(), state.groups.end(),
                              [&](const DiskGroup& group) { return group.cacheDisk == cacheDisk.name; });
    return found == state.groups.end() ? nullptr : &*found;
}

bool Contains(const DiskGroup& group, const std::string& capacityDisk) {
    return std::count(group.capacityDisks.begin(), group.capacityDisks.end(), capacityDisk) != 0;
}

/// Returns the disk group of this cache disk. Throws if there is none, or if the disk is lost.
DiskGroup& GetGroup(Host& state, const std::string& cacheDisk) {
    DiskGroup* group = FindGroup(state, GetPresentDisk(state, cacheDisk));
    if (group == nullptr) Refuse(cacheDisk, "isn't the cache disk of a disk group");
    return *group;
}

// Visits the cache disk first, then the capacity disks in the order they were added. MountDisks()
// depends on this order.
template <class Action>
void ForEachDisk(Host& state, const DiskGroup& group, Action action) {
    action(GetDisk(state, group.cacheDisk));
    for (const std::string& name : group.capacityDisks) action(GetDisk(state, name));
}

/// The reason why a free disk can't be claimed.
struct Ineligibility {
    int32_t reason = PexaDiskRecord::NONE;
    const char* text = "";  // follows the disk's name in messages
};

/// Returns the reason NONE if the disk can be claimed.
Ineligibility GetIneligibility(const Disk& disk) {
    // The first matching rule wins, so a USB disk with partitions is reported as USB.
    if (disk.usb) return {PexaDiskRecord::USB, "is a USB disk"};
    if (!disk.local) return {PexaDiskRecord::NON_LOCAL, "isn't a local disk"};
    if (disk.partitions) return {PexaDiskRecord::HAS_PARTITIONS, "has partitions"};
    if (disk.size < kMinimumSize) return {PexaDiskRecord::TOO_SMALL, "is smaller than 5 GB"};
    if (disk.sector4k) return {PexaDiskRecord::SECTORS_4K, "has sectors of 4 KB, which aren't supported"};
    return {};
}

/// Throws if the disk is for a disk group, but the host uses a storage pool, or vice versa. The host would not mount
/// such a disk at its next start.
void CheckKind(const Host& state, const Disk& disk) {
    // Without a set personality, the disks that are already claimed decide: one claimed disk of
    // the other kind is enough to refuse. With a personality, only the value 2 allows pool disks.
    const auto isOther = [&](const Disk& other) { return other.IsClaimed() && other.pool != disk.pool; };
    const bool fits = state.personality != 0 ? disk.pool == (state.personality == kKrenn)
                                             : std::ranges::none_of(state.disks, isOther);
    if (fits) return;
    Refuse(disk.name, disk.pool ? "can't be added to a storage pool, because the host uses disk groups"
                                : "can't be added to a disk group, because the host uses a storage pool");
}

void FreeGroup(Host& state, const DiskGroup& group) {
    ForEachDisk(state, group, Free);
    // Erases by a copy, because `group` usually refers to an element of this vector, which would
    // be overwritten while the others move up.
    std::erase(state.groups, DiskGroup(group));
}

void FreeCapacityDisk(Host& state, const std::string& name) {
    // `name` may be a "pexa:" uuid, so the search below uses the plain name of the disk it
    // resolves to.
    Disk& disk = GetDisk(state, name);
    for (DiskGroup& group : state.groups) {
        auto found = std::find(group.capacityDisks.begin(), group.capacityDisks.end(), disk.name);
        if (found == group.capacityDisks.end()) continue;
        // A group must keep at least one capacity disk, as CheckDisks() requires. To give up the
        // last one, the whole group has to be removed.
        if (group.capacityDisks.size() == 1) {
            Refuse<PexaExceptionLastRemainingHDD>(name, "is the last capacity disk of its group");
        }
        group.capacityDisks.erase(found);
        Free(disk);
        return;
    }
    Refuse(name, "isn't a capacity disk of a disk group");
}

}  // namespace

bool IsBeingErased(const Disk& disk) {
    // Erasing ends by the clock alone: `erasing` keeps its value afterwards, and this comparison
    // makes the disk usable again.
    return (disk.erasing == SANITIZE || disk.erasing == KERNEL) && Welmo::Clock::UtcMicros() < disk.erasingEnd;
}

void RefuseDisk(const std::string& name, const std::string& reason) { Refuse(name, reason); }

Disk& GetDisk(Host& state, const std::string& name) {
    const Disk* disk = FindDisk(state, name);
    if (disk == nullptr) Refuse(name, "is unknown on this host");
    // Removing the const is legal, because the disk belongs to `state`, which this function
    // received as non-const.
    return const_cast<Disk&>(*disk);
}

Disk& GetPresentDisk(Host& state, const std::string& name) {
    Disk& disk = GetDisk(state, name);
    if (!disk.present) Refuse(name, "is lost");
    return disk;
}

// Checks from the most to the least temporary kind of obstacle aren't combined: the first one
// found is thrown, beginning with a lost disk, then use, erasure and ineligibility.
Disk& GetFreeDisk(Host& state, const std::string& name) {
    Disk& disk = GetPresentDisk(state, name);
    if (disk.IsClaimed()) Refuse(name, "is in use");
    if (IsBeingErased(disk)) Refuse(name, "is being erased");
    const Ineligibility found = GetIneligibility(disk);
    if (found.reason == PexaDiskRecord::HAS_PARTITIONS) Refuse<PexaExceptionHasPartition>(name, found.text);
    if (found.reason != PexaDiskRecord::NONE) Refuse(name, found.text);
    return disk;
}

void CheckArchitecture(const Host& state, uint32_t personality) {
    for (const Disk& disk : state.disks) {
        // Personality 0 accepts both kinds of disks. Otherwise a pool disk fits only personality
        // 2, and a disk group's disk fits only the others.
        if (personality == 0 || !disk.IsClaimed() || disk.pool == (personality == kKrenn)) continue;
        Refuse(disk.name, disk.pool ? "is in a storage pool, but the host would use disk groups"
                                    : "is in a disk group, but the host would use a storage pool");
    }
}

// Expects the caller to have chosen a free disk and set `disk.pool`, which CheckKind() reads. That
// check comes first, so a refusal leaves the disk unchanged.
void Claim(Host& state, Disk& disk) {
    CheckKind(state, disk);
    char prefix[9];
    // Gives each format its own uuid: with a formatCount of 0 before the call, the prefix is
    // "d0000001", and it replaces the first 8 characters of the node's uuid. The buffer holds 8
    // digits and the terminating null.
    std::snprintf(prefix, sizeof prefix, "%08x", 0xd0000000U + ++state.formatCount);
    disk.used = 0;
    disk.erasing = NEVER;
    disk.storageUuid = prefix + state.nodeUuid.substr(8);
    disk.formatVersion = kFormatVersion;
    EncryptNewDisk(state, disk);
    disk.mounted = true;
}

// Resets what belongs to the membership. The capacityFlash tag and the disk's presence stay, so a
// tagged disk is still tagged when it is claimed again.
void Free(Disk& disk) {
    disk.storageUuid.clear();
    disk.formatVersion = 0;
    disk.mounted = false;
    disk.heldUnmounted = disk.pool = disk.encrypted = disk.lwb = false;
    disk.keyId.clear();
}

void Mount(Host& state, Disk& disk) {
    // Unlocking can throw, so it comes before any change: after a failure, the disk is still
    // unmounted and keeps its heldUnmounted flag. A lost disk isn't unlocked and ends up
    // unmounted.
    if (disk.present && !disk.mounted) UnlockDisk(state, disk);
    disk.mounted = disk.present;
    disk.heldUnmounted = false;
}

void MountIfPossible(Host& state, Disk& disk) {
    // A disk unmounted on purpose stays so here. Only a direct call of Mount(), as in
    // RestampGroup(), clears the flag.
    if (disk.heldUnmounted) return;
    try {
        Mount(state, disk);
    } catch (const PexaStorageException&) {
        // The disk can be mounted later, when its key is available.
    }
}

// Checks the whole state and throws at the first contradiction. The order matters: names are
// proven unique before groups are resolved by name, and the members collected from the groups are
// then compared with the claimed disks.
void CheckDisks(const Host& state) {
    auto require = [](bool condition, const std::string& complaint) {
        if (!condition) throw PexaCtlException(complaint);
    };
    require(state.groups.size() <= kMaxGroups, "There are more than 5 disk groups");

    std::set<std::string> names;
    for (const Disk& disk : state.disks) {
        require(!disk.name.empty(), "A disk has no name");
        require(names.insert(disk.name).second, "Two disks have the name " + disk.name);
        require(!disk.mounted || (disk.present && disk.IsClaimed()),
                "Disk " + disk.name + " is mounted, although it is lost or not claimed");
    }
    std::set<std::string> members;
    auto checkMember = [&](const std::string& name) {
        const Disk* disk = FindDisk(state, name);
        require(disk != nullptr, "Disk " + name + " belongs to a disk group, but doesn't exist");
        require(disk->IsClaimed(), "Disk " + name + " belongs to a disk group, but isn't claimed");
        require(members.insert(name).second, "Disk " + name + " belongs to two groups");
    };
    for (const DiskGroup& group : state.groups) {
        // Must come before the next line, which dereferences the result of FindDisk() without a
        // check.
        checkMember(group.cacheDisk);
        require(FindDisk(state, group.cacheDisk)->ssd, "Cache disk " + group.cacheDisk + " isn't a flash disk");
        require(!group.capacityDisks.empty() && group.capacityDisks.size() <= kMaxCapacityDisks,
                "The group of " + group.cacheDisk + " must have 1 to 7 capacity disks");
        for (const std::string& name : group.capacityDisks) checkMember(name);
    }
    for (const Disk& disk : state.disks) {
        const bool isMember = members.contains(disk.name);
        // A claimed disk is either in the pool or in exactly one group. The two conditions rule
        // out neither and both.
        require(!disk.IsClaimed() || disk.pool || isMember,
                "Disk " + disk.name + " is claimed, but belongs to no disk group");
        require(!disk.pool || (disk.IsClaimed() && !isMember),
                "Disk " + disk.name + " is in the storage pool, but isn't claimed or also belongs to a disk group");
    }
}

const Disk* FindDisk(const Host& state, const std::string& name) {
    for (const Disk& disk : state.disks) {
        // Accepts the disk's name or "pexa:" followed by its storage uuid. The second form works
        // only for claimed disks, and also finds a lost disk.
        if (disk.name == name || (disk.IsClaimed() && kUuidPrefix + disk.storageUuid == name)) return &disk;
    }
    return nullptr;
}

// Reports two views of the same disk: state and reason for use in disk groups, state2 and reason2
// for use in a storage pool. A claimed disk is in use in one view and ineligible in the other,
// while a free disk has the same result in both.
PexaDiskRecord DescribeDisk(const Disk& disk) {
    PexaDiskRecord record;
    // A lost disk is reported without a name, so its uuid is what identifies it.
    record.name = disk.present ? disk.name : "";
    record.pexaUuid = disk.storageUuid;
    record.isSsd = disk.ssd;
    record.absent = !disk.present;
    record.capacityFlash = disk.capacityFlash;
    record.formatVersion = disk.formatVersion;
    record.pexaDirectTagged = disk.directTagged;
    record.lwb = disk.lwb;
    if (disk.pool) {
        record.diskType = HostCtl::Pexa::DiskType::SingleTier;
        record.state = PexaDiskRecord::INELIGIBLE;
        record.reason = PexaDiskRecord::IN_USE_BY_STORAGE_POOL;
        record.state2 = PexaDiskRecord::IN_USE;
        record.reason2 = disk.mounted ? PexaDiskRecord::NONE : PexaDiskRecord::OFF;
    } else if (disk.IsClaimed()) {
        record.state = PexaDiskRecord::IN_USE;
        record.reason = disk.mounted ? PexaDiskRecord::NONE : PexaDiskRecord::OFF;
        record.state2 = PexaDiskRecord::INELIGIBLE;
        record.reason2 = PexaDiskRecord::IN_USE_BY_DISK_GROUP;
    } else {
        record.reason = record.reason2 = GetIneligibility(disk).reason;
        record.state = record.state2 =
            record.reason == PexaDiskRecord::NONE ? PexaDiskRecord::ELIGIBLE : PexaDiskRecord::INELIGIBLE;
    }
    return record;
}

bool IsCacheDisk(const Host& state, const Disk& disk) {
    return std::ranges::find(state.groups, disk.name, &DiskGroup::cacheDisk) != state.groups.end();
}

std::vector<DiskGroupRecord> DescribeGroups(const Host& state, bool withLostCacheDisk) {
    std::vector<DiskGroupRecord> records;
    for (const DiskGroup& group : state.groups) {
        // Dereferenced without a check, which relies on the rule in CheckDisks() that a group's
        // disks exist.
        const Disk& cacheDisk = *FindDisk(state, group.cacheDisk);
        if (!cacheDisk.present && !withLostCacheDisk) continue;
        DiskGroupRecord record;
        record.cacheDiskName = cacheDisk.present ? cacheDisk.name : "";
        record.cacheDiskUuid = cacheDisk.storageUuid;
        record.formatVersion = cacheDisk.formatVersion;
        record.excluded = !cacheDisk.mounted;
        for (const std::string& name : group.capacityDisks) {
            const Disk& disk = *FindDisk(state, name);
            record.capacityDisks.push_back({disk.present ? disk.name : "", disk.storageUuid});
            // The last disk's value stands for the group, because FormatGroup() doesn't mix flash
            // and hard disks as capacity disks.
            record.allFlash = disk.ssd;
        }
        records.push_back(std::move(record));
    }
    return records;
}

bool IsMounted(const Host& state, const std::string& name, const std::string& cacheDisk) {
    const Disk* disk = FindDisk(state, name);
    if (disk == nullptr) Refuse(name, "is unknown on this host");
    // An empty `cacheDisk` asks about the disk alone. Otherwise the disk must also be that group's
    // cache disk or one of its capacity disks.
    if (cacheDisk.empty()) return disk->mounted;
    return disk->mounted && std::any_of(state.groups.begin(), state.groups.end(), [&](const DiskGroup& group) {
               return group.cacheDisk == cacheDisk && (disk->name == cacheDisk || Contains(group, disk->name));
           });
}

// Creates a group, or extends the one that the cache disk already has. Disks are claimed one at a
// time, so a refusal at the third name leaves the first two claimed in `state`.
void FormatGroup(Host& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks) {
    Disk& cache = GetPresentDisk(state, cacheDisk);
    if (!cache.ssd) Refuse(cacheDisk, "can't be a cache disk, because it isn't a flash disk");
    if (capacityDisks.empty()) Refuse(cacheDisk, "can't form a disk group without capacity disks");

    DiskGroup* group = FindGroup(state, cache);
    if (group == nullptr) {
        // Only a new group needs a free cache disk; in an existing group, the cache disk is
        // already claimed.
        GetFreeDisk(state, cacheDisk);
        if (state.groups.size() == kMaxGroups)
            Refuse(cacheDisk, "would form a sixth disk group, but only 5 are allowed");
        Claim(state, cache);
        group = &state.groups.emplace_back(DiskGroup{cache.name, {}});
    } else if (!cache.mounted) {
        Refuse(cacheDisk, "belongs to a disk group that is not mounted");
    }
    for (const std::string& name : capacityDisks) {
        // Also catches a name that is listed twice, or the cache disk itself, because the earlier
        // Claim() has put that disk in use.
        Disk& disk = GetFreeDisk(state, name);
        if (group->capacityDisks.size() == kMaxCapacityDisks)
            Refuse(name, "would be the group's eighth capacity disk, but only 7 are allowed");
        // Comparing with the first capacity disk is enough, since each later one had to match it.
        if (!group->capacityDisks.empty() && GetDisk(state, group->capacityDisks[0]).ssd != disk.ssd) {
            Refuse<PexaExceptionIncompatibleDiskMapping>(name, "would mix flash and hard disks as capacity disks");
        }
        Claim(state, disk);
        group->capacityDisks.push_back(disk.name);
    }
}

// For present disks only. RemoveByUuid() handles the lost ones.
void RemoveCapacityDisk(Host& state, const std::string& name) {
    GetPresentDisk(state, name);
    FreeCapacityDisk(state, name);
}

void RemoveGroup(Host& state, const std::string& cacheDisk) { FreeGroup(state, GetGroup(state, cacheDisk)); }

void RemoveByUuid(Host& state, const std::string& uuid) {
    const std::string name = kUuidPrefix + uuid;
    const Disk& disk = GetDisk(state, name);
    if (disk.present) Refuse(name, "is not lost, but present as " + disk.name);
    // Losing the cache disk costs the whole group, so its present capacity disks are freed as
    // well. A lost capacity disk leaves its group alone, unless it is the last one, which is
    // refused.
    if (const DiskGroup* group = FindGroup(state, disk)) {
        FreeGroup(state, *group);
    } else {
        FreeCapacityDisk(state, name);
    }
}

void UnmountGroup(Host& state, const std::string& cacheDisk) {
    const DiskGroup& group = GetGroup(state, cacheDisk);
    if (!GetDisk(state, cacheDisk).mounted) Refuse(cacheDisk, "is not mounted");
    ForEachDisk(state, group, [](Disk& disk) {
        disk.mounted = false;
        // Keeps MountDisks() from mounting the group again at once. Restamping the group lifts
        // this.
        disk.heldUnmounted = true;
    });
}

void UpgradeGroupFormat(Host& state, const std::string& cacheDisk) {
    ForEachDisk(state, GetGroup(state, cacheDisk), [](Disk& disk) { disk.formatVersion = kFormatVersion; });
}

// Returns how many of the group's disks are mounted now: a cache disk with three capacity disks,
// one of them lost, gives 3. Unlike MountDisks(), it passes on the exception if a disk can't be
// unlocked.
size_t RestampGroup(Host& state, const std::string& cacheDisk) {
    size_t mounted = 0;
    ForEachDisk(state, GetGroup(state, cacheDisk), [&](Disk& disk) {
        Mount(state, disk);
        if (disk.mounted) mounted++;
    });
    return mounted;
}

void RestampMembers(Host& state, const std::string& cacheDisk, const std::vector<std::string>& capacityDisks) {
    const DiskGroup& group = GetGroup(state, cacheDisk);
    // The cache disk is mounted even if `capacityDisks` is empty. Capacity disks that aren't
    // listed keep their state.
    Mount(state, GetDisk(state, cacheDisk));
    for (const std::string& name : capacityDisks) {
        Disk& disk = GetDisk(state, name);
        if (!Contains(group, disk.name)) Refuse(name, "isn't a capacity disk in the group of cache disk " + cacheDisk);
        Mount(state, disk);
    }
}

bool HasDisksToMount(const Host& state) {
    return std::any_of(state.disks.begin(), state.disks.end(), [](const Disk& disk) {
        // A disk that MountIfPossible() couldn't unlock still counts, so the answer can stay true
        // after MountDisks().
        return disk.IsClaimed() && !disk.pool && disk.present && !disk.mounted && !disk.heldUnmounted;
    });
}

void MountDisks(Host& state) {
    for (const DiskGroup& group : state.groups) {
        // A reference, so the lambda sees the cache disk's new `mounted` value once the first step
        // has run.
        const Disk& cacheDisk = GetDisk(state, group.cacheDisk);
        ForEachDisk(state, group, [&](Disk& disk) {
            // ForEachDisk() begins with the cache disk. Without it, the capacity disks can't be mounted.
            if (&disk == &cacheDisk || cacheDisk.mounted) MountIfPossible(state, disk);
        });
    }
}

void SetCapacityFlash(Host& state, const std::string& name, bool tagged) {
    Disk& disk = GetPresentDisk(state, name);
    // Removing a missing tag is an error, but setting an existing one is accepted, even on a
    // claimed disk, because nothing changes.
    if (!tagged && !disk.capacityFlash) {
        throw PexaStorageException("Disk is not marked as capacity flash: " + name, name);
    }
    if (!disk.ssd) Refuse(name, "isn't a flash disk");
    if (disk.IsClaimed() && disk.capacityFlash != tagged) Refuse(name, "is in use");
    disk.capacityFlash = tagged;
}

// The disk keeps its claim and its place in the group, so it can still be found by uuid. If it is
// a cache disk, its capacity disks are unmounted, too, but not held, so MountDisks() can mount
// them after the disk's return.
void PullDisk(Host& state, const std::string& name) {
    Disk& disk = GetPresentDisk(state, name);
    disk.present = disk.mounted = false;
    if (const DiskGroup* group = FindGroup(state, disk)) {
        ForEachDisk(state, *group, [](Disk& member) { member.mounted = false; });
    }
}

void ReturnDisk(Host& state, const std::string& name) {
    Disk& disk = GetDisk(state, name);
    if (disk.present) Refuse(name, "is present");
    // Doesn't mount the disk. A returned group member is left for HasDisksToMount() and
    // MountDisks() to pick up, unless it is held unmounted.
    disk.present = true;
}

}  // namespace SimulatedHost
