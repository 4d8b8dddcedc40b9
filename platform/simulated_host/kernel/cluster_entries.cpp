/*
 * Implements kernel calls that publish and query a cluster's directory entries, on top of the
 * simulated host's state. Calls first pass a gate under their own name, which lets them be refused
 * before they do anything. Writers then change the state inside World::Apply(), after checking
 * that the cluster is the host's own. Readers either query the directory and decode the payload,
 * or look at a snapshot of the state. Some functions report errors by status and others by
 * PexaCtlException, so a new function must use the matching way to enter the gate.
 */
#include "platform/kernel_control/cluster_entries.h"

#include <algorithm>

#include "platform/directory/payload_codec.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/thread_pool.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/kernel/operation.h"
#include "platform/simulated_host/status_gate.h"

namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using SimulatedHost::Cluster;
using SimulatedHost::Host;
using SimulatedHost::World;

// Writes one healthy entry whose uuid is also its owner. Writing again for the same type and owner
// therefore addresses the same entry. The cluster is checked inside Apply(), so that the check and
// the write see the same state.
template <class Record>
void Write(const char* call, QuilmEntryType type, const PEXAUUID& cluster, const PEXAUUID& owner,
           const Record& record) {
    KelmCtl::Pexa::EnterGate(call);
    World::Get().Apply([&](Host& state) {
        SimulatedHost::RequireOwnCluster(state, PexaUuidToText(cluster));
        QUILMEntryHeader header{};
        header.uuid = header.owner = owner;
        header.typeByte = type;
        header.flags = QUILMEntryHeader::kHealthy;
        SimulatedHost::WriteEntry(state, cluster, header, MakePayload(record), true);
    });
}

/// Reads the cluster's directory entry of this type into `record`. If `uuid` isn't null, the entry must also have that
/// uuid. The caller must free the texts in `record`.
template <class Record>
KELM_ReturnStatus Read(QuilmEntryType type, const PEXAUUID& cluster, Record& record, const PEXAUUID* uuid = nullptr) {
    QuilmQuery query{};
    query.type = type;
    // The owner is left open because a reader doesn't know who published the entry. Without a
    // given uuid, that is left open too, and the type alone selects the entry within the cluster.
    query.flags = QuilmQuery::kAnyOwner;
    if (uuid != nullptr) {
        query.uuid = *uuid;
    } else {
        query.flags |= QuilmQuery::kAnyUuid;
    }
    Quilm::Entry entry;
    // Any status other than 0 ends the call here, before `record` is touched.
    if (const KELM_ReturnStatus status = Quilm::Directory::Get().Find(query, false, &cluster, entry)) return status;
    return ReadPayload(entry.payload, record);
}

}  // namespace

// Searches the host's datastores for the container's uuid. `cluster` is written only when a
// datastore matches; otherwise the result is KELM_NOT_FOUND.
KELM_ReturnStatus PEXA_GetClusterIdForContainerId(const PEXAUUID* container, PEXAUUID* cluster) {
    if (const auto status = EnterCFunction("PEXA_GetClusterIdForContainerId")) return status;
    for (const SimulatedHost::Datastore& datastore : SimulatedHost::ListDatastores(*World::Get().Read())) {
        PEXAUUID uuid{};
        // A datastore whose uuid text can't be parsed is skipped like one that doesn't match.
        if (!PexaUuidFromText(datastore.uuid, uuid) || uuid != *container) continue;
        PexaUuidFromText(datastore.cluster, *cluster);
        return KELM_OK;
    }
    return KELM_NOT_FOUND;
}

namespace KelmCtl::Pexa {

// The owner is the host, so the hosts of a cluster each have their own capacity entry.
void PexaUtil::UpdateHostCapacity(const PEXAUUID& host, const PEXAUUID& cluster, QuilmHostCapacity capacity) {
    Write("PexaUtil.UpdateHostCapacity", QUILM_TYPE_PEXA_HOST_CAPACITY, cluster, host, capacity);
}
void PexaUtil::UpdateHostCapacitySingleTier(const PEXAUUID& host, const PEXAUUID& cluster,
                                            const QuilmHostCapacitySingleTier& capacity) {
    Write("PexaUtil.UpdateHostCapacitySingleTier", QUILM_TYPE_HOST_CAPACITY_SINGLE_TIER, cluster, host, capacity);
}
// The next three functions write entries about the whole cluster. The owner of these entries is the cluster itself, so
// that a new leader replaces them instead of adding its own.
void PexaUtil::UpdateClusterCapacity(const PEXAUUID& cluster, QuilmClusterCapacity capacity) {
    Write("PexaUtil.UpdateClusterCapacity", QUILM_TYPE_PEXA_CLUSTER_CAPACITY, cluster, cluster, capacity);
}
void PexaUtil::UpdateClusterCapacitySingleTier(const PEXAUUID& cluster,
                                               const QuilmClusterCapacitySingleTier& capacity) {
    Write("PexaUtil.UpdateClusterCapacitySingleTier", QUILM_TYPE_CLUSTER_CAPACITY_SINGLE_TIER, cluster, cluster,
          capacity);
}
void PexaUtil::PublishQuilmDsCapEntry(const PEXAUUID& cluster, uint64_t capability) {
    Write("PexaUtil.PublishQuilmDsCapEntry", QUILM_TYPE_DATASTORE_CAPABILITY, cluster, cluster,
          QuilmDatastoreCapability{capability});
}

// Reports failures as a status instead of an exception. The entry belongs to this node, whose uuid
// comes from the state and not from the caller.
KELM_ReturnStatus PexaUtil::UpdateNodeFitnessEntry(const QuilmNodeFitness& fitness) {
    if (const auto status = EnterForStatus("PexaUtil.UpdateNodeFitnessEntry")) return status;
    try {
        World::Get().Apply([&](Host& state) {
            const Cluster& cluster = SimulatedHost::RequireOwnCluster(state, "");
            PEXAUUID uuid{};
            QUILMEntryHeader header{};
            PexaUuidFromText(cluster.uuid, uuid);
            PexaUuidFromText(state.nodeUuid, header.uuid);
            header.owner = header.uuid;
            header.typeByte = QUILM_TYPE_NODE_FITNESS;
            header.flags = QUILMEntryHeader::kHealthy;
            SimulatedHost::WriteEntry(state, uuid, header, MakePayload(fitness), true);
        });
        return KELM_OK;
    } catch (const PexaCtlException&) {
        // The cause is found by looking at the state again: a host without a cluster of its own
        // gets KELM_SHUTTING_DOWN, and any other refusal gives KELM_FAILURE. Exceptions of other
        // types pass through.
        return SimulatedHost::GetOwnCluster(*World::Get().Read()) == nullptr ? KELM_SHUTTING_DOWN : KELM_FAILURE;
    }
}

// Reads one of two entry types, depending on the host's personality. If that entry can't be read,
// this throws before any output is set. The last three outputs are set to 0, because just the
// total and the used capacity are taken from the entry.
void PexaUtil::GetCapacityFromQUILM(const PEXAUUID& cluster, uint64_t& total, uint64_t& used, uint64_t& third,
                                    uint64_t& fourth, uint64_t& fifth) {
    EnterGate("PexaUtil.GetCapacityFromQUILM");
    const bool isKrenn = World::Get().Read()->personality == 2;
    QuilmClusterCapacity capacity{};
    QuilmClusterCapacitySingleTier singleTier{};
    // Only one of the two records is filled, so the assignments below must choose by the same
    // condition.
    const KELM_ReturnStatus status = isKrenn ? Read(QUILM_TYPE_CLUSTER_CAPACITY_SINGLE_TIER, cluster, singleTier)
                                             : Read(QUILM_TYPE_PEXA_CLUSTER_CAPACITY, cluster, capacity);
    if (status != KELM_OK) throw PexaCtlException("The cluster's capacity is unknown");
    total = isKrenn ? singleTier.totalRawCapacity : capacity.totalRawCapacity;
    used = isKrenn ? singleTier.usedRawCapacity : capacity.usedRawCapacity;
    third = fourth = fifth = 0;
}

KELM_ReturnStatus PexaUtil::GetDsCapFromQUILM(const PEXAUUID& cluster, uint64_t& capability) {
    if (const auto status = EnterForStatus("PexaUtil.GetDsCapFromQUILM")) return status;
    QuilmDatastoreCapability record{};
    const KELM_ReturnStatus status = Read(QUILM_TYPE_DATASTORE_CAPABILITY, cluster, record);
    // On failure the caller's value stays unchanged, so it must check the status before using it.
    if (status == KELM_OK) capability = record.capability;
    return status;
}

// The cluster is both uuid and owner of the entry. DeleteQuilmClusterEncrStateEntry() builds the
// same header, so a change to this key must be made in both places.
void PexaUtil::PublishQuilmClusterEncrStateEntry(const std::string& clusterUuid,
                                                 const QuilmClusterEncrStateEntry& record) {
    const PEXAUUID cluster = StringToPexaUuid(clusterUuid);
    Write("PexaUtil.PublishQuilmClusterEncrStateEntry", QUILM_TYPE_QUILM_CLUSTER_ENCR_STATE, cluster, cluster, record);
}

// Sets the outputs only if the entry was read. A malformed uuid gives KELM_BAD_PARAM.
KELM_ReturnStatus PexaUtil::QueryQuilmClusterEncrStateEntry(const std::string& clusterUuid, uint32_t& generation,
                                                            uint32_t& state, std::string& dekId, PEXAUUID& arbitrator) {
    if (const auto status = EnterForStatus("PexaUtil.QueryQuilmClusterEncrStateEntry")) return status;
    PEXAUUID cluster{};
    if (!PexaUuidFromText(clusterUuid, cluster)) return KELM_BAD_PARAM;
    QuilmClusterEncrStateEntry record{};
    const KELM_ReturnStatus status = Read(QUILM_TYPE_QUILM_CLUSTER_ENCR_STATE, cluster, record);
    if (status != KELM_OK) return status;
    generation = record.genNum;
    state = record.state;
    // The text may be null, from which a std::string must not be made. The copy has to happen
    // before the record is freed below, because the record owns the text.
    dekId = record.dekId != nullptr ? record.dekId : "";
    arbitrator = record.arbiHost;
    ExprMsh_DeallocStructure(&exprDefaultAlloc, PayloadSchema<QuilmClusterEncrStateEntry>::kFields, &record);
    return KELM_OK;
}

void PexaUtil::DeleteQuilmClusterEncrStateEntry(const std::string& clusterUuid) {
    EnterGate("PexaUtil.DeleteQuilmClusterEncrStateEntry");
    QUILMEntryHeader header{};
    // Sets the local uuid and both header fields to the same value, which together with the type
    // identifies the published entry.
    const PEXAUUID cluster = header.uuid = header.owner = StringToPexaUuid(clusterUuid);
    header.typeByte = QUILM_TYPE_QUILM_CLUSTER_ENCR_STATE;
    World::Get().Apply([&](Host& state) {
        SimulatedHost::RequireOwnCluster(state, clusterUuid);
        SimulatedHost::DeleteEntry(state, cluster, header);
    });
}

// Uses only the uuid of the `node` header, and reads that node's own entry from the cluster.
// `isWitness` stays unchanged if this fails.
KELM_ReturnStatus PexaUtil::QueryQuilmNodeEntryForWitnessCheck(const QUILMEntryHeader& node, const PEXAUUID& cluster,
                                                               bool& isWitness) {
    constexpr uint64_t kHoldsNoData = 2;
    if (const auto status = EnterForStatus("PexaUtil.QueryQuilmNodeEntryForWitnessCheck")) return status;
    QuilmNodeEntry record{};
    const KELM_ReturnStatus status = Read(QUILM_TYPE_NODE, cluster, record, &node.uuid);
    // Tests a single bit, so other flags don't matter: flags of 3 give 3 & 2 = 2 and thus true,
    // while flags of 1 give 0 and thus false.
    if (status == KELM_OK) isWitness = (record.flags & kHoldsNoData) != 0;
    return status;
}

// If the cluster is unknown or has no leader, returns false and leaves `leader` unchanged.
// Otherwise `leader` is set even when the result is false, so that the caller learns which other
// node leads.
bool PexaUtil::IsLocalHostQuilmMaster(const PEXAUUID& cluster, PEXAUUID& leader) {
    EnterGate("PexaUtil.IsLocalHostQuilmMaster");
    // The snapshot is kept in a variable because the pointers below point into it.
    const World::Snapshot host = World::Get().Read();
    const Cluster* known = SimulatedHost::FindCluster(*host, PexaUuidToText(cluster));
    const SimulatedHost::Node* first = known != nullptr ? SimulatedHost::GetLeader(*known) : nullptr;
    if (first == nullptr) return false;
    PexaUuidFromText(first->uuid, leader);
    return first->uuid == host->nodeUuid;
}

// Adds to the set without clearing it. Without a cluster of its own, the host adds nothing.
void PexaUtil::GetWitnessNodesFromQuilm(std::set<std::string>& nodeUuids) {
    EnterGate("PexaUtil.GetWitnessNodesFromQuilm");
    const World::Snapshot host = World::Get().Read();
    const Cluster* cluster = SimulatedHost::GetOwnCluster(*host);
    if (cluster == nullptr) return;
    for (const SimulatedHost::Node& node : cluster->nodes) {
        // Takes every type other than a data node, which is wider than the test for WITNESS in
        // IsInStretchedClusterModeTelvi().
        if (node.type != SimulatedHost::DATA_NODE) nodeUuids.insert(node.uuid);
    }
}

// True if at least one node of the host's own cluster is a witness. Both variants of this call
// share one gate name, so a rule for that name affects both.
bool PexaUtil::IsInStretchedClusterModeTelvi() {
    EnterGate("PexaUtil.IsInStretchedClusterMode");
    const World::Snapshot host = World::Get().Read();
    const Cluster* cluster = SimulatedHost::GetOwnCluster(*host);
    return cluster != nullptr &&
           std::ranges::any_of(cluster->nodes, [](const auto& node) { return node.type == SimulatedHost::WITNESS; });
}
bool PexaUtil::IsInStretchedClusterModeVsi() { return IsInStretchedClusterModeTelvi(); }

// Writes 0 for an object that can't be read, 3 for one without a locality, 1 if its locality is
// this host's fault domain, and 2 if it is another one. Accessibility is tested first, so an
// unreadable object gives 0 whatever its locality. An unknown object throws.
void PexaUtil::ComputeObjectActiveReadLocality(const std::string& object, uint8_t& state) {
    EnterGate("PexaUtil.ComputeObjectActiveReadLocality", object);
    const World::Snapshot host = World::Get().Read();
    const auto found = std::ranges::find(host->objects, object, &SimulatedHost::Object::uuid);
    if (found == host->objects.end()) throw PexaCtlException("There is no object " + object);
    if (!SimulatedHost::IsAccessible(*host, *found, SimulatedHost::ListDataDisks(*host))) {
        state = 0;
    } else if (found->locality.empty()) {
        state = 3;
    } else {
        state = found->locality == host->faultDomain ? 1 : 2;
    }
}

// Callers ask this before they wait. It looks only at the work queue of the current thread, and
// returns normally on any queue other than the directory's.
void PexaUtil::VerifyIsSafeToBlock() {
    EnterGate("PexaUtil.VerifyIsSafeToBlock");
    if (Welmo::System::WorkQueue::Current() == Quilm::Directory::kQueueName) {
        throw PexaCtlException("This thread runs the directory's callbacks and must not block");
    }
}

}  // namespace KelmCtl::Pexa
