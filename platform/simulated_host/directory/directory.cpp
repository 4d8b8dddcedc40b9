/*
 * Implements a cluster directory in memory: the clusters of the host, their entries, and the
 * subscriptions to changes, all guarded by one lock. Readers turn a query into a Selection and
 * search the entries with it. Writers either pass the change to a write handler or store it and
 * publish it to the subscribers. Callbacks are queued under the lock, but run without it on a work
 * queue, to which ScheduleCalls posts a job. Functions that don't take the lock themselves, such
 * as ChooseCluster and WriteLocked, expect their caller to hold it.
 */
#include "platform/simulated_host/directory/directory.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "platform/kernel_control/host_roles.h"
#include "platform/runtime/application.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"

namespace Quilm {

using Welmo::System::ScopedLock;

namespace {

/// The flag of queries that don't find entries about hosts that have left the cluster.
constexpr uint8_t kOnlyMembers = 0x08;

uint32_t StatusWord(bool ready) { return ready ? kQuilmClusterReady : 0; }

}  // namespace

Directory& Directory::Get() {
    // The object is deliberately not destroyed at exit, because jobs on the work queue hold a
    // pointer to it.
    static Directory& directory = *new Directory;
    return directory;
}

// ---- The host and its clusters

void Directory::SetNodeUuid(const PEXAUUID& uuid) {
    ScopedLock lock(_lock);
    _self = uuid;
}

void Directory::JoinCluster(const PEXAUUID& cluster, uint32_t nodeType, bool ready) {
    ScopedLock lock(_lock);
    if (_self.IsZero()) throw Welmo::InvalidStateException("The host has no node uuid yet");
    if (cluster.IsZero() || FindCluster(cluster) != nullptr)
        throw Welmo::InvalidStateException("The host cannot join cluster " + PexaUuidToText(cluster));
    // The job may be posted before its calls are queued: it needs the lock to fetch them, so it
    // waits until this function is done. The result is ignored, because the host joins even if no
    // callbacks can run.
    ScheduleCalls();
    // Add the cluster first, because EnableSubscriptions looks through the list to find the
    // default cluster.
    _clusters.push_back({cluster, nodeType, ready});
    if (ready) EnableSubscriptions(cluster);
    ReportStatus(_clusters.back());
}

void Directory::LeaveCluster(const PEXAUUID& cluster) {
    ScopedLock lock(_lock);
    // This must be a copy, since the original is erased before its last status is reported.
    Cluster left = GetCluster(cluster);
    ScheduleCalls();
    left.ready = false;
    _subscriptions.Disable(cluster);
    _entries.RemoveCluster(cluster);
    std::erase_if(_clusters, [&](const Cluster& known) { return known.uuid == cluster; });
    ReportStatus(left);
    // Wake the threads in WaitForEntry, so that they notice that their cluster may be gone.
    _written->Broadcast();
}

void Directory::SetClusterReady(const PEXAUUID& cluster, bool ready) {
    ScopedLock lock(_lock);
    Cluster& known = GetCluster(cluster);
    // Subscribers and the status callback only hear about real changes.
    if (known.ready == ready) return;
    ScheduleCalls();
    known.ready = ready;
    if (ready)
        EnableSubscriptions(cluster);
    else
        _subscriptions.Disable(cluster);
    ReportStatus(known);
}

void Directory::AllowEarlySubscriptions() {
    ScopedLock lock(_lock);
    _allowsEarlySubscriptions = true;
}

void Directory::LoseEvents(const PEXAUUID& cluster) {
    ScopedLock lock(_lock);
    // Called for its exception if the host isn't in this cluster.
    GetCluster(cluster);
    ScheduleCalls();
    _subscriptions.LoseEvents(cluster);
}

// The pointer leads into the list of clusters, so it is valid only until the list changes.
Directory::Cluster* Directory::FindCluster(const PEXAUUID& cluster) {
    const auto known = std::find_if(_clusters.begin(), _clusters.end(),
                                    [&](const Cluster& candidate) { return candidate.uuid == cluster; });
    return known != _clusters.end() ? &*known : nullptr;
}

Directory::Cluster& Directory::GetCluster(const PEXAUUID& cluster) {
    Cluster* known = FindCluster(cluster);
    if (known == nullptr) throw Welmo::NotFoundException("The host is not in cluster " + PexaUuidToText(cluster));
    return *known;
}

// Replaces a zero uuid with the default cluster: the first one in which the host isn't just a
// client, or else the first of all. For example, a client of A that is a data node in B gets B.
// Other uuids are only checked. If the host is in no cluster, `cluster` keeps its value.
KELM_ReturnStatus Directory::ChooseCluster(PEXAUUID& cluster) {
    if (_clusters.empty()) return KELM_SHUTTING_DOWN;
    if (cluster.IsZero()) {
        const auto own = std::ranges::find_if(
            _clusters, [](const Cluster& known) { return known.nodeType != KelmCtl::Pexa::CLIENT_NODE; });
        cluster = own != _clusters.end() ? own->uuid : _clusters.front().uuid;
    }
    return FindCluster(cluster) != nullptr ? KELM_OK : KELM_NOT_FOUND;
}

KELM_ReturnStatus Directory::GetNodeUuid(PEXAUUID& uuid) {
    ScopedLock lock(_lock);
    if (_self.IsZero()) return KELM_NOT_READY;
    uuid = _self;
    return KELM_OK;
}

KELM_ReturnStatus Directory::GetStatus(PEXAUUID cluster, uint32_t& word) {
    // ChooseCluster would replace a zero uuid with the default cluster, but here the caller must
    // name one.
    if (cluster.IsZero()) return KELM_BAD_PARAM;
    ScopedLock lock(_lock);
    const KELM_ReturnStatus status = ChooseCluster(cluster);
    if (status == KELM_OK) word = StatusWord(GetCluster(cluster).ready);
    return status;
}

KELM_ReturnStatus Directory::GetNodeType(PEXAUUID cluster, uint32_t& type) {
    if (cluster.IsZero()) return KELM_BAD_PARAM;
    ScopedLock lock(_lock);
    const KELM_ReturnStatus status = ChooseCluster(cluster);
    if (status == KELM_OK) type = GetCluster(cluster).nodeType;
    return status;
}

// ---- Reading entries

KELM_ReturnStatus Directory::Select(const QuilmQuery& query, const PEXAUUID* cluster, Selection& selection) {
    // An explicit `cluster` takes precedence over the cluster in the query, and also over its flag
    // for any cluster.
    PEXAUUID chosen = cluster != nullptr ? *cluster : query.cluster;
    const bool anyCluster = cluster == nullptr && (query.flags & QuilmQuery::kAnyCluster) != 0;
    // With a zero uuid, the next call only checks that the host is in some cluster. The selection
    // itself then gets no cluster and matches entries of all of them.
    if (anyCluster) chosen = {};
    const KELM_ReturnStatus status = ChooseCluster(chosen);
    if (status != KELM_OK) return status;
    selection = Selection(query, anyCluster ? std::nullopt : std::optional(chosen), _self);
    return KELM_OK;
}

// An entry is about a host if its uuid and its owner are both the host's uuid. The host counts as
// a former member if this entry isn't healthy and the cluster has no NODE entry for the host.
bool Directory::IsAboutFormerMember(const Entry& entry) {
    const PEXAUUID& host = entry.header.owner;
    const bool isAboutHost = entry.header.uuid == host && host != entry.cluster;
    if (entry.header.IsHealthy() || !isAboutHost) return false;
    Selection node;
    node.cluster = entry.cluster;
    node.uuid = host;
    node.type = QUILM_TYPE_NODE;
    uint64_t number = 0;
    return _entries.Next(node, number) == nullptr;
}

KELM_ReturnStatus Directory::Find(QuilmQuery& query, bool next, const PEXAUUID* cluster, Entry& found) {
    ScopedLock lock(_lock);
    Selection selection;
    const KELM_ReturnStatus status = Select(query, cluster, selection);
    if (status != KELM_OK) return status;
    // The query stores the number of the last match in `position`, so that the next call can continue from there.
    uint64_t number = 0;
    // Without `next`, the search starts at 0, which is before the first entry.
    if (next) std::memcpy(&number, query.position, kPositionSize);
    const Entry* entry = nullptr;
    do {
        // This call moves `number` on to the match, so the loop continues after an entry that it
        // skips.
        entry = _entries.Next(selection, number);
        if (entry == nullptr) return KELM_NOT_FOUND;
    } while ((query.flags & kOnlyMembers) != 0 && IsAboutFormerMember(*entry));
    // The position changes only after a match. A search that finds nothing leaves it as it was.
    std::memcpy(query.position, &number, kPositionSize);
    found = *entry;
    return KELM_OK;
}

KELM_ReturnStatus Directory::FindByHeader(const QUILMEntryHeader& header, const PEXAUUID* cluster, Entry& found) {
    QuilmQuery query{};
    query.owner = header.owner;
    query.uuid = header.uuid;
    query.type = header.Type();
    KELM_ReturnStatus status = Find(query, false, cluster, found);
    // Fall back to the other clusters only if the caller didn't name one. The two searches take
    // the lock separately, so the entries may change in between.
    if (status == KELM_NOT_FOUND && cluster == nullptr) {
        query.flags = QuilmQuery::kAnyCluster;
        status = Find(query, false, nullptr, found);
    }
    return status;
}

// Appends to `found` without clearing it. If nothing matches, the status is still KELM_OK.
KELM_ReturnStatus Directory::List(const QuilmQuery& query, std::vector<QUILMEntryHeader>& found) {
    ScopedLock lock(_lock);
    Selection selection;
    const KELM_ReturnStatus status = Select(query, nullptr, selection);
    uint64_t number = 0;
    if (status == KELM_OK)
        while (const Entry* entry = _entries.Next(selection, number)) found.push_back(entry->header);
    return status;
}

KELM_ReturnStatus Directory::WaitForEntry(const QuilmQuery& query, int64_t micros) {
    // The time spent waiting for the lock counts too, because the end is fixed before it is taken.
    const int64_t end = Welmo::Clock::MonotonicMicros() + micros;
    ScopedLock lock(_lock);
    for (;;) {
        Selection selection;
        // Select again after each sleep, because the host may have joined or left clusters in the
        // meantime.
        const KELM_ReturnStatus status = Select(query, nullptr, selection);
        if (status != KELM_OK) return status;
        uint64_t number = 0;
        if (_entries.Next(selection, number) != nullptr) return KELM_OK;
        const int64_t left = end - Welmo::Clock::MonotonicMicros();
        // The entries are checked before the time, so even a wait of 0 microseconds finds an entry
        // that already exists.
        if (left <= 0) return KELM_TIMEOUT;
        const bool isWoken = _written->SleepFor(_lock, left);
        // A sleep that ends early without a broadcast means that the thread is to stop. After a
        // full sleep, the loop looks for the entry once more before it reports the timeout.
        if (!isWoken && Welmo::Clock::MonotonicMicros() < end) return KELM_SHUTTING_DOWN;
    }
}

// ---- Writing and deleting entries

QUILMEntryHeader Directory::WithRealUuids(QUILMEntryHeader header) {
    if (header.uuid == kThisHostUuid) header.uuid = _self;
    if (header.owner == kThisHostUuid) header.owner = _self;
    return header;
}

void Directory::WriteLocked(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload) {
    // Publish the stored header and not the parameter, because the stored one has the real uuids.
    const Entry& entry = _entries.Write(cluster, WithRealUuids(header), std::move(payload));
    _subscriptions.Publish(cluster, entry.header, KELM_OK);
    _written->Broadcast();
}

// Stores the entry directly, without the write handler. Throws if the host isn't in the cluster.
void Directory::WriteEntry(const PEXAUUID& cluster, const QUILMEntryHeader& header, std::vector<uint8_t> payload) {
    ScopedLock lock(_lock);
    GetCluster(cluster);
    ScheduleCalls();
    WriteLocked(cluster, header, std::move(payload));
}

void Directory::RemoveEntry(const PEXAUUID& cluster, const QUILMEntryHeader& header) {
    ScopedLock lock(_lock);
    ScheduleCalls();
    RemoveLocked(cluster, header);
}

bool Directory::RemoveLocked(const PEXAUUID& cluster, const QUILMEntryHeader& header) {
    const std::optional<Entry> deleted = _entries.Remove(cluster, WithRealUuids(header));
    // For subscribers, the status KELM_NOT_FOUND distinguishes a deletion from a write.
    if (deleted) _subscriptions.Publish(cluster, deleted->header, KELM_NOT_FOUND);
    return deleted.has_value();
}

void Directory::SetWriteHandler(WriteHandler writeHandler) {
    ScopedLock lock(_lock);
    // The swap leaves the old handler in the parameter, which is destroyed after the lock is
    // released, so its destructor doesn't run under the lock.
    _writeHandler.swap(writeHandler);
}

KELM_ReturnStatus Directory::Update(const QUILMEntryHeader& entry, Subscriptions::Call completion) {
    PEXAUUID cluster{};
    // Mark the entry as healthy, because the node that writes it is alive.
    QUILMEntryHeader header = entry;
    header.flags |= QUILMEntryHeader::kHealthy;
    // Copy the payload now, because the caller's buffer only has to last until this function
    // returns.
    std::vector<uint8_t> payload(entry.Payload(), entry.Payload() + entry.payloadLength);
    ScopedLock lock(_lock);
    if (const KELM_ReturnStatus status = ChooseCluster(cluster)) return status;
    if (!ScheduleCalls()) return KELM_SHUTTING_DOWN;
    // Call a copy of the handler, because another thread can replace the member while the lock is
    // released.
    if (const WriteHandler writeHandler = _writeHandler) {
        header = WithRealUuids(header);
        lock.Unlock();
        const KELM_ReturnStatus status = writeHandler(cluster, header, &payload);
        lock.Lock();
        if (status != KELM_OK) return status;
        // The earlier job may have run and found nothing while the lock was released, so post
        // another one for the completion. If that fails, the write has still succeeded, and only
        // the completion is dropped.
        if (!ScheduleCalls()) return KELM_OK;
    } else {
        WriteLocked(cluster, header, std::move(payload));
    }
    if (completion != nullptr) _subscriptions.Push(std::move(completion));
    return KELM_OK;
}

KELM_ReturnStatus Directory::Push(Subscriptions::Call call) {
    ScopedLock lock(_lock);
    if (!ScheduleCalls()) return KELM_SHUTTING_DOWN;
    _subscriptions.Push(std::move(call));
    return KELM_OK;
}

KELM_ReturnStatus Directory::Delete(const QUILMEntryHeader& header, PEXAUUID cluster) {
    ScopedLock lock(_lock);
    const KELM_ReturnStatus status = ChooseCluster(cluster);
    if (status != KELM_OK) return status;
    if (!ScheduleCalls()) return KELM_SHUTTING_DOWN;
    if (const WriteHandler writeHandler = _writeHandler) {
        const QUILMEntryHeader real = WithRealUuids(header);
        lock.Unlock();
        // A null payload tells the handler to delete the entry.
        return writeHandler(cluster, real, nullptr);
    }
    return RemoveLocked(cluster, header) ? KELM_OK : KELM_NOT_FOUND;
}

// ---- Subscriptions and callbacks

KELM_ReturnStatus Directory::Subscribe(const QuilmQuery& query, const Subscriber& subscriber) {
    ScopedLock lock(_lock);
    Selection selection;
    const KELM_ReturnStatus status = Select(query, nullptr, selection);
    if (status != KELM_OK) return status;
    // A subscription belongs to one cluster, so a query for any cluster is refused.
    if (!selection.cluster) return KELM_NOT_SUPPORTED;
    const bool isReady = GetCluster(*selection.cluster).ready;
    if (!isReady && !_allowsEarlySubscriptions) return KELM_NOT_READY;
    // Unsubscribe clears the revision too, so that both functions build the same selection from
    // the same query.
    selection.revision = 0;
    if (!ScheduleCalls()) return KELM_SHUTTING_DOWN;
    return _subscriptions.Add(selection, query.cluster, subscriber, isReady) ? KELM_OK : KELM_EXISTS;
}

KELM_ReturnStatus Directory::Unsubscribe(const QuilmQuery& query, const Subscriber& subscriber) {
    ScopedLock lock(_lock);
    // This is also possible after the host has left the cluster.
    PEXAUUID cluster = query.cluster;
    // The status doesn't matter here: if no cluster can be chosen, the uuid from the query is used
    // as it is.
    ChooseCluster(cluster);
    Selection selection(query, cluster, _self);
    selection.revision = 0;
    if (!ScheduleCalls()) return KELM_SHUTTING_DOWN;
    return _subscriptions.Remove(selection, query.cluster, subscriber) ? KELM_OK : KELM_NOT_FOUND;
}

KELM_ReturnStatus Directory::RegisterStatusCallback(QuilmStatusCallback callback, void* cookie) {
    ScopedLock lock(_lock);
    // There can be only one status callback, and it stays registered.
    if (_statusCallback != nullptr) return KELM_EXISTS;
    if (!ScheduleCalls()) return KELM_SHUTTING_DOWN;
    _statusCallback = callback;
    _statusCookie = cookie;
    // Report the current clusters right away, so that the callback also learns about those joined
    // before it was registered.
    for (const Cluster& cluster : _clusters) ReportStatus(cluster);
    return KELM_OK;
}

void Directory::EnableSubscriptions(const PEXAUUID& cluster) {
    // A zero uuid becomes the default cluster here, and the next call tells the subscriptions
    // whether that is the cluster being enabled.
    PEXAUUID first{};
    ChooseCluster(first);
    _subscriptions.Enable(cluster, cluster == first);
}

void Directory::ReportStatus(const Cluster& cluster) {
    if (_statusCallback == nullptr) return;
    // Capture values and no reference, because the cluster may have left the list by the time the
    // call runs.
    _subscriptions.Push([callback = _statusCallback, cookie = _statusCookie, word = StatusWord(cluster.ready),
                         uuid = cluster.uuid] { callback(cookie, word, uuid); });
}

// Returns false if there is no application or its thread pool takes no more work. An unneeded job
// does no harm, since it finds the queue empty and returns.
bool Directory::ScheduleCalls() {
    auto* application = Welmo::Service::GetApp();
    if (application == nullptr) return false;
    try {
        application->GetThreadPool()->GetWorkQueue({kQueueName, 16, 1})->Post([this] { RunPendingCalls(); });
        return true;
    } catch (const Welmo::InvalidStateException&) {
        return false;
    }
}

void Directory::RunPendingCalls() {
    for (;;) {
        Subscriptions::Call call;
        {
            ScopedLock lock(_lock);
            // Hold the lock only to fetch the call. The callback itself may use the directory
            // again, for example to read the entry it was told about.
            call = _subscriptions.Pop();
        }
        if (call == nullptr) return;
        // An exception that leaves the callback ends the process, as on a real host.
        [&]() noexcept { call(); }();
    }
}

}  // namespace Quilm
