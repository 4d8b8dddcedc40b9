// What it means to do without some disks, or without this host: which objects need other disks for their data.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

// An object's copy is absent while its disk isn't mounted, or its node is dead, gone or in maintenance. It serves when
// it is present and has nothing to sync.

bool IsPresent(const Host& state, const Copy& copy);
bool Serves(const Host& state, const Copy& copy);
/// While a copy serves.
bool IsAccessible(const Host& state, const Object& object);

/// In the order of a decommission entry's job types.
enum class EvacuationMode : uint32_t { NoAction, EnsureAccessibility, EvacuateAllData };

/// What would happen. Objects are named by uuid.
struct Evacuation {
    std::vector<std::string> moved;         // their copies go to other disks
    uint64_t bytes = 0;                     // of these copies
    std::vector<std::string> inaccessible;  // afterwards
    std::vector<std::string> incompliant;
    // Why it is refused.
    std::string blockedBy;  // an object that is inaccessible already
    uint32_t missingGb = 0;
    uint32_t missingHosts = 0;

    bool IsRefused() const { return !blockedBy.empty() || missingGb != 0 || missingHosts != 0; }
};

/// Without these disks, by storage uuid.
Evacuation PlanEvacuation(const Host& state, const std::vector<std::string>& disks, EvacuationMode mode);
/// All disks that this host has in use.
std::vector<std::string> ListOwnDisks(const Host& state);
/// Carries a plan out that isn't refused: the copies lie on other mounted disks, if possible of nodes without one.
void Evacuate(Host& state, const std::vector<std::string>& disks, const Evacuation& plan);

/// Why a plan is refused, as the kernel tells it in a decommission entry, and the same read back. False: it is
/// something else.
std::string WriteAuditReport(const Evacuation& plan);
bool ReadAuditReport(const std::string& report, Evacuation& refused);

}  // namespace SimulatedHost
