// Converts the state and mode of a host's decommissioning between directory entries, API requests and texts.
#pragma once

#include <optional>
#include <string>

#include "platform/base_types/pexa_configuration.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"
#include "platform/kernel_control/records.h"

namespace Hostsvc {

/// Whether the host is decommissioned. A decommissioned host is in maintenance mode.
enum class HostDecommissionState : uint32_t { Decommissioned, InProgress, NotDecommissioned, Cancelling };
/// What happens to the host's data when the host is decommissioned.
using HostDecommissionMode = HostCtl::Pexa::DecommissionMode;

std::string HostDecommissionStateToString(HostDecommissionState state);
std::string HostDecommissionModeToString(HostDecommissionMode mode);

struct HostDecommissionInfo {
    HostDecommissionState state = HostDecommissionState::NotDecommissioned;
    HostDecommissionMode mode = HostDecommissionMode::None;
    uint32_t version = 0;

    bool operator==(const HostDecommissionInfo&) const = default;
};

/// Sets `info` to the state that a directory record describes. Returns KELM_BAD_PARAM if the record has an unknown
/// phase or job type. An unknown phase leaves `info` unchanged, and an unknown job type sets the mode to None.
KELM_ReturnStatus ToHostDecommissionState(const QuilmDecomStateEntry& record, HostDecommissionInfo& info);
/// Returns the directory record for this state, which must be Decommissioned or NotDecommissioned.
QuilmDecomStateEntry MakeDecommissionRecord(const HostDecommissionInfo& info);
/// Returns the number that represents the mode in QuilmDecomStateEntry::decomJobType.
uint32_t ToJobType(HostDecommissionMode mode);

/// Returns the mode that the request names, or nullopt if it names none. `specification` may be null. Throws
/// InvalidArgument if the mode is unknown, or if the request asks a witness to evacuate data: a witness has none.
std::optional<HostDecommissionMode> ToHostDecommissionMode(const Kor::Host::MaintenanceSpec* specification,
                                                           bool isWitness);
/// Returns the mode for requests that name none. `option` is the value of the host agent's option for this mode.
/// Unknown values mean EnsureAccessibility.
HostDecommissionMode ToDefaultMode(const std::string& option);

}  // namespace Hostsvc
