/*
 * Implements ConversionEntries with walks, single lookups and subscriptions that are limited to
 * one cluster. ReadHostProgress() first adds new nodes through AddHosts() and then merges the
 * counts that the hosts have published. Witnesses are remembered in `_witnesses`, so that later
 * calls needn't look them up again. Check() turns a bad status into an exception, except where a
 * missing entry has a meaning of its own or a failure is only logged.
 */
#include "provider/encryption/conversion_entries.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/uuids.h"
#include "provider/directory/entries.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

void Check(KELM_ReturnStatus status, const std::string& what) {
    if (status != KELM_OK) {
        throw HostCtl::Lib::Pexa::PexaCtlException(what + " failed: " + KelmStatusToString(status));
    }
}

template <class Visit>
void VisitHeaders(const QuilmQuery& query, const Visit& visit) {
    HeaderWalk headers(query);
    while (headers.Next()) visit(*headers);
    // Next() also returns false when the walk fails, so only the status tells a complete list from
    // one that was cut short. By then, `visit` has already seen the entries before the failure.
    Check(headers.GetStatus(), std::string("Listing the entries of type ") + QuilmEntryTypeToString(query.type));
}

struct SubscribedType {
    QuilmEntryType type;
    const char* failure;
};
// The position in this list is also the index in `_subscriptions`, so both must have the same
// size.
constexpr std::array kSubscribed = {
    SubscribedType{QUILM_TYPE_QUILM_HOST_ENCR_STATE, "Error subscribing for host encr state updates: %1"},
    SubscribedType{QUILM_TYPE_NODE, "Error subscribing for host membership updates: %1"},
    SubscribedType{QUILM_TYPE_QUILM_CLUSTER_ENCR_STATE, "Error subscribing for cluster encr state updates: %1"},
};

}  // namespace

ConversionEntries::ConversionEntries(const std::string& clusterUuid, const Ref<Welmo::Service::Logger>& logger)
    : _clusterUuid(clusterUuid), _logger(logger), _cluster(PexaUtil::ConvertFromPexaUuidStr(clusterUuid)) {
    Check(QUILM_GetSelfUUID(&_self), "Reading this host's uuid");
}

std::optional<ClusterConversion> ConversionEntries::QueryQuilmClusterEncrStateEntry() const {
    ClusterConversion found;
    std::uint32_t state = 0;
    const KELM_ReturnStatus status = PexaUtil::QueryQuilmClusterEncrStateEntry(
        _clusterUuid, found.key.dekGenerationId, state, found.key.dekId, found.arbitratorHost);
    // A missing entry isn't an error: no conversion is recorded for this cluster.
    if (status == KELM_NOT_FOUND) return std::nullopt;
    Check(status, "Reading the cluster's encryption state");
    found.state = static_cast<ConversionState>(state);
    return found;
}

void ConversionEntries::PublishQuilmClusterEncrStateEntry(const DataKeyId& key, ConversionState state) const {
    // A writable copy, because the entry below holds a pointer into it. It has to live until the
    // call returns.
    std::string dekId = key.dekId;
    PexaUtil::PublishQuilmClusterEncrStateEntry(_clusterUuid, {.genNum = key.dekGenerationId,
                                                               .dekId = dekId.data(),
                                                               .state = static_cast<std::uint32_t>(state),
                                                               .arbiHost = _self});
}

bool ConversionEntries::IsAlive(const PEXAUUID& node) const {
    HeaderWalk entry(EntryOf(QUILM_TYPE_NODE, node, _cluster));
    const KELM_ReturnStatus status = entry.Find();
    // A missing entry is an answer here, not an error. A node that has an entry still doesn't
    // count as alive unless it is healthy.
    if (status == KELM_NOT_FOUND) return false;
    Check(status, "Looking for node " + PexaUuidToText(node));
    return entry->IsHealthy();
}

void ConversionEntries::CleanupAllHostEncrStateEntries() const {
    // Collect all entries before deleting any. Hosts that are still converting objects keep writing new entries, so a
    // loop that deletes entries while it lists them might never end.
    std::vector<QUILMEntryHeader> headers;
    VisitHeaders(WithFlags(AllEntries(QUILM_TYPE_QUILM_HOST_ENCR_STATE, _cluster), 0x04),
                 [&](const QUILMEntryHeader& header) { headers.push_back(header); });
    for (const QUILMEntryHeader& header : headers) {
        _logger->Log(Welmo::LEVEL_INFO, "%1 for host %2", "CleanupHostEncrStateEntry", FormatUuidLogArg(&header.uuid));
        const KELM_ReturnStatus status = QUILM_DeleteEntryForCluster(&header, 0, 0, &_cluster);
        if (status == KELM_OK || status == KELM_NOT_FOUND) continue;
        // The host replaces the entry when it begins to convert objects. If it has left the cluster, its entry is
        // ignored.
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to delete the old state of host %1: %2",
                     FormatUuidLogArg(&header.uuid), KelmStatusToString(status));
    }
}

// Adds the nodes that are neither known hosts nor known witnesses. After a failed check it returns
// false, but still visits the remaining nodes. The failed node is stored nowhere, so the next call
// checks it again.
bool ConversionEntries::AddHosts(HostConversions& hosts, std::int64_t now) {
    bool isReadable = true;
    VisitHeaders(AllEntries(QUILM_TYPE_NODE, _cluster), [&](const QUILMEntryHeader& node) {
        if (hosts.contains(node.uuid) || _witnesses.contains(node.uuid)) return;
        bool isWitness = false;
        const KELM_ReturnStatus status = PexaUtil::QueryQuilmNodeEntryForWitnessCheck(node, _cluster, isWitness);
        if (status == KELM_NOT_FOUND) return;  // the node has just left the cluster
        if (status != KELM_OK) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to query host %1 node info. Abort the task...",
                         FormatUuidLogArg(&node.uuid));
            isReadable = false;
        } else if (isWitness) {
            _witnesses.insert(node.uuid);
            _logger->Log(Welmo::LEVEL_INFO, "Witness host %1 moved in.", FormatUuidLogArg(&node.uuid));
        } else {
            // The time without progress starts now. With the default of 0, a host first seen at
            // time 1000 would seem silent for 1000 seconds and exceed a `noUpdate` limit of 600 at
            // once.
            hosts[node.uuid].lastChange = now;
            _logger->Log(Welmo::LEVEL_INFO, "Host %1 moved in for convert objects task.", FormatUuidLogArg(&node.uuid));
        }
    });
    return isReadable;
}

bool ConversionEntries::ReadHostProgress(HostConversions& hosts, std::int64_t now) {
    // New hosts must be added first, because the loop below skips the entries of hosts that aren't
    // in `hosts`.
    if (!AddHosts(hosts, now)) return false;
    EntryWalk states(AllEntries(QUILM_TYPE_QUILM_HOST_ENCR_STATE, _cluster));
    while (states.Next()) {
        const FormatUuidLogArg host(&states->uuid);
        QuilmPayload<QuilmHostEncrStateEntry> counts;
        // A status other than zero is a failure. The host then keeps its previous counts, and its
        // `lastChange` isn't renewed.
        if (const KELM_ReturnStatus status = counts.Read(*states)) {
            _logger->Log(Welmo::LEVEL_ERROR, "%1 Failed to unmarshal host encr state entry: %2 %3",
                         "QueryQuilmHostEncrStateEntry", host, KelmStatusToString(status));
            continue;
        }
        // The membership test has to come first, because UpdateHostProgress() would insert an
        // unknown host. It returns false for unchanged counts, so these aren't logged again.
        if (!hosts.contains(states->uuid) || !UpdateHostProgress(hosts, states->uuid, *counts, now)) continue;
        _logger->Log(Welmo::LEVEL_INFO,
                     "%1 Retrieved hostEncrState %2 nObjProcessed %3 nObjToProcess %4 nBytesProcessed %5 "
                     "nBytesToProcess %6 nObjFailed %7 errorCode %8",
                     "QueryQuilmHostEncrStateEntry", host, counts->nObjProcessed, counts->nObjToProcess,
                     counts->nBytesProcessed, counts->nBytesToProcess, counts->nObjFailed, counts->errorCode);
        if (counts->nObjToProcess == 0 && counts->nObjFailed != 0) {
            _logger->Log(Welmo::LEVEL_ERROR, "host %1 QUILM_HOST_ENCR_STATE nObjFailed %2 errorCode %3", host,
                         counts->nObjFailed, counts->errorCode);
        }
    }
    Check(states.GetStatus(), "Reading the hosts' encryption states");
    return true;
}

void ConversionEntries::Subscribe(const std::function<void(bool areEventsLost)>& callback) {
    for (std::size_t i = 0; i < kSubscribed.size(); ++i) {
        const auto& [type, failure] = kSubscribed[i];
        const KELM_ReturnStatus status =
            _subscriptions[i].Subscribe(AllEntries(type, _cluster), [=, logger = _logger](const EntryEvent& event) {
                if (type == QUILM_TYPE_NODE && event.status == KELM_NOT_FOUND) {
                    logger->Log(Welmo::LEVEL_WARNING, "Host %1 moved out for convert objects task.",
                                FormatUuidLogArg(&event.entry->uuid));
                }
                // Both statuses are reported as a possible gap in the events, so that the receiver
                // doesn't rely on having seen every change.
                callback(event.status == KELM_IS_ENABLED || event.status == KELM_EOVERFLOW);
            });
        // KELM_EXISTS is normal when Subscribe() is called again to renew other subscriptions.
        // After a failure, the loop goes on with the remaining types.
        if (status != KELM_OK && status != KELM_EXISTS) {
            _logger->Log(Welmo::LEVEL_ERROR, failure, KelmStatusToString(status));
        }
    }
}

void ConversionEntries::Unsubscribe() {
    for (EntrySubscription& subscription : _subscriptions) subscription.Unsubscribe();
}

}  // namespace Hostsvc
