/*
 * Keeps the storage policy of the cluster's metadata objects in line with the number of fault
 * domains in service. TriggerMetadataObjectReconfigure() sets the flag and the retry count and
 * queues Run(), which decides under a lock whether this host should act, and then collects objects
 * and nodes, makes a policy for each datastore and applies it. The bool results on this path mean
 * that nothing is left to retry, not that a policy was changed. If one is false or an exception is
 * thrown, Run() queues itself again until the retries are used up.
 */
#include "provider/objects/metadata_objects.h"

#include <algorithm>
#include <set>

#include "platform/directory/objects.h"
#include "platform/directory/policy_text.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/object_library.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/decommission_entry.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/object_state.h"
#include "provider/objects/object_policy.h"
#include "provider/util/owned_text.h"

namespace Hostsvc {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Welmo::Ref;

namespace {

constexpr int kMaxFailures = 3;

/// Returns how many of `count` fault domains, or nodes, an object should be able to lose: one less than half of them,
/// so that a majority remains, and at most 3.
int GetFailures(std::size_t count) { return std::clamp(static_cast<int>(count) / 2 - 1, 0, kMaxFailures); }

}  // namespace

// Counts distinct fault domains, not nodes. With 6 domains and a default of 1, GetFailures() gives
// 6 / 2 - 1 = 2, which wins over the default.
std::string MakeMetadataObjectPolicy(const NodeFaultDomains& nodes, uint32_t defaultFailures) {
    std::set<std::string> domains;
    for (const auto& [node, domain] : nodes) domains.insert(domain.id);
    // The default is limited while still unsigned, because a huge value could turn negative in the
    // cast.
    const int failures = std::max(GetFailures(domains.size()), static_cast<int>(std::min(defaultFailures, 3U)));
    return "((\"hostFailuresToTolerate\" i" + std::to_string(failures) + "))";
}

// Nodes are grouped by the name of their fault domain. Those without a name belong to no site, but
// still count in the size of `nodes`.
std::string MakeStretchedMetadataObjectPolicy(const NodeFaultDomains& nodes) {
    std::map<std::string, std::size_t> sites;
    for (const auto& [node, domain] : nodes) {
        if (!domain.name.empty()) ++sites[domain.name];
    }
    // The outer parenthesis stays open here, and each return below closes it.
    const std::string policy = "((\"hostFailuresToTolerate\" i1) ";
    if (nodes.size() == 3 && sites.size() == 2) return policy + "(\"forceProvisioning\" i1))";
    // The smallest site sets the limit, since the same number must hold in each: sites of 4 and 6
    // nodes give 4 / 2 - 1 = 1.
    const auto smallest = std::ranges::min_element(sites, {}, [](const auto& site) { return site.second; });
    // Without named sites there is no smallest one, and the iterator must not be dereferenced.
    const int failures = smallest != sites.end() ? GetFailures(smallest->second) : 0;
    return policy + "(\"subFailuresToTolerate\" i" + std::to_string(failures) + "))";
}

// Picks the first witness in service that the walk meets and compares it with this host. If there
// is none, `chosen` stays zero. Throws if the directory can't be read, which makes Run() try
// again.
bool MetadataObjects::IsLiveWitness() const {
    const PexaQuilmUtil::QuilmUtil directory;
    std::set<std::string> witnesses;
    PexaUtil::GetWitnessNodesFromQuilm(witnesses);
    PEXAUUID self{};
    PEXAUUID chosen{};
    KELM_ReturnStatus status = QUILM_GetSelfUUID(&self);
    if (status == KELM_OK) {
        status = VisitDecommissionEntries(
            AllEntries(QUILM_TYPE_NODE_DECOM_STATE), *_logger,
            [&](const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record) {
                if (witnesses.contains(PexaUuidToText(entry.uuid)) && IsInService(record.decomState)) {
                    chosen = entry.uuid;
                }
                // Ends the walk once a witness is chosen, so that later ones don't replace it.
                return chosen.IsZero();
            });
    }
    if (status != KELM_OK) throw HostCtl::Lib::Pexa::PexaCtlException(KelmStatusToString(status));
    return chosen == self;
}

void MetadataObjects::TriggerMetadataObjectReconfigure(bool checkWitness) {
    constexpr int kMaxRetries = 60;
    // Only ever set here, not cleared, so a request with a witness check can't weaken one that is
    // still waiting. Flag and count must be set before the work is queued, because Run() reads
    // both.
    if (!checkWitness) _isOwnRequest = true;
    _retries = kMaxRetries;
    Schedule();
}

void MetadataObjects::Schedule() {
    // The reference keeps this object alive until the work has run.
    _work.Request([self = Ref<MetadataObjects>(this)] { self->Run(); });
}

void MetadataObjects::Run() {
    const Welmo::System::ScopedLock workGuard(_workLock);
    // Takes the request, so that one arriving during this run sets the flag anew and isn't lost.
    const bool isOwnRequest = _isOwnRequest.exchange(false);
    bool isDone = false;
    // Starting from 60, the first try and 60 more can run: the last one finds 0 and may not be
    // repeated.
    bool mayRetry = _retries-- > 0;
    const Welmo::OnExit again([&] {  // runs even if an exception is thrown
        if (isDone || !mayRetry) return;
        // Puts back what the exchange took. Otherwise the next try would check for a witness and
        // might do nothing.
        if (isOwnRequest) _isOwnRequest = true;
        Schedule();
    });
    const std::string cluster = GetOwnClusterUuid(_kernel->GetInfoCluster());
    if (cluster.empty()) {
        _logger->Log(Welmo::LEVEL_INFO, "Cluster %1 doesn't exist anymore.", cluster);
        isDone = true;
        return;
    }
    if (CheckClusterReady(PexaUtil::StringToPexaUuid(cluster)) != KELM_OK) {
        ++_retries;  // don't count this try, because the directory isn't ready
        // Matters when the count had already reached 0: waiting for the directory must not end the
        // request.
        mayRetry = true;
        return;
    }
    // An own request skips the witness check. For others, a host that isn't the chosen witness is
    // done at once, without a retry.
    isDone = (!isOwnRequest && !IsLiveWitness()) || ReconfigureMetadataObject(cluster);
}

bool MetadataObjects::ReconfigureMetadataObject(const std::string& cluster) const {
    QuilmFullEntry entry;
    DecommissionRecord record;
    const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
    // A missing entry means that the node isn't being decommissioned, so work goes on.
    if (status != KELM_NOT_FOUND && (status != KELM_OK || !IsInService(record->decomState))) {
        _logger->Log(Welmo::LEVEL_INFO, "Node is decommissioning/decommissioned, skip reconfiguration.");
        // A node known to be out of service is done, but a failed read is worth another try.
        return status == KELM_OK;
    }
    Objects objects;
    // The list may be incomplete. The objects found are still handled, and the result is kept so
    // that a later try looks for the rest.
    bool isDone = FindMetadataObjects(cluster, objects);
    if (objects.empty()) {
        _logger->Log(Welmo::LEVEL_WARNING, "No metadata object can be found.");
        return isDone;
    }
    NodeFaultDomains nodes;
    if (!CollectNodeFaultDomains(nodes)) return false;
    if (nodes.empty()) {
        _logger->Log(Welmo::LEVEL_WARNING, "No available fault domain found");
        return true;
    }
    const bool isStretched =
        PexaUtil::IsInStretchedClusterModeTelvi() && PexaUtil::GetNodeType() == KelmCtl::Pexa::DATA_NODE;
    for (const auto& [datastore, found] : objects) {
        // The stretched policy doesn't use the datastore's default, so 0 merely fills the place
        // and no query is made.
        const std::optional<uint32_t> defaultFailures = isStretched ? 0 : GetDatastoreDefaultHft(datastore);
        // Skips just this datastore and asks for a retry, while the others still get their policy.
        if (!defaultFailures) {
            isDone = false;
            continue;
        }
        const std::string policy =
            isStretched ? MakeStretchedMetadataObjectPolicy(nodes) : MakeMetadataObjectPolicy(nodes, *defaultFailures);
        _logger->Log(Welmo::LEVEL_INFO, "Metadata object policy for datastore %1: %2", datastore, policy);
        // The call must stand before `&&`, or an earlier failure would keep the remaining
        // datastores from being handled.
        isDone = SetMetadataObjectsPolicy(found, policy) && isDone;
    }
    return isDone;
}

bool MetadataObjects::FindMetadataObjects(const std::string& cluster, Objects& objects) const {
    bool isWhole = true;
    const PEXAUUID clusterUuid = PexaUtil::StringToPexaUuid(cluster);
    for (const HostCtl::Pexa::PexaDatastore& datastore : _kernel->GetInfoDatastore().GetPexaDatastores()) {
        if (datastore.IsRemote(cluster) || objects.contains(datastore.GetUuid())) continue;
        // The default datastore is looked up with a zero parent uuid.
        const PEXAUUID parent = datastore.IsDefault() ? PEXAUUID{} : PexaUtil::StringToPexaUuid(datastore.GetUuid());
        std::vector<PEXAUUID> found;
        for (const char* name : {".Nimbar-HA", "fcd", "catalog"}) {
            PEXAUUID object{};
            const KELM_ReturnStatus status = PEXA_LookupNuvkoName(&clusterUuid, &parent, name, &object, 0);
            if (status == KELM_OK) found.push_back(object);
            // A name that doesn't exist is a normal answer. Other errors leave the list
            // incomplete.
            isWhole = isWhole && (status == KELM_OK || status == KELM_NOT_FOUND);
        }
        // Datastores without objects are left out, so an empty map tells the caller that nothing
        // was found at all.
        if (!found.empty()) objects[datastore.GetUuid()] = found;
    }
    return isWhole;
}

// First collects the nodes with a fault domain, then removes those not in service. A node without
// a decommission entry stays. On failure `nodes` may be partly filled and must not be used.
bool MetadataObjects::CollectNodeFaultDomains(NodeFaultDomains& nodes) const {
    const PexaQuilmUtil::QuilmUtil directory;
    EntryWalk domains(AllEntries(QUILM_TYPE_NODE_FAULT_DOMAIN));
    KELM_ReturnStatus status = KELM_OK;
    while (domains.Next()) {
        if (domains->payloadLength == 0) continue;
        QuilmPayload<QuilmNodeFaultDomain> record;
        status = record.Read(*domains);
        if (status != KELM_OK) break;
        // The first entry of a node wins. The name may be null, from which a string can't be made.
        nodes.try_emplace(PexaUuidToText(domains->uuid),
                          NodeFaultDomain{PexaUuidToText(record->faultDomainId),
                                          record->faultDomainName != nullptr ? record->faultDomainName : ""});
    }
    // The loop also ends when the walk itself fails, which must not pass for a complete list.
    if (status == KELM_OK) status = domains.GetStatus();
    if (status == KELM_OK) {
        status = VisitDecommissionEntries(AllEntries(QUILM_TYPE_NODE_DECOM_STATE), *_logger,
                                          [&](const QUILMEntryHeader& node, const QuilmDecomStateEntry& state) {
                                              if (!IsInService(state.decomState))
                                                  nodes.erase(PexaUuidToText(node.uuid));
                                              return true;
                                          });
    }
    if (status == KELM_OK) return true;
    _logger->Log(Welmo::LEVEL_ERROR, "Failed to query QUILM fault domain entry: %1", KelmStatusToString(status));
    return false;
}

// Returns nothing if the query should be retried, and 0 if there is no usable default, so that the
// number of fault domains alone decides.
std::optional<uint32_t> MetadataObjects::GetDatastoreDefaultHft(const std::string& datastore) const {
    const std::string url =
        "ds:///bvfs/volumes/" + PexaUtil::PexaFmtUuidToNuvkoFmtStr(PexaUtil::StringToPexaUuid(datastore)) + "/";
    uint32_t length = 0;
    char* text = nullptr;
    if (const KELM_ReturnStatus status = PEXA_GetDatastoreDefaultPolicy(url.c_str(), &length, &text)) {
        _logger->Log(Welmo::LEVEL_INFO, "Could not get datastore default policy: %1, %2", KelmStatusToString(status),
                     url);
        if (status == KELM_NOT_FOUND) return 0;
        return std::nullopt;
    }
    const OwnedText owned(text);
    _logger->Log(Welmo::LEVEL_INFO, "Default policy for default Pexa datastore: %1", text);
    std::vector<uint8_t> policy(65536);
    // Passed in as the size of the buffer and returned as the length of the converted policy.
    length = static_cast<uint32_t>(policy.size());
    QuilmPayload<PexaConfigurationPolicy> record;
    KELM_ReturnStatus status = PEXA_GAVROToPexaPolicy(text, policy.data(), &length);
    if (status == KELM_OK) status = record.Read(policy.data(), length);
    if (status != KELM_OK) {
        _logger->Log(Welmo::LEVEL_INFO, "Failed to convert gavro policy: %1", KelmStatusToString(status));
        return 0;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Default hft for default Pexa datastore: %1", record->hostFailuresToTolerate);
    return record->hostFailuresToTolerate;
}

bool MetadataObjects::SetMetadataObjectsPolicy(const std::vector<PEXAUUID>& objects, const std::string& policy) const {
    const PexaQuilmUtil::QuilmUtil directory;
    bool isDone = true;
    for (const PEXAUUID& object : objects) {
        const std::string uuid = PexaUuidToText(object);
        if (!directory.IsObjectAccessible(object)) {
            _logger->Log(Welmo::LEVEL_INFO, "Object: %1 is not accessible", uuid);
            // An object that can't be reached doesn't call for a retry, but one that may be does.
            isDone = isDone && !MayBeReached(object);
            continue;
        }
        if (std::string reason; !SetObjectPolicy(uuid, policy, reason)) {
            _logger->Log(Welmo::LEVEL_WARNING, "Failed to change the policy of object %1: %2", uuid, reason);
            isDone = false;
        }
    }
    return isDone;
}

}  // namespace Hostsvc
