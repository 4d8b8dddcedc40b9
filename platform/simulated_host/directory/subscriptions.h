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

    bool operator==(const Subscriber&) const = default;
    void Call(const QUILMEntryHeader* entry, uint32_t type, const PEXAUUID& cluster, KELM_ReturnStatus status) const;
};

/// Who follows which entries, and the calls that are due, in order. Has no lock of its own and calls nobody: its owner
/// takes the calls out one by one and makes them when it holds no lock.
class Subscriptions {
public:
    using Call = std::function<void()>;

    /// So many events wait for one subscriber; with the next one they are lost, and it is told so.
    static constexpr size_t kMaxWaiting = 10'000;

    /// `selection` names one cluster; `givenCluster` is what the caller wrote, which may have been zero.
    /// False: the subscription exists.
    bool Add(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber);
    /// False: there is none.
    bool Remove(const Selection& selection, const PEXAUUID& givenCluster, const Subscriber& subscriber);
    void RemoveCluster(const PEXAUUID& cluster);

    void Publish(const PEXAUUID& cluster, const QUILMEntryHeader& entry, KELM_ReturnStatus status);
    void LoseEvents(const PEXAUUID& cluster);

    /// Any other call that is due.
    void Push(Call call) { _due.push_back({nullptr, std::move(call)}); }
    /// Null: nothing is due.
    Call Pop();

private:
    /// What a subscription hasn't been told yet of its entries.
    struct Backlog {
        size_t waiting = 0;  // among the calls that are due
        bool isDropped = false;
    };
    struct Subscription {
        Selection selection;
        PEXAUUID givenCluster;
        Subscriber subscriber;
        std::shared_ptr<Backlog> backlog = std::make_shared<Backlog>();
    };
    struct Due {
        std::shared_ptr<Backlog> backlog;  // null for calls that are made in any case
        Call call;
    };
    using List = std::list<Subscription>;

    List::iterator Find(List& list, const Selection& selection, const PEXAUUID& givenCluster,
                        const Subscriber& subscriber);
    void PushEvent(Subscription& subscription, Call call);
    void DropEvents(Subscription& subscription);
    void LoseEvents(Subscription& subscription);
    List::iterator End(List& list, List::iterator subscription);

    /// By the uuid that they select, or none: thousands may each follow one object.
    std::map<std::optional<PEXAUUID>, List> _subscriptions;
    std::deque<Due> _due;
    size_t _dropped = 0;  // of these
};

}  // namespace Quilm
