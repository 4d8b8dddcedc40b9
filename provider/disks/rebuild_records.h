// What the host remembers of rebuilds of disk groups: a daemon that ends on the way leaves them to the next one.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "platform/runtime/log.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// A disk group that is being rebuilt. It may still stand, be in pieces, or stand again.
struct RebuiltGroup {
    struct Disk {
        std::string name;
        /// When it began, by the wipe's record: a later one shows that the disk is somebody else's.
        std::string lastWipe;
    };

    std::string id{};           // of its record
    std::vector<Disk> disks{};  // those that were accessible, the cache disk first
    bool isLwbEnabled = false;
    int retries = 4;  // one each 15 s, as some disks appear late after a boot
};

/// The records are in the host's configuration store. May be used by any thread.
class RebuildRecords : public Welmo::ObjectImpl {
public:
    explicit RebuildRecords(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    /// Those that an earlier process has left. Throws SettingStoreException, as does the next one.
    std::vector<RebuiltGroup> ReadEarlier() const;
    /// Gives the group's record its id.
    void Add(RebuiltGroup& group);
    /// Throws nothing. Repeated until the store takes it: a later daemon would claim free disks that nobody gave it.
    void Remove(const std::string& id);
    void Stop() { _again.Stop(); }

private:
    void RemoveAll();

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    mutable Welmo::System::MutexValue _lock;
    std::set<std::string> _own GUARDED_BY(_lock);      // that were added here
    std::set<std::string> _removed GUARDED_BY(_lock);  // that are still in the store
    DelayedWork _again{10s};
};

}  // namespace Hostsvc
