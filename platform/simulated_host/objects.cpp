/*
 * Keeps track of where the copies of each object are and which node owns it. ListPlaces is the
 * common basis: it turns the cluster's nodes into a flat list of disks, which is used to place
 * copies, to find them by name and to choose a first owner. Changes happen in two stages:
 * AddObject and MoveObject only record what is wanted, and UpdateObjects then assigns missing
 * owners, replaces dead ones and numbers the moves. It therefore has to run after such changes,
 * and again whenever disks or nodes come or go.
 */
#include "platform/simulated_host/objects.h"

#include <algorithm>
#include <sstream>

#include "platform/directory/pexa_uuid.h"
#include "platform/directory/policy_text.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/evacuation.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;

namespace {

void AddPlaces(const Host& state, const Node& node, std::vector<Place>& places) {
    const auto add = [&](const Disk& disk) {
        places.push_back({disk.storageUuid, disk.name, node.uuid, node.name, GetFaultDomainId(node)});
    };
    // Disks of other nodes come from ListDisks, where every disk that isn't an SSD counts as a
    // capacity disk. For this host, the real disk list decides: a disk must be claimed and must
    // not serve as a cache.
    if (node.uuid != state.nodeUuid) {
        for (const Disk& disk : ListDisks(node)) {
            if (!disk.ssd) add(disk);
        }
        return;
    }
    for (const Disk& disk : state.disks) {
        if (disk.IsClaimed() && !IsCacheDisk(state, disk)) add(disk);
    }
}

/// Returns true if `name` is the name or uuid of the disk or of its node.
bool IsCalled(const Place& place, const std::string& name) {
    return name == place.name || name == place.disk || name == place.nodeName || name == place.node;
}

bool HasCopyOn(const Object& object, const Place& place) {
    return std::ranges::find(object.copies, place.disk, &Copy::disk) != object.copies.end();
}

/// Places an object for which no disks or nodes were requested. Returns copies on two different nodes, or fewer if not
/// enough nodes are available.
std::vector<Copy> PlaceCopies(const Host& state, const std::vector<Place>& places) {
    const DataDisks present = ListDataDisks(state);
    std::vector<Copy> copies;
    std::string node;
    for (const Place& place : places) {
        // Comparing with the last chosen node is enough, because the places are grouped by node
        // and there are at most two copies. With two disks on node a and one on node b, the second
        // disk of a is skipped and b gets the other copy.
        if (copies.size() == 2 || place.node == node || !present.contains(place.disk)) continue;
        copies.push_back({.disk = place.disk});
        node = place.node;
    }
    return copies;
}

/// Returns the uuid of the node with this name or uuid. Throws PexaCtlException if there is no such node.
std::string FindNode(const Host& state, const std::string& name) {
    const Cluster* cluster = GetFirstCluster(state);
    if (cluster != nullptr) {
        for (const Node& node : cluster->nodes) {
            // The name is taken from the described node, not from the cluster's own list. If
            // several nodes match, the first one wins.
            if (node.uuid == name || Describe(state, node).name == name) return node.uuid;
        }
    }
    throw PexaCtlException("There is no node with the name or uuid " + name);
}

// Chooses the node of the first copy, or this host if there are no copies or the disk is unknown.
// The places include unreachable disks, so the result can be a dead node. UpdateObjects then looks
// for a next owner in the same pass.
std::string GetFirstOwner(const Host& state, const Object& object, const std::vector<Place>& places) {
    if (object.copies.empty()) return state.nodeUuid;
    const auto place = std::ranges::find(places, object.copies.front().disk, &Place::disk);
    return place != places.end() ? place->node : state.nodeUuid;
}

/// Returns a living node that has a copy of the object, preferably a complete one. Returns an empty string if there is
/// no such node.
std::string FindNextOwner(const Host& state, const Object& object, const DataDisks& present) {
    std::string owner;
    for (const Copy& copy : object.copies) {
        const auto disk = present.find(copy.disk);
        if (disk == present.end() || !IsLivingNode(state, disk->second)) continue;
        // A complete copy ends the search at once. Among incomplete copies the last one wins,
        // since each overwrites the one before.
        if (copy.bytesToSync == 0) return disk->second;
        owner = disk->second;
    }
    return owner;
}

}  // namespace

void CheckObjects(const Host& state) {
    std::set<std::string> uuids;
    for (const Object& object : state.objects) {
        if (!uuids.insert(object.uuid).second) throw PexaCtlException("Two objects have the uuid " + object.uuid);
        std::set<std::string> disks;
        try {
            // An empty policy is allowed. Errors of the parser are rethrown with the object's
            // uuid, so that the message tells which object is wrong.
            for (const std::string* policy : {&object.policy, &object.current}) {
                if (!policy->empty()) PolicyFromText(*policy);
            }
        } catch (const Welmo::Exception& e) {
            throw PexaCtlException("The policy of object " + object.uuid + " is invalid: " + e.what());
        }
        for (const Copy& copy : object.copies) {
            if (!disks.insert(copy.disk).second) {
                throw PexaCtlException("Object " + object.uuid + " has two copies on one disk");
            }
            // The reason is checked even if the copy has nothing to synchronize, so each copy
            // needs a known one. The directory entries rely on this when they look up the flag.
            if (std::ranges::find(kSyncReasons, copy.reason, &SyncReason::name) == std::end(kSyncReasons)) {
                throw PexaCtlException("Unknown reason for resynchronization: " + copy.reason);
            }
            if (copy.status != "active" && copy.status != "suspended" && copy.status != "queued") {
                throw PexaCtlException("Unknown status of a copy: " + copy.status);
            }
        }
    }
}

std::vector<Place> ListPlaces(const Host& state) {
    std::vector<Place> places;
    const Cluster* cluster = GetFirstCluster(state);
    if (cluster == nullptr) return places;
    std::vector<Node> nodes;
    for (const Node& node : cluster->nodes) {
        if (node.type == DATA_NODE) nodes.push_back(Describe(state, node));
    }
    const auto self = std::ranges::find(nodes, state.nodeUuid, &Node::uuid);
    // Moves this host to the front and keeps the order of the others: a, b, self, c becomes self,
    // a, b, c. If this host isn't a data node, its disks aren't listed.
    if (self != nodes.end()) std::rotate(nodes.begin(), self, self + 1);
    for (const Node& node : nodes) AddPlaces(state, node, places);
    return places;
}

// An unknown uuid counts as not living, just like a dead node. UpdateObjects relies on this when
// it passes an empty next owner.
bool IsLivingNode(const Host& state, const std::string& node) {
    const Cluster* cluster = GetFirstCluster(state);
    if (cluster == nullptr) return false;
    const auto found = std::ranges::find(cluster->nodes, node, &Node::uuid);
    return found != cluster->nodes.end() && found->alive;
}

bool IsSyncing(const Host& state, const Object& object, const Copy& copy, const DataDisks& disks) {
    return copy.bytesToSync != 0 && copy.status == "active" && disks.contains(copy.disk) &&
           IsAccessible(state, object, disks);
}

std::set<std::string> ListSyncingDisks(const Host& state) {
    std::set<std::string> disks;
    const DataDisks present = ListDataDisks(state);
    for (const Object& object : state.objects) {
        for (const Copy& copy : object.copies) {
            if (IsSyncing(state, object, copy, present)) disks.insert(copy.disk);
        }
    }
    return disks;
}

void UpdateObjects(Host& state) {
    if (state.objects.empty() || GetFirstCluster(state) == nullptr) return;
    const DataDisks present = ListDataDisks(state);
    const std::vector<Place> places = ListPlaces(state);
    // All objects that start to move in the same call share one number. If moveCount is 4, two
    // such objects both get 5, and the next call that starts a move uses 6.
    const uint64_t nextMove = state.moveCount + 1;
    for (Object& object : state.objects) {
        // While an object is inaccessible, its counts stay as they are. A copy that was complete
        // when the last disk disappeared is thus still complete when its disk returns.
        if (IsAccessible(state, object, present)) {
            for (Copy& copy : object.copies) {
                // Each call resets an absent copy to the full size, so earlier progress is lost.
                if (!present.contains(copy.disk)) copy.bytesToSync = object.size;
            }
        }
        if (object.owner.empty()) object.owner = GetFirstOwner(state, object, places);
        // A dead candidate must be dropped before the next check, so that a replacement can be
        // chosen in the same call.
        if (!IsLivingNode(state, object.nextOwner)) {
            object.nextOwner.clear();
            object.move = 0;
        }
        // If no living node has a copy, the next owner stays empty and the search is repeated in
        // the next call.
        if (object.nextOwner.empty() && object.owner != kNoOwner && !IsLivingNode(state, object.owner)) {
            object.nextOwner = FindNextOwner(state, object, present);
        }
        // A move that is already numbered keeps its number. MoveObject sets it to 0, so that a
        // requested move gets a new one here.
        if (!object.nextOwner.empty() && object.move == 0) object.move = state.moveCount = nextMove;
    }
}

void AddObject(Host& state, Object object, const std::string& on) {
    PEXAUUID uuid;
    if (!PexaUuidFromText(object.uuid, uuid)) throw PexaCtlException("Invalid object uuid: " + object.uuid);
    // The uuid is brought into its standard form before the search for duplicates, which compares
    // plain text.
    object.uuid = PexaUuidToText(uuid);
    if (std::ranges::find(state.objects, object.uuid, &Object::uuid) != state.objects.end()) {
        throw PexaCtlException("There is already an object with the uuid " + object.uuid);
    }
    const std::vector<Place> places = ListPlaces(state);
    std::istringstream names(on);
    for (std::string name; names >> name;) {
        // Disks that already have a copy are skipped, so a node can be named repeatedly: "b b"
        // uses two disks of node b, and throws if it has only one.
        const auto place = std::ranges::find_if(
            places, [&](const Place& known) { return IsCalled(known, name) && !HasCopyOn(object, known); });
        if (place == places.end()) throw PexaCtlException("There is no disk for another copy of the object on " + name);
        object.copies.push_back({.disk = place->disk});
    }
    if (object.copies.empty()) object.copies = PlaceCopies(state, places);
    // The key and its generation are set together. An object that comes with a key keeps its own
    // generation.
    if (object.dekId.empty()) {
        object.dekId = state.encryption.dekId;
        object.generation = state.encryption.dekGenerationId;
    }
    // An empty owner is left for UpdateObjects to fill in, and kNoOwner stays because it isn't the
    // uuid of a node.
    if (!object.owner.empty() && object.owner != kNoOwner) object.owner = FindNode(state, object.owner);
    state.objects.push_back(std::move(object));
}

const Object& GetObject(const Host& state, const std::string& uuid) {
    const auto found = std::ranges::find(state.objects, uuid, &Object::uuid);
    if (found == state.objects.end()) throw PexaCtlException("There is no object with the uuid " + uuid);
    return *found;
}
Object& GetObject(Host& state, const std::string& uuid) {
    // std::as_const selects the const overload; without it, this function would call itself
    // forever. Casting the const away is allowed because the state itself isn't const.
    return const_cast<Object&>(GetObject(std::as_const(state), uuid));
}

void RemoveObject(Host& state, const std::string& uuid) {
    // The copy is needed because `uuid` may refer to the string inside the object that is about to
    // be erased. The lookup also throws if there is no such object.
    const std::string known = GetObject(state, uuid).uuid;
    std::erase_if(state.objects, [&](const Object& object) { return object.uuid == known; });
}

Copy& GetCopy(const Host& state, Object& object, const std::string& on) {
    // The order of the places decides, not that of the copies. If a node has two copies, its first
    // listed disk wins. A copy on a disk that isn't listed can't be found.
    for (const Place& place : ListPlaces(state)) {
        const auto copy = std::ranges::find(object.copies, place.disk, &Copy::disk);
        if (copy != object.copies.end() && IsCalled(place, on)) return *copy;
    }
    throw PexaCtlException("The object has no copy on " + on);
}

void MoveObject(const Host& state, Object& object, const std::string& node) {
    object.move = 0;
    if (node == kNoOwner) {
        object.owner = kNoOwner;
        return object.nextOwner.clear();
    }
    // The node may be dead, in which case the next UpdateObjects call drops it again.
    object.nextOwner = FindNode(state, node);
    // Moving an object to its current owner cancels a move that is in progress.
    if (object.nextOwner == object.owner) object.nextOwner.clear();
}

}  // namespace SimulatedHost
