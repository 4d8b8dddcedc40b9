// Stores which disk groups are being rebuilt. If the daemon exits during a rebuild, the next daemon can finish it.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "platform/runtime/log.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// A disk group that is being rebuilt. Depending on the rebuild's progress, the group still exists, has been deleted,
/// or has been created again.
struct RebuiltGroup {
    struct Disk {
        std::string name;
        /// The time of the disk's last wipe before the rebuild began. If the disk was wiped later, it no longer belongs
        /// to this group.
        std::string lastWipe;
    };

    std::string id{};           // identifies the group's record in the store
    std::vector<Disk> disks{};  // the disks that were accessible; the first is the cache disk
    bool isLwbEnabled = false;
    /// How many more times the next daemon waits 15 s for missing disks. Some disks appear late after a boot.
    int retries = 4;
};

/// Stores the records of rebuilds in the host's configuration store. Thread-safe.
class RebuildRecords : public Welmo::ObjectImpl {
public:
    explicit RebuildRecords(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    /// Returns the records that earlier daemons left in the store. Throws SettingStoreException.
    std::vector<RebuiltGroup> ReadEarlier() const;
    /// Stores a new record for the group, and sets `group.id`. Returns false and logs the reason if the store fails.
    /// Even then, the record may exist, so call Remove() in both cases.
    bool Add(RebuiltGroup& group);
    /// Deletes the record with this id. Throws no exceptions. If the store fails, tries again every 10 s, because a
    /// leftover record could make a later daemon create a disk group that nobody has requested.
    void Remove(const std::string& id);
    void Stop() { _retry.Stop(); }

private:
    void RemoveAll();

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    mutable Welmo::System::MutexValue _lock;
    std::set<std::string> _own GUARDED_BY(_lock);      // ids of the records that this object has added
    std::set<std::string> _removed GUARDED_BY(_lock);  // ids of the records that must still be deleted
    DelayedWork _retry{10s};
};

}  // namespace Hostsvc
