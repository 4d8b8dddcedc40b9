// Subscribes to entries of the cluster directory.
#pragma once

#include <functional>

#include "platform/directory/quilm.h"
#include "platform/runtime/locks.h"

/// An event of a subscription. quilm.h describes the values of `entry` and `status` for each kind of event.
struct EntryEvent {
    const QUILMEntryHeader* entry;  // null if the event isn't about a single entry
    PEXAUUID cluster;
    KELM_ReturnStatus status;
};

/// Subscribes to the directory entries that a query selects. The subscription ends when Unsubscribe() is called, or
/// when the directory becomes unavailable. The directory may deliver the last event some time after that, so the
/// callback is kept until then. A new subscription has its own callback, so the last event of the old one doesn't
/// affect it.
class EntrySubscription {
public:
    /// Handles an event. The last call always has the status KELM_IS_DISABLED. If the first call already has this
    /// status, the directory may be unavailable, so wait before subscribing again. Exceptions are logged.
    using Callback = std::function<void(const EntryEvent& event)>;

    EntrySubscription();
    ~EntrySubscription();
    EntrySubscription(const EntrySubscription&) = delete;
    EntrySubscription& operator=(const EntrySubscription&) = delete;

    /// Subscribes to the entries, in the query's cluster if it has one. Returns KELM_EXISTS if this object already has
    /// a subscription, or if another thread is creating one at the moment. In that case, the callback is never called.
    /// If another thread calls Unsubscribe() at the same time, the new subscription may end immediately. Its callback
    /// then receives the last event, as always.
    ///
    /// Two objects can subscribe to the same entries only if their callbacks have different types. Otherwise, both
    /// subscriptions end. Each lambda expression has a type of its own, but a std::function doesn't.
    template <class Function>
    KELM_ReturnStatus Subscribe(const QuilmQuery& query, const Function& callback) {
        return Subscribe(query, callback, &OnEvent<Function>);
    }
    /// Ends the subscription. After that, the callback only receives the last event. However, a call that has already
    /// begun may still be running.
    void Unsubscribe();

private:
    class Record;

    /// Receives the events from the directory. There is one such function for each type of callback, because the
    /// directory may not distinguish subscriptions that have the same query and the same function.
    template <class Function>
    static KELM_ReturnStatus OnEvent(void* cookie, const QUILMEntryHeader* entry, uint32_t entryType, PEXAUUID cluster,
                                     KELM_ReturnStatus status) {
        Deliver(cookie, entryType, {entry, cluster, status});
        return KELM_OK;
    }
    /// Passes an event on to the subscription with this cookie. Ignores events that arrive after the last one.
    static void Deliver(void* cookie, uint32_t entryType, const EntryEvent& event);

    KELM_ReturnStatus Subscribe(const QuilmQuery& query, const Callback& callback, QuilmClusterCallback onEvent);

    Welmo::System::MutexValue _lock;
    Welmo::Ref<Record> _record GUARDED_BY(_lock);
};
