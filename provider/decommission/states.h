// What it means to take this host out of service, in the words of each who has some for it.
#pragma once

#include <optional>
#include <string>

#include "platform/base_types/pexa_configuration.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"
#include "platform/kernel_control/records.h"

namespace Hostsvc {

/// Whether the host is in service.
enum class HostDecommissionState : uint32_t { Decommissioned, InProgress, NotDecommissioned, Cancelling };
/// What happens to its data.
using HostDecommissionMode = HostCtl::Pexa::DecommissionMode;

std::string HostDecommissionStateToString(HostDecommissionState state);
std::string HostDecommissionModeToString(HostDecommissionMode mode);

struct HostDecommissionInfo {
    HostDecommissionState state = HostDecommissionState::NotDecommissioned;
    HostDecommissionMode mode = HostDecommissionMode::None;
    uint32_t version = 0;

    bool operator==(const HostDecommissionInfo&) const = default;
};

/// A record of the directory as a state of the host. KELM_BAD_PARAM for a phase or job type that there isn't.
KELM_ReturnStatus ToHostDecommissionState(const QuilmDecomStateEntry& record, HostDecommissionInfo& info);
/// The record that says this of a host. There is one for a host in service and for one that isn't.
QuilmDecomStateEntry MakeDecommissionRecord(const HostDecommissionInfo& info);
/// The mode's `decomJobType`.
uint32_t ToJobType(HostDecommissionMode mode);

/// The mode that a request names, if it names one. Throws InvalidArgument for a mode that there isn't, and for one that
/// moves data off a witness, which has none.
std::optional<HostDecommissionMode> ToHostDecommissionMode(const Kor::Host::MaintenanceSpec* specification,
                                                           bool isWitness);
/// The mode for requests that name none, as the host agent's option has it.
HostDecommissionMode ToDefaultMode(const std::string& option);

}  // namespace Hostsvc
