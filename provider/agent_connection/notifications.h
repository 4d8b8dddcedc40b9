// What the host agent is told of changes on this host.
#pragma once

#include <functional>
#include <list>
#include <string>

#include "platform/object_framework/any.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/util/component.h"

namespace Hostsvc {

/// Hands the host agent the new value of one of its properties. Hold no lock. Throws what the call throws.
void UpdateQuaydProperty(const std::string& key, Ardel::Any* value);

/// Notices that wait for their turn, one for each tag, sent one after the other by one worker in the order in which
/// their tags were queued. One that fails is logged, and repeated 30 s later unless its tag waits again by then.
class NotificationList : public Component {
public:
    explicit NotificationList(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    /// Replaces what waits under the same tag, which keeps its place. Only queues: may be called under any lock.
    void Queue(const std::string& tag, const std::function<void()>& callback);
    /// Sends what was queued before the application's pool took work. Does nothing while the worker runs.
    void StartLocked() override;

private:
    struct Notice {
        std::string tag;
        std::function<void()> callback;
    };

    std::list<Notice>::iterator FindLocked(const std::string& tag) REQUIRES(_lock);
    void StartWorkerLocked() REQUIRES(_lock);
    void Work();
    void RepeatLater(const Notice& notice);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Welmo::System::MutexValue _lock;
    std::list<Notice> _notices GUARDED_BY(_lock);
    bool _workerRunning GUARDED_BY(_lock) = false;
};

/// Notices that are sent at once, and then at most once in each interval while they are asked for.
class ThrottledNotifyQueue : public Component {
public:
    explicit ThrottledNotifyQueue(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    /// While a tag is known, its first callback and interval stay. An interval without a request forgets the tag.
    void Enqueue(const std::string& tag, const std::function<void()>& callback, int intervalSeconds);
    /// Drops what waits for its interval. Later requests are still sent, but no more than once.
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
