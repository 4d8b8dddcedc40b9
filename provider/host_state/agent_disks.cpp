/*
 * Keeps one shared disk list behind a short guard and asks the agent for a new one outside it.
 */
#include "provider/host_state/agent_disks.h"

#include "provider/backend/host_agent_disks.h"

namespace Hostsvc {

using Welmo::Ref;

Ref<HostDisks> AgentDisks::Get(bool refresh) {
    Ref<HostDisks> disks;
    {
        const Welmo::AtomicGuard guard(_guard);
        disks = _disks;
    }
    if (disks && !refresh) return disks;
    Pexasvc::Util::PexaUtil::GetDisksFromQuayd(disks);
    Set(disks);
    return disks;
}

void AgentDisks::Set(const Ref<HostDisks>& disks) {
    // The swap leaves the old list in `held`, which is released after the guard ends.
    Ref<HostDisks> held = disks;
    const Welmo::AtomicGuard guard(_guard);
    held.Swap(_disks);
}

}  // namespace Hostsvc
