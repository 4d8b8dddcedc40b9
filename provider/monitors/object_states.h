// Tells the host agent which watched objects can be reached, so that it can care for their virtual machines.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "platform/object_framework/values.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/delayed_work.h"

/// Both false: the object is there, but its data can't be reached.
struct PexaObjectStatus {
    bool isAccessible = false;
    bool isGone = false;

    bool operator==(const PexaObjectStatus&) const = default;
};

/// An object stays watched until it is unwatched: when its cluster's directory isn't ready, or the host has left the
/// cluster, it is followed again within 5 s of their return. The host agent gets what has changed 5 s later, together;
/// what it refuses comes again. While nobody can tell an object's state, the last one holds.
///
/// There is one monitor in the process. All calls may come from any thread, and throw nothing but for want of memory.
class PexaObjectStateMonitor {
public:
    /// The uuid of each object, and two booleans: it is accessible, it is gone.
    using StatusChanges = Ardel::DataArray<Ardel::KeyAnyValue>;
    using StatusCallback = std::function<void(const StatusChanges& published)>;
    using ConfigStatusCallback = std::function<void(const PEXAUUID& object, const PEXAUUID& cluster, bool isFollowed)>;

    static PexaObjectStateMonitor* GetInstance();

    /// Tells the host agent that nothing is watched yet, again every 5 s until it has taken that.
    void Init();

    /// A zero cluster is the host's first. The agent gets the object's present state, also when it was watched before.
    void WatchObject(const PEXAUUID& cluster, const PEXAUUID& object);
    /// Once is enough, however often it was watched.
    void UnwatchObject(const PEXAUUID& cluster, const PEXAUUID& object);

    /// Hears of each list of changes that the host agent has taken.
    void SetObjStatusCallback(const StatusCallback& callback);
    /// Hears of each watched object now, whenever its entry may have changed, and when it isn't followed any more.
    /// Calls come one at a time, the last ones still after another function was set.
    void SetObjConfigStatusCallback(const ConfigStatusCallback& callback);

private:
    struct Watch {
        uint64_t number = 0;  // tells it from others of the same object, before and after
        int count = 0;
        PEXAUUID cluster{};                                 // the given one, and from the first event on the real one
        std::shared_ptr<EntrySubscription> subscription{};  // ends with its last user, who holds no lock then
        bool isFollowed = false;
        bool isUnread = false;  // the last attempt failed
        std::optional<PexaObjectStatus> status{};
    };
    using Statuses = std::map<PEXAUUID, PexaObjectStatus>;

    PexaObjectStateMonitor();

    void Follow(const PEXAUUID& object, const Watch& watch);
    void QuilmConfigStatusUpdate(const PEXAUUID& object, uint64_t watch, const PEXAUUID& cluster,
                                 KELM_ReturnStatus status);
    /// Tries again whatever failed.
    void Repeat();
    void RepeatLater();

    void ReadLater(const PEXAUUID& object, const PEXAUUID& cluster) REQUIRES(_lock);
    void ReadChangedObjects();
    void Read(const PEXAUUID& object, PEXAUUID cluster, const ConfigStatusCallback& callback);

    void RecordObjectChange(const PEXAUUID& object, const PexaObjectStatus& status) REQUIRES(_lock);
    void PublishLater();
    void PublishObjectChanges();
    void PublishInit();
    bool Publish(const Statuses& changes);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    // One item at a time, so that no older state overtakes a newer one. An agent that takes long holds up no reading.
    const Welmo::Ref<Welmo::System::WorkQueue> _reading;
    const Welmo::Ref<Welmo::System::WorkQueue> _publishing;
    Hostsvc::DelayedWork _repeat{5s};
    Hostsvc::DelayedWork _publish{5s};
    Welmo::System::MutexValue _lock;
    std::map<PEXAUUID, Watch> _watches GUARDED_BY(_lock);
    uint64_t _lastWatch GUARDED_BY(_lock) = 0;
    std::map<PEXAUUID, PEXAUUID> _changed GUARDED_BY(_lock);  // objects to be read, with their clusters
    bool _isInitDue GUARDED_BY(_lock) = false;
    Statuses _unpublished GUARDED_BY(_lock);
    StatusCallback _statusCallback GUARDED_BY(_lock);
    ConfigStatusCallback _configStatusCallback GUARDED_BY(_lock);
};
