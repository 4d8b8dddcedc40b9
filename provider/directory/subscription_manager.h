#pragma once

#include <cstdint>
#include <string>

#include "platform/directory/quilm.h"

/// A uuid as the log shows it: Log(Welmo::LEVEL_INFO, "cluster %1", FormatUuidLogArg(&cluster)).
struct FormatUuidLogArg {
    explicit FormatUuidLogArg(const void* uuid) : uuid(static_cast<const PEXAUUID*>(uuid)) {}
    const PEXAUUID* uuid;
};
std::string ToLogText(const FormatUuidLogArg& argument);

/// Follows the entries of one type in one cluster: those of one owner or all (null), with one uuid or any (null).
/// 0, and KELM_EXISTS when it is already followed, are success; a failure has been logged. For what the callback may do
/// and when the context may be freed see QUILM_SubscribeForCluster.
KELM_ReturnStatus SubscribeQuilmForCluster(uint8_t entryType, QuilmClusterCallback callback, void* context,
                                           const PEXAUUID* owner, const PEXAUUID* uuid, const PEXAUUID& cluster);
/// Takes the arguments of the subscription.
void UnsubscribeQuilmForCluster(uint8_t entryType, QuilmClusterCallback callback, void* context, const PEXAUUID* owner,
                                const PEXAUUID* uuid, const PEXAUUID& cluster);

/// Remembers a subscription that is made in every cluster as soon as it is ready, and again when it is ready once more.
/// One that fails is tried again every 30 s.
/// Left out on request: clusters in which this host is a witness or metadata node, and those it only uses as a client.
/// To be called before RegisterQuilmStatusCallback; there is no lock.
void AddPendingQuilmSubscription(uint8_t entryType, QuilmClusterCallback callback, void* context, const PEXAUUID* owner,
                                 bool skipNodeType1Or2, bool skipClientClusters);

/// Begins to watch which clusters are ready. Once is enough; after a failure it tries again in 30 s.
void RegisterQuilmStatusCallback();
