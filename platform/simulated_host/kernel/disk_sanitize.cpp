/*
 * Serves the sanitize calls for a disk from the simulated host. Each call on a disk passes the
 * call gate first and then takes one of two paths: queries look at a snapshot of the world, while
 * a request or an abort changes the disk inside World::Apply. Both paths share one search by name.
 * The state of a run lives in the `erasing` field of the disk, which a request sets through
 * BeginErasing, an abort sets to ABORTED, and the progress query translates into a status.
 */
#include "platform/kernel_control/disk_sanitize.h"

#include <functional>

#include "platform/runtime/call_gate.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/sanitize.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Storage {

using namespace HostCtl::Storage::Lun;
using SimulatedHost::Disk;
using SimulatedHost::Host;
using SimulatedHost::World;

namespace {

/// Calls `action` with the disk of this name and returns its result. Returns SANITIZE_NO_DISK if the host has no such
/// disk.
template <class State, class Action>
LunSanitizeReturnStatus CallForDisk(State& state, const std::string& name, const Action& action) {
    // `auto&` yields a const disk for a snapshot and a mutable one for the Host in Apply, so both
    // paths can use this template.
    for (auto& disk : state.disks) {
        // A disk that is listed but not present is skipped, so it gives the same answer as an
        // unknown name.
        if (disk.present && disk.name == name) return action(disk);
    }
    return SANITIZE_NO_DISK;
}

LunSanitizeReturnStatus ReadDisk(const char* call, const std::string& name,
                                 const std::function<LunSanitizeReturnStatus(const Disk&)>& action) {
    // A nonzero gate status becomes the result of the call, and the world is not read.
    if (const int64_t status = Welmo::CallGate::Enter(call, name)) return static_cast<LunSanitizeReturnStatus>(status);
    // The snapshot is held in a local variable so that the disk passed to `action` stays valid
    // while it runs.
    const World::Snapshot state = World::Get().Read();
    return CallForDisk(*state, name, action);
}

LunSanitizeReturnStatus ChangeDisk(const char* call, const std::string& name,
                                   const std::function<LunSanitizeReturnStatus(const Host&, Disk&)>& change) {
    if (const int64_t status = Welmo::CallGate::Enter(call, name)) return static_cast<LunSanitizeReturnStatus>(status);
    LunSanitizeReturnStatus result{};
    // The status of the change leaves the callback through `result`.
    World::Get().Apply(
        [&](Host& state) { result = CallForDisk(state, name, [&](Disk& disk) { return change(state, disk); }); });
    return result;
}

}  // namespace

LunSanitizeReturnStatus DiskLunApi::GetSanitizeSupport(const std::string& disk, LunSanitizeSupport& support) {
    return ReadDisk("DiskLunApi.GetSanitizeSupport", disk, [&](const Disk& found) {
        // `support` keeps its old value if the gate or the disk search ends the call early.
        support = static_cast<LunSanitizeSupport>(found.sanitizeSupport);
        return SANITIZE_SUCCESS;
    });
}

LunSanitizeReturnStatus DiskLunApi::IssueSanitizeRequest(const std::string& disk) {
    return ChangeDisk("DiskLunApi.IssueSanitizeRequest", disk, [](const Host& state, Disk& found) {
        // The order of the checks decides the status: a claimed disk that is also being erased
        // reports SANITIZE_BUSY, not SANITIZE_IN_PROGRESS.
        if (found.IsClaimed()) return SANITIZE_BUSY;
        if (found.sanitizeSupport == NOT_SUPPORTED) return SANITIZE_NOT_SUPPORTED;
        if (SimulatedHost::IsBeingErased(found)) return SANITIZE_IN_PROGRESS;
        SimulatedHost::BeginErasing(state, found, SimulatedHost::SANITIZE);
        return SANITIZE_SUCCESS;
    });
}

LunSanitizeReturnStatus DiskLunApi::GetSanitizeProgress(const std::string& disk, LunSanitizeProgress& progress) {
    return ReadDisk("DiskLunApi.GetSanitizeProgress", disk, [&](const Disk& found) {
        if (found.erasing == SimulatedHost::ABORTED) return SANITIZE_FAILED;
        if (found.erasing == SimulatedHost::NEVER) return SANITIZE_NOT_IN_PROGRESS;
        // Aborted disks and disks that were never erased are sorted out above, so a disk that is
        // not being erased at this point has finished.
        if (!SimulatedHost::IsBeingErased(found)) return SANITIZE_SUCCESS;
        const auto [percent, secondsLeft] = SimulatedHost::GetErasingProgress(found);
        progress = {secondsLeft, static_cast<uint8_t>(percent)};
        return SANITIZE_IN_PROGRESS;
    });
}

LunSanitizeReturnStatus DiskLunApi::AbortSanitize(const std::string& disk) {
    return ChangeDisk("DiskLunApi.AbortSanitize", disk, [](const Host&, Disk& found) {
        // Only a run started by IssueSanitizeRequest can be aborted. An erasure begun with another
        // kind, such as KERNEL, or a finished run gives SANITIZE_NOT_IN_PROGRESS.
        if (found.erasing != SimulatedHost::SANITIZE || !SimulatedHost::IsBeingErased(found)) {
            return SANITIZE_NOT_IN_PROGRESS;
        }
        found.erasing = SimulatedHost::ABORTED;
        return SANITIZE_SUCCESS;
    });
}

const char* DiskLunApi::LunSanitizeReturnStatusToString(LunSanitizeReturnStatus status) {
    switch (status) {
        case SANITIZE_NOT_SUPPORTED:
            return "Not supported";
        case SANITIZE_IN_PROGRESS:
            return "In progress";
        case SANITIZE_NOT_IN_PROGRESS:
            return "Not in progress";
        case SANITIZE_BUSY:
            return "Busy";
        case SANITIZE_SUCCESS:
            return "Success";
        case SANITIZE_FAILED:
            return "Failed";
        case SANITIZE_NO_DISK:
            return "No such disk";
    }
    // Reached for a value outside the cases above, which is possible because gate statuses are
    // cast to this type.
    return "Unknown";
}

}  // namespace KelmCtl::Storage
