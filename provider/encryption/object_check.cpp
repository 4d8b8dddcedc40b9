/*
 * Compares the encryption bits that the cluster's directory holds for each object with a data key.
 * AreObjectsEncCompliant() walks the status entries of one cluster and stops at the first object
 * that isn't converted; objects with an unhealthy owner or without access need further queries
 * before they are judged. FindNeedForOldKey() searches the same kind of entries for an object that
 * may still depend on a replaced key. A status entry that can't be decoded, or a walk that fails,
 * counts against the change: as not converted in the first case, as a need for the old key in the
 * second.
 */
#include "provider/encryption/object_check.h"

#include <functional>
#include <string_view>

#include "platform/directory/object_configuration.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/clock.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/object_entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

namespace {

// Compared character by character with the profile name in an object's policy. If the two
// differed, inaccessible objects of the file service would make the whole check fail.
constexpr std::string_view kFileServiceProfile = "QUENN_Profile_DO_NOT_MODIFY";
constexpr const char* kCheck = "AreObjectsEncCompliant";
// A mask of two bits. Either of them is enough to treat the object as being deleted, so the values
// 1, 2 and 3 all count.
constexpr std::uint32_t kDeleting = 0x3;

// An object stores only the lowest bit of the generation number. With generation 3, the key's bit
// is 1, so an object with bit 1 matches and one with bit 0 still has the previous key. Generations
// 1 and 3 can't be told apart, which is enough only while no more than two neighbouring
// generations are in use. Whether the object is encrypted at all is left to the callers.
bool IsEncryptedWith(const DataKeyId& key, const ObjectEncryptionState& object) {
    return object.isCompliant == 1 && object.generationBit == (key.dekGenerationId & 1);
}

class ObjectCheck {
public:
    ObjectCheck(const PEXAUUID& cluster, const DataKeyId& key, const Welmo::Service::Logger& logger)
        : _cluster(cluster), _key(key), _logger(logger) {}

    bool Run() const {
        _logger.Log(Welmo::LEVEL_VERBOSE, "%1", kCheck);
        const PexaQuilmUtil::QuilmUtil directory;
        EntryWalk objects(AllEntries(QUILM_TYPE_CONFIG_STATUS, _cluster));
        while (objects.Next()) {
            if (!IsInOrder(*objects)) return false;
        }
        // The loop also ends when the walk breaks off. Without this test, objects that were never
        // looked at would be reported as converted.
        if (const KELM_ReturnStatus status = objects.GetStatus()) {
            _logger.Log(Welmo::LEVEL_ERROR, "Query config_status return bad status %1", status);
            return false;
        }
        _logger.Log(Welmo::LEVEL_INFO, "Objects are converted all without inconsistency.");
        return true;
    }

private:
    using Uuid = FormatUuidLogArg;

    KELM_ReturnStatus Find(std::uint8_t type, const PEXAUUID& object, QuilmFullEntry& entry) const {
        QuilmQuery query = EntryOf(type, object, _cluster);
        return FindFullEntry(query, 0, entry);
    }

    // Judges one object. The owner's health comes first, then the access bit, and the reasons for
    // skipping last, because they matter only for objects that can't be judged by their encryption
    // bits.
    bool IsInOrder(const QUILMEntryHeader& entry) const {
        const Uuid uuid(&entry.uuid);
        const Uuid owner(&entry.owner);
        if (!entry.IsHealthy()) {
            _logger.Log(Welmo::LEVEL_WARNING, "%1 owner not healthy uuid %2 owner %3 start retry", kCheck, uuid, owner);
            // Skipping is considered only after the wait has failed, so even an object of the file
            // service costs the full wait if its owner stays unhealthy.
            if (!QueryOwnerHealthyWithRetry(entry.uuid)) {
                if (IsSkipped(entry.uuid)) return true;
                _logger.Log(Welmo::LEVEL_ERROR, "%1 owner not healthy uuid %2 owner %3", kCheck, uuid, owner);
                return false;
            }
        }
        QuilmPayload<PexaConfigurationPolicyState> record;
        if (const KELM_ReturnStatus status = record.Read(entry)) {
            _logger.Log(Welmo::LEVEL_ERROR, "Could not unmarshall config status entry: %1", KelmStatusToString(status));
            return false;
        }
        // An accessible object is judged by its encryption bits alone. Even if it is being
        // deleted, it has to be converted.
        if (ObjectPolicyState::FromWord(record->state).isAccessible) return IsConverted(uuid, record->state);
        // This needs only the record that was just read, while IsSkipped() has to query the
        // directory again.
        if ((record->deleteState & kDeleting) != 0) {
            _logger.Log(Welmo::LEVEL_INFO, "%1 skip deleted object %2", kCheck, uuid);
            return true;
        }
        if (IsSkipped(entry.uuid)) return true;
        _logger.Log(Welmo::LEVEL_ERROR, "%1 inaccessible object uuid %2", kCheck, uuid);
        return false;
    }

    // An empty key id means that the objects should be unencrypted. They must still be compliant
    // and have the right generation bit: with an empty id and generation 1, a compliant,
    // unencrypted object with bit 1 passes, and with bit 0 it fails.
    bool IsConverted(const Uuid& uuid, std::uint32_t state) const {
        const auto object = ObjectEncryptionState::FromWord(state);
        const std::uint32_t isClusterEncrypted = _key.dekId.empty() ? 0 : 1;
        _logger.Log(Welmo::LEVEL_VERBOSE,
                    "Found objects, uuid: %1, encryptionEnabled: %2, encryptionCompliant: %3, objEncGenNum: %4, "
                    "_dekGenerationId: %5",
                    uuid, object.isEncrypted, object.isCompliant, object.generationBit, _key.dekGenerationId);
        if (IsEncryptedWith(_key, object) && object.isEncrypted == isClusterEncrypted) return true;
        _logger.Log(Welmo::LEVEL_ERROR,
                    "Found incompliant objects, uuid: %1, encryptionCompliant: %2, objEncGenNum: %3, "
                    "_dekGenerationId: %4, isClsEncrypted: %5, objEncEnabled: %6",
                    uuid, object.isCompliant, object.generationBit, _key.dekGenerationId, isClusterEncrypted,
                    object.isEncrypted);
        return false;
    }

    // Asks up to five times and pauses for 1 s after each unhealthy answer, the last one included,
    // so giving up takes 5 s. A vanished entry also ends the wait with true. Any other query error
    // ends it at once with false.
    bool QueryOwnerHealthyWithRetry(const PEXAUUID& object) const {
        constexpr int kTries = 5;
        constexpr std::int64_t kPauseMicros = 1'000'000;
        const Uuid uuid(&object);
        for (int left = kTries; left > 0; --left) {
            // The entry is fetched anew in each round, because the one from the walk can't show
            // that the owner has recovered.
            QuilmFullEntry entry;
            const KELM_ReturnStatus status = Find(QUILM_TYPE_CONFIG_STATUS, object, entry);
            if (status == KELM_NOT_FOUND) {
                _logger.Log(Welmo::LEVEL_INFO, "config_status entry %1 is no longer there", uuid);
                return true;
            }
            if (status != KELM_OK) {
                _logger.Log(Welmo::LEVEL_ERROR, "Query config_status %1 return bad status %2", uuid, status);
                return false;
            }
            if (entry->IsHealthy()) return true;
            _logger.Log(Welmo::LEVEL_WARNING, "%1 owner not healthy uuid %2 owner %3 retry %4",
                        "QueryOwnerHealthyWithRetry", uuid, Uuid(&entry->owner), left);
            // If the sleep is cut short, the owner counts as unhealthy.
            if (!Welmo::Clock::Sleep(kPauseMicros)) return false;
        }
        return false;
    }

    bool IsSkipped(const PEXAUUID& object) const {
        if (!IsSkippableObject(object)) return false;
        _logger.Log(Welmo::LEVEL_INFO, "%1 skip quenn object %2", kCheck, Uuid(&object));
        return true;
    }

    // Decides in a fixed order. If the object has a policy, only its profile name counts, and the
    // ignore flag isn't looked at. The flag and the status entry are consulted only if there is no
    // policy.
    bool IsSkippableObject(const PEXAUUID& object) const {
        const Uuid uuid(&object);
        QuilmFullEntry entry;
        const KELM_ReturnStatus found = Find(QUILM_TYPE_POLICY, object, entry);
        if (found == KELM_OK) {
            QuilmPayload<PexaConfigurationPolicy> policy;
            if (const KELM_ReturnStatus status = policy.Read(*entry)) {
                _logger.Log(Welmo::LEVEL_ERROR, "Could not unmarshall DOBM POLICY entry for %1: %2", uuid,
                            KelmStatusToString(status));
                return false;
            }
            // The null test must come first, because the comparison would otherwise build a string
            // view from a null pointer.
            return policy->gavroProfileName != nullptr && policy->gavroProfileName == kFileServiceProfile;
        }
        _logger.Log(Welmo::LEVEL_WARNING, "Couldn't find DOBM POLICY entry for %1: %2", uuid,
                    KelmStatusToString(found));
        // Only a policy that is definitely absent allows the next steps. After a failed query, the
        // object might have one, so it isn't skipped.
        if (found != KELM_NOT_FOUND) return false;
        if (HasIgnoreForDiskDecomFlag(object)) {
            _logger.Log(Welmo::LEVEL_INFO, "object %1 has DOBM_CONFIG_FLAG_IGNORE_FOR_DISK_DECOM flag", uuid);
            return true;
        }
        // With no policy and no status entry, the object has disappeared since the walk returned
        // it. A failed query isn't proof of that and keeps the object in the check.
        if (Find(QUILM_TYPE_CONFIG_STATUS, object, entry) != KELM_NOT_FOUND) return false;
        _logger.Log(Welmo::LEVEL_INFO, "All absent object %1 has been cleaned up", uuid);
        return true;
    }

    bool HasIgnoreForDiskDecomFlag(const PEXAUUID& object) const {
        // Stays false if the object's configuration can't be found, so an unknown flag doesn't
        // excuse the object.
        bool isIgnored = false;
        const auto readFlag = [&](const QUILMEntryHeader&, const PexaDobmNode& root) {
            isIgnored = (root.configFlags & DOBM_CONFIG_FLAG_IGNORE_FOR_DISK_DECOM) != 0;
            return false;
        };
        const KELM_ReturnStatus status = VisitQuilmObject(object, readFlag, false, _cluster);
        if (status != KELM_OK) {
            _logger.Log(Welmo::LEVEL_WARNING, "Couldn't find DOBM OBJECT entry for %1: %2", Uuid(&object),
                        KelmStatusToString(status));
        }
        return isIgnored;
    }

    const PEXAUUID _cluster;
    // The key and the logger are only referenced, so they must outlive the check. The cluster id
    // is copied, because the caller passes a temporary.
    const DataKeyId& _key;
    const Welmo::Service::Logger& _logger;
};

bool MatchAll(const QUILMEntryHeader&) { return true; }

/// Finds the first entry of this type for which `matches` returns true. Returns KELM_NOT_FOUND if there is none.
KELM_ReturnStatus FindObject(std::uint8_t type, QuilmFullEntry& found,
                             const std::function<bool(const QUILMEntryHeader& entry)>& matches) {
    QuilmQuery query = AllEntries(type);
    for (int next = 0;; next = 1) {
        const KELM_ReturnStatus status = FindFullEntry(query, next, found);
        // `matches` is called only after a successful query, since `found` holds no valid entry
        // otherwise. The end of the entries and an error both leave the loop through the status.
        if (status != KELM_OK || matches(*found)) return status;
    }
}

}  // namespace

bool AreObjectsEncCompliant(const std::string& clusterUuid, const DataKeyId& key,
                            const Welmo::Service::Logger& logger) {
    return ObjectCheck(KelmCtl::Pexa::PexaUtil::ConvertFromPexaUuidStr(clusterUuid), key, logger).Run();
}

std::string FindNeedForOldKey(const DataKeyId& present, const std::string& oldDekId) {
    const std::string need = " still needs the data key " + oldDekId;
    const auto needsIt = [&](const QUILMEntryHeader& entry) {
        QuilmPayload<PexaConfigurationPolicyState> record;
        // An entry that can't be decoded might belong to an object with the old key, so it counts
        // as needing it.
        if (record.Read(entry) != KELM_OK) return true;
        const auto object = ObjectEncryptionState::FromWord(record->state);
        // Without a present key, no object can be encrypted with it. Each encrypted object that
        // isn't being deleted then needs the old key, whatever its generation bit is.
        const bool isUnderPresentKey = !present.dekId.empty() && IsEncryptedWith(present, object);
        return (record->deleteState & kDeleting) == 0 && object.isEncrypted == 1 && !isUnderPresentKey;
    };
    const PexaQuilmUtil::QuilmUtil directory;
    // While another node is taking over an object, the object's state isn't in the directory. Search twice: the second
    // pass finds objects whose takeover ended during the first one.
    for (int pass = 0; pass < 2; ++pass) {
        QuilmFullEntry object;
        KELM_ReturnStatus status = CheckClusterReady({});
        // Each step runs only if the one before had the hoped-for result: the cluster is ready,
        // then no takeover is found, then no object needs the key. For the two searches,
        // KELM_NOT_FOUND is that result, and any other error ends in the message below.
        if (status == KELM_OK) status = FindObject(QUILM_TYPE_DOBM_OWNER_CANDIDATE, object, &MatchAll);
        if (status == KELM_OK) {
            return "Object " + PexaUuidToText(object->uuid) +
                   " is being taken over by another host, and may still need the data key " + oldDekId;
        }
        if (status == KELM_NOT_FOUND) status = FindObject(QUILM_TYPE_CONFIG_STATUS, object, needsIt);
        if (status == KELM_OK) return "Object " + PexaUuidToText(object->uuid) + need;
        if (status != KELM_NOT_FOUND) {
            return "Could not find out from the cluster's directory whether an object" + need + ": " +
                   KelmStatusToString(status);
        }
    }
    return "";
}

}  // namespace Hostsvc
