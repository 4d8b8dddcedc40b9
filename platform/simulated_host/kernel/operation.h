// Helper functions for the operations of the simulated storage kernel.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/kernel_control/progress.h"
#include "platform/runtime/log.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {

/// Passes the call gate, where tests can delay an operation or make it fail. Every operation calls this first, with the
/// name of the disk that it works on, if any. Throws PexaCtlException if a test has set an error status for the call.
void EnterGate(std::string_view call, const std::string& disk = {});
/// Passes the call gate once for each disk, or once without a disk if the list is empty.
void EnterGate(std::string_view call, const std::vector<std::string>& disks);

/// Writes a line to the log function that was passed to InitLibLogger(), if there is one and `level` is enabled.
void LogLibraryLine(Welmo::LogLevel level, const std::string& text);

/// Evacuates the data from a disk if `mode` requires it, and then applies `change` to the host's state. For a cache
/// disk, evacuates its whole disk group. Throws before any data is moved if `change` isn't possible.
///
/// If the host is in a cluster, the disk's DISK_DECOM_STATE entry in the cluster directory shows the progress. If
/// another program writes a cancel request into this entry, the function throws and leaves the disk unchanged.
void ChangeAfterEvacuation(const std::string& disk, const std::string& mode,
                           const HostCtl::Pexa::SequentialProgressStep& step,
                           const SimulatedHost::World::Change& change);

/// Reports the progress of an operation on `count` disks: once for each finished disk, up to 100 percent. Before each
/// report, waits as long as the simulated host needs for one disk (`formatSeconds`).
void ReportFinishedDisks(const HostCtl::Pexa::SequentialProgressStep& step, size_t count);

}  // namespace KelmCtl::Pexa
