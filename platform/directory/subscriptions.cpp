/*
 * Keeps the list of subscriptions and one queue of calls that are due to their callbacks. Adding,
 * removing and publishing only append calls to the queue, and Pop() hands them out in order for
 * the caller to run. Each subscription counts its waiting events, so a slow subscriber loses its
 * own events and gets an overflow notice instead of growing the queue without limit. The methods
 * here take no lock, so callers on several threads must take turns.
 */
#include "platform/directory/subscriptions.h"

#include <algorithm>

namespace Quilm {

namespace {

// The call for an event without an entry.
Subscriptions::Call MakeNotice(const Selection& selection, const Subscriber& subscriber, KELM_ReturnStatus status) {
    // The selection must name a cluster. The subscriber is copied, so the call still works after
    // the subscription is erased. Type 0 stands in if the selection has no type.
    return [subscriber, type = selection.type.value_or(0), cluster = *selection.cluster, status] {
        subscriber.Call(nullptr, type, cluster, status);
    };
}

}  // namespace

void Subscriber::Call(const QUILMEntryHeader* entry, uint32_t type, const PEXAUUID& cluster,
                      KELM_ReturnStatus status) const {
    if (const auto* plain = std::get_if<QuilmCallback>(&callback))
        (*plain)(cookie, entry, type, status);
    else
        std::get<QuilmClusterCallback>(callback)(cookie, entry, type, cluster, status);
}

// The given cluster is compared too, so the same selection made with another given cluster is a
// separate subscription.
Subscriptions::Iterator Subscriptions::Find(const Selection& selection, const PEXAUUID& givenCluster,
                                            const Subscriber& subscriber) {
    return std::find_if(_subscriptions.begin(), _subscriptions.end(), [&](const Subscription& known) {
        return known.subscriber == subscriber && known.givenCluster == givenCluster && known.selection == selection;
    });
}

bool Subscriptions::Add(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber) {
    if (Find(selection, givenCluster, subscriber) != _subscriptions.end()) return false;
    _subscriptions.push_back({selection, givenCluster, subscriber});
    // The first and the last notice are always delivered, so that subscribers can count on them in pairs.
    Push(MakeNotice(selection, subscriber, KELM_IS_ENABLED));
    return true;
}

bool Subscriptions::Remove(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber) {
    const auto known = Find(selection, givenCluster, subscriber);
    if (known == _subscriptions.end()) return false;
    End(known);
    return true;
}

void Subscriptions::RemoveCluster(const PEXAUUID& cluster) {
    // End() erases the element, so the loop must continue from the iterator that it returns.
    for (auto known = _subscriptions.begin(); known != _subscriptions.end();)
        known = known->selection.cluster == cluster ? End(known) : std::next(known);
}

// The call holds its own copy of the header, so the caller's entry needn't outlive this method,
// and the callback's pointer is valid only during the call. At the limit, the new event is lost
// together with those that wait.
void Subscriptions::Publish(const PEXAUUID& cluster, const QUILMEntryHeader& entry, KELM_ReturnStatus status) {
    for (Subscription& known : _subscriptions) {
        if (!known.selection.Matches(cluster, entry)) continue;
        if (known.waiting == kMostWaiting)
            LoseEvents(known);
        else
            PushEvent(known, [subscriber = known.subscriber, cluster, entry, status] {
                subscriber.Call(&entry, entry.Type(), cluster, status);
            });
    }
}

void Subscriptions::LoseEvents(const PEXAUUID& cluster) {
    for (Subscription& known : _subscriptions)
        if (known.selection.cluster == cluster) LoseEvents(known);
}

// Afterwards exactly one call is counted as waiting, the notice itself, so later events can queue
// up behind it.
void Subscriptions::LoseEvents(Subscription& subscription) {
    DropEvents(subscription);
    PushEvent(subscription, MakeNotice(subscription.selection, subscription.subscriber, KELM_EOVERFLOW));
}

// The count must equal the number of queued calls that point to this subscription. Pop() and
// DropEvents() keep it so.
void Subscriptions::PushEvent(Subscription& subscription, Call call) {
    _due.push_back({&subscription, std::move(call)});
    ++subscription.waiting;
}

void Subscriptions::DropEvents(Subscription& subscription) {
    std::erase_if(_due, [&](const Due& due) { return due.follower == &subscription; });
    subscription.waiting = 0;
}

Subscriptions::Iterator Subscriptions::End(Iterator subscription) {
    // Must come before the erasure, because queued events point to the subscription and Pop()
    // would change the count through that pointer.
    DropEvents(*subscription);
    Push(MakeNotice(subscription->selection, subscription->subscriber, KELM_IS_DISABLED));
    return _subscriptions.erase(subscription);
}

// Returns an empty call if nothing is due. The event stops counting as waiting here, before its
// callback has run.
Subscriptions::Call Subscriptions::Pop() {
    if (_due.empty()) return nullptr;
    Due due = std::move(_due.front());
    _due.pop_front();
    if (due.follower != nullptr) --due.follower->waiting;
    return std::move(due.call);
}

}  // namespace Quilm
