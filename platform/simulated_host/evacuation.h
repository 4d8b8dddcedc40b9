// What it means to do without some disks, or without this host: which objects need other disks for their data.
#pragma once

#include <boost/json/object.hpp>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// Where objects can have data now: storage uuids, each with its node's. The mounted capacity disks of all data nodes
/// that are alive and not in maintenance.
using DataDisks = std::map<std::string, std::string>;
DataDisks ListDataDisks(const Host& state);

/// It is on one of these disks and has nothing to sync.
bool Serves(const Copy& copy, const DataDisks& disks);
/// While a copy serves, and the object's data key is configured.
bool IsAccessible(const Host& state, const Object& object, const DataDisks& disks);

/// In the order of a decommission entry's job types.
enum class EvacuationMode : uint32_t { NoAction, EnsureAccessibility, EvacuateAllData };

/// What would happen.
struct Evacuation {
    std::vector<Object> moved;  // as they are afterwards
    uint64_t bytes = 0;         // of the copies that move
    // Afterwards, by uuid.
    std::vector<std::string> inaccessible;
    std::vector<std::string> incompliant;
    // Why it is refused.
    std::string blockedBy;  // an object that is inaccessible already
    uint32_t missingGb = 0;
    uint32_t missingHosts = 0;

    bool IsRefused() const { return !blockedBy.empty() || missingGb != 0 || missingHosts != 0; }
};

/// Without these disks of this host, by storage uuid; a cache disk takes its group along. Copies go to other disks, if
/// possible of nodes without one. That this host is in maintenance already makes no difference.
Evacuation PlanEvacuation(const Host& state, const std::vector<std::string>& disks, EvacuationMode mode);
/// All disks that this host has in use.
std::vector<std::string> ListOwnDisks(const Host& state);
/// Carries a plan out that isn't refused, on the state that it was made from.
void Evacuate(Host& state, const Evacuation& plan);

// What a decommission entry says, as fields of its record: that so many percent have moved, or that the plan is
// refused, or that the work failed.
boost::json::object DescribeProgress(const Evacuation& plan, uint64_t percent);
boost::json::object DescribeFailure(int64_t status);

/// Why a plan is refused, as the kernel tells it in a decommission entry, and the same read back. False: it is
/// something else. For an object the whole text is the explanation: "Decommission is not allowed with object " and its
/// uuid.
std::string WriteAuditReport(const Evacuation& plan);
bool ReadAuditReport(const std::string& report, Evacuation& refused);

}  // namespace SimulatedHost
