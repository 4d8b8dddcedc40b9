/*
 * Turns entries of the cluster directory into the states of storage objects. FindConfigStatus() is
 * the common base: it combines the lookup of an object's state, the search for a node that is
 * taking the object over, and CheckClusterReady(), so that a missing entry counts as a deletion
 * only if the directory is ready. MayBeReached() and GetObjectPolicyState() then decode the entry,
 * but they differ if the state is unknown: the first returns true, the second leaves the fields
 * false.
 */
#include "provider/directory/object_state.h"

#include "platform/directory/quilm.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace {

// Looks only for the header, because the existence of the entry is the whole answer.
KELM_ReturnStatus FindOwnerCandidate(const PEXAUUID& object, const PEXAUUID& cluster) {
    return HeaderWalk(EntryOf(QUILM_TYPE_DOBM_OWNER_CANDIDATE, object, cluster)).Find();
}

}  // namespace

ObjectPolicyState ObjectPolicyState::FromWord(uint32_t state) {
    constexpr uint32_t kServing = 0x1 | 0x2;
    constexpr uint32_t kAllPathsDown = 0x20;
    constexpr uint32_t kPermanentDeviceLoss = 0x40;
    constexpr uint32_t kIrrelevant = 0x80 | 0x10000;
    constexpr uint32_t kCompliant = 0x7;
    // For example, 0x87 without the irrelevant bits is 0x7, so it is compliant. 0x27 has both
    // serving bits, so it is accessible, but the extra 0x20 makes it noncompliant and sets isApd.
    return {.isCompliant = (state & ~kIrrelevant) == kCompliant,
            .isAccessible = (state & kServing) == kServing,
            .isApd = (state & kAllPathsDown) != 0,
            .isPdl = (state & kPermanentDeviceLoss) != 0};
}

ObjectEncryptionState ObjectEncryptionState::FromWord(uint32_t state) {
    // For example, 0x600 has bits 9 and 10 but not bit 8, so the fields become 0, 1 and 1.
    return {.generationBit = state >> 8 & 1, .isCompliant = state >> 9 & 1, .isEncrypted = state >> 10 & 1};
}

KELM_ReturnStatus CheckClusterReady(const PEXAUUID& given, KELM_ReturnStatus ifUnknown) {
    PEXAUUID cluster = given;
    if (cluster.IsZero()) {
        // Leaves before the directory client is opened, so that a host without a cluster makes no
        // directory calls.
        if (const KELM_ReturnStatus status = FindFirstCluster(cluster)) return status;
        ifUnknown = KELM_NOT_READY;  // the host is in this cluster, so the directory doesn't know the cluster yet
    }
    try {
        const PexaQuilmUtil::QuilmUtil directory;  // opens the directory client, and logs a failure
    } catch (const std::exception&) {
        return KELM_NOT_READY;
    }
    uint32_t word = 0;
    const KELM_ReturnStatus status = QUILM_GetStatusForCluster(&cluster, &word);
    if (status != KELM_OK) return status == KELM_NOT_FOUND ? ifUnknown : status;
    return (word & kQuilmClusterReady) == kQuilmClusterReady ? KELM_OK : KELM_NOT_READY;
}

KELM_ReturnStatus FindConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster, QuilmFullEntry& entry) {
    KELM_ReturnStatus ready = KELM_OK;
    // The new owner may write the entry between the two lookups, or the directory may finish loading. In these cases
    // the second attempt finds the entry.
    for (int attempt = 0; attempt < 2; ++attempt) {
        QuilmQuery query = EntryOf(QUILM_TYPE_CONFIG_STATUS, object, cluster);
        KELM_ReturnStatus status = FindFullEntry(query, 0, entry);
        if (status != KELM_NOT_FOUND) return status;
        status = FindOwnerCandidate(object, cluster);
        if (status != KELM_NOT_FOUND) return status == KELM_OK ? KELM_ALREADY_IN_PROGRESS : status;
        // The check follows the lookups, because a restart of the directory in between could make
        // an existing entry look deleted. A failure of the first check is kept, so KELM_NOT_FOUND
        // takes two misses with a successful check after each.
        if (ready == KELM_OK) ready = CheckClusterReady(cluster);
    }
    return ready == KELM_OK ? KELM_NOT_FOUND : ready;
}

bool MayBeReached(const PEXAUUID& object) {
    QuilmFullEntry entry;
    const KELM_ReturnStatus status = FindConfigStatus(object, {}, entry);
    if (status != KELM_OK) return status != KELM_NOT_FOUND;
    if (!entry->IsHealthy() && !entry->owner.IsZero()) return true;  // the owner has just died
    QuilmPayload<PexaConfigurationPolicyState> record;
    // An unreadable record leaves the state unknown, which counts as reachable. A word of 0x27
    // gives false, because isApd outweighs isAccessible.
    return record.Read(*entry) != KELM_OK || ObjectPolicyState::FromWord(record->state).CanBeReached();
}

KELM_ReturnStatus IsObjectOwnerTransferring(const PEXAUUID& object, bool& isTransferring) {
    const KELM_ReturnStatus status = FindOwnerCandidate(object, {});
    isTransferring = status == KELM_OK;
    // Finding no candidate is a valid answer, not a failure.
    return status == KELM_NOT_FOUND ? KELM_OK : status;
}

ObjectPolicyState GetObjectPolicyState(const PEXAUUID& object, const Welmo::Service::Logger& logger) {
    QuilmFullEntry entry;
    const KELM_ReturnStatus found = FindConfigStatus(object, {}, entry);
    ObjectPolicyState state;
    if (found == KELM_ALREADY_IN_PROGRESS) {
        logger.Log(Welmo::LEVEL_INFO, "Object %1 DOBM owner transfer in progress.", FormatUuidLogArg(&object));
        // There is no entry to decode until the new owner has written one, so the object is
        // reported as usable in the meantime.
        state.isAccessible = state.isCompliant = true;
    } else if (found != KELM_OK) {
        logger.Log(Welmo::LEVEL_WARNING, "Object %1 not found in QUILM with error %2", FormatUuidLogArg(&object),
                   KelmStatusToString(found));
        // Only KELM_NOT_FOUND means a deletion. After other errors the object may still exist, so
        // its state stays unknown.
        if (found != KELM_NOT_FOUND) return {};
        logger.Log(Welmo::LEVEL_INFO, "Object %1 deleted.", FormatUuidLogArg(&object));
        return {.isDeleted = true, .isApd = true, .isPdl = true};
    } else if (!entry->IsHealthy()) {
        logger.Log(Welmo::LEVEL_WARNING, "Object %1 owner is not healthy", FormatUuidLogArg(&object));
        return {};
    } else {
        QuilmPayload<PexaConfigurationPolicyState> record;
        if (const KELM_ReturnStatus status = record.Read(*entry)) {
            logger.Log(Welmo::LEVEL_WARNING, "Get policy state for object %1 failed with error %2",
                       FormatUuidLogArg(&object), KelmStatusToString(status));
            return {};
        }
        state = ObjectPolicyState::FromWord(record->state);
    }
    logger.Log(Welmo::LEVEL_VERBOSE, "Object UUID: %1, compliant: %2, accessible: %3, deleted: %4, apd: %5, pdl: %6",
               FormatUuidLogArg(&object), state.isCompliant, state.isAccessible, state.isDeleted, state.isApd,
               state.isPdl);
    return state;
}
