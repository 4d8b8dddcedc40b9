// Taking a disk group apart and putting it together again, and giving blocks without data back.
#pragma once

#include <atomic>
#include <exception>
#include <optional>

#include "provider/disks/disk_groups.h"
#include "provider/disks/rebuild_records.h"
#include "provider/host_state/datastore_refresh.h"
#include "types/kor/pexa/host/disks.h"

namespace Hostsvc {

/// A daemon that ends while a group is in pieces leaves it to the next one, which forms it of the disks that are still
/// free and that nobody has wiped since.
class DiskRebuild : public Component {
public:
    struct Parts {
        Welmo::Ref<DiskGroups> diskGroups;
        Welmo::Ref<DiskWipes> wipes;
        Welmo::Ref<HostState> state;
        Welmo::Ref<KelmCtl::Pexa::PexaInfo> kernel;
        Welmo::Ref<Pexasvc::PexaManagerImpl> backend;
        Welmo::Ref<DatastoreRefresh> datastore;
        std::function<void()> refresh;   // reads the kernel's state anew
        std::function<bool()> loadKeys;  // that disks need; false: they can't be had yet
    };

    DiskRebuild(Parts parts, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _parts(std::move(parts)), _records(new RebuildRecords(logger)), _logger(logger) {}

    void StartLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Removes the group of this cache disk, or of the one with this storage uuid, with its data, trims its disks
    /// unless the option is empty, and forms it again of those that are accessible then, or within a minute. Nobody
    /// else can claim or wipe them meanwhile. Throws PexaFault, which names the disks that are free when there is no
    /// group again. A trim that failed is thrown once the group stands again. The task's cancel stops it only as long
    /// as the group is there.
    void RebuildDiskGroup(const std::string& objectAction, const RequestCluster& cluster, const std::string& ssd,
                          const std::string& uuid, const std::string& trim, Kor::Task* task, const std::string& reason);
    /// To be called before disks are removed: a group that stands now doesn't come back from an earlier daemon's
    /// rebuild. Throws what the kernel and the configuration store do.
    void ForgetExistingGroups();
    /// Throws for a disk that this host hasn't. Ends the task in error when the kernel refuses, and throws nothing
    /// then.
    void TrimPexaDisks(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option, Kor::Task* task);

private:
    using Mapping = Kor::Pexa::Host::DiskMapping;
    using Names = std::vector<std::string>;

    void Rebuild(const std::string& objectAction, const RequestCluster& cluster, const std::string& ssd,
                 const std::string& uuid, const std::string& trim, Kor::Task* task, const std::string& reason);
    Welmo::Ref<Mapping> FindMapping(const std::string& ssd, const std::string& uuid);
    /// Its accessible disks and what else the group is formed with again.
    RebuiltGroup Describe(const Mapping& mapping);
    /// What went wrong on the way is the fault; null for nothing.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> FormAgain(const Names& disks, bool isLwbEnabled, Kor::Task* task);
    /// Those of them that are free now.
    Names ListFree(const Names& disks) const;
    void Trim(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option, Kor::Task* task);
    void SetProgress(Kor::Task* task, int percent) const;

    void FinishEarlierRebuilds();
    /// True: nothing is left to do for this group.
    bool FinishEarlierRebuild(RebuiltGroup& group);
    /// Reads their records first, and throws when that fails. Returns what else went wrong, which is logged; null for
    /// nothing.
    std::exception_ptr DropEarlierRebuilds(const std::function<bool(RebuiltGroup& group)>& isOver)
        REQUIRES(_earlierLock);
    /// Leaves out what is no longer this group's. False: it stands, or too little is left.
    bool NeedsRebuild(RebuiltGroup& group) const;

    const Parts _parts;
    const Welmo::Ref<RebuildRecords> _records;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::atomic<bool> _isStopping{false};

    Welmo::System::MutexValue _earlierLock;  // held while a group is formed again; comes before the backend's
    std::optional<std::vector<RebuiltGroup>> _unfinished GUARDED_BY(_earlierLock);  // by an earlier daemon, once read
    DelayedWork _finishLater{15s};
};

}  // namespace Hostsvc
