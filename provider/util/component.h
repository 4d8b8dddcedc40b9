// What the provider consists of.
#pragma once

#include "platform/runtime/log.h"
#include "provider/util/provider_lock.h"

namespace Hostsvc {

/// One concern of the provider, with members and rules of its own. The provider creates its components, hands each what
/// it needs, and starts, refreshes and stops them in one list. Work under way may hold them longer than the provider.
class Component : public Welmo::ObjectImpl {
public:
    /// In the daemon, once, before the first refresh. Whoever throws is tried again with the next one.
    virtual void StartLocked() REQUIRES(theProviderLock) {}
    /// The kernel's state was read anew: follow it. After the start, and whenever somebody asks for it.
    virtual void RefreshLocked() REQUIRES(theProviderLock) {}
    /// Ends what is under way, wakes who waits, and repeats nothing any more. Calls may still come. No lock is held.
    virtual void Stop() {}
};

}  // namespace Hostsvc
