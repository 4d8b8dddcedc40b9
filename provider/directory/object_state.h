// Reads the states of storage objects from the cluster directory: whether their data is accessible and compliant with
// the policy, whether it is encrypted, and whether the owner is changing.
#pragma once

#include <cstdint>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"
#include "platform/runtime/log.h"
#include "provider/directory/entries.h"

/// The state of a storage object. All fields are false if the state is unknown.
struct ObjectPolicyState {
    bool isDeleted = false;
    bool isCompliant = false;
    bool isAccessible = false;
    bool isApd = false;  // all paths to the object's devices are down
    bool isPdl = false;  // the object's devices are permanently lost

    /// Decodes the state in the object's CONFIG_STATUS entry.
    static ObjectPolicyState FromWord(uint32_t state);
    bool CanBeReached() const { return isAccessible && !isApd && !isPdl; }
    bool operator==(const ObjectPolicyState&) const = default;
};

/// The encryption state of a storage object. Each field is 0 or 1.
struct ObjectEncryptionState {
    uint32_t generationBit = 0;  // the lowest bit of the data key's generation
    uint32_t isCompliant = 0;
    uint32_t isEncrypted = 0;

    /// Decodes the state in the object's CONFIG_STATUS entry, which also contains the encryption state.
    static ObjectEncryptionState FromWord(uint32_t state);
};

/// Returns KELM_OK if the cluster's directory is ready, and KELM_NOT_READY while it is still loading. During that time,
/// an entry that isn't found may still exist. Also returns KELM_NOT_READY if the directory client can't be opened.
/// Returns `ifUnknown` if the directory doesn't know the cluster, because the host isn't in it. Throws no exceptions.
///
/// A zero `cluster` means the host's first cluster, and `ifUnknown` has no effect then. If the host is in no cluster,
/// returns KELM_SHUTTING_DOWN without calling the directory.
KELM_ReturnStatus CheckClusterReady(const PEXAUUID& cluster, KELM_ReturnStatus ifUnknown = KELM_NOT_READY);

/// Reads the object's CONFIG_STATUS entry in one cluster. A zero `cluster` means the host's first cluster. Returns
/// KELM_ALREADY_IN_PROGRESS if there is no entry because another node is taking over the object. Returns KELM_NOT_FOUND
/// only if the object was deleted.
KELM_ReturnStatus FindConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster, QuilmFullEntry& entry);

/// Returns false if an object in the host's first cluster was deleted, or is known to be inaccessible. Returns true if
/// its state is unknown, for example because its owner has died or the directory doesn't respond. If the object has no
/// owner at the moment, its last known state is used.
bool MayBeReached(const PEXAUUID& object);

/// Sets `isTransferring` to true if another node is taking over the object in the host's first cluster, otherwise to
/// false. Ignore `isTransferring` unless the function returns KELM_OK.
KELM_ReturnStatus IsObjectOwnerTransferring(const PEXAUUID& object, bool& isTransferring);

/// Returns the state of an object in the host's first cluster. Logs failures, and throws no exceptions.
ObjectPolicyState GetObjectPolicyState(const PEXAUUID& object, const Welmo::Service::Logger& logger);
