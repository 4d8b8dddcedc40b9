#include <algorithm>
#include <optional>

#include "platform/kernel_control/decommission.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/status_gate.h"
#include "platform/simulated_host/world.h"

using SimulatedHost::EvacuationMode;
using SimulatedHost::EvacuationPlan;
using SimulatedHost::Host;

namespace {

/// Predicts what an evacuation would do. `uuid` identifies this host, one of its disks, or an object. Returns no value
/// if it is none of these.
std::optional<EvacuationPlan> Plan(const Host& state, const std::string& uuid, EvacuationMode mode) {
    const std::vector<std::string> disks = SimulatedHost::ListOwnDisks(state);
    if (uuid == state.nodeUuid) return PlanEvacuation(state, disks, mode);
    if (std::ranges::count(disks, uuid) != 0) return PlanEvacuation(state, {uuid}, mode);
    const auto object = std::ranges::find(state.objects, uuid, &SimulatedHost::Object::uuid);
    if (object == state.objects.end()) return std::nullopt;
    const bool isHere = std::ranges::any_of(
        object->copies, [&](const SimulatedHost::Copy& copy) { return std::ranges::count(disks, copy.disk) != 0; });
    if (!isHere) return EvacuationPlan{};
    Host alone = state;
    alone.objects = {*object};
    return PlanEvacuation(alone, disks, mode);
}

PEXAUUID* MakeList(const std::vector<std::string>& uuids) {
    if (uuids.empty()) return nullptr;
    auto* list = new PEXAUUID[uuids.size()]{};
    for (size_t i = 0; i < uuids.size(); ++i) PexaUuidFromText(uuids[i], list[i]);
    return list;
}

PexaWhatIfSection MakeSection(const EvacuationPlan& plan) {
    PexaWhatIfSection section{};
    if (plan.IsRefused()) {
        section.extraSpaceNeeded = static_cast<uint64_t>(plan.missingGb) << 30;
        section.failedForObjects = plan.blockedBy.empty() ? 0 : 1;
        return section;
    }
    section.outcome = 1;
    section.bytesToSync = plan.bytes;
    section.inaccessibleObjects = MakeList(plan.inaccessible);
    section.inaccessibleCount = static_cast<uint32_t>(plan.inaccessible.size());
    section.incompliantObjects = MakeList(plan.incompliant);
    section.incompliantCount = static_cast<uint32_t>(plan.incompliant.size());
    return section;
}

}  // namespace

KELM_ReturnStatus PexaWhatIf_Decom(uint64_t, const PEXAUUID* uuid, PexaWhatIfResult* result) {
    const std::string text = PexaUuidToText(*uuid);
    if (const auto status = EnterCFunction("PexaWhatIf_Decom", text)) return status;
    const SimulatedHost::World::Snapshot state = SimulatedHost::World::Get().Read();
    const std::pair<EvacuationMode, PexaWhatIfSection*> sections[] = {
        {EvacuationMode::NoAction, &result->noAction},
        {EvacuationMode::EnsureAccessibility, &result->ensureAccessibility},
        {EvacuationMode::EvacuateAllData, &result->evacuateAllData}};
    for (const auto& [mode, section] : sections) {
        const std::optional<EvacuationPlan> plan = Plan(*state, text, mode);
        if (!plan) return KELM_NOT_FOUND;
        *section = MakeSection(*plan);
    }
    return KELM_OK;
}

void PexaWhatIf_DecomDestroy(PexaWhatIfResult* result) {
    for (PexaWhatIfSection* section : {&result->noAction, &result->ensureAccessibility, &result->evacuateAllData}) {
        delete[] std::exchange(section->inaccessibleObjects, nullptr);
        delete[] std::exchange(section->incompliantObjects, nullptr);
    }
}
