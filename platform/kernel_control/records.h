// What the storage kernel tells of disks, disk groups, the cluster and the network.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace HostCtl::Pexa {

enum class DiskType { Local, MultiTierVDisk };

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

struct PexaIpAddress {
    bool isIpv6 = false;
    std::string ipv4;
    std::string ipv6;

    const std::string& ToString() const { return isIpv6 ? ipv6 : ipv4; }
};

/// A kernel network interface that carries the product's traffic.
class PexaKelmNicConfig {
public:
    PexaKelmNicConfig(std::string name, PexaIpAddress agentGroup, PexaIpAddress primaryGroup)
        : _name(std::move(name)), _agentGroup(std::move(agentGroup)), _primaryGroup(std::move(primaryGroup)) {}

    const std::string& GetKelmnicName() const { return _name; }
    const PexaIpAddress& GetAgentMulticastGroup() const { return _agentGroup; }
    const PexaIpAddress& GetPrimaryMulticastGroup() const { return _primaryGroup; }

private:
    std::string _name;
    PexaIpAddress _agentGroup;
    PexaIpAddress _primaryGroup;
};

}  // namespace HostCtl::Pexa
