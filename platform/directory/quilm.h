#pragma once

#include <cstdint>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_codec.h"

// The client of the cluster directory. The directory contains small typed entries, which every host of the cluster can
// read, write and subscribe to.
//
// Call QUILM_Initialize() first. Until then, the other functions return KELM_NOT_INITIALIZED.
//
// Calls return KELM_SHUTTING_DOWN if the host is in no cluster, and KELM_NOT_FOUND if it doesn't know the requested
// cluster. A query without a cluster selects entries of the host's first cluster. To search another cluster or several
// clusters, use a function whose name ends in "ForCluster".
//
// Callbacks must not throw exceptions. An exception would end the process, because the directory client of a real host
// isn't written in C++.

/// Receives the events of a subscription, or the result of an update. In an event, `entry` is either null or the
/// entry's header without the payload. To read the payload, call QUILM_FindFullEntryByHeaderForCluster().
///
/// The directory makes these calls on the work queue "directory", one at a time, in order, and without holding a lock.
/// The callback may call the directory, even to subscribe or unsubscribe, but it must not block. It must return 0.
using QuilmCallback = KELM_ReturnStatus (*)(void* cookie, const QUILMEntryHeader* entry, uint32_t entryType,
                                            KELM_ReturnStatus status);
using QuilmClusterCallback = KELM_ReturnStatus (*)(void* cookie, const QUILMEntryHeader* entry, uint32_t entryType,
                                                   PEXAUUID cluster, KELM_ReturnStatus status);
/// Receives the status of a cluster. The cluster is ready if `status` has all bits of kQuilmClusterReady.
using QuilmStatusCallback = void (*)(void* cookie, uint32_t status, PEXAUUID cluster);
inline constexpr uint32_t kQuilmClusterReady = 3;
/// Receives the header of each entry of a walk, without the payload. Returns 0 to continue, and any other status to end
/// the walk.
using QuilmWalkCallback = KELM_ReturnStatus (*)(void* context, const QUILMEntryHeader* entry);

extern "C" {

/// Opens the directory client. `version` must be 1, and `flags` must be 0. A process may open several handles. May
/// return KELM_ALREADY_IN_PROGRESS and no handle if other code of this process has already opened the client. The
/// client can be used then, too.
KELM_ReturnStatus QUILM_Initialize(int version, int flags, uint32_t* handle);
KELM_ReturnStatus QUILM_Deinitialize(uint32_t handle);

// To walk through the entries that match a query, call one of the next functions with `next` 0 for the first match, and
// then with 1 until it returns KELM_NOT_FOUND. The entries come in the order in which they were created. Use the same
// function and the same query for all steps of a walk. Other calls to the directory are allowed between two steps.

/// Copies the entry's header, and as much of the payload as fits, to the buffer. If `next` is 1, continues after the
/// entry that is in the buffer, which must be the result of the previous step.
KELM_ReturnStatus QUILM_FindEntry(QuilmQuery* query, int next, void* buffer, uint32_t length);
/// Does the same as QUILM_FindEntry(), and also returns the entry's cluster unless `cluster` is null.
KELM_ReturnStatus QUILM_FindEntryForCluster(QuilmQuery* query, int next, void* buffer, uint32_t length,
                                            PEXAUUID* cluster);

// The next functions return full entries, which consist of the header and the payload. The caller must free them
// through the same allocator. In a search by header, `cluster` is the cluster to search. If it is null, the search
// begins with the host's first cluster and then tries all others. In a search by query, `cluster` must be null, because
// the query names the cluster.

KELM_ReturnStatus QUILM_FindFullEntryByQuery(QuilmQuery* query, int next, const ExprAllocator* allocator,
                                             QUILMEntryHeader** entry);
KELM_ReturnStatus QUILM_FindFullEntryByQueryForCluster(QuilmQuery* query, int next, const ExprAllocator* allocator,
                                                       QUILMEntryHeader** entry, const PEXAUUID* cluster);
KELM_ReturnStatus QUILM_FindFullEntryByHeader(const QUILMEntryHeader* header, int flags, const ExprAllocator* allocator,
                                              int count, QUILMEntryHeader** entry);
KELM_ReturnStatus QUILM_FindFullEntryByHeaderForCluster(const QUILMEntryHeader* header, int flags,
                                                        const ExprAllocator* allocator, int count,
                                                        QUILMEntryHeader** entry, const PEXAUUID* cluster);

/// Calls `callback` on the calling thread for each entry that matches now. Returns 0, or the status that ended the
/// walk.
KELM_ReturnStatus QUILM_ForEachEntry(const QuilmQuery* query, QuilmWalkCallback callback, void* context, int, int, int);

// A subscription's callback receives these events:
// - KELM_IS_ENABLED without an entry means that the subscription has begun, or continues after KELM_IS_DISABLED. The
//   subscriber should now read the existing entries.
// - KELM_OK comes with each new or changed entry.
// - KELM_NOT_FOUND comes with each deleted entry.
// - KELM_EOVERFLOW without an entry means that events were lost.
// - KELM_IS_DISABLED without an entry means that the subscriber has unsubscribed, the host has left the cluster, or the
//   cluster isn't ready. In the last two cases, the subscription still exists, and continues when the cluster is
//   available again. If the cluster isn't ready yet, this is the first event.
//
// A subscriber that unsubscribes after KELM_IS_DISABLED may still receive some events, and possibly KELM_IS_DISABLED
// again. So it must ignore late events, and never free what its cookie points to.

/// Subscribes to the entries that match the query. May return KELM_NOT_READY if the cluster isn't ready. If there
/// already is a subscription to the same entries with the same callback function, keeps it and returns KELM_EXISTS.
/// Don't rely on the cookie to distinguish subscriptions.
KELM_ReturnStatus QUILM_Subscribe(const QuilmQuery* query, QuilmCallback callback, void* cookie);
KELM_ReturnStatus QUILM_SubscribeForCluster(const QuilmQuery* query, QuilmClusterCallback callback, void* cookie);
/// Ends the subscription that was created with the same arguments. Doesn't wait for its last event. If there is no such
/// subscription, returns KELM_NOT_FOUND and causes no event.
KELM_ReturnStatus QUILM_Unsubscribe(const QuilmQuery* query, QuilmCallback callback, void* cookie);
KELM_ReturnStatus QUILM_UnsubscribeForCluster(const QuilmQuery* query, QuilmClusterCallback callback, void* cookie);

/// Writes a full entry to the directory of the host's first cluster. When the update is complete, calls `completion`
/// with `entry` and the result. `entry` must stay valid until then. `completion` may be null, and isn't called if this
/// function returns an error.
KELM_ReturnStatus QUILM_UpdateEntry(const QUILMEntryHeader* entry, QuilmCallback completion, void* cookie);
KELM_ReturnStatus QUILM_DeleteEntry(const QUILMEntryHeader* header, int, int);
KELM_ReturnStatus QUILM_DeleteEntryForCluster(const QUILMEntryHeader* header, int, int, const PEXAUUID* cluster);

/// Waits until an entry matches the query. Returns KELM_TIMEOUT after the given number of seconds, and
/// KELM_SHUTTING_DOWN if the process is shutting down. Returns KELM_WOULD_BLOCK immediately if one of the directory's
/// callbacks calls it.
KELM_ReturnStatus QUILM_WaitForEntry(const QuilmQuery* query, uint32_t seconds);

// QUILM_GetStatusForCluster(), QUILM_GetPexaNodeType() and QUILM_IsClientNode() need the uuid of a cluster. They return
// KELM_BAD_PARAM if it is zero.

KELM_ReturnStatus QUILM_GetStatusForCluster(const PEXAUUID* cluster, uint32_t* status);
/// Sets the callback that receives the current status of every known cluster, and then each change. Returns KELM_EXISTS
/// if a callback is already set.
KELM_ReturnStatus QUILM_RegisterStatusCallbackForCluster(QuilmStatusCallback callback, void* cookie, int, int);

KELM_ReturnStatus QUILM_GetSelfUUID(PEXAUUID* uuid);
/// Returns this host's role in the cluster, as a value of KelmCtl::Pexa::NodeType.
KELM_ReturnStatus QUILM_GetPexaNodeType(const PEXAUUID* cluster, uint32_t* type);
KELM_ReturnStatus QUILM_IsClientNode(const PEXAUUID* cluster, bool* isClient);

}  // extern "C"
