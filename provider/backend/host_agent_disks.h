// What the host agent tells of this host.
#pragma once

#include <cstdint>

#include "platform/base_types/disks.h"
#include "platform/base_types/pexa_configuration.h"

namespace Pexasvc::Util {

class PexaUtil {
public:
    /// The host's disks, never null. Asks the host agent: hold no lock. Throws its faults; other failures become
    /// Ardel::Fault::SystemError.
    static void GetDisksFromQuayd(Welmo::Ref<Ardel::DataArray<Kor::Host::ScsiDisk>>& disks);
};

/// How many members the information lists; 0 for none.
uint32_t GetRuntimeInfoMemberCount(const Kor::Pexa::Host::PexaRuntimeInfo* info);
uint32_t GetClusterStatusMemberCount(const Kor::Pexa::Host::ClusterStatus* status);

}  // namespace Pexasvc::Util
