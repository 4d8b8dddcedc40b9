// Plans how the data on some of this host's disks, or on the whole host, is evacuated to other disks of the cluster.
#pragma once

#include <boost/json/object.hpp>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// Maps the storage uuids of disks to the uuids of their nodes.
using DataDisks = std::map<std::string, std::string>;
/// Returns the disks on which objects can have data now: the mounted capacity disks of all data nodes that are alive
/// and not in maintenance mode.
DataDisks ListDataDisks(const Host& state);

/// Returns true if the copy is on one of these disks and isn't missing any data.
bool IsUsable(const Copy& copy, const DataDisks& disks);
/// Returns true if the object can be read. This needs a usable copy on one of these disks, and the object's data key.
bool IsAccessible(const Host& state, const Object& object, const DataDisks& disks);

/// Tells which data to evacuate. The values are also used as `decomJobType` in directory entries.
enum class EvacuationMode : uint32_t { NoAction, EnsureAccessibility, EvacuateAllData };

/// Tells which objects an evacuation moves, what happens to the others, and whether the evacuation is possible.
struct EvacuationPlan {
    std::vector<Object> moved;  // the objects that move, with their new copies
    uint64_t bytes = 0;         // total size of the copies that move
    // The uuids of the objects that are inaccessible after the evacuation, and of those that are accessible but violate
    // their policies.
    std::vector<std::string> inaccessible;
    std::vector<std::string> incompliant;
    // The reasons why the kernel refuses the evacuation. If it is possible, these fields are empty or 0.
    std::string blockedBy;  // uuid of an object that is already inaccessible
    uint32_t missingGb = 0;
    uint32_t missingHosts = 0;

    bool IsRefused() const { return !blockedBy.empty() || missingGb != 0 || missingHosts != 0; }
};

/// Plans the evacuation of some of this host's disks, which are given by their storage uuids. A cache disk stands for
/// its whole disk group. Copies move to other disks, preferably on nodes that don't have a copy of the same object. The
/// result doesn't depend on whether this host is already in maintenance mode.
EvacuationPlan PlanEvacuation(const Host& state, const std::vector<std::string>& disks, EvacuationMode mode);
/// Returns the storage uuids of all disks that this host has claimed.
std::vector<std::string> ListOwnDisks(const Host& state);
/// Moves the objects as planned. The evacuation must be possible (`plan.IsRefused()` is false), and the state must not
/// have changed since PlanEvacuation() returned the plan.
void Evacuate(Host& state, const EvacuationPlan& plan);

/// Returns the fields with which a directory entry reports that this percentage of the data was evacuated. If the plan
/// is refused, the fields report the failure and its reason.
boost::json::object DescribeProgress(const EvacuationPlan& plan, uint64_t percent);
/// Returns the fields with which a directory entry reports that the evacuation failed with this status.
boost::json::object DescribeFailure(int64_t status);

/// Returns the text with which a directory entry explains why the plan is refused. If an inaccessible object is the
/// reason, the text is "Decommission is not allowed with object " followed by the object's uuid.
std::string WriteAuditReport(const EvacuationPlan& plan);
/// Parses a text from WriteAuditReport(), and sets the reasons in `refused`. Returns false for any other text.
bool ReadAuditReport(const std::string& report, EvacuationPlan& refused);

}  // namespace SimulatedHost
