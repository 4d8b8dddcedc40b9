/*
 * Turns directory changes into queued callbacks, one closure per matching subscription, which the
 * owner collects with Pop(). Status notices from Push() carry no backlog and stay queued until
 * popped, while entry events and overflow notices share a Backlog with their subscription, so one
 * flag discards them together. Disable() pauses a subscription, Enable() points it at the cluster
 * that was joined, and Publish() reaches just the enabled ones. The closures copy the subscriber,
 * so they can outlive the subscription that queued them.
 */
#include "platform/simulated_host/directory/subscriptions.h"

#include <algorithm>

namespace Quilm {

namespace {

// Creates the callback for an event without an entry, for example the end of the subscription.
Subscriptions::Call MakeNotice(const Selection& selection, const Subscriber& subscriber, KELM_ReturnStatus status) {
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

Subscriptions::List::iterator Subscriptions::Find(List& list, const Selection& selection,
                                                  const PEXAUUID& requestedCluster, const Subscriber& subscriber) {
    return std::ranges::find_if(list, [&](const Subscription& known) {
        // Works on a copy, so the stored selection keeps its cluster. Overwriting the cluster
        // makes the comparison below depend on the remaining fields alone.
        Selection same = known.selection;
        if (known.requestedCluster == requestedCluster) same.cluster = selection.cluster;
        return known.subscriber.callback == subscriber.callback && same == selection;
    });
}

bool Subscriptions::Add(const Selection& selection, const PEXAUUID& requestedCluster, const Subscriber& subscriber,
                        bool isEnabled) {
    List& list = _subscriptions[selection.uuid];
    if (Find(list, selection, requestedCluster, subscriber) != list.end()) return false;
    list.push_back({selection, requestedCluster, subscriber, isEnabled});
    // Use Push(), because this event must never be discarded: subscribers rely on getting every KELM_IS_ENABLED and
    // KELM_IS_DISABLED.
    Push(MakeNotice(selection, subscriber, isEnabled ? KELM_IS_ENABLED : KELM_IS_DISABLED));
    return true;
}

bool Subscriptions::Remove(const Selection& selection, const PEXAUUID& requestedCluster, const Subscriber& subscriber) {
    const auto list = _subscriptions.find(selection.uuid);
    if (list == _subscriptions.end()) return false;
    const auto known = Find(list->second, selection, requestedCluster, subscriber);
    if (known == list->second.end()) return false;
    // Must run before the erase, because it needs the subscription's backlog to discard pending
    // events and its selection for the final KELM_IS_DISABLED.
    Disable(*known);
    list->second.erase(known);
    if (list->second.empty()) _subscriptions.erase(list);
    return true;
}

void Subscriptions::Disable(const PEXAUUID& cluster) {
    for (auto& [uuid, list] : _subscriptions) {
        // Subscriptions that are already paused are skipped, so they don't get a second
        // KELM_IS_DISABLED.
        for (Subscription& known : list)
            if (known.isEnabled && known.selection.cluster == cluster) Disable(known);
    }
}

void Subscriptions::Enable(const PEXAUUID& cluster, bool isFirst) {
    for (auto& [uuid, list] : _subscriptions) {
        for (Subscription& known : list) {
            // A subscription that requested cluster B ignores cluster A even if `isFirst` is true.
            // One with a zero cluster ignores every cluster that isn't the first.
            const bool isWanted = known.requestedCluster.IsZero() ? isFirst : known.requestedCluster == cluster;
            if (known.isEnabled || !isWanted) continue;
            // Set before the notice is made, since MakeNotice() reads it. Publish(), LoseEvents()
            // and Disable() compare with it later.
            known.selection.cluster = cluster;
            known.isEnabled = true;
            Push(MakeNotice(known.selection, known.subscriber, KELM_IS_ENABLED));
        }
    }
}

void Subscriptions::Publish(const PEXAUUID& cluster, const QUILMEntryHeader& entry, KELM_ReturnStatus status) {
    // Looks up the list for any uuid first, then the list for this entry's uuid. Subscriptions to
    // other uuids can't match, so they aren't visited.
    for (const std::optional<PEXAUUID>& uuid : {std::optional<PEXAUUID>(), std::optional(entry.uuid)}) {
        const auto list = _subscriptions.find(uuid);
        if (list == _subscriptions.end()) continue;
        for (Subscription& known : list->second) {
            if (!known.isEnabled || !known.selection.Matches(cluster, entry)) continue;
            // The new event isn't queued either if the limit is reached: a single KELM_EOVERFLOW
            // replaces all 10,000, so the count restarts at 1.
            if (known.backlog->pendingEvents == kMaxPendingEvents)
                LoseEvents(known);
            else
                PushEvent(known, [subscriber = known.subscriber, cluster, entry, status] {
                    // Points to the closure's own copy of the entry, which lives only as long as
                    // the closure.
                    subscriber.Call(&entry, entry.Type(), cluster, status);
                });
        }
    }
}

void Subscriptions::LoseEvents(const PEXAUUID& cluster) {
    for (auto& [uuid, list] : _subscriptions) {
        for (Subscription& known : list)
            if (known.isEnabled && known.selection.cluster == cluster) LoseEvents(known);
    }
}

void Subscriptions::LoseEvents(Subscription& subscription) {
    DropEvents(subscription);
    // Queued as an event instead of with Push(), so a later overflow or Disable() can discard this
    // notice, too.
    PushEvent(subscription, MakeNotice(subscription.selection, subscription.subscriber, KELM_EOVERFLOW));
}

void Subscriptions::PushEvent(Subscription& subscription, Call call) {
    _pendingCalls.push_back({subscription.backlog, std::move(call)});
    ++subscription.backlog->pendingEvents;
}

// Marks the subscription's pending events as discarded. They are removed from the queue when their turn comes, or when
// discarded events fill more than half of the queue. Searching the queue each time would be slow if thousands of
// subscriptions end together.
void Subscriptions::DropEvents(Subscription& subscription) {
    if (subscription.backlog->pendingEvents == 0) return;
    subscription.backlog->areDropped = true;
    _droppedCount += subscription.backlog->pendingEvents;
    // Later events need a fresh backlog, because the old one stays flagged and is still shared
    // with the calls in the queue.
    subscription.backlog = std::make_shared<Backlog>();
    // With 10 queued calls, 5 dropped ones may stay, but 6 trigger the cleanup.
    if (_droppedCount <= _pendingCalls.size() / 2) return;
    std::erase_if(_pendingCalls,
                  [](const PendingCall& pending) { return pending.backlog != nullptr && pending.backlog->areDropped; });
    _droppedCount = 0;
}

// Sends the notice even if the subscription is already disabled, because a real directory may do that, too.
void Subscriptions::Disable(Subscription& subscription) {
    // Dropping comes before the notice, so the subscriber gets no older event after
    // KELM_IS_DISABLED.
    DropEvents(subscription);
    subscription.isEnabled = false;
    Push(MakeNotice(subscription.selection, subscription.subscriber, KELM_IS_DISABLED));
}

Subscriptions::Call Subscriptions::Pop() {
    while (!_pendingCalls.empty()) {
        PendingCall pending = std::move(_pendingCalls.front());
        _pendingCalls.pop_front();
        if (pending.backlog == nullptr) return std::move(pending.call);
        --pending.backlog->pendingEvents;
        if (!pending.backlog->areDropped) return std::move(pending.call);
        // _droppedCount must shrink with each skipped call. Otherwise DropEvents() would search
        // the queue too early.
        --_droppedCount;
    }
    return nullptr;
}

}  // namespace Quilm
