// What administrators are told before they take a host or a disk out of service.
#pragma once

#include <cstdint>
#include <string>

#include "platform/kernel_control/decommission.h"
#include "types/kor/pexa/host/objects.h"

namespace Hostsvc {

/// The uuids' texts, in the same order.
Welmo::Ref<Ardel::Array<std::string>> BuildUuidTextArray(const PEXAUUID* uuids, uint32_t count);
/// What would happen has its objects and bytes, and a failure its reasons; the others stay unset.
Welmo::Ref<Kor::Pexa::Host::PexaWhatIfEvacDetail> BuildWhatIfEvacDetail(const PexaWhatIfSection& section);

}  // namespace Hostsvc
