/*
 * Acts out an evacuation as a chain of steps that read the decommission entry, compute the changed
 * fields and write the entry back. ListDecommissionSteps derives the next step and its delay from
 * the entry and the host's settings, and TakeDecommissionStep performs it, so progress is kept in
 * the entry alone. A cancellation passes through a cleanup phase and ends as a failure.
 */
#include "platform/simulated_host/decommission.h"

#include <algorithm>
#include <boost/json.hpp>

#include "platform/directory/decommission_phase.h"
#include "platform/directory/payload_json.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/evacuation.h"

namespace SimulatedHost {

namespace json = boost::json;

namespace {

constexpr const char* kRecord = "QuilmDecomStateEntry";
constexpr int64_t kSecond = 1'000'000;

const WrittenEntry* FindEntry(const Host& state) {
    return FindOwnEntry(state, QUILM_TYPE_NODE_DECOM_STATE, state.nodeUuid);
}

// A field that the record lacks counts as 0.
uint32_t GetNumber(const json::object& record, const char* field) {
    const json::value* number = record.if_contains(field);
    return number != nullptr ? json::value_to<uint32_t>(*number) : 0;
}

/// Performs the next step of the evacuation, and returns the changed fields of the directory entry. Each step reports
/// 10 percent more progress, but all objects move in the last step.
json::object MoveData(Host& state, const json::object& record) {
    const uint32_t jobType = GetNumber(record, "decomJobType");
    const auto mode = static_cast<EvacuationMode>(jobType);
    // The cast accepts numbers that name no mode, so job types beyond the last mode, such as 3,
    // must be rejected here.
    if (mode > EvacuationMode::EvacuateAllData) return DescribeFailure(KELM_BAD_PARAM);
    // Plan the evacuation again in every step, so that it fails if it has become impossible.
    const EvacuationPlan plan = PlanEvacuation(state, ListOwnDisks(state), mode);
    uint64_t progress = 0;
    // A new request starts at 0, whatever progress its record contains. Later steps continue from
    // the record, for example from 30 to 40.
    if (GetNumber(record, "decomState") == DECOM_MOVING_DATA) progress = GetNumber(record, "progress") + 10;
    if (mode == EvacuationMode::NoAction || state.evacuationSeconds == 0) progress = 100;
    progress = std::min<uint64_t>(progress, 100);
    json::object change = DescribeProgress(plan, progress);
    // A refused plan must not be carried out, even if the progress is already 100.
    if (progress == 100 && !plan.IsRefused()) {
        Evacuate(state, plan);
        change["decomState"] = DECOM_DONE;
        change["majorVersion"] = 1;
    }
    return change;
}

}  // namespace

Steps ListDecommissionSteps(const Host& state) {
    const WrittenEntry* entry = GetNodeType(state) == WITNESS ? nullptr : FindEntry(state);
    if (entry == nullptr) return {};
    switch (GetNumber(PayloadToJson(kRecord, GetPayload(*entry)), "decomState")) {
        case DECOM_REQUESTED:
        case DECOM_CANCEL_REQUESTED:
            return {{state.nodeUuid, {entry->number, 0}}};
        case DECOM_MOVING_DATA:
            // An evacuation of 100 s takes a step every 10'000'000 microseconds. Multiplying first
            // keeps fractions of a second: 5 s gives 500'000.
            return {{state.nodeUuid, {entry->number, state.evacuationSeconds * kSecond / 10}}};
        case DECOM_CLEANING_UP:
            return {{state.nodeUuid, {entry->number, state.cleanupSeconds * kSecond}}};
        default:
            return {};
    }
}

void TakeDecommissionStep(Host& state, const std::string&, KELM_ReturnStatus failure) {
    // The entry must exist, so call this function only for a step that ListDecommissionSteps
    // returns for the same state.
    const std::vector<uint8_t> payload = GetPayload(*FindEntry(state));
    const json::object record = PayloadToJson(kRecord, payload);
    json::object change;
    if (failure != KELM_OK) {
        change = DescribeFailure(failure);
    } else if (GetNumber(record, "decomState") == DECOM_CANCEL_REQUESTED) {
        change = {{"decomState", DECOM_CLEANING_UP}};
    } else if (GetNumber(record, "decomState") == DECOM_CLEANING_UP) {
        change = DescribeFailure(KELM_ABORTED);
    } else {
        change = MoveData(state, record);
    }
    // Fields that `change` doesn't contain keep their values, for example the job type, which the
    // next step needs again.
    WriteOwnEntry(state, QUILM_TYPE_NODE_DECOM_STATE, state.nodeUuid, ChangePayload(kRecord, payload, change));
}

}  // namespace SimulatedHost
