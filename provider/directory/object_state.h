// What the directory says of an object: whether its data can be reached, and who answers for it.
#pragma once

#include <cstdint>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"
#include "platform/runtime/log.h"
#include "provider/directory/entries.h"

/// All false: nobody can tell.
struct ObjectPolicyState {
    bool isDeleted = false;
    bool isCompliant = false;
    bool isAccessible = false;
    bool isApd = false;  // all paths to it are down
    bool isPdl = false;  // its devices are lost for good

    /// By the word that its CONFIG_STATUS entry has.
    static ObjectPolicyState FromWord(uint32_t state);
    bool CanBeReached() const { return isAccessible && !isApd && !isPdl; }
    bool operator==(const ObjectPolicyState&) const = default;
};

/// What the same word says of the object's encryption, each 0 or 1.
struct ObjectEncryptionState {
    uint32_t generationBit = 0;  // the lowest of its data key's generation
    uint32_t isCompliant = 0;
    uint32_t isEncrypted = 0;

    static ObjectEncryptionState FromWord(uint32_t state);
};

/// KELM_NOT_READY: for now, entries of the cluster may be missing that aren't deleted. Zero: the host's first cluster.
/// `ifUnknown` is the answer for a cluster that the host isn't in, and has no entries of.
KELM_ReturnStatus CheckClusterReady(const PEXAUUID& cluster, KELM_ReturnStatus ifUnknown = KELM_NOT_READY);

/// The object's CONFIG_STATUS entry in one cluster; zero: the host's first. KELM_ALREADY_IN_PROGRESS: it has none while
/// another node takes it over. KELM_NOT_FOUND: the object is gone, and not just the cluster.
KELM_ReturnStatus FindConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster, QuilmFullEntry& entry);

/// False for an object of the host's first cluster that is gone, or is known to be out of reach. True also while nobody
/// can tell: when its owner has died, or the directory doesn't answer. Between two owners its last state still holds.
bool MayBeReached(const PEXAUUID& object);

/// Whether another node takes the object of the host's first cluster over. After a failure nobody can tell.
KELM_ReturnStatus IsObjectOwnerTransferring(const PEXAUUID& object, bool& isTransferring);

/// Of an object of the host's first cluster. Throws nothing; what it can't read is logged.
ObjectPolicyState GetObjectPolicyState(const PEXAUUID& object, const Welmo::Service::Logger& logger);
