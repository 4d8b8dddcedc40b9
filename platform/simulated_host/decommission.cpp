#include "platform/simulated_host/decommission.h"

#include <algorithm>
#include <boost/json.hpp>

#include "platform/directory/payload_json.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/exception.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/world.h"
#include "types/directory/decommission_phase.h"

namespace SimulatedHost {

namespace json = boost::json;

namespace {

constexpr const char* kRecord = "QuilmDecomStateEntry";
constexpr int64_t kSecond = 1'000'000;

/// This host's entry in its first cluster, as somebody wrote it last; null for none.
const WrittenEntry* FindEntry(const Host& state) {
    const Cluster* cluster = GetOwnCluster(state);
    if (cluster == nullptr) return nullptr;
    const auto found = std::ranges::find_if(state.entries, [&](const WrittenEntry& entry) {
        return entry.type == QUILM_TYPE_NODE_DECOM_STATE && entry.cluster == cluster->uuid &&
               entry.uuid == state.nodeUuid && entry.owner == state.nodeUuid;
    });
    return found == state.entries.end() ? nullptr : &*found;
}

uint32_t GetNumber(const json::object& record, const char* field) {
    const json::value* number = record.if_contains(field);
    return number != nullptr ? json::value_to<uint32_t>(*number) : 0;
}

json::object Fail(KELM_ReturnStatus status) { return {{"decomState", DECOM_FAILED}, {"errorCode", status}}; }

/// The next tenth of the data, or the end.
json::object MoveData(Host& state, const json::object& record) {
    const uint32_t jobType = GetNumber(record, "decomJobType");
    const auto mode = static_cast<EvacuationMode>(jobType);
    if (mode > EvacuationMode::EvacuateAllData) return Fail(KELM_BAD_PARAM);
    // What can't be done any more is not reported as done.
    const Evacuation plan = PlanEvacuation(state, ListOwnDisks(state), mode);
    if (plan.IsRefused()) {
        json::object refusal = Fail(KELM_NO_RESOURCES);
        refusal["auditReport"] = WriteAuditReport(plan);
        return refusal;
    }
    uint64_t progress = 0;
    if (GetNumber(record, "decomState") == DECOM_MOVING_DATA) progress = GetNumber(record, "progress") + 10;
    if (mode == EvacuationMode::NoAction || state.evacuationSeconds == 0) progress = 100;
    progress = std::min<uint64_t>(progress, 100);
    const bool isDone = progress == 100;
    if (isDone) Evacuate(state, plan);
    return {{"decomState", isDone ? DECOM_DONE : DECOM_MOVING_DATA},
            {"majorVersion", isDone ? 1 : 0},
            {"progress", progress},
            {"numObjectsEvacuated", plan.moved.size() * progress / 100},
            {"totalObjectstoEvacuate", plan.moved.size()},
            {"bytesToSyncRemaining", plan.bytes - plan.bytes * progress / 100},
            {"totalBytesToSync", plan.bytes}};
}

}  // namespace

std::optional<DecommissionStep> GetNextStep(const Host& state) {
    const WrittenEntry* entry = GetNodeType(state) == WITNESS ? nullptr : FindEntry(state);
    if (entry == nullptr) return std::nullopt;
    switch (GetNumber(PayloadToJson(kRecord, GetPayload(*entry)), "decomState")) {
        case DECOM_REQUESTED:
        case DECOM_CANCEL_REQUESTED:
            return DecommissionStep{entry->number, 0};
        case DECOM_MOVING_DATA:
            return DecommissionStep{entry->number, state.evacuationSeconds * kSecond / 10};
        case DECOM_CLEANING_UP:
            return DecommissionStep{entry->number, state.cleanupSeconds * kSecond};
        default:
            return std::nullopt;
    }
}

void TakeStep(Host& state, KELM_ReturnStatus failure) {
    const std::vector<uint8_t> payload = GetPayload(*FindEntry(state));
    const json::object record = PayloadToJson(kRecord, payload);
    json::object change;
    if (failure != KELM_OK) {
        change = Fail(failure);
    } else if (GetNumber(record, "decomState") == DECOM_CANCEL_REQUESTED) {
        change = {{"decomState", DECOM_CLEANING_UP}};
    } else if (GetNumber(record, "decomState") == DECOM_CLEANING_UP) {
        change = Fail(KELM_ABORTED);
    } else {
        change = MoveData(state, record);
    }
    PEXAUUID cluster{};
    QUILMEntryHeader header{};
    PexaUuidFromText(GetOwnCluster(state)->uuid, cluster);
    PexaUuidFromText(state.nodeUuid, header.uuid);
    header.owner = header.uuid;
    header.typeByte = QUILM_TYPE_NODE_DECOM_STATE;
    header.flags = QUILMEntryHeader::kHealthy;
    WriteEntry(state, cluster, header, ChangePayload(kRecord, payload, change), true);
}

void DecommissionActor::Follow(const Host& state) {
    const std::optional<DecommissionStep> step = GetNextStep(state);
    if (step && step->writing != _writing) Schedule(*step);
    _writing = step ? step->writing : 0;
}

void DecommissionActor::Schedule(const DecommissionStep& step) {
    auto* application = Welmo::Service::GetApp();
    if (application == nullptr) return;
    try {
        Welmo::Ref<Welmo::System::ScheduledItem> timer;
        application->GetThreadPool()->ScheduleTimer<void>([this, writing = step.writing](auto*) { Take(writing); },
                                                          step.micros, timer);
    } catch (const Welmo::InvalidStateException&) {  // the process ends; the host's next owner goes on
    }
}

void DecommissionActor::Take(uint64_t writing) {
    const auto isDue = [&](const Host& state) {
        const std::optional<DecommissionStep> step = GetNextStep(state);
        return step && step->writing == writing;
    };
    try {
        if (!isDue(*_world.Read())) return;
        const int64_t failure = Welmo::CallGate::Enter("Actor", "NODE_DECOM_STATE");
        _world.Apply([&](Host& state) {
            if (isDue(state)) TakeStep(state, static_cast<KELM_ReturnStatus>(failure));
        });
    } catch (...) {
        Schedule({writing, kSecond});
        throw;
    }
}

}  // namespace SimulatedHost
