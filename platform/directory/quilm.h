#pragma once

#include <cstdint>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_codec.h"

// The client of the cluster's directory: small typed entries that every host of the cluster reads, writes and follows.
//
// A host that is in no cluster gets KELM_SHUTTING_DOWN, one that names a cluster it does not know KELM_NOT_FOUND. Where
// a call takes no cluster, a query's cluster counts, and the host's first one when that is zero.

/// Receives a subscription's events and the end of an update, on the "directory" queue: one call at a time, in order,
/// no lock held. May use the directory, also to subscribe and unsubscribe, but must not wait. Returns 0.
using QuilmCallback = KELM_ReturnStatus (*)(void* cookie, const QUILMEntryHeader* entry, uint32_t entryType,
                                            KELM_ReturnStatus status);
using QuilmClusterCallback = KELM_ReturnStatus (*)(void* cookie, const QUILMEntryHeader* entry, uint32_t entryType,
                                                   PEXAUUID cluster, KELM_ReturnStatus status);
/// `status` has kQuilmClusterReady whole, or not.
using QuilmStatusCallback = void (*)(void* cookie, uint32_t status, PEXAUUID cluster);
inline constexpr uint32_t kQuilmClusterReady = 3;
/// Anything but 0 ends the walk.
using QuilmWalkCallback = KELM_ReturnStatus (*)(void* context, const QUILMEntryHeader* entry);

/// The process may hold several handles. The first two arguments are 1 and 0.
KELM_ReturnStatus QUILM_Initialize(int version, int flags, uint32_t* handle);
KELM_ReturnStatus QUILM_Deinitialize(uint32_t handle);

// Walks: `next` 0 gives the first match, 1 the one after, in the order of creation; KELM_NOT_FOUND ends the walk. The
// walk's place is in the query, so that other finds, updates and deletions may come between two steps.

/// Fills the buffer with the header and as much of the payload as there is room for.
KELM_ReturnStatus QUILM_FindEntry(QuilmQuery* query, int next, void* buffer, uint32_t length);
/// Also tells the match's cluster, unless `cluster` is null.
KELM_ReturnStatus QUILM_FindEntryForCluster(QuilmQuery* query, int next, void* buffer, uint32_t length,
                                            PEXAUUID* cluster);

// Full entries: header and payload, in a block that the caller frees through the allocator. Here `cluster` says where
// to look; null leaves it to the query, or for a header means all clusters, the first one first.

KELM_ReturnStatus QUILM_FindFullEntryByQuery(QuilmQuery* query, int next, const ExprAllocator* allocator,
                                             QUILMEntryHeader** entry);
KELM_ReturnStatus QUILM_FindFullEntryByQueryForCluster(QuilmQuery* query, int next, const ExprAllocator* allocator,
                                                       QUILMEntryHeader** entry, const PEXAUUID* cluster);
KELM_ReturnStatus QUILM_FindFullEntryByHeader(const QUILMEntryHeader* header, int flags, const ExprAllocator* allocator,
                                              int count, QUILMEntryHeader** entry);
KELM_ReturnStatus QUILM_FindFullEntryByHeaderForCluster(const QUILMEntryHeader* header, int flags,
                                                        const ExprAllocator* allocator, int count,
                                                        QUILMEntryHeader** entry, const PEXAUUID* cluster);

/// Calls back for each entry that matches now, on the calling thread. Returns what ended the walk, 0 at its end.
KELM_ReturnStatus QUILM_ForEachEntry(const QuilmQuery* query, QuilmWalkCallback callback, void* context, int, int, int);

// Subscriptions. The first event is KELM_IS_ENABLED without an entry: the subscriber reads what there is. Then come 0
// with each new or changed entry, KELM_NOT_FOUND with each deleted one, and KELM_EOVERFLOW without an entry after
// events were lost. The last event is KELM_IS_DISABLED without an entry: after unsubscribing, or when the cluster is
// left or not ready any more. Then the cookie may be freed; who wants events again subscribes when the cluster is
// reported ready.

/// KELM_EXISTS: the same subscription is there already, and stays.
KELM_ReturnStatus QUILM_Subscribe(const QuilmQuery* query, QuilmCallback callback, void* cookie);
KELM_ReturnStatus QUILM_SubscribeForCluster(const QuilmQuery* query, QuilmClusterCallback callback, void* cookie);
/// Takes the arguments of the subscription. Never waits. KELM_NOT_FOUND: there is none, and no event follows.
KELM_ReturnStatus QUILM_Unsubscribe(const QuilmQuery* query, QuilmCallback callback, void* cookie);
KELM_ReturnStatus QUILM_UnsubscribeForCluster(const QuilmQuery* query, QuilmClusterCallback callback, void* cookie);

/// Writes a full entry into the host's first cluster. `completion` (may be null) gets the caller's entry, which must
/// live until then, and the outcome; it is not called when this call already answers a failure.
KELM_ReturnStatus QUILM_UpdateEntry(const QUILMEntryHeader* entry, QuilmCallback completion, void* cookie);
KELM_ReturnStatus QUILM_DeleteEntry(const QUILMEntryHeader* header, int, int);
KELM_ReturnStatus QUILM_DeleteEntryForCluster(const QUILMEntryHeader* header, int, int, const PEXAUUID* cluster);

/// Blocks until an entry matches, for so many seconds at most: KELM_TIMEOUT. When the process ends: KELM_SHUTTING_DOWN.
KELM_ReturnStatus QUILM_WaitForEntry(const QuilmQuery* query, uint32_t seconds);

KELM_ReturnStatus QUILM_GetStatusForCluster(const PEXAUUID* cluster, uint32_t* status);
/// Reports every known cluster, then each change of its status. There is one such callback: KELM_EXISTS for a second.
KELM_ReturnStatus QUILM_RegisterStatusCallbackForCluster(QuilmStatusCallback callback, void* cookie, int, int);

KELM_ReturnStatus QUILM_GetSelfUUID(PEXAUUID* uuid);
/// This host's part in the cluster, as the kernel's NodeType numbers it.
KELM_ReturnStatus QUILM_GetPexaNodeType(const PEXAUUID* cluster, uint32_t* type);
KELM_ReturnStatus QUILM_IsClientNode(const PEXAUUID* cluster, bool* isClient);
