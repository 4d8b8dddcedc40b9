// Records of disks, disk groups and clusters that the storage kernel returns.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace HostCtl::Pexa {

enum class DiskType { Local, MultiTierVDisk, SingleTier };

/// A disk of this host.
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

    std::string name;      // canonical name; empty for a lost disk
    std::string pexaUuid;  // storage uuid; empty if the storage product doesn't use the disk
    int32_t state = INELIGIBLE;
    int32_t reason = NONE;
    bool isSsd = false;
    bool absent = false;
    bool capacityFlash = false;
    uint8_t formatVersion = 0;
    bool pexaDirectTagged = false;
    int32_t state2 = INELIGIBLE;  // like `state` and `reason`, but for the storage pool
    int32_t reason2 = NONE;
    DiskType diskType = DiskType::Local;
    bool lwb = false;
};

/// A disk group. A lost disk has an empty name.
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
    bool excluded = false;  // true if no disks can be added, because the group isn't mounted
};

/// A device that the storage product uses.
struct PexaDiskLun {
    std::string name;
    std::string pexaUuid;
};

/// Identifies the task that a wipe belongs to, so that the kernel can report the wipe's progress. Callbacks must pass
/// this record on unchanged.
struct TaskProgressCbData {
    int id = 0;
    void* context = nullptr;
};

/// A disk of the storage pool. A lost disk is named "pexa:" followed by its storage uuid.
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

/// Whether the host is in maintenance mode (Decommissioned). The host remembers this across reboots.
enum class DecommissionState : uint32_t { NotDecommissioned = 0, Decommissioned = 1 };
/// How the host's data was evacuated when it entered maintenance mode.
enum class DecommissionMode : uint32_t { None = 0, NoAction = 1, EnsureAccessibility = 2, EvacuateAllData = 3 };

/// The version that the central management server assigned to a host's configuration.
struct PexaConfigGeneration {
    std::string saldUuid{};
    int64_t number = 0;
    int64_t time = 0;
    std::string clusterUuid{};
};

}  // namespace HostCtl::Pexa
