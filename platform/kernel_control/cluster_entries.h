// Functions that read and write entries of the cluster directory through the storage kernel: capacities, encryption
// state and the roles of the nodes.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// Finds the cluster that serves the datastore with this container id. Returns KELM_NOT_FOUND if this host doesn't
/// mount the datastore.
extern "C" KELM_ReturnStatus PEXA_GetClusterIdForContainerId(const PEXAUUID* container, PEXAUUID* cluster);

namespace KelmCtl::Pexa::PexaUtil {

// Each of the next five functions writes one directory entry, and returns when it has been written. It throws
// PexaCtlException on failure, for example if this host isn't in the cluster.

void UpdateHostCapacity(const PEXAUUID& host, const PEXAUUID& cluster, QuilmHostCapacity capacity);
void UpdateHostCapacitySingleTier(const PEXAUUID& host, const PEXAUUID& cluster,
                                  const QuilmHostCapacitySingleTier& capacity);
void UpdateClusterCapacity(const PEXAUUID& cluster, QuilmClusterCapacity capacity);
void UpdateClusterCapacitySingleTier(const PEXAUUID& cluster, const QuilmClusterCapacitySingleTier& capacity);
void PublishQuilmDsCapEntry(const PEXAUUID& cluster, uint64_t capability);

/// Writes this host's fitness to the directory of the host's first cluster. Throws no exceptions. Returns
/// KELM_SHUTTING_DOWN if the host is in no cluster.
KELM_ReturnStatus UpdateNodeFitnessEntry(const QuilmNodeFitness& fitness);

/// Reads the total and the used raw capacity of the cluster from its directory, and sets the other three results to 0.
/// A zero `cluster` means the host's first cluster. Throws PexaCtlException if the directory has no capacity entry.
void GetCapacityFromQUILM(const PEXAUUID& cluster, uint64_t& total, uint64_t& used, uint64_t& third, uint64_t& fourth,
                          uint64_t& fifth);
/// Reads the datastore capability that PublishQuilmDsCapEntry() wrote. If there is none, returns the directory's error
/// status and leaves `capability` unchanged.
KELM_ReturnStatus GetDsCapFromQUILM(const PEXAUUID& cluster, uint64_t& capability);

// The next three functions write, read and delete the directory entry that shows how far the cluster has re-encrypted
// its objects. Each cluster has one such entry. The host that coordinates the re-encryption writes it.

void PublishQuilmClusterEncrStateEntry(const std::string& clusterUuid, const QuilmClusterEncrStateEntry& record);
/// Reads the cluster's re-encryption entry. If there is none, returns the directory's error status and leaves the
/// results unchanged.
KELM_ReturnStatus QueryQuilmClusterEncrStateEntry(const std::string& clusterUuid, uint32_t& generation, uint32_t& state,
                                                  std::string& dekId, PEXAUUID& arbitrator);
/// Deletes the cluster's re-encryption entry. It isn't an error if there is none.
void DeleteQuilmClusterEncrStateEntry(const std::string& clusterUuid);

/// Sets `isWitness` to true if a node holds no data, otherwise to false. `node` is the header of the node's NODE entry.
/// Returns the directory's error status if this entry doesn't exist.
KELM_ReturnStatus QueryQuilmNodeEntryForWitnessCheck(const QUILMEntryHeader& node, const PEXAUUID& cluster,
                                                     bool& isWitness);

/// Returns true if this host is the leader of the cluster. Sets `leader` to the leader's node uuid, or leaves it
/// unchanged if the cluster has no leader.
bool IsLocalHostQuilmMaster(const PEXAUUID& cluster, PEXAUUID& leader);
void GetWitnessNodesFromQuilm(std::set<std::string>& nodeUuids);
/// These two functions return true if the host's first cluster has a witness node. They always return the same result.
bool IsInStretchedClusterModeTelvi();
bool IsInStretchedClusterModeVsi();
/// Determines from which sites an object in the host's first cluster can be read. Sets `state` to 1 for this host's
/// site, 2 for the other site, 3 for both sites or 0 for none. Throws PexaCtlException if the object doesn't exist.
void ComputeObjectActiveReadLocality(const std::string& object, uint8_t& state);

/// Throws PexaCtlException if the calling thread runs the cluster directory's callbacks. This thread must not block,
/// because all other callbacks would have to wait for it.
void VerifyIsSafeToBlock();

}  // namespace KelmCtl::Pexa::PexaUtil
