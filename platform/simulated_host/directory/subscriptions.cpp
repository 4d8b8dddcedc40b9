#include "platform/simulated_host/directory/subscriptions.h"

#include <algorithm>

namespace Quilm {

namespace {

// The call for an event without an entry.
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

Subscriptions::List::iterator Subscriptions::Find(List& list, const Selection& selection, const PEXAUUID& givenCluster,
                                                  const Subscriber& subscriber) {
    return std::ranges::find_if(list, [&](const Subscription& known) {
        return known.subscriber == subscriber && known.givenCluster == givenCluster && known.selection == selection;
    });
}

bool Subscriptions::Add(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber) {
    List& list = _subscriptions[selection.uuid];
    if (Find(list, selection, givenCluster, subscriber) != list.end()) return false;
    list.push_back({selection, givenCluster, subscriber});
    // The first and the last notice are always delivered, so that subscribers can count on them in pairs.
    Push(MakeNotice(selection, subscriber, KELM_IS_ENABLED));
    return true;
}

bool Subscriptions::Remove(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber) {
    const auto list = _subscriptions.find(selection.uuid);
    if (list == _subscriptions.end()) return false;
    const auto known = Find(list->second, selection, givenCluster, subscriber);
    if (known == list->second.end()) return false;
    End(list->second, known);
    if (list->second.empty()) _subscriptions.erase(list);
    return true;
}

void Subscriptions::RemoveCluster(const PEXAUUID& cluster) {
    for (auto& [uuid, list] : _subscriptions) {
        for (auto known = list.begin(); known != list.end();)
            known = known->selection.cluster == cluster ? End(list, known) : std::next(known);
    }
    std::erase_if(_subscriptions, [](const auto& item) { return item.second.empty(); });
}

void Subscriptions::Publish(const PEXAUUID& cluster, const QUILMEntryHeader& entry, KELM_ReturnStatus status) {
    for (const std::optional<PEXAUUID>& uuid : {std::optional<PEXAUUID>(), std::optional(entry.uuid)}) {
        const auto list = _subscriptions.find(uuid);
        if (list == _subscriptions.end()) continue;
        for (Subscription& known : list->second) {
            if (!known.selection.Matches(cluster, entry)) continue;
            if (known.backlog->waiting == kMaxWaiting)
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
    _due.push_back({subscription.backlog, std::move(call)});
    ++subscription.backlog->waiting;
}

// Thousands may be dropped one by one: they leave the queue when they are most of it, or when their turn comes.
void Subscriptions::DropEvents(Subscription& subscription) {
    if (subscription.backlog->waiting == 0) return;
    subscription.backlog->isDropped = true;
    _dropped += subscription.backlog->waiting;
    subscription.backlog = std::make_shared<Backlog>();
    if (_dropped <= _due.size() / 2) return;
    std::erase_if(_due, [](const Due& due) { return due.backlog != nullptr && due.backlog->isDropped; });
    _dropped = 0;
}

Subscriptions::List::iterator Subscriptions::End(List& list, List::iterator subscription) {
    DropEvents(*subscription);
    Push(MakeNotice(subscription->selection, subscription->subscriber, KELM_IS_DISABLED));
    return list.erase(subscription);
}

Subscriptions::Call Subscriptions::Pop() {
    while (!_due.empty()) {
        Due due = std::move(_due.front());
        _due.pop_front();
        if (due.backlog == nullptr) return std::move(due.call);
        --due.backlog->waiting;
        if (!due.backlog->isDropped) return std::move(due.call);
        --_dropped;
    }
    return nullptr;
}

}  // namespace Quilm
