/*
 * Keeps the membership and mount flags of pool disks in the given state. The functions that take a
 * name or uuid look the disk up first and refuse it if it isn't in the pool, or isn't free when it
 * is being added.
 */
#include "platform/simulated_host/storage_pool.h"

#include "platform/simulated_host/disks.h"

namespace SimulatedHost {

namespace {

Disk& GetPoolDisk(Host& state, const std::string& name) {
    Disk& disk = GetDisk(state, name);
    if (!disk.pool) RefuseDisk(name, "is not in the storage pool");
    return disk;
}

}  // namespace

void AddToPool(Host& state, const std::string& name) {
    Disk& disk = GetFreeDisk(state, name);
    disk.pool = true;
    Claim(state, disk);
}

void ReaddToPool(Host& state, const std::string& name) {
    Disk& disk = GetPoolDisk(state, name);
    // The returned disk is ignored; the call is here for its check.
    GetPresentDisk(state, name);
    Mount(state, disk);
}

void RemoveFromPool(Host& state, const std::string& name) { Free(GetPoolDisk(state, name)); }

void UnmountFromPool(Host& state, const std::string& name) {
    Disk& disk = GetPoolDisk(state, name);
    if (!disk.mounted) RefuseDisk(name, "is not mounted");
    disk.mounted = false;
    // Keeps MountPoolDisks() from counting this disk as a failure while it stays unmounted.
    disk.heldUnmounted = true;
}

void SetPoolFormat(Host& state, const std::vector<std::string>& uuids, int32_t version) {
    for (const std::string& uuid : uuids) {
        GetPoolDisk(state, "pexa:" + uuid).formatVersion =
            version == 0 ? kFormatVersion : static_cast<uint8_t>(version);
    }
}

void UnmountUnencryptedPoolDisks(Host& state) {
    for (Disk& disk : state.disks) {
        // Doesn't set heldUnmounted, so the disk still counts as one that should be mounted.
        if (disk.pool && !disk.encrypted) disk.mounted = false;
    }
}

bool MountPoolDisks(Host& state) {
    bool areAllMounted = true;
    for (Disk& disk : state.disks) {
        if (!disk.pool) continue;
        MountIfPossible(state, disk);
        // One present disk that is neither mounted nor held makes the result false for good, but
        // the loop still tries the remaining disks.
        areAllMounted &= disk.mounted || disk.heldUnmounted || !disk.present;
    }
    return areAllMounted;
}

}  // namespace SimulatedHost
