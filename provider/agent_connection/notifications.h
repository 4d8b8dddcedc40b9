// Notifies the host agent of changes on this host.
#pragma once

#include <functional>
#include <list>
#include <string>

#include "platform/object_framework/any.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/util/component.h"

namespace Hostsvc {

/// Sets a property of the host agent. Throws a fault if the agent refuses it, or ConnectionException if the agent is
/// unreachable. Don't hold a lock during this call.
void UpdateQuaydProperty(const std::string& key, Ardel::Any* value);

/// A queue of notifications for the host agent, with at most one for each tag. One worker sends them one at a time, in
/// the order in which their tags were queued. A failed notification is logged and queued again after 30 s, unless a
/// newer one with the same tag is already waiting.
class NotificationList : public Component {
public:
    explicit NotificationList(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    /// Queues a notification. If one with the same tag is already waiting, only replaces its callback, so that it keeps
    /// its place in the queue. This function can be called while holding any lock.
    void Queue(const std::string& tag, const std::function<void()>& callback);
    /// Starts the worker if it isn't running. This is only necessary if Queue() failed to start it.
    void StartLocked() override;

private:
    struct Notice {
        std::string tag;
        std::function<void()> callback;
    };

    std::list<Notice>::iterator FindLocked(const std::string& tag) REQUIRES(_lock);
    void StartWorkerLocked() REQUIRES(_lock);
    void Work();
    void RetryLater(const Notice& notice);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Welmo::System::MutexValue _lock;
    std::list<Notice> _notices GUARDED_BY(_lock);
    bool _workerRunning GUARDED_BY(_lock) = false;
};

/// Limits how often notifications are sent. The first notification with a tag is sent at once, and starts an interval.
/// All requests during the interval are combined into one notification, which is sent when the interval ends.
class ThrottledNotifyQueue : public Component {
public:
    explicit ThrottledNotifyQueue(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    /// Requests a notification. `callback` and `intervalSeconds` are only used if the tag is new. A tag is forgotten
    /// after an interval without a request.
    void Enqueue(const std::string& tag, const std::function<void()>& callback, int intervalSeconds);
    /// Cancels all notifications that are waiting for an interval to end. Later notifications are sent at once, and
    /// don't start an interval.
    void Stop() override;

private:
    struct Item {
        std::string tag;
        std::function<void()> callback;
        int intervalSeconds;
        bool pending;
        Welmo::Ref<Welmo::System::ScheduledItem> timerItem;
    };

    void Run(const std::string& tag);
    std::list<Item>::iterator FindLocked(const std::string& tag) REQUIRES(_lock);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Welmo::System::MutexValue _lock;
    std::list<Item> _items GUARDED_BY(_lock);
    unsigned _throttledCount GUARDED_BY(_lock) = 0;
    bool _stopped GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
