#pragma once

#include "platform/runtime/locks.h"
#include "platform/runtime/thread_pool.h"

namespace HostAgent {

/// Tells the storage management to look for changed devices, by calling the managed object "pexaSystemEx". Does nothing
/// if this process doesn't serve that object.
class DeviceNotices : public Welmo::ObjectImpl {
public:
    /// Schedules this call in one second, unless one is scheduled already. The delay is useful because devices are
    /// often added or removed in groups. Never throws or waits.
    void Announce();
    /// Cancels the call that Announce() has scheduled.
    void Stop();

private:
    void Send();

    Welmo::System::MutexValue _lock;
    Welmo::Ref<Welmo::System::ScheduledItem> _item GUARDED_BY(_lock);
};

}  // namespace HostAgent
