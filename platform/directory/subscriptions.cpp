#include "platform/directory/subscriptions.h"

#include <algorithm>

namespace Quilm {

namespace {

// What an event without an entry carries as entry type.
uint32_t TypeOf(const Selection& selection) { return selection.type.value_or(0); }

}  // namespace

void Subscriber::Call(const QUILMEntryHeader* entry, uint32_t type, const PEXAUUID& cluster,
                      KELM_ReturnStatus status) const {
    if (const auto* plain = std::get_if<QuilmCallback>(&callback))
        (*plain)(cookie, entry, type, status);
    else
        std::get<QuilmClusterCallback>(callback)(cookie, entry, type, cluster, status);
}

Subscriptions::Iterator Subscriptions::Find(const Selection& selection, const PEXAUUID& givenCluster,
                                            const Subscriber& subscriber) {
    return std::find_if(_subscriptions.begin(), _subscriptions.end(), [&](const Subscription& known) {
        return known.subscriber == subscriber && known.givenCluster == givenCluster && known.selection == selection;
    });
}

bool Subscriptions::Add(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber) {
    if (Find(selection, givenCluster, subscriber) != _subscriptions.end()) return false;
    _subscriptions.push_back({selection, givenCluster, subscriber});
    PushNotice(_subscriptions.back(), KELM_IS_ENABLED);
    return true;
}

bool Subscriptions::Remove(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber) {
    const auto known = Find(selection, givenCluster, subscriber);
    if (known == _subscriptions.end()) return false;
    End(known);
    return true;
}

void Subscriptions::RemoveCluster(const PEXAUUID& cluster) {
    for (auto known = _subscriptions.begin(); known != _subscriptions.end();)
        known = known->selection.cluster == cluster ? End(known) : std::next(known);
}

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

void Subscriptions::LoseEvents(Subscription& subscription) {
    DropEvents(subscription);
    PushEvent(subscription,
              [subscriber = subscription.subscriber, type = TypeOf(subscription.selection),
               cluster = *subscription.selection.cluster] { subscriber.Call(nullptr, type, cluster, KELM_EOVERFLOW); });
}

// The first and the last notice: always delivered, so that subscribers can count on them in pairs.
void Subscriptions::PushNotice(const Subscription& subscription, KELM_ReturnStatus status) {
    Push([subscriber = subscription.subscriber, type = TypeOf(subscription.selection),
          cluster = *subscription.selection.cluster, status] { subscriber.Call(nullptr, type, cluster, status); });
}

void Subscriptions::PushEvent(Subscription& subscription, Call call) {
    _due.push_back({&subscription, std::move(call)});
    ++subscription.waiting;
}

void Subscriptions::DropEvents(Subscription& subscription) {
    std::erase_if(_due, [&](const Due& due) { return due.follower == &subscription; });
    subscription.waiting = 0;
}

Subscriptions::Iterator Subscriptions::End(Iterator subscription) {
    DropEvents(*subscription);
    PushNotice(*subscription, KELM_IS_DISABLED);
    return _subscriptions.erase(subscription);
}

Subscriptions::Call Subscriptions::Pop() {
    if (_due.empty()) return nullptr;
    Due due = std::move(_due.front());
    _due.pop_front();
    if (due.follower != nullptr) --due.follower->waiting;
    return std::move(due.call);
}

}  // namespace Quilm
