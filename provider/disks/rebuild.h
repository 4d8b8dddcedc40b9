// Taking a disk group apart and putting it together again, and giving blocks without data back.
#pragma once

#include "provider/disks/disk_groups.h"
#include "types/kor/pexa/host/disks.h"

namespace Hostsvc {

class DiskRebuild : public Component {
public:
    DiskRebuild(const Welmo::Ref<DiskGroups>& diskGroups, const Welmo::Ref<HostState>& state,
                const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, std::function<void()> refresh,
                const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _diskGroups(diskGroups), _state(state), _kernel(kernel), _refresh(std::move(refresh)), _logger(logger) {}

    /// Removes the group of this cache disk, or of the one with this storage uuid, with its data, trims its disks
    /// unless the option is empty, and forms it again of those that are accessible. Throws PexaFault. A trim that
    /// failed is thrown once the group stands again. The task's cancel stops it only as long as the group is there.
    void RebuildDiskGroup(const std::string& mode, const RequestCluster& cluster, const std::string& ssd,
                          const std::string& uuid, const std::string& trim, Kor::Task* task, const std::string& reason);
    /// Throws for a disk that this host hasn't. Ends the task in error when the kernel refuses, and throws nothing
    /// then.
    void TrimPexaDisks(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option, Kor::Task* task);

private:
    void Rebuild(const std::string& mode, const RequestCluster& cluster, const std::string& ssd,
                 const std::string& uuid, const std::string& trim, Kor::Task* task, const std::string& reason);
    Welmo::Ref<Kor::Pexa::Host::DiskMapping> FindMapping(const std::string& ssd, const std::string& uuid);
    void Trim(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option, Kor::Task* task);
    void SetProgress(Kor::Task* task, int percent) const;

    const Welmo::Ref<DiskGroups> _diskGroups;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const std::function<void()> _refresh;  // reads the kernel's state anew
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
