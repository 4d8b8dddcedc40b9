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

/// Answers the injected status, or what the function says of the disk.
template <class State, class Answer>
LunSanitizeReturnStatus AnswerFor(State& state, const std::string& name, const Answer& answer) {
    for (auto& disk : state.disks) {
        if (disk.present && disk.name == name) return answer(disk);
    }
    return SANITIZE_NO_DISK;
}

LunSanitizeReturnStatus Ask(const char* call, const std::string& name,
                            const std::function<LunSanitizeReturnStatus(const Disk&)>& answer) {
    if (const int64_t status = Welmo::CallGate::Enter(call, name)) return static_cast<LunSanitizeReturnStatus>(status);
    const World::Snapshot state = World::Get().Read();
    return AnswerFor(*state, name, answer);
}

LunSanitizeReturnStatus Change(const char* call, const std::string& name,
                               const std::function<LunSanitizeReturnStatus(const Host&, Disk&)>& change) {
    if (const int64_t status = Welmo::CallGate::Enter(call, name)) return static_cast<LunSanitizeReturnStatus>(status);
    LunSanitizeReturnStatus result{};
    World::Get().Apply(
        [&](Host& state) { result = AnswerFor(state, name, [&](Disk& disk) { return change(state, disk); }); });
    return result;
}

}  // namespace

LunSanitizeReturnStatus DiskLunApi::GetSanitizeSupport(const std::string& disk, LunSanitizeSupport& support) {
    return Ask("DiskLunApi.GetSanitizeSupport", disk, [&](const Disk& found) {
        support = static_cast<LunSanitizeSupport>(found.sanitizeSupport);
        return SANITIZE_SUCCESS;
    });
}

LunSanitizeReturnStatus DiskLunApi::IssueSanitizeRequest(const std::string& disk) {
    return Change("DiskLunApi.IssueSanitizeRequest", disk, [](const Host& state, Disk& found) {
        if (found.IsClaimed()) return SANITIZE_BUSY;
        if (found.sanitizeSupport == NOT_SUPPORTED) return SANITIZE_NOT_SUPPORTED;
        if (SimulatedHost::IsBeingErased(found)) return SANITIZE_RUNS;
        SimulatedHost::BeginErasing(state, found, SimulatedHost::SANITIZE);
        return SANITIZE_SUCCESS;
    });
}

LunSanitizeReturnStatus DiskLunApi::GetSanitizeProgress(const std::string& disk, LunSanitizeProgress& progress) {
    return Ask("DiskLunApi.GetSanitizeProgress", disk, [&](const Disk& found) {
        if (found.erasing == SimulatedHost::ABORTED) return SANITIZE_FAILED;
        if (found.erasing == SimulatedHost::NEVER) return SANITIZE_DOES_NOT_RUN;
        if (!SimulatedHost::IsBeingErased(found)) return SANITIZE_SUCCESS;
        const auto [percent, secondsLeft] = SimulatedHost::GetErasingProgress(found);
        progress = {secondsLeft, static_cast<uint8_t>(percent)};
        return SANITIZE_RUNS;
    });
}

LunSanitizeReturnStatus DiskLunApi::AbortSanitize(const std::string& disk) {
    return Change("DiskLunApi.AbortSanitize", disk, [](const Host&, Disk& found) {
        if (found.erasing != SimulatedHost::SANITIZE || !SimulatedHost::IsBeingErased(found)) {
            return SANITIZE_DOES_NOT_RUN;
        }
        found.erasing = SimulatedHost::ABORTED;
        return SANITIZE_SUCCESS;
    });
}

const char* DiskLunApi::LunSanitizeReturnStatusToString(LunSanitizeReturnStatus status) {
    switch (status) {
        case SANITIZE_NOT_SUPPORTED:
            return "Not supported";
        case SANITIZE_RUNS:
            return "In progress";
        case SANITIZE_DOES_NOT_RUN:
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
    return "Unknown";
}

}  // namespace KelmCtl::Storage
