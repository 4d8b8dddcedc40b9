/*
 * Translates between the numeric phases and job types of directory records, the enumerations used
 * in this program, and the action names in requests and options. ToHostDecommissionState() and
 * MakeDecommissionRecord() are opposites for the two lasting states, in service and
 * decommissioned. Modes come from two sources with different strictness: an unknown action in a
 * request throws, while an unknown option value falls back to a default.
 */
#include "provider/decommission/states.h"

#include <strings.h>

#include "platform/object_framework/base_faults.h"
#include "provider/directory/decommission_entry.h"

namespace Hostsvc {

using Kor::Pexa::Host::DecommissionMode;

std::string HostDecommissionStateToString(HostDecommissionState state) {
    switch (state) {
        case HostDecommissionState::Decommissioned:
            return "Decommissioned";
        case HostDecommissionState::InProgress:
            return "Decommission In Progress";
        case HostDecommissionState::NotDecommissioned:
            return "Not Decommissioned";
        case HostDecommissionState::Cancelling:
            return "Decommission Cancelling Or Cleaning";
    }
    // Reached only if a number outside the enumeration was cast to it.
    return "";
}

std::string HostDecommissionModeToString(HostDecommissionMode mode) {
    switch (mode) {
        case HostDecommissionMode::None:
            return "None";
        case HostDecommissionMode::NoAction:
            return "No Action";
        case HostDecommissionMode::EnsureAccessibility:
            return "Ensure Accessibility";
        case HostDecommissionMode::EvacuateAllData:
            return "Evacuate Pexa Data";
    }
    return "";
}

KELM_ReturnStatus ToHostDecommissionState(const QuilmDecomStateEntry& record, HostDecommissionInfo& info) {
    constexpr uint32_t kMaxJobType = 2;
    // This check must come before the first write to `info`, so that an unknown phase leaves it
    // unchanged.
    if (record.decomState > DECOM_CLEANING_UP) return KELM_BAD_PARAM;
    const bool isInService = IsInService(record.decomState);
    // InProgress is what remains after the other phases have been ruled out, so a newly added
    // phase would count as in progress unless it is handled here.
    info.state = isInService                       ? HostDecommissionState::NotDecommissioned
                 : record.decomState == DECOM_DONE ? HostDecommissionState::Decommissioned
                 : IsCanceling(record.decomState)  ? HostDecommissionState::Cancelling
                                                   : HostDecommissionState::InProgress;
    info.version = record.majorVersion;
    // Both early returns below rely on this value. While the host is in service, the job type
    // isn't even checked: phase 5 with job type 7 succeeds with mode None.
    info.mode = HostDecommissionMode::None;
    if (isInService) return KELM_OK;
    if (record.decomJobType > kMaxJobType) return KELM_BAD_PARAM;
    // Modes are numbered one higher than job types, because None has no job type of its own. Job
    // type 0 becomes NoAction, and 2 becomes EvacuateAllData.
    info.mode = static_cast<HostDecommissionMode>(record.decomJobType + 1);
    return KELM_OK;
}

// None shares 0 with NoAction. This doesn't matter for a host in service, because the job type is
// ignored when its record is read.
uint32_t ToJobType(HostDecommissionMode mode) {
    return mode == HostDecommissionMode::EnsureAccessibility ? 1
           : mode == HostDecommissionMode::EvacuateAllData   ? 2
                                                             : 0;
}

QuilmDecomStateEntry MakeDecommissionRecord(const HostDecommissionInfo& info) {
    QuilmDecomStateEntry record{};
    record.decomState = info.state == HostDecommissionState::Decommissioned ? DECOM_DONE : DECOM_NONE;
    record.decomJobType = ToJobType(info.mode);
    record.majorVersion = info.version;
    return record;
}

std::optional<HostDecommissionMode> ToHostDecommissionMode(const Kor::Host::MaintenanceSpec* specification,
                                                           bool isWitness) {
    if (specification == nullptr || !specification->pexaMode) return {};
    const std::string& action = specification->pexaMode->objectAction;
    // NoAction is the only mode that a witness accepts. The other two need `!isWitness`, so for a
    // witness they end in the exception below, just like unknown names.
    if (action == DecommissionMode::OBJECTACTION_NOACTION) return HostDecommissionMode::NoAction;
    if (!isWitness && action == DecommissionMode::OBJECTACTION_ENSUREOBJECTACCESSIBILITY) {
        return HostDecommissionMode::EnsureAccessibility;
    }
    if (!isWitness && action == DecommissionMode::OBJECTACTION_EVACUATEALLDATA) {
        return HostDecommissionMode::EvacuateAllData;
    }
    Ardel::ThrowInvalidArgument("objectAction");
}

// Ignores case, unlike the parsing of requests, but doesn't trim blanks: "evacuateAllData " with a
// trailing space yields EnsureAccessibility.
HostDecommissionMode ToDefaultMode(const std::string& option) {
    if (strcasecmp(option.c_str(), DecommissionMode::OBJECTACTION_NOACTION) == 0) return HostDecommissionMode::NoAction;
    if (strcasecmp(option.c_str(), DecommissionMode::OBJECTACTION_EVACUATEALLDATA) == 0) {
        return HostDecommissionMode::EvacuateAllData;
    }
    return HostDecommissionMode::EnsureAccessibility;
}

}  // namespace Hostsvc
