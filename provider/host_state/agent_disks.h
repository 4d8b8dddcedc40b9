// The host agent's disk list, as last fetched.
#pragma once

#include "platform/base_types/disks.h"
#include "platform/runtime/object.h"

namespace Hostsvc {

using HostDisks = Ardel::DataArray<Kor::Host::ScsiDisk>;

/// May be used by any thread. The agent is asked without a lock held; of two answers the later one stays.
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
