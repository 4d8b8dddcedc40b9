#include "provider/directory/entry_subscription.h"

#include <atomic>
#include <string>

#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"

using Welmo::Ref;
using Welmo::System::ScopedLock;

/// The query and the callback of one subscription. The directory holds a reference to this object until the last event.
class EntrySubscription::Record : public Welmo::ObjectImpl {
public:
    Record(const QuilmQuery& query, Callback callback) : _query(query), _callback(std::move(callback)) {}

    KELM_ReturnStatus Subscribe() {
        IncRef();
        Welmo::OnExit release([this] { DecRef(); });
        const KELM_ReturnStatus status = QUILM_SubscribeForCluster(&_query, &OnEvent, this);
        if (status != KELM_OK) return status;
        release.Dismiss();
        if (_isUnsubscribed) Unsubscribe();  // Unsubscribe() was called before the subscription existed
        return status;
    }
    void Unsubscribe() {
        _isUnsubscribed = true;
        QUILM_UnsubscribeForCluster(&_query, &OnEvent, this);
    }
    bool IsEnded() const { return _isEnded; }

private:
    static KELM_ReturnStatus OnEvent(void* cookie, const QUILMEntryHeader* entry, uint32_t entryType, PEXAUUID cluster,
                                     KELM_ReturnStatus status) {
        auto* const record = static_cast<Record*>(cookie);
        const Ref<Record> self(record);
        if (status == KELM_IS_DISABLED) {
            record->_isEnded = true;
            record->DecRef();  // releases the directory's reference
        }
        if (record->_isUnsubscribed && !record->_isEnded) return KELM_OK;
        const char* const type = QuilmEntryTypeToString(static_cast<uint8_t>(entryType));
        Welmo::System::RunGuarded(std::string(type) + " subscription",
                                  [&] { record->_callback({entry, cluster, status}); });
        return KELM_OK;
    }

    const QuilmQuery _query;
    const Callback _callback;
    std::atomic<bool> _isUnsubscribed{false};
    std::atomic<bool> _isEnded{false};
};

EntrySubscription::EntrySubscription() = default;
EntrySubscription::~EntrySubscription() { Unsubscribe(); }

KELM_ReturnStatus EntrySubscription::Subscribe(const QuilmQuery& query, Callback callback) {
    const Ref<Record> record(new Record(query, std::move(callback)));
    Ref<Record> former = record;  // freed after the lock is released
    {
        const ScopedLock guard(_lock);
        if (_record && !_record->IsEnded()) return KELM_EXISTS;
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
        record.Swap(_record);
    }
    if (record && !record->IsEnded()) record->Unsubscribe();
}
