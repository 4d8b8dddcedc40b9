#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/runtime/locks.h"
#include "platform/runtime/thread_pool.h"
#include "platform/simulated_host/directory/entry_store.h"
#include "platform/simulated_host/directory/subscriptions.h"

namespace Quilm {

/// A simulated cluster directory. It holds small records ("entries") that all hosts of a cluster share, and notifies
/// subscribers when an entry changes. It never holds its lock while a callback or an allocator runs, so these may call
/// the directory.
class Directory {
public:
    /// The name of the work queue that runs all callbacks, one at a time.
    static constexpr const char* kQueueName = "directory";
    /// The number of bytes that Find() uses in QuilmQuery::position.
    static constexpr size_t kPositionSize = 4;

    /// Returns the only directory of this process. It is created on first use and never destroyed.
    static Directory& Get();

    // ---- Functions for the simulated host and for tests. Product code uses platform/directory/quilm.h instead.

    /// Sets this host's uuid. The simulated host calls this at startup, before any other function.
    void SetNodeUuid(const PEXAUUID& uuid);

    /// Adds a cluster that this host belongs to. `nodeType` is the host's role there, as QUILM_GetPexaNodeType()
    /// returns it. "The host's first cluster" is the first cluster that the host joined as a node. If the host is only
    /// a client, it is the first cluster that the host joined.
    ///
    /// Throws InvalidStateException if the host has no uuid yet or already belongs to the cluster.
    void JoinCluster(const PEXAUUID& cluster, uint32_t nodeType = 0, bool ready = true);
    /// Removes the cluster and its entries, and disables all subscriptions to them. Throws NotFoundException if the
    /// host doesn't belong to the cluster.
    void LeaveCluster(const PEXAUUID& cluster);
    /// Sets whether subscriptions to the cluster's entries are possible. Existing ones are disabled while `ready` is
    /// false, and enabled again afterward. Throws NotFoundException if the host doesn't belong to the cluster.
    void SetClusterReady(const PEXAUUID& cluster, bool ready);
    /// Allows subscriptions in clusters that aren't ready. Their first event is KELM_IS_DISABLED. A real directory may
    /// either do this or refuse them.
    void AllowEarlySubscriptions();
    /// Simulates lost events: discards all events that the cluster's subscribers have not received yet, and notifies
    /// them of the loss. Throws NotFoundException if the host doesn't belong to the cluster.
    void LoseEvents(const PEXAUUID& cluster);

    /// Writes an entry on behalf of any node. `header` sets the owner, the flags and all other properties of the entry.
    /// Throws NotFoundException if the host doesn't belong to the cluster.
    void WriteEntry(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload = {});
    /// Deletes an entry. Does nothing if the entry doesn't exist.
    void RemoveEntry(const PEXAUUID& cluster, const QUILMEntryHeader& header);

    /// A function that saves the changes that programs on this host make to entries. A null `payload` means that the
    /// entry is deleted. After saving the change, the function must also apply it to the directory through WriteEntry()
    /// or RemoveEntry(). The directory holds no lock when it calls this function.
    using WriteHandler = std::function<KELM_ReturnStatus(const PEXAUUID& cluster, const QUILMEntryHeader& header,
                                                         const std::vector<uint8_t>* payload)>;
    /// Sets the function that saves entries. If it is null, the directory changes its entries directly.
    void SetWriteHandler(WriteHandler writeHandler);

    // ---- Functions that implement quilm.h. If `cluster` is null, they use the cluster in the query. A zero uuid means
    // the host's first cluster.

    KELM_ReturnStatus Find(QuilmQuery& query, bool next, const PEXAUUID* cluster, Entry& found);
    KELM_ReturnStatus FindByHeader(const QUILMEntryHeader& header, const PEXAUUID* cluster, Entry& found);
    KELM_ReturnStatus List(const QuilmQuery& query, std::vector<QUILMEntryHeader>& found);
    KELM_ReturnStatus WaitForEntry(const QuilmQuery& query, int64_t micros);

    KELM_ReturnStatus Update(const QUILMEntryHeader& entry, Subscriptions::Call completion);
    /// Runs `call` on the callback queue, after all events that are already pending.
    KELM_ReturnStatus Push(Subscriptions::Call call);
    KELM_ReturnStatus Delete(const QUILMEntryHeader& header, PEXAUUID cluster);

    KELM_ReturnStatus Subscribe(const QuilmQuery& query, const Subscriber& subscriber);
    KELM_ReturnStatus Unsubscribe(const QuilmQuery& query, const Subscriber& subscriber);
    KELM_ReturnStatus RegisterStatusCallback(QuilmStatusCallback callback, void* cookie);

    KELM_ReturnStatus GetNodeUuid(PEXAUUID& uuid);
    // In the next two functions, a zero uuid isn't allowed.
    KELM_ReturnStatus GetStatus(PEXAUUID cluster, uint32_t& word);
    KELM_ReturnStatus GetNodeType(PEXAUUID cluster, uint32_t& type);

private:
    struct Cluster {
        PEXAUUID uuid;
        uint32_t nodeType;
        bool ready;
    };

    Cluster* FindCluster(const PEXAUUID& cluster) REQUIRES(_lock);
    Cluster& GetCluster(const PEXAUUID& cluster) REQUIRES(_lock);
    /// Replaces a zero uuid with that of the host's first cluster. Returns KELM_NOT_FOUND if the host doesn't belong to
    /// the cluster, or KELM_SHUTTING_DOWN if it belongs to no cluster at all.
    KELM_ReturnStatus ChooseCluster(PEXAUUID& cluster) REQUIRES(_lock);
    /// Converts a query to a selection. If `cluster` isn't null, it overrides the cluster in the query.
    KELM_ReturnStatus Select(const QuilmQuery& query, const PEXAUUID* cluster, Selection& selection) REQUIRES(_lock);

    /// Returns true if the entry describes a host that wrote it and has left the cluster since then.
    bool IsAboutFormerMember(const Entry& entry) REQUIRES(_lock);

    void WriteLocked(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload)
        REQUIRES(_lock);
    bool RemoveLocked(const PEXAUUID& cluster, const QUILMEntryHeader& header) REQUIRES(_lock);
    QUILMEntryHeader WithRealUuids(QUILMEntryHeader header) REQUIRES(_lock);
    void EnableSubscriptions(const PEXAUUID& cluster) REQUIRES(_lock);
    void ReportStatus(const Cluster& cluster) REQUIRES(_lock);
    /// Schedules RunPendingCalls(), which runs the callbacks in `_subscriptions` as soon as the lock is released. Every
    /// function that may add a callback must call this first. Returns false if the process is shutting down. In that
    /// case, functions that implement quilm.h must return without changing anything.
    bool ScheduleCalls() REQUIRES(_lock);
    void RunPendingCalls();

    Welmo::System::MutexValue _lock;
    Welmo::Ref<Welmo::System::ConditionVariable> _written = Welmo::System::SystemFactory::CreateConditionVariable();
    PEXAUUID _self GUARDED_BY(_lock){};                // this host's uuid
    std::vector<Cluster> _clusters GUARDED_BY(_lock);  // in the order in which the host joined them
    EntryStore _entries GUARDED_BY(_lock);
    Subscriptions _subscriptions GUARDED_BY(_lock);
    bool _allowsEarlySubscriptions GUARDED_BY(_lock) = false;
    WriteHandler _writeHandler GUARDED_BY(_lock);
    QuilmStatusCallback _statusCallback GUARDED_BY(_lock) = nullptr;
    void* _statusCookie GUARDED_BY(_lock) = nullptr;
};

}  // namespace Quilm
