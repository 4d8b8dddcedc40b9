#include "platform/simulated_host/kernel/operation.h"

#include <algorithm>
#include <array>

#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/clock.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/data_move.h"

namespace KelmCtl::Pexa {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::SequentialProgressStep;
using SimulatedHost::World;

void EnterGate(std::string_view call, const std::string& disk) {
    if (int64_t status = Welmo::CallGate::Enter(call, disk)) {
        throw PexaCtlException(std::string(call) + " failed with status " + std::to_string(status));
    }
}

void EnterGate(std::string_view call, const std::vector<std::string>& disks) {
    if (disks.empty()) EnterGate(call);
    for (const std::string& disk : disks) EnterGate(call, disk);
}

void ChangeAfterEvacuation(const std::string& disk, const std::string& mode, const SequentialProgressStep& step,
                           const World::Change& change) {
    constexpr std::array kModes = {"NoAction", "EnsureObjectAccessibility", "EvacuateAllData"};
    const auto known = std::find(kModes.begin(), kModes.end(), mode);
    if (known == kModes.end()) {
        throw PexaCtlException("Unknown data evacuation mode \"" + mode + "\"");
    }
    World& world = World::Get();
    std::string uuid;
    world.Try([&](SimulatedHost::Host& state) {
        if (const SimulatedHost::Disk* found = SimulatedHost::FindDisk(state, disk)) uuid = found->storageUuid;
        change(state);
    });
    const World::Snapshot state = world.Read();
    const auto job = static_cast<SimulatedHost::EvacuationMode>(known - kModes.begin());
    const bool movesData = job != SimulatedHost::EvacuationMode::NoAction;
    if (movesData && SimulatedHost::GetOwnCluster(*state) != nullptr) {
        // If the caller passed "pexa:" and a storage uuid instead of a name, error messages contain only the uuid.
        return DataMove(uuid, disk.starts_with("pexa:") ? uuid : disk, job).Run(step, change);
    }
    // Outside a cluster there is no directory entry, so other programs can neither follow nor cancel the evacuation.
    const int64_t seconds = movesData ? state->evacuationSeconds : 0;
    for (int tenth = 1; tenth <= 10 && seconds > 0; tenth++) {
        if (!Welmo::Clock::Sleep(seconds * 100'000)) {
            throw PexaCtlException("The data evacuation was stopped because the process is shutting down");
        }
        if (tenth < 10) step.Report(tenth * 10);
    }
    world.Apply(change);
    step.Report(100);
}

void ReportFinishedDisks(const SequentialProgressStep& step, size_t count) {
    const int64_t seconds = World::Get().Read()->formatSeconds;
    for (size_t finished = 1; finished <= count; finished++) {
        if (seconds > 0) Welmo::Clock::Sleep(seconds * 1'000'000);
        step.Report(static_cast<int>(finished * 100 / count));
    }
}

}  // namespace KelmCtl::Pexa
