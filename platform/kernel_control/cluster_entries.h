// What nodes write into their cluster's directory through the kernel, and what it tells of the cluster from there.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// The cluster that serves the datastore of this container.
KELM_ReturnStatus PEXA_GetClusterIdForContainerId(const PEXAUUID* container, PEXAUUID* cluster);

namespace KelmCtl::Pexa::PexaUtil {

// Writing: done when the call returns. They throw PexaCtlException, also when the host isn't in the cluster.

void UpdateHostCapacity(const PEXAUUID& host, const PEXAUUID& cluster, QuilmHostCapacity capacity);
void UpdateHostCapacitySingleTier(const PEXAUUID& host, const PEXAUUID& cluster,
                                  const QuilmHostCapacitySingleTier& capacity);
void UpdateClusterCapacity(const PEXAUUID& cluster, QuilmClusterCapacity capacity);
void UpdateClusterCapacitySingleTier(const PEXAUUID& cluster, const QuilmClusterCapacitySingleTier& capacity);
void PublishQuilmDsCapEntry(const PEXAUUID& cluster, uint64_t capability);

/// Writes this host's entry in its first cluster. Throws nothing: without a cluster it answers KELM_SHUTTING_DOWN.
KELM_ReturnStatus UpdateNodeFitnessEntry(const QuilmNodeFitness& fitness);

/// The cluster's total and used raw capacity, then zeros. A zero cluster is the host's first. Throws without an entry.
void GetCapacityFromQUILM(const PEXAUUID& cluster, uint64_t& total, uint64_t& used, uint64_t& third, uint64_t& fourth,
                          uint64_t& fifth);
/// Without an entry the directory's status.
KELM_ReturnStatus GetDsCapFromQUILM(const PEXAUUID& cluster, uint64_t& capability);

// How far the cluster has come with encrypting its objects anew: one entry, which whoever conducts that writes.

void PublishQuilmClusterEncrStateEntry(const std::string& clusterUuid, const QuilmClusterEncrStateEntry& record);
/// Without an entry the directory's status, and nothing is filled in.
KELM_ReturnStatus QueryQuilmClusterEncrStateEntry(const std::string& clusterUuid, uint32_t& generation, uint32_t& state,
                                                  std::string& dekId, PEXAUUID& arbitrator);
/// There may be none.
void DeleteQuilmClusterEncrStateEntry(const std::string& clusterUuid);

/// Whether the node of this NODE entry holds no data. Without the entry the directory's status.
KELM_ReturnStatus QueryQuilmNodeEntryForWitnessCheck(const QUILMEntryHeader& node, const PEXAUUID& cluster,
                                                     bool& isWitness);

/// Whether this host leads the cluster, and who does; `leader` is untouched when nobody does.
bool IsLocalHostQuilmMaster(const PEXAUUID& cluster, PEXAUUID& leader);
void GetWitnessNodesFromQuilm(std::set<std::string>& nodeUuids);
/// The host's first cluster has a witness. Both ask the same.
bool IsInStretchedClusterModeTelvi();
bool IsInStretchedClusterModeVsi();
/// From which sites an object of the host's first cluster can be used: 1 for this host's, 2 for the other one, 3 for
/// both, 0 for none. Throws PexaCtlException for an unknown object.
void ComputeObjectActiveReadLocality(const std::string& object, uint8_t& state);

/// Throws PexaCtlException on a thread that answers for the directory, for whom others would wait.
void VerifyIsSafeToBlock();

}  // namespace KelmCtl::Pexa::PexaUtil
