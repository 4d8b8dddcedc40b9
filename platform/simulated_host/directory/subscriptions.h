#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <variant>

#include "platform/directory/quilm.h"
#include "platform/simulated_host/directory/entry_store.h"

namespace Quilm {

struct Subscriber {
    std::variant<QuilmCallback, QuilmClusterCallback> callback;
    void* cookie;

    void Call(const QUILMEntryHeader* entry, uint32_t type, const PEXAUUID& cluster, KELM_ReturnStatus status) const;
};

/// The subscriptions to directory entries, and the queue of callbacks that have not run yet. Not thread-safe. This
/// class never runs a callback itself: its owner takes them from the queue with Pop() and runs them without holding a
/// lock.
class Subscriptions {
public:
    using Call = std::function<void()>;

    /// The maximum number of events that can be pending for one subscription. The next event discards all of them, and
    /// the subscriber is notified that events were lost.
    static constexpr size_t kMaxPendingEvents = 10'000;

    /// Adds a subscription. `selection` must name a cluster. `requestedCluster` is the cluster in the caller's query,
    /// which may be zero. If `isEnabled` is false, the subscription is paused until Enable() is called. Returns false
    /// if there already is a subscription to the same entries with the same callback, even if its cookie is different.
    bool Add(const Selection& selection, const PEXAUUID& requestedCluster, const Subscriber& subscriber,
             bool isEnabled);
    /// Removes a subscription. Returns false if it doesn't exist.
    bool Remove(const Selection& selection, const PEXAUUID& requestedCluster, const Subscriber& subscriber);
    /// Pauses all subscriptions to the cluster's entries, until Enable() is called.
    void Disable(const PEXAUUID& cluster);
    /// Continues the paused subscriptions to the cluster's entries. `isFirst` is true if this is the host's first
    /// cluster, and includes subscriptions that didn't request a certain cluster.
    void Enable(const PEXAUUID& cluster, bool isFirst);

    void Publish(const PEXAUUID& cluster, const QUILMEntryHeader& entry, KELM_ReturnStatus status);
    void LoseEvents(const PEXAUUID& cluster);

    /// Adds a call to the end of the queue. Unlike the events of a subscription, it is never discarded.
    void Push(Call call) { _pendingCalls.push_back({nullptr, std::move(call)}); }
    /// Removes the next callback from the queue and returns it. Returns null if the queue is empty.
    Call Pop();

private:
    /// Counts the events that a subscription has not received yet.
    struct Backlog {
        size_t pendingEvents = 0;
        bool areDropped = false;  // the events were discarded, so Pop() skips them
    };
    struct Subscription {
        Selection selection;
        PEXAUUID requestedCluster;
        Subscriber subscriber;
        bool isEnabled;
        std::shared_ptr<Backlog> backlog = std::make_shared<Backlog>();
    };
    struct PendingCall {
        std::shared_ptr<Backlog> backlog;  // null if the call must never be discarded
        Call call;
    };
    using List = std::list<Subscription>;

    /// Finds the subscription to the same entries with the same callback. While a subscription is paused, its selection
    /// still names the cluster that the host has left, so a subscription also matches if the same cluster was
    /// requested.
    List::iterator Find(List& list, const Selection& selection, const PEXAUUID& requestedCluster,
                        const Subscriber& subscriber);
    void PushEvent(Subscription& subscription, Call call);
    void DropEvents(Subscription& subscription);
    void LoseEvents(Subscription& subscription);
    void Disable(Subscription& subscription);

    /// The subscriptions, grouped by the uuid that they select, or nullopt if they select any uuid. This makes it fast
    /// to find the subscribers of an entry, even if there are thousands of subscriptions to single objects.
    std::map<std::optional<PEXAUUID>, List> _subscriptions;
    std::deque<PendingCall> _pendingCalls;
    size_t _droppedCount = 0;  // number of discarded events that are still in _pendingCalls
};

}  // namespace Quilm
