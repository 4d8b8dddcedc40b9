// A subscription that keeps its callback alive.
#pragma once

#include <functional>

#include "platform/directory/quilm.h"
#include "platform/runtime/locks.h"

/// What the directory tells about an entry that is followed; `entry` and `status` are those of
/// QUILM_SubscribeForCluster.
struct EntryEvent {
    const QUILMEntryHeader* entry;  // null: it concerns them all
    PEXAUUID cluster;
    KELM_ReturnStatus status;
};

/// Follows the entries that a query selects, through a function that it keeps until the directory's last notice, which
/// comes later and also after the cluster was left. Each subscription has a function of its own: the last notice of one
/// never ends the next.
class EntrySubscription {
public:
    /// KELM_IS_DISABLED is always the last call.
    using Callback = std::function<void(const EntryEvent& event)>;

    EntrySubscription();
    ~EntrySubscription();
    EntrySubscription(const EntrySubscription&) = delete;
    EntrySubscription& operator=(const EntrySubscription&) = delete;

    /// KELM_EXISTS: it follows these entries already, or another thread is subscribing; this callback is never called.
    /// The query may name its cluster.
    KELM_ReturnStatus Subscribe(const QuilmQuery& query, Callback callback);
    /// From here on the callback hears only of the end, but another call may be under way.
    void Unsubscribe();

private:
    class Record;

    Welmo::System::MutexValue _lock;
    Welmo::Ref<Record> _record GUARDED_BY(_lock);
};
