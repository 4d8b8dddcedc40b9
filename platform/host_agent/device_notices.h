#pragma once

#include "platform/runtime/locks.h"
#include "platform/runtime/thread_pool.h"

namespace HostAgent {

/// Makes the managed object "pexaSystemEx" look for changed devices. Does nothing if this process doesn't serve that
/// object.
class DeviceNotices : public Welmo::ObjectImpl {
public:
    /// Calls the managed object one second from now. Does nothing if a call is already scheduled, so that several
    /// devices that are added or removed together cause a single call. Never throws or blocks.
    void Announce();
    /// Cancels the call that Announce() has scheduled.
    void Stop();

private:
    void Send();

    Welmo::System::MutexValue _lock;
    Welmo::Ref<Welmo::System::ScheduledItem> _item GUARDED_BY(_lock);
};

}  // namespace HostAgent
