#include "provider/directory/entry_subscription.h"

#include <atomic>
#include <bit>
#include <string>
#include <unordered_map>

#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"

using Welmo::Ref;
using Welmo::System::ScopedLock;

/// One subscription. The directory may still call it after its last event, for example if the directory becomes
/// available again before it is told to remove the subscription. It therefore gets a number instead of a pointer, and
/// calls with the number of a record that doesn't exist anymore are ignored.
class EntrySubscription::Record : public Welmo::ObjectImpl {
public:
    Record(const QuilmQuery& query, const Callback& callback, QuilmClusterCallback onEvent)
        : _query(query), _callback(callback), _onEvent(onEvent) {}

    KELM_ReturnStatus Subscribe() {
        const ScopedLock guard(_lock);
        if (_hasEnded) return KELM_OK;  // Unsubscribe() was called in the meantime
        _cookie = AwaitEvents();
        KELM_ReturnStatus status = QUILM_SubscribeForCluster(&_query, _onEvent, _cookie);
        if (status == KELM_EXISTS) {
            // An earlier subscription has ended, but the directory refused to remove it.
            QUILM_UnsubscribeForCluster(&_query, _onEvent, _cookie);
            status = QUILM_SubscribeForCluster(&_query, _onEvent, _cookie);
        }
        if (status == KELM_OK) return status;
        _hasEnded = true;
        Find(_cookie, true);  // there will be no events
        return status == KELM_EXISTS ? KELM_NOT_READY : status;
    }
    /// Ends the subscription, unless it has already ended. Waits while another thread is in Subscribe().
    void End() {
        const ScopedLock guard(_lock);
        if (_hasEnded) return;
        if (_cookie != nullptr) QUILM_UnsubscribeForCluster(&_query, _onEvent, _cookie);
        _hasEnded = true;
    }
    bool HasEnded() const { return _hasEnded; }
    void Call(const EntryEvent& event) const { _callback(event); }

    /// Returns the record with this cookie, or null if it has received its last event. `isLast` means that this is the
    /// last event.
    static Ref<Record> Find(void* cookie, bool isLast) {
        Waiting& waiting = GetWaiting();
        const ScopedLock guard(waiting.lock);
        const auto known = waiting.records.find(cookie);
        if (known == waiting.records.end()) return nullptr;
        const Ref<Record> record = known->second;
        if (isLast) waiting.records.erase(known);
        return record;
    }

private:
    /// The records that haven't received their last event yet.
    struct Waiting {
        Welmo::System::MutexValue lock;
        std::unordered_map<void*, Ref<Record>> records GUARDED_BY(lock);
        std::uintptr_t lastNumber GUARDED_BY(lock) = 0;
    };
    static Waiting& GetWaiting() {
        static auto& waiting = *new Waiting;  // never destroyed, because events may still arrive at exit
        return waiting;
    }

    /// Returns a cookie with which the directory can call this record.
    void* AwaitEvents() {
        Waiting& waiting = GetWaiting();
        const ScopedLock guard(waiting.lock);
        void* const cookie = std::bit_cast<void*>(++waiting.lastNumber);
        waiting.records.emplace(cookie, this);
        return cookie;
    }

    const QuilmQuery _query;
    const Callback _callback;
    const QuilmClusterCallback _onEvent;
    Welmo::System::MutexValue _lock;  // held while the directory adds or removes the subscription
    void* _cookie = nullptr;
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
        const Ref<Record> record = Record::Find(cookie, isLast);
        if (!record) return;
        if (isLast) {
            // The directory keeps the subscription, so remove it before the callback may subscribe again.
            record->End();
        } else if (record->HasEnded()) {
            return;
        }
        record->Call(event);
    });
}
