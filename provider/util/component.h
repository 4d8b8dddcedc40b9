#pragma once

#include "platform/runtime/log.h"
#include "provider/util/provider_lock.h"

namespace Hostsvc {

/// A part of the provider that has its own state and rules. The provider creates all components, and starts, refreshes
/// and stops them in a fixed order. Work that is still running may keep a component alive after the provider is
/// destroyed.
class Component : public Welmo::ObjectImpl {
public:
    /// Called once in the daemon, before the first refresh. If it throws an exception, it is called again before the
    /// next refresh.
    virtual void StartLocked() REQUIRES(theProviderLock) {}
    /// Updates this component after the kernel's state was reread. Called when the daemon starts, after StartLocked(),
    /// and at each later refresh.
    virtual void RefreshLocked() REQUIRES(theProviderLock) {}
    /// Ends running operations, wakes waiting threads, and prevents all retries. Called without holding a lock. The
    /// component's other functions may still be called afterward.
    virtual void Stop() {}
};

}  // namespace Hostsvc
