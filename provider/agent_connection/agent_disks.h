// This host's disks, as the host agent tells of them.
#pragma once

#include "platform/base_types/disks.h"
#include "platform/runtime/object.h"

namespace Pexasvc {

using HostDisks = Ardel::DataArray<Kor::Host::ScsiDisk>;

namespace Util {

/// The host's disks, never null. Asks the host agent: hold no lock. Throws its faults; other failures become
/// Ardel::Fault::SystemError.
Welmo::Ref<HostDisks> GetDisksFromQuayd();

}  // namespace Util
}  // namespace Pexasvc

namespace Hostsvc {

using Pexasvc::HostDisks;

/// The disks as last fetched. May be used by any thread. The agent is asked without a lock held; of two answers the
/// later one stays.
class AgentDisks {
public:
    /// Asks the agent when nothing is known yet, or when asked to. Hold no lock. Throws what the agent throws, and then
    /// keeps what it had.
    Welmo::Ref<HostDisks> Get(bool refresh);
    void Set(const Welmo::Ref<HostDisks>& disks);

private:
    Welmo::AtomicGuard::Slot _guard = ATOMIC_FLAG_INIT;
    Welmo::Ref<HostDisks> _disks;
};

}  // namespace Hostsvc
