// The storage kernel's information object: the way to everything that the kernel knows and does on this host.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/hooks.h"
#include "platform/kernel_control/info_cluster.h"
#include "platform/kernel_control/info_disk.h"
#include "platform/kernel_control/progress.h"
#include "platform/runtime/object.h"

namespace KelmCtl::Pexa {

/// May be used by several threads at once. Failures and modes are those of PexaInfoDisk.
class PexaInfo : public PexaInfoBase, public Welmo::ObjectImpl {
public:
    const PexaInfoDisk& GetInfoDisk() const { return _disk; }
    const PexaInfoCluster& GetInfoCluster() const { return _cluster; }
    const PexaInfoNetwork& GetInfoNetwork() const { return _network; }
    const PexaInfoFaultDomain& GetInfoFaultDomain() const { return _faultDomain; }

    /// Reads the kernel's state anew.
    void Refresh() const;

    /// Formats the disks: a new group, or more capacity disks for the mounted group of this cache disk.
    void FormatDiskGroup(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks,
                         const HostCtl::Pexa::SequentialProgressStep& step, uint8_t formatMode) const;
    /// The group stays unmounted until it is taken back. The flag has no effect.
    void UnmountDiskGroup(const std::string& cacheDisk, const std::string& mode,
                          const HostCtl::Pexa::SequentialProgressStep& step, const std::string& reason,
                          bool flag) const;
    /// The same at once, without moving data.
    void UnmountDiskGroupByCacheName(const std::string& cacheDisk, bool flag) const;
    /// Removes a lost capacity disk, or the whole group when the uuid is its cache disk's.
    void RemoveByUuid(const std::string& uuid, const HostCtl::Pexa::SequentialProgressStep& step,
                      const std::string& mode, const std::string& reason) const;
    /// Disks are unmounted that were not unmounted on purpose.
    bool IsAutoMountRequired() const;

private:
    PexaInfoDisk _disk;
    PexaInfoCluster _cluster;
    PexaInfoNetwork _network;
    PexaInfoFaultDomain _faultDomain;
};

class PexaPluginImpl {
public:
    Welmo::Ref<PexaInfo> GetPexaInfo() const;
};

}  // namespace KelmCtl::Pexa
