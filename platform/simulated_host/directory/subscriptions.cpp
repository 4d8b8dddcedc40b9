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
        return known.subscriber == subscriber && known.requestedCluster == requestedCluster &&
               known.selection == selection;
    });
}

bool Subscriptions::Add(const Selection& selection, const PEXAUUID& requestedCluster, const Subscriber& subscriber) {
    List& list = _subscriptions[selection.uuid];
    if (Find(list, selection, requestedCluster, subscriber) != list.end()) return false;
    list.push_back({selection, requestedCluster, subscriber});
    // Use Push(), because this first event must never be discarded: subscribers rely on getting both the first and the
    // last event.
    Push(MakeNotice(selection, subscriber, KELM_IS_ENABLED));
    return true;
}

bool Subscriptions::Remove(const Selection& selection, const PEXAUUID& requestedCluster, const Subscriber& subscriber) {
    const auto list = _subscriptions.find(selection.uuid);
    if (list == _subscriptions.end()) return false;
    const auto known = Find(list->second, selection, requestedCluster, subscriber);
    if (known == list->second.end()) return false;
    EndSubscription(list->second, known);
    if (list->second.empty()) _subscriptions.erase(list);
    return true;
}

void Subscriptions::RemoveCluster(const PEXAUUID& cluster) {
    for (auto& [uuid, list] : _subscriptions) {
        for (auto known = list.begin(); known != list.end();)
            known = known->selection.cluster == cluster ? EndSubscription(list, known) : std::next(known);
    }
    std::erase_if(_subscriptions, [](const auto& item) { return item.second.empty(); });
}

void Subscriptions::Publish(const PEXAUUID& cluster, const QUILMEntryHeader& entry, KELM_ReturnStatus status) {
    for (const std::optional<PEXAUUID>& uuid : {std::optional<PEXAUUID>(), std::optional(entry.uuid)}) {
        const auto list = _subscriptions.find(uuid);
        if (list == _subscriptions.end()) continue;
        for (Subscription& known : list->second) {
            if (!known.selection.Matches(cluster, entry)) continue;
            if (known.backlog->pendingEvents == kMaxPendingEvents)
                LoseEvents(known);
            else
                PushEvent(known, [subscriber = known.subscriber, cluster, entry, status] {
                    subscriber.Call(&entry, entry.Type(), cluster, status);
                });
        }
    }
}

void Subscriptions::LoseEvents(const PEXAUUID& cluster) {
    for (auto& [uuid, list] : _subscriptions) {
        for (Subscription& known : list)
            if (known.selection.cluster == cluster) LoseEvents(known);
    }
}

void Subscriptions::LoseEvents(Subscription& subscription) {
    DropEvents(subscription);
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
    subscription.backlog = std::make_shared<Backlog>();
    if (_droppedCount <= _pendingCalls.size() / 2) return;
    std::erase_if(_pendingCalls,
                  [](const PendingCall& pending) { return pending.backlog != nullptr && pending.backlog->areDropped; });
    _droppedCount = 0;
}

Subscriptions::List::iterator Subscriptions::EndSubscription(List& list, List::iterator subscription) {
    DropEvents(*subscription);
    Push(MakeNotice(subscription->selection, subscription->subscriber, KELM_IS_DISABLED));
    return list.erase(subscription);
}

Subscriptions::Call Subscriptions::Pop() {
    while (!_pendingCalls.empty()) {
        PendingCall pending = std::move(_pendingCalls.front());
        _pendingCalls.pop_front();
        if (pending.backlog == nullptr) return std::move(pending.call);
        --pending.backlog->pendingEvents;
        if (!pending.backlog->areDropped) return std::move(pending.call);
        --_droppedCount;
    }
    return nullptr;
}

}  // namespace Quilm
