/*
 * Turns the objects in the host's state into directory entries and passes them to the caller's
 * function. The constructor of the class does all the work: it indexes the places by disk, then
 * writes the entries of one object after the other, and at the end the per-node totals of queued
 * data. The map of present disks decides which copies count as absent, and the index of places
 * supplies fault domains even for disks that are unreachable. Entry types that are added per
 * object also have to appear in IsObjectEntry.
 */
#include "platform/simulated_host/object_entries.h"

#include <algorithm>
#include <map>

#include "platform/directory/entry.h"
#include "platform/directory/object_configuration.h"
#include "platform/directory/payload_codec.h"
#include "platform/directory/policy_text.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/objects.h"

namespace SimulatedHost {

namespace {

constexpr uint32_t kAllPathsDown = 0x20;

// The reason must be in kSyncReasons, because the search result is dereferenced without a check.
// CheckObjects throws for other reasons.
uint32_t GetFlag(const std::string& reason) { return std::ranges::find(kSyncReasons, reason, &SyncReason::name)->flag; }

class ObjectEntries {
public:
    ObjectEntries(const Host& state, const AddEntry& add) : _state(state), _add(add), _present(ListDataDisks(state)) {
        // The places must be complete before the first AddObject call, since DescribeCopy looks
        // them up. std::move is only a cast here, so the key is still read from an intact place.
        for (Place& place : ListPlaces(state)) _places[place.disk] = std::move(place);
        for (const Object& object : state.objects) AddObject(object);
        AddQueues();
    }

private:
    void Add(uint8_t type, const std::string& uuid, const std::string& owner, std::vector<uint8_t> payload) {
        Quilm::Entry& entry = _add(type, uuid, owner, std::move(payload));
        // The flags are cleared after the entry was added, so `_add` has to return a reference to
        // the stored entry, not to a temporary. An owner that isn't in the cluster, such as
        // kNoOwner, counts as not living too.
        if (!IsLivingNode(_state, owner)) entry.header.flags = 0;
    }

    void AddObject(const Object& object) {
        const auto add = [&](uint8_t type, std::vector<uint8_t> payload) {
            Add(type, object.uuid, object.owner, std::move(payload));
        };
        // The candidate entry belongs to the next owner, while the object's other entries belong
        // to the current one. It therefore bypasses the lambda.
        if (!object.nextOwner.empty()) {
            Add(QUILM_TYPE_DOBM_OWNER_CANDIDATE, object.uuid, object.nextOwner,
                MakePayload(QuilmDobmOwnerCandidate{ToUuid(object.nextOwner), 0}));
        }
        add(QUILM_TYPE_DOBM_OBJECT, Configure(object));
        // While the object is moving, its status and policy entries are left out.
        if (object.nextOwner.empty()) {
            add(QUILM_TYPE_CONFIG_STATUS, DescribeStatus(object));
            add(QUILM_TYPE_POLICY,
                object.policy.empty() ? MakePayload(PexaConfigurationPolicy{}) : PolicyFromText(object.policy));
        }
        // Only objects that were given up by their owner get this entry. An object without copies
        // qualifies as well, because none_of is true for an empty list.
        if (object.owner == kNoOwner &&
            std::ranges::none_of(object.copies, [&](const Copy& copy) { return _present.contains(copy.disk); })) {
            add(QUILM_TYPE_DOBM_ALLABSENT, MakePayload(QuilmDobmAllAbsent{}));
        }
        if (!object.name.empty()) {
            // The object is const, so a local copy provides the writable buffer. It must live
            // until MakePayload has returned.
            std::string name = object.name;
            add(QUILM_TYPE_NUVKO_NAME,
                MakePayload(QuilmNuvkoName{name.data(), ToUuid(object.uuid), 0, ToUuid(object.parent)}));
        }
        if (!object.haMetadata.empty()) {
            std::string text = object.haMetadata;
            add(QUILM_TYPE_HA_METADATA, MakePayload(QuilmHAMetadata{text.data()}));
        }
    }

    /// Returns the object's configuration, which is a tree: a root, below it one node for all copies, and below that
    /// one component for each copy.
    std::vector<uint8_t> Configure(const Object& object) const {
        // Parents come before their children. An object with two copies gives four nodes with the
        // depths 0, 1, 2 and 2.
        std::vector<PexaDobmNode> nodes(2);
        nodes[0].uuid = ToUuid(object.uuid);
        nodes[0].referenceValue = 2;
        nodes[0].objectClass = static_cast<uint32_t>(object.objectClass);
        nodes[0].objectVersion = object.version;
        nodes[1].type = DOBM_NODE_COPIES;
        nodes[1].depth = 1;
        for (const Copy& copy : object.copies) nodes.push_back(DescribeCopy(object, copy));
        return MakeConfigurationPayload(nodes);
    }

    PexaDobmNode DescribeCopy(const Object& object, const Copy& copy) const {
        PexaDobmNode node{};
        node.depth = 2;
        node.type = DOBM_NODE_COMPONENT;
        node.uuid = ToUuid(MakeUuid(object.uuid + copy.disk));
        node.diskUuid = ToUuid(copy.disk);
        // A disk whose node has left the cluster has no place. The component then keeps the empty
        // fault domain.
        if (const auto place = _places.find(copy.disk); place != _places.end()) {
            node.faultDomainId = ToUuid(place->second.faultDomainId);
        }
        node.state = DOBM_COMPONENT_ACTIVE;
        if (copy.bytesToSync != 0) {
            // A queued copy stays active here, although it has bytes to synchronize. Suspended
            // copies count as syncing and are marked separately below.
            if (copy.status != "queued") node.state = DOBM_COMPONENT_SYNCING;
            node.bytesToSync = copy.bytesToSync;
            node.componentFlags = GetFlag(copy.reason);
            node.suspended.values[0] = copy.status == "suspended" ? 1 : 0;
            node.marker = 1;
            // The check of the rate prevents a division by zero. The cast rounds down: 1000 bytes
            // at a rate of 300 give 3.
            if (copy.status == "active" && _state.resyncRate != 0) {
                node.recoveryETA = static_cast<uint32_t>(copy.bytesToSync / _state.resyncRate);
            }
        }
        // This must come last, because absence overrides the active and syncing states. The number
        // of missing bytes is kept.
        if (!_present.contains(copy.disk)) node.state = DOBM_COMPONENT_ABSENT;
        return node;
    }

    std::vector<uint8_t> DescribeStatus(const Object& object) const {
        const auto serves = [&](const Copy& copy) { return IsUsable(copy, _present); };
        uint32_t state = kAllPathsDown;
        // The value is 7 if all copies are usable, 3 if the object is accessible but some copy
        // isn't usable, and kAllPathsDown otherwise.
        if (IsAccessible(_state, object, _present)) state = std::ranges::all_of(object.copies, serves) ? 7 : 3;
        PexaConfigurationPolicyState status{};
        status.state = state | GetEncryptionBits(_state, object);
        status.objectVersion = object.version;
        status.objectClass = static_cast<uint32_t>(object.objectClass);
        status.addressSpace = object.size;
        status.statePresent = status.objectVersionPresent = status.objectClassPresent = status.addressSpacePresent = 1;
        if (!object.locality.empty()) {
            status.readLocalityFdId = ToUuid(GetFaultDomainId({.faultDomain = object.locality}));
            status.readLocalityFdIdPresent = 1;
        }
        return MakePayload(status);
    }

    /// Adds an entry for each node that has queued copies. The entry contains the amount of queued data for each
    /// reason.
    void AddQueues() {
        // The outer key is the node's uuid, the inner key the flag of the reason. Two copies
        // queued for repair on one node, with 1 GB and 2 GB to synchronize, become one element
        // with 2 objects and 3 GB.
        std::map<std::string, std::map<uint32_t, SlackSpaceResyncBytesPerIntent>> queues;
        for (const Object& object : _state.objects) {
            for (const Copy& copy : object.copies) {
                const auto disk = _present.find(copy.disk);
                if (copy.bytesToSync == 0 || copy.status != "queued" || disk == _present.end()) continue;
                SlackSpaceResyncBytesPerIntent& queue = queues[disk->second][GetFlag(copy.reason)];
                queue.intent = GetFlag(copy.reason);
                ++queue.objectsToSync;
                queue.bytesToSync += copy.bytesToSync;
            }
        }
        for (const auto& [node, byReason] : queues) {
            QuilmSlackSpaceResyncBytes bytes{};
            // There is at most one element for each flag in kSyncReasons, so `entries` needs room
            // for as many elements as that table has.
            for (const auto& [flag, queue] : byReason) bytes.entries[bytes.numEntries++] = queue;
            Add(QUILM_TYPE_SLACK_SPACE_RESYNC_BYTES, node, node, MakePayload(bytes));
        }
    }

    const Host& _state;
    const AddEntry& _add;
    // Maps the storage uuid of each present disk to the uuid of its node.
    const DataDisks _present;
    std::map<std::string, Place> _places;
};

}  // namespace

// The temporary lives only for this statement, so its references to the arguments can't dangle.
void AddObjectEntries(const Host& state, const AddEntry& add) { ObjectEntries(state, add); }

// The totals of queued data aren't included, because they belong to a node and don't move with an
// object.
bool IsObjectEntry(uint8_t type) {
    switch (type) {
        case QUILM_TYPE_DOBM_OWNER_CANDIDATE:
        case QUILM_TYPE_DOBM_OBJECT:
        case QUILM_TYPE_CONFIG_STATUS:
        case QUILM_TYPE_POLICY:
        case QUILM_TYPE_NUVKO_NAME:
        case QUILM_TYPE_HA_METADATA:
        case QUILM_TYPE_DOBM_ALLABSENT:
            return true;
        default:
            return false;
    }
}

}  // namespace SimulatedHost
