/*
 * Sends notifications to the host agent from the thread pool, through two queues that hold at most
 * one entry for each tag. In NotificationList, Queue() adds an entry and starts Work(), which
 * empties the list and hands failed entries to RetryLater(). In ThrottledNotifyQueue, Enqueue()
 * schedules the first Run() for a tag, and a Run() that sends sets a timer for the next one, until
 * the queue stops or no new request has come. Both queues call the callbacks without holding their
 * lock, so a callback may queue more notifications.
 */
#include "provider/agent_connection/notifications.h"

#include <algorithm>

#include "platform/runtime/thread.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

using Pexa::PyPexaCommonUtil::WithOpId;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr std::chrono::seconds kRetryDelay = 30s;

/// Sends a notification. If that fails, logs the failure and returns false, so that the next notifications are still
/// sent.
bool Send(const Welmo::Service::Logger& logger, const std::string& tag, const std::function<void()>& callback) {
    bool isSent = false;
    Welmo::System::RunGuarded(tag, [&] {
        try {
            callback();
            isSent = true;
        } catch (const std::exception& e) {
            logger.Log(Welmo::LEVEL_ERROR, "Unexpected exception when send quayd notification! Tag: %1, E: %2", tag, e);
        }
    });
    return isSent;
}

}  // namespace

void UpdateQuaydProperty(const std::string& key, Ardel::Any* value) {
    PexaMgmt::QuaydConnection::GetInstance()->GetHostsvcManager()->UpdatePexaProperty(key, value);
}

// A callback may own objects that queue another notification when they are destroyed, which needs the lock. So the
// functions below release the lock before they destroy callbacks.

std::list<NotificationList::Notice>::iterator NotificationList::FindLocked(const std::string& tag) {
    return std::find_if(_notices.begin(), _notices.end(), [&](const Notice& notice) { return notice.tag == tag; });
}

void NotificationList::Queue(const std::string& tag, const std::function<void()>& callback) {
    // Declared before the guard, so it is destroyed after the lock is released. After the swap
    // below, it owns the replaced callback.
    std::function<void()> latest = callback;
    const ScopedLock guard(_lock);
    const auto found = FindLocked(tag);
    if (found != _notices.end()) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "The notification already exists: %1", tag);
        found->callback.swap(latest);
        return;
    }
    _notices.push_back({tag, WithOpId(callback)});
    _logger->Log(Welmo::LEVEL_VERBOSE, "Queued one quayd notification %1. Worker running: %2", tag, _workerRunning);
    StartWorkerLocked();
}

void NotificationList::StartLocked() {
    const ScopedLock guard(_lock);
    StartWorkerLocked();
}

void NotificationList::StartWorkerLocked() {
    if (_workerRunning) return;
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<NotificationList>(this)] { self->Work(); });
    // Set only after the scheduling has succeeded. If that throws an exception, the flag stays
    // false, and the next new tag or StartLocked() tries again.
    _workerRunning = true;
}

void NotificationList::Work() {
    _logger->Log(Welmo::LEVEL_VERBOSE, "Notification worker starts running");
    while (true) {
        Notice notice;
        {
            const ScopedLock guard(_lock);
            if (_notices.empty()) {
                // Cleared under the same lock that found the list empty. So Queue() either adds
                // its entry before this check, or sees false and starts a new worker.
                _workerRunning = false;
                return;
            }
            notice = std::move(_notices.front());
            _notices.pop_front();
            _logger->Log(Welmo::LEVEL_TRIVIA, "Notification worker popped one item from queue: %1", notice.tag);
        }
        if (Send(*_logger, notice.tag, notice.callback)) continue;
        // RetryLater() throws an exception if the thread pool has shut down.
        Welmo::System::RunGuarded(notice.tag, [&] { RetryLater(notice); });
    }
}

void NotificationList::RetryLater(const Notice& notice) {
    const auto repeat = [self = Ref<NotificationList>(this), notice] {
        const ScopedLock guard(self->_lock);
        // This check runs when the timer fires, not when the sending fails, so it also finds an
        // entry that was queued during the delay.
        if (self->FindLocked(notice.tag) != self->_notices.end()) return;
        self->_notices.push_back(notice);
        self->StartWorkerLocked();
    };
    Ref<Welmo::System::ScheduledItem> item;
    Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(repeat, kRetryDelay, item);
}

std::list<ThrottledNotifyQueue::Item>::iterator ThrottledNotifyQueue::FindLocked(const std::string& tag) {
    return std::find_if(_items.begin(), _items.end(), [&](const Item& item) { return item.tag == tag; });
}

void ThrottledNotifyQueue::Enqueue(const std::string& tag, const std::function<void()>& callback, int intervalSeconds) {
    const ScopedLock guard(_lock);
    const auto found = FindLocked(tag);
    if (found != _items.end()) {
        // Logs once for every 10000 combined requests: 10000 is the first count above 9999.
        if (++_throttledCount > 9999) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "Throttled 10000 quayd notifications");
            _throttledCount = 0;
        }
        found->pending = true;
        return;
    }
    // Scheduled before the item is added, so that an exception leaves no item behind without a
    // Run() call. Run() can't look for the tag too early, because it needs the lock that is held
    // here.
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<ThrottledNotifyQueue>(this), tag] { self->Run(tag); });
    _items.push_back({tag, WithOpId(callback), intervalSeconds, true, {}});
    _logger->Log(Welmo::LEVEL_INFO, "Queued one throttled notification %1 interval %2", tag, intervalSeconds);
}

void ThrottledNotifyQueue::Stop() {
    std::list<Item> removed;
    const ScopedLock guard(_lock);
    _stopped = true;
    for (auto next = _items.begin(); next != _items.end();) {
        // Moves on before the splice, because `item` then belongs to `removed`. If the timer can't
        // be cancelled, the item stays, because its Run() call still has to find it.
        const auto item = next++;
        if (item->timerItem && item->timerItem->Cancel()) removed.splice(removed.end(), _items, item);
    }
}

// Example: with an interval of 10 s and requests at 0, 3 and 7 s, this sends at 0 s and at about
// 10 s, and forgets the tag at about 20 s.
void ThrottledNotifyQueue::Run(const std::string& tag) {
    std::list<Item> removed;
    std::function<void()> callback;
    {
        const ScopedLock guard(_lock);
        const auto item = FindLocked(tag);
        if (!item->pending) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "The notification is deleted: %1", tag);
            removed.splice(removed.end(), _items, item);
            return;
        }
        // Cleared before sending, so that a request that arrives during the callback isn't
        // mistaken for one that this notification already covers.
        item->pending = false;
        callback = item->callback;
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "The notification is sent: %1", tag);
    Send(*_logger, tag, callback);

    const ScopedLock guard(_lock);
    const auto item = FindLocked(tag);
    // No timer is set after Stop(), so the item must go. Otherwise, later requests would only mark
    // it as pending, and no Run() call would follow.
    if (_stopped) {
        removed.splice(removed.end(), _items, item);
        return;
    }
    try {
        Pexa::PyPexaCommonUtil::ScheduleTimerWrapper([self = Ref<ThrottledNotifyQueue>(this), tag] { self->Run(tag); },
                                                     std::chrono::seconds(item->intervalSeconds), item->timerItem);
    } catch (const Welmo::Exception&) {
        // The thread pool has shut down. Forget the tag, so that no later request waits for a timer that doesn't exist.
        removed.splice(removed.end(), _items, item);
        throw;
    }
}

}  // namespace Hostsvc
