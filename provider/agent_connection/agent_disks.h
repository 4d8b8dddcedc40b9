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

/// Caches this host's disks. Thread-safe. No lock is held while the host agent is called. If several threads refresh
/// the disks at the same time, the last response is kept.
class AgentDisks {
public:
    /// Returns the cached disks. Calls the host agent if no disks are cached yet, or if `refresh` is true, so don't
    /// hold a lock. If the host agent throws an exception, passes it on and keeps the cached disks.
    Welmo::Ref<HostDisks> Get(bool refresh);
    void Set(const Welmo::Ref<HostDisks>& disks);

private:
    Welmo::AtomicGuard::Slot _guard = ATOMIC_FLAG_INIT;
    Welmo::Ref<HostDisks> _disks;
};

}  // namespace Hostsvc
