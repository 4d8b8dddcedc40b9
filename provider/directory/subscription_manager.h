#pragma once

#include <cstdint>
#include <string>

#include "platform/directory/quilm.h"

/// Formats a uuid for the log, for example in Log(Welmo::LEVEL_INFO, "cluster %1", FormatUuidLogArg(&cluster)).
struct FormatUuidLogArg {
    explicit FormatUuidLogArg(const void* uuid) : uuid(static_cast<const PEXAUUID*>(uuid)) {}
    const PEXAUUID* uuid;
};
std::string ToLogText(const FormatUuidLogArg& argument);

/// Subscribes to the directory entries of one type in one cluster. `owner` selects the entries that a certain host
/// wrote, and `uuid` those with a certain uuid; null means any. Returns KELM_OK on success, and KELM_EXISTS if the
/// subscription already exists. All other results are logged as errors. quilm.h describes what the callback may do.
/// `context` must stay valid until the process exits, because events may arrive late.
KELM_ReturnStatus SubscribeQuilmForCluster(uint8_t entryType, QuilmClusterCallback callback, void* context,
                                           const PEXAUUID* owner, const PEXAUUID* uuid, const PEXAUUID& cluster);
/// Ends the subscription that was made with the same arguments.
void UnsubscribeQuilmForCluster(uint8_t entryType, QuilmClusterCallback callback, void* context, const PEXAUUID* owner,
                                const PEXAUUID* uuid, const PEXAUUID& cluster);

/// Registers a subscription that is wanted in every cluster. It is installed whenever a cluster becomes ready. If the
/// installation fails, it is retried every 30 s.
///
/// `skipNodeType1Or2` omits clusters in which this host is a witness or metadata node. `skipClientClusters` omits
/// clusters that this host only uses as a client.
///
/// This function isn't thread-safe. Call it before RegisterQuilmStatusCallback().
void AddPendingQuilmSubscription(uint8_t entryType, QuilmClusterCallback callback, void* context, const PEXAUUID* owner,
                                 bool skipNodeType1Or2, bool skipClientClusters);

/// Installs the registered subscriptions in every cluster as soon as its directory is ready. One call is enough,
/// because failures are retried every 30 s.
void RegisterQuilmStatusCallback();
