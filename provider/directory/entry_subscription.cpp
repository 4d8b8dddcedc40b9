#include "provider/directory/entry_subscription.h"

#include <atomic>
#include <bit>
#include <string>
#include <unordered_map>

#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"

using Welmo::Ref;
using Welmo::System::ScopedLock;

/// One subscription. The directory may still send events after the last one, for example if it becomes available again
/// before the subscription is removed. So the cookie isn't a pointer, but a number, and events that arrive after a
/// record's last one are ignored.
class EntrySubscription::Record : public Welmo::ObjectImpl {
public:
    Record(const QuilmQuery& query, const Callback& callback, QuilmClusterCallback onEvent)
        : _query(query), _callback(callback), _onEvent(onEvent) {}

    // The next two functions can run at the same time. They call the directory without holding a lock, because it may
    // wait until a callback has returned, and that callback may need the same lock.

    KELM_ReturnStatus Subscribe() {
        AwaitEvents();
        KELM_ReturnStatus status = QUILM_SubscribeForCluster(&_query, _onEvent, _cookie);
        if (status == KELM_EXISTS && !_isEnding) {
            // An earlier subscription has ended, but the directory refused to remove it.
            Remove();
            status = QUILM_SubscribeForCluster(&_query, _onEvent, _cookie);
        }
        if (status == KELM_OK) {
            if (_isEnding) Remove();  // End() may have been called before the subscription existed
            return status;
        }
        _hasEnded = true;
        Take(_cookie);  // there will be no events
        return status == KELM_EXISTS ? KELM_NOT_READY : status;
    }
    /// Ends the subscription, unless it has already ended.
    void End() {
        if (!_isEnding.exchange(true)) Remove();
        _hasEnded = true;
    }
    /// Returns true as soon as End() has been called.
    bool IsEnding() const { return _isEnding; }
    /// Returns true if a new subscription can replace this one.
    bool HasEnded() const { return _hasEnded; }
    void Call(const EntryEvent& event) const { _callback(event); }

    /// Returns the record with this cookie, or null if it has received its last event.
    static Ref<Record> Find(void* cookie) {
        Waiting& waiting = GetWaiting();
        const ScopedLock guard(waiting.lock);
        const auto known = waiting.records.find(cookie);
        return known != waiting.records.end() ? known->second : nullptr;
    }
    /// Does the same as Find(), and ensures that the record receives no more events.
    static Ref<Record> Take(void* cookie) {
        Waiting& waiting = GetWaiting();
        const ScopedLock guard(waiting.lock);
        const auto known = waiting.records.extract(cookie);
        return known ? known.mapped() : nullptr;
    }

private:
    /// The records that haven't received their last event yet.
    struct Waiting {
        Welmo::System::MutexValue lock;
        std::unordered_map<void*, Ref<Record>> records GUARDED_BY(lock);
    };
    static Waiting& GetWaiting() {
        static auto& waiting = *new Waiting;  // never destroyed, because events may still arrive at exit
        return waiting;
    }

    static void* CreateCookie() {
        static std::atomic<std::uintptr_t> lastNumber{0};
        return std::bit_cast<void*>(++lastNumber);
    }

    void AwaitEvents() {
        Waiting& waiting = GetWaiting();
        const ScopedLock guard(waiting.lock);
        waiting.records.emplace(_cookie, this);
    }
    void Remove() const { QUILM_UnsubscribeForCluster(&_query, _onEvent, _cookie); }

    const QuilmQuery _query;
    const Callback _callback;
    const QuilmClusterCallback _onEvent;
    void* const _cookie = CreateCookie();
    std::atomic<bool> _isEnding{false};
    std::atomic<bool> _hasEnded{false};
};

EntrySubscription::EntrySubscription() = default;
EntrySubscription::~EntrySubscription() { Unsubscribe(); }

KELM_ReturnStatus EntrySubscription::Subscribe(const QuilmQuery& query, const Callback& callback,
                                               QuilmClusterCallback onEvent) {
    const Ref<Record> record(new Record(query, callback, onEvent));
    Ref<Record> former = record;  // freed after the lock is released
    {
        const ScopedLock guard(_lock);
        if (_record && !_record->HasEnded()) return KELM_EXISTS;
        _record.Swap(former);
    }
    Welmo::OnExit forget([&] {
        const ScopedLock guard(_lock);
        if (_record == record) _record = nullptr;
    });
    const KELM_ReturnStatus status = record->Subscribe();
    if (status == KELM_OK) forget.Dismiss();
    return status;
}

void EntrySubscription::Unsubscribe() {
    Ref<Record> record;
    {
        const ScopedLock guard(_lock);
        record = _record;
    }
    if (!record) return;
    record->End();
    const ScopedLock guard(_lock);
    if (_record == record) _record = nullptr;
}

void EntrySubscription::Deliver(void* cookie, uint32_t entryType, const EntryEvent& event) {
    const std::string name = std::string(QuilmEntryTypeToString(static_cast<uint8_t>(entryType))) + " subscription";
    Welmo::System::RunGuarded(name, [&] {
        const bool isLast = event.status == KELM_IS_DISABLED;
        const Ref<Record> record = isLast ? Record::Take(cookie) : Record::Find(cookie);
        if (!record) return;
        if (isLast) {
            // The directory keeps the subscription, so remove it before the callback may subscribe again.
            record->End();
        } else if (record->IsEnding()) {
            return;
        }
        record->Call(event);
    });
}
