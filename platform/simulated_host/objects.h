// The storage objects of the host's first cluster: on which disks their copies are, and which nodes own them. The
// functions change only the state that they are given.
#pragma once

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// Throws PexaCtlException if the objects are inconsistent.
void CheckObjects(const Host& state);

/// A reason for resynchronizing a copy, and its flag in the object's directory entry.
struct SyncReason {
    const char* name;
    uint32_t flag;
};
inline constexpr SyncReason kSyncReasons[] = {
    {"repair", 0x00010000},         {"evacuate", 0x00020000},
    {"rebalance", 0x00040000},      {"reconfigure", 0x00100000},
    {"stale", 0x01000000},          {"merge_concat", 0x04000000},
    {"dying_evacuate", 0x00200000}, {"object_format_change", 0x40000000},
};

/// A disk that can contain copies of objects, even if it is unreachable now.
struct Place {
    std::string disk;  // the disk's storage uuid
    std::string name;
    std::string node;
    std::string nodeName;
    std::string faultDomainId;
};
/// Returns the capacity disks of all data nodes in the host's first cluster, beginning with this host's disks.
std::vector<Place> ListPlaces(const Host& state);

bool IsLivingNode(const Host& state, const std::string& node);

/// Returns an iterator to the namespace with this name in the datastore, or the end iterator if there is none.
template <class Namespaces>
auto FindNamespace(Namespaces& namespaces, const std::string& datastore, const std::string& name) {
    return std::ranges::find_if(
        namespaces, [&](const Namespace& known) { return known.datastore == datastore && known.name == name; });
}

/// The value of `Object::owner` if no node owns the object. No node takes over such an object automatically.
inline constexpr const char* kNoOwner = "00000000-0000-0000-0000-000000000000";

/// Returns true if the copy is being resynchronized now. This is only possible while another copy is complete.
bool IsSyncing(const Host& state, const Object& object, const Copy& copy, const DataDisks& disks);
/// Returns the storage uuids of the disks that have a copy which is being resynchronized now.
std::set<std::string> ListSyncingDisks(const Host& state);

/// Updates the objects after a change of the state. New objects get an owner. If an object's owner has died or left the
/// cluster, the object starts to move to another node. If an object can be used, its unreachable copies are marked to
/// be resynchronized completely.
void UpdateObjects(Host& state);

// The next functions can throw PexaCtlException. If one does, the state may be partly changed, so discard it.

/// Adds an object. `on` lists the disks or nodes for its copies, separated by spaces. If `on` is empty, the copies are
/// placed on two nodes, if possible. If the object has no data key, it gets the current one.
void AddObject(Host& state, Object object, const std::string& on);
const Object& GetObject(const Host& state, const std::string& uuid);
Object& GetObject(Host& state, const std::string& uuid);
void RemoveObject(Host& state, const std::string& uuid);
/// Returns the object's copy on the disk or node with this name or uuid.
Copy& GetCopy(const Host& state, Object& object, const std::string& on);
/// Starts to move the object to the node with this name or uuid. If `node` is kNoOwner, the object loses its owner
/// immediately.
void MoveObject(const Host& state, Object& object, const std::string& node);

}  // namespace SimulatedHost
