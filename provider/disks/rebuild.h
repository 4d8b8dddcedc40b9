#pragma once

#include <atomic>
#include <exception>
#include <optional>

#include "provider/disks/disk_groups.h"
#include "provider/disks/rebuild_records.h"
#include "provider/host_state/datastore_refresh.h"
#include "types/kor/pexa/host/disks.h"

namespace Hostsvc {

/// Rebuilds disk groups, and trims disks. Trimming tells a disk which of its blocks hold no data.
///
/// A rebuild deletes a disk group and creates it again from the same disks. If the daemon exits in between, the next
/// daemon creates the group. It uses only disks that are still unused and that weren't erased in the meantime.
class DiskRebuild : public Component {
public:
    struct Parts {
        Welmo::Ref<DiskGroups> diskGroups;
        Welmo::Ref<DiskWipes> wipes;
        Welmo::Ref<HostState> state;
        Welmo::Ref<KelmCtl::Pexa::PexaInfo> kernel;
        Welmo::Ref<Pexasvc::PexaManagerImpl> backend;
        Welmo::Ref<DatastoreRefresh> datastore;
        std::function<void()> refresh;   // makes the kernel read its state again
        std::function<bool()> loadKeys;  // loads the keys that disks need; returns false if a key is unavailable
    };

    DiskRebuild(Parts parts, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _parts(std::move(parts)), _records(new RebuildRecords(logger)), _logger(logger) {}

    void StartLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Evacuates the data of a disk group as `objectAction` requires, deletes the group, and creates it again. `ssd` is
    /// the name of the group's cache disk. If `ssd` is empty, `uuid` is the storage uuid of the cache disk. Unless
    /// `trim` is empty, trims the disks with this option before the group is created. No other operation of the daemon
    /// can use or erase the disks during the rebuild.
    ///
    /// If disks are missing when the group is created, waits up to a minute for them, and then continues without them.
    /// If the group can't be created, throws a PexaFault that names the disks that are now unused. If only the trimming
    /// failed, throws its fault after the group was created. Canceling the task has no effect after the group was
    /// deleted.
    void RebuildDiskGroup(const std::string& objectAction, const RequestCluster& cluster, const std::string& ssd,
                          const std::string& uuid, const std::string& trim, Kor::Task* task, const std::string& reason);
    /// Deletes the records of rebuilds that an earlier daemon didn't finish, if their disk groups exist, or if their
    /// disks were used or erased in the meantime. Must be called before disks are removed. Otherwise, the daemon could
    /// later recreate a disk group that was removed on purpose. Passes on the exceptions of the kernel and the
    /// configuration store.
    void ForgetExistingGroups();
    /// Trims the disks. The caller must end the task. Throws a fault if this host doesn't have one of the disks, and
    /// SystemError if the kernel refuses.
    void TrimPexaDisks(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option, Kor::Task* task);

private:
    using Mapping = Kor::Pexa::Host::DiskMapping;
    using Names = std::vector<std::string>;

    void Rebuild(const std::string& objectAction, const RequestCluster& cluster, const std::string& ssd,
                 const std::string& uuid, const std::string& trim, Kor::Task* task, const std::string& reason);
    Welmo::Ref<Mapping> FindMapping(const std::string& ssd, const std::string& uuid);
    /// Returns the accessible disks of the group, and the other information that is needed to create the group again.
    RebuiltGroup Describe(const Mapping& mapping);
    /// Creates the group from these disks. If this fails, tries again for up to a minute, not counting the time that it
    /// waits for other changes to the disks. Returns null on success, otherwise a fault that explains the failure.
    /// `isRecorded` means that the next daemon will create the group if this one shuts down first.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> RecreateGroup(const Names& disks, bool isLwbEnabled, bool isRecorded,
                                                               Kor::Task* task);
    /// Returns those of the disks that are unused now. Returns all of them if their state can't be read.
    Names ListFree(const Names& disks) const;
    void Trim(const Kor::Pexa::Host::TrimDiskSpec& specification, const std::string& option, Kor::Task* task);
    void SetProgress(Kor::Task* task, int percent) const;

    void FinishEarlierRebuilds();
    /// Creates the disk group of an unfinished rebuild, unless it exists. Returns true if nothing is left to do for
    /// this group.
    bool FinishEarlierRebuild(RebuiltGroup& group);
    /// Calls `isOver` for each rebuild that an earlier daemon didn't finish. If the result is true, deletes the record
    /// of the rebuild. Exceptions of `isOver` are logged, and don't stop the loop. Returns the last of them, or null if
    /// there was none. Throws an exception if the records can't be read.
    std::exception_ptr DeleteFinishedRebuilds(const std::function<bool(RebuiltGroup& group)>& isOver)
        REQUIRES(_earlierLock);
    /// Removes the disks from `group` that were used or erased after the rebuild began. Returns false if the disk group
    /// exists, or if too few disks are left to create it.
    bool NeedsRebuild(RebuiltGroup& group) const;

    const Parts _parts;
    const Welmo::Ref<RebuildRecords> _records;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::atomic<bool> _isStopping{false};

    /// Held while this daemon finishes a rebuild that an earlier daemon began. Lock it before the locks of the storage
    /// backend.
    Welmo::System::MutexValue _earlierLock;
    /// The rebuilds that an earlier daemon didn't finish. Has no value until their records have been read.
    std::optional<std::vector<RebuiltGroup>> _unfinished GUARDED_BY(_earlierLock);
    DelayedWork _finishLater{15s};
};

}  // namespace Hostsvc
