// Watches storage objects, such as virtual disks, and tells the host agent whether their data is accessible.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "platform/object_framework/values.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/delayed_work.h"

/// The status of a storage object. If both fields are false, the object exists, but its data is inaccessible.
struct PexaObjectStatus {
    bool isAccessible = false;
    bool isDeleted = false;

    bool operator==(const PexaObjectStatus&) const = default;
};

/// Watches storage objects, and sends changes of their status to the host agent. Changes are collected for 5 s and then
/// sent together. If the host agent refuses them, they are sent again.
///
/// An object is watched until UnwatchObject() is called. If the host leaves the object's cluster, or the cluster's
/// directory becomes unavailable, the monitor waits, and continues within 5 s after the cluster is available again.
/// While the status of an object can't be read, its last known status remains valid.
///
/// There is only one monitor in the process. All functions can be called on any thread. They throw no exceptions,
/// except if memory runs out.
class PexaObjectStateMonitor {
public:
    /// A list of objects with their new status. Each key is an object's uuid. Each value consists of two booleans,
    /// which say whether the object is accessible and whether it was deleted.
    using StatusChanges = Ardel::DataArray<Ardel::KeyAnyValue>;
    using StatusCallback = std::function<void(const StatusChanges& published)>;
    using ConfigStatusCallback =
        std::function<void(const PEXAUUID& object, const PEXAUUID& cluster, bool isSubscribed)>;

    static PexaObjectStateMonitor* GetInstance();

    /// Tells the host agent that the monitor has started and watches no objects yet. Tries again every 5 s until the
    /// host agent accepts this message.
    void Init();

    /// Starts to watch an object. A zero `cluster` means the host's first cluster. The host agent receives the object's
    /// current status, even if the object was already watched.
    void WatchObject(const PEXAUUID& cluster, const PEXAUUID& object);
    /// Stops watching an object, no matter how often WatchObject() was called for it.
    void UnwatchObject(const PEXAUUID& cluster, const PEXAUUID& object);

    /// Sets a function that receives each list of changes after the host agent has accepted it.
    void SetObjStatusCallback(const StatusCallback& callback);
    /// Sets a function that is called for each watched object: now, whenever the object's directory entry may have
    /// changed, and when the subscription to this entry has ended. Calls are made one at a time. The previous callback
    /// may still receive a few calls.
    void SetObjConfigStatusCallback(const ConfigStatusCallback& callback);

private:
    struct Watch {
        uint64_t number = 0;  // distinguishes this watch from earlier and later ones of the same object
        int count = 0;
        // The cluster that was passed to WatchObject(). The first event replaces it with the object's actual cluster.
        PEXAUUID cluster{};
        // Shared with threads that are subscribing. The last owner must release it without holding the lock.
        std::shared_ptr<EntrySubscription> subscription{};
        bool isSubscribed = false;
        bool hasReadFailed = false;
        std::optional<PexaObjectStatus> status{};
    };
    using Statuses = std::map<PEXAUUID, PexaObjectStatus>;

    PexaObjectStateMonitor();

    void SubscribeToObject(const PEXAUUID& object, const Watch& watch);
    void QuilmConfigStatusUpdate(const PEXAUUID& object, uint64_t watch, const PEXAUUID& cluster,
                                 KELM_ReturnStatus status);
    /// Repeats all subscriptions and reads that have failed.
    void RetryFailures();
    void RetryLater();

    void ReadLater(const PEXAUUID& object, const PEXAUUID& cluster) REQUIRES(_lock);
    void ReadChangedObjects();
    void Read(const PEXAUUID& object, PEXAUUID cluster, const ConfigStatusCallback& callback);

    void RecordObjectChange(const PEXAUUID& object, const PexaObjectStatus& status) REQUIRES(_lock);
    void PublishLater();
    void PublishObjectChanges();
    void PublishInit();
    bool Publish(const Statuses& changes);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    // Each of these two queues runs one work item at a time, so that an older status can't replace a newer one. Reading
    // has its own queue, so that a slow host agent doesn't delay it.
    const Welmo::Ref<Welmo::System::WorkQueue> _reading;
    const Welmo::Ref<Welmo::System::WorkQueue> _publishing;
    Hostsvc::DelayedWork _retry{5s};
    Hostsvc::DelayedWork _publish{5s};
    Welmo::System::MutexValue _lock;
    std::map<PEXAUUID, Watch> _watches GUARDED_BY(_lock);
    uint64_t _lastWatch GUARDED_BY(_lock) = 0;
    std::map<PEXAUUID, PEXAUUID> _objectsToRead GUARDED_BY(_lock);  // maps each object to its cluster
    bool _isInitDue GUARDED_BY(_lock) = false;
    Statuses _unpublished GUARDED_BY(_lock);
    StatusCallback _statusCallback GUARDED_BY(_lock);
    ConfigStatusCallback _configStatusCallback GUARDED_BY(_lock);
};
