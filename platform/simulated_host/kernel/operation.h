// What the library's operations have in common.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/kernel_control/progress.h"
#include "platform/runtime/log.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {

/// The first line of every operation: passes the call gate, on behalf of one disk or of none.
void EnterGate(std::string_view call, const std::string& disk = {});
/// The same for a call on several disks, which passes once for each.
void EnterGate(std::string_view call, const std::vector<std::string>& disks);

/// Writes a line through the function of InitLibLogger.
void LogLibraryLine(Welmo::LogLevel level, const std::string& text);

/// Moves the data off the disk, or off the group of a cache disk, when the mode says so, then changes the host's state.
/// What would be refused is refused first. In a cluster the directory's DISK_DECOM_STATE entry of the disk tells how
/// far that has come, and ends the call when somebody writes a cancel there: it throws, and the disk is as before.
void ChangeAfterEvacuation(const std::string& disk, const std::string& mode,
                           const HostCtl::Pexa::SequentialProgressStep& step,
                           const SimulatedHost::World::Change& change);

/// Reports each of so many finished disks, the last with 100 percent.
void ReportFinishedDisks(const HostCtl::Pexa::SequentialProgressStep& step, size_t count);

}  // namespace KelmCtl::Pexa
