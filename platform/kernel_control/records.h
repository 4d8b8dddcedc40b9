// What the storage kernel tells of disks, disk groups, the cluster and the network.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace HostCtl::Pexa {

enum class DiskType { Local, MultiTierVDisk, SingleTier };

/// One disk of the host.
struct PexaDiskRecord {
    enum State : int32_t { IN_USE = 0, ELIGIBLE = 1, INELIGIBLE = 2 };
    enum Reason : int32_t {
        NONE = 0,
        NON_LOCAL = 1,
        HAS_PARTITIONS = 2,
        USB = 3,
        TOO_SMALL = 5,
        OFF = 6,  // unmounted or lost
        SECTORS_4K = 8,
        IN_USE_BY_DISK_GROUP = 9,
        IN_USE_BY_STORAGE_POOL = 10,
        NOT_SSD = 11,
    };

    std::string name;      // canonical name, empty for a lost disk
    std::string pexaUuid;  // storage uuid, empty for a disk that the product does not use
    int32_t state = INELIGIBLE;
    int32_t reason = NONE;
    bool isSsd = false;
    bool absent = false;
    bool capacityFlash = false;
    uint8_t formatVersion = 0;
    bool pexaDirectTagged = false;
    int32_t state2 = INELIGIBLE;  // the same for the storage pool
    int32_t reason2 = NONE;
    DiskType diskType = DiskType::Local;
    bool lwb = false;
};

/// One disk group. A lost disk has an empty name.
struct DiskGroupRecord {
    struct CapacityEntry {
        std::string name;
        std::string pexaUuid;
    };

    std::string cacheDiskName;
    std::string cacheDiskUuid;
    std::vector<CapacityEntry> capacityDisks;
    uint8_t formatVersion = 0;
    bool allFlash = false;
    bool excluded = false;  // takes no further disks, because it is not mounted
};

/// A device that the product uses.
struct PexaDiskLun {
    std::string name;
    std::string pexaUuid;
};

/// How the kernel finds its way back to the task of a wipe. Copied unchanged.
struct TaskProgressCbData {
    int id = 0;
    void* context = nullptr;
};

/// A disk of the storage pool. A lost one is named "pexa:" + its storage uuid.
struct StoragePoolDiskInfo {
    int32_t formatVersion = 0;
    std::string name{};
    std::string pexaUuid{};
    DiskType diskType = DiskType::SingleTier;
    std::string keyId{};
    bool isMounted = false;
    bool isEncrypted = false;
};

struct PexaClusterInfo {
    bool enabled = false;
};

struct PexaClusterInfoDetailed {
    struct Member {
        std::string uuid;
        std::string hostName;
    };

    bool enabled = false;
    std::string nodeState;
    std::string nodeUuid;
    std::string health;
    std::vector<Member> members;
};

/// What the host remembers of being in maintenance.
enum class DecommissionState : uint32_t { NotDecommissioned = 0, Decommissioned = 1 };
enum class DecommissionMode : uint32_t { None = 0, NoAction = 1, EnsureAccessibility = 2, EvacuateAllData = 3 };

/// How far a node's configuration has come, as the central server counts it.
struct PexaConfigGeneration {
    std::string saldUuid{};
    int64_t number = 0;
    int64_t time = 0;
    std::string clusterUuid{};
};

}  // namespace HostCtl::Pexa
