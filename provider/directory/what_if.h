// Converts predictions about the decommissioning of hosts and disks to the types of the management API.
#pragma once

#include <cstdint>
#include <string>

#include "platform/kernel_control/decommission.h"
#include "types/kor/pexa/host/objects.h"

namespace Hostsvc {

/// Returns the uuids as texts, in the same order.
Welmo::Ref<Ardel::Array<std::string>> BuildUuidTextArray(const PEXAUUID* uuids, uint32_t count);
/// Converts the prediction for one evacuation mode. If the decommissioning would succeed, the result contains the
/// affected objects and the bytes to synchronize. Otherwise it contains the reasons for the failure. All other
/// properties are unset.
Welmo::Ref<Kor::Pexa::Host::PexaWhatIfEvacDetail> BuildWhatIfEvacDetail(const PexaWhatIfSection& section);

}  // namespace Hostsvc
