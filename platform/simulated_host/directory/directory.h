#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/runtime/locks.h"
#include "platform/runtime/thread_pool.h"
#include "platform/simulated_host/directory/entry_store.h"
#include "platform/simulated_host/directory/subscriptions.h"

namespace Quilm {

/// The directory service as this host sees it. Holds its lock only for its own state: callbacks, allocators and walks
/// run without it.
class Directory {
public:
    /// The work queue on which everything is called.
    static constexpr const char* kQueueName = "directory";

    /// Made on first use, never destroyed.
    static Directory& Get();

    // ---- What the simulated host and tests do to it. Product code uses quilm.h.

    /// The simulated host does this when it starts. Comes before all others.
    void SetNodeUuid(const PEXAUUID& uuid);

    /// The directory follows a cluster from now on. The first one joined that the host isn't only a client of is its
    /// first cluster. Node types are those of QUILM_GetPexaNodeType. Throws InvalidStateException without a node uuid,
    /// or when the host is in that cluster.
    void JoinCluster(const PEXAUUID& cluster, uint32_t nodeType = 0, bool ready = true);
    /// Ends its subscriptions and forgets its entries. Throws NotFoundException, as the next three do.
    void LeaveCluster(const PEXAUUID& cluster);
    void SetClusterReady(const PEXAUUID& cluster, bool ready);
    /// What the cluster's subscribers have not yet been told is lost.
    void LoseEvents(const PEXAUUID& cluster);

    /// Writes an entry as any node would: the owner, the flags and all else are the header's.
    void WriteEntry(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload = {});
    /// Nothing when there is none.
    void RemoveEntry(const PEXAUUID& cluster, const QUILMEntryHeader& header);

    /// Who keeps the entries: whatever this host's programs write or delete (without payload) goes there, and comes
    /// back through the two calls above. Called without a lock held. Null: everything is written at once.
    using Keeper = std::function<KELM_ReturnStatus(const PEXAUUID& cluster, const QUILMEntryHeader& header,
                                                   const std::vector<uint8_t>* payload)>;
    void SetKeeper(Keeper keeper);

    // ---- What quilm.h offers. A null cluster leaves the choice to the query; a zero one is the host's first.

    KELM_ReturnStatus Find(QuilmQuery& query, bool next, const PEXAUUID* cluster, Entry& found);
    KELM_ReturnStatus FindByHeader(const QUILMEntryHeader& header, const PEXAUUID* cluster, Entry& found);
    KELM_ReturnStatus List(const QuilmQuery& query, std::vector<QUILMEntryHeader>& found);
    KELM_ReturnStatus WaitForEntry(const QuilmQuery& query, int64_t micros);

    KELM_ReturnStatus Update(const QUILMEntryHeader& entry, Subscriptions::Call completion);
    /// Makes a call when its turn comes among the events.
    KELM_ReturnStatus Push(Subscriptions::Call call);
    KELM_ReturnStatus Delete(const QUILMEntryHeader& header, PEXAUUID cluster);

    KELM_ReturnStatus Subscribe(const QuilmQuery& query, const Subscriber& subscriber);
    KELM_ReturnStatus Unsubscribe(const QuilmQuery& query, const Subscriber& subscriber);
    KELM_ReturnStatus RegisterStatusCallback(QuilmStatusCallback callback, void* cookie);

    KELM_ReturnStatus GetNodeUuid(PEXAUUID& uuid);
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
    /// Puts the host's first cluster in the place of zero, and refuses what the host does not know.
    KELM_ReturnStatus ChooseCluster(PEXAUUID& cluster) REQUIRES(_lock);
    /// `cluster` goes before the query's own, unless it is null.
    KELM_ReturnStatus Select(const QuilmQuery& query, const PEXAUUID* cluster, Selection& selection) REQUIRES(_lock);
    KELM_ReturnStatus SelectForSubscription(const QuilmQuery& query, Selection& selection) REQUIRES(_lock);

    void WriteLocked(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload)
        REQUIRES(_lock);
    bool RemoveLocked(const PEXAUUID& cluster, const QUILMEntryHeader& header) REQUIRES(_lock);
    QUILMEntryHeader WithRealUuids(QUILMEntryHeader header) REQUIRES(_lock);
    void ReportStatus(const Cluster& cluster) REQUIRES(_lock);
    /// Sees to it that what becomes due before the lock is given back will be called. First step of every change:
    /// false, and nothing may change, when the process is ending.
    bool ScheduleCalls() REQUIRES(_lock);
    void MakeCalls();

    Welmo::System::MutexValue _lock;
    Welmo::Ref<Welmo::System::ConditionVariable> _written = Welmo::System::SystemFactory::CreateConditionVariable();
    PEXAUUID _self GUARDED_BY(_lock){};                // this host
    std::vector<Cluster> _clusters GUARDED_BY(_lock);  // in the order in which they were joined
    EntryStore _entries GUARDED_BY(_lock);
    Subscriptions _subscriptions GUARDED_BY(_lock);
    Keeper _keeper GUARDED_BY(_lock);
    QuilmStatusCallback _statusCallback GUARDED_BY(_lock) = nullptr;
    void* _statusCookie GUARDED_BY(_lock) = nullptr;
};

}  // namespace Quilm
