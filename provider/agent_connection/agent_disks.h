// Reads this host's disks from the host agent.
#pragma once

#include "platform/base_types/disks.h"
#include "platform/runtime/object.h"

namespace Pexasvc {

using HostDisks = Ardel::DataArray<Kor::Host::ScsiDisk>;

namespace Util {

/// Returns this host's disks, and never null. Calls the host agent, so don't hold a lock. Throws the faults of the
/// agent, and SystemError for all other failures.
Welmo::Ref<HostDisks> GetDisksFromQuayd();

}  // namespace Util
}  // namespace Pexasvc

namespace Hostsvc {

using Pexasvc::HostDisks;

/// Caches this host's disks. Thread-safe. Holds no lock while it calls the host agent. If several threads refresh the
/// cache at the same time, it keeps the response that arrives last.
class AgentDisks {
public:
    /// Returns the cached disks. Calls the host agent if no disks are cached yet, or if `refresh` is true, so don't
    /// hold a lock. If the host agent throws an exception, the caller gets it, and the cache is unchanged.
    Welmo::Ref<HostDisks> Get(bool refresh);
    void Set(const Welmo::Ref<HostDisks>& disks);

private:
    Welmo::AtomicGuard::Slot _guard = ATOMIC_FLAG_INIT;
    Welmo::Ref<HostDisks> _disks;
};

}  // namespace Hostsvc
