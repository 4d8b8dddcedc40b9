// The objects of the host's first cluster: where their copies lie, who owns them, and what becomes of both when disks
// and nodes come and go. Functions without side effects beyond the state they are given.
#pragma once

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// Throws PexaCtlException.
void CheckObjects(const Host& state);

/// Why copies sync, and the bit that says so in a component's flags.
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

/// A disk that can have data, whether it can be reached now or not.
struct Place {
    std::string disk;  // storage uuid
    std::string name;
    std::string node;
    std::string nodeName;
    std::string faultDomainId;
};
/// The capacity disks of all data nodes, this host's first.
std::vector<Place> ListPlaces(const Host& state);

bool IsLivingNode(const Host& state, const std::string& node);

/// The one of this name, or the end.
template <class Namespaces>
auto FindNamespace(Namespaces& namespaces, const std::string& datastore, const std::string& name) {
    return std::ranges::find_if(
        namespaces, [&](const Namespace& known) { return known.datastore == datastore && known.name == name; });
}

/// The owner of an object that no node answers for. None takes it over by itself.
inline constexpr const char* kNobody = "00000000-0000-0000-0000-000000000000";

/// It takes over data now: another copy serves.
bool IsSyncing(const Host& state, const Object& object, const Copy& copy, const DataDisks& disks);
/// The disks on which copies take over data now, by storage uuid.
std::set<std::string> ListSyncingDisks(const Host& state);

/// After each change of the state. A new object gets an owner, one whose owner has died or gone is told to move, and
/// copies that are absent while another one serves lack all their data from now on.
void FollowObjects(Host& state);

// Changes. They throw PexaCtlException, and the state is then to be dropped.

/// `on` names disks or nodes, with blanks; without it the copies lie on two nodes, if possible. The present data key
/// counts for the object.
void AddObject(Host& state, Object object, const std::string& on);
const Object& GetObject(const Host& state, const std::string& uuid);
Object& GetObject(Host& state, const std::string& uuid);
void RemoveObject(Host& state, const std::string& uuid);
/// The copy on this disk, or on a disk of this node.
Copy& GetCopy(const Host& state, Object& object, const std::string& on);
/// Tells the object to move to this node, by name or uuid. For kNobody it is left at once.
void MoveObject(const Host& state, Object& object, const std::string& node);

}  // namespace SimulatedHost
