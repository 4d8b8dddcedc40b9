// Tells who manages the host's storage that devices have come or gone.
#pragma once

#include "platform/runtime/locks.h"
#include "platform/runtime/thread_pool.h"

namespace HostAgent {

/// Where this process serves the storage's managed object, that is asked to look at the host again.
class DeviceNotices : public Welmo::ObjectImpl {
public:
    /// A second later, once for all devices until then: they often come and go in groups. Throws nothing, and waits for
    /// nobody.
    void Announce();
    /// Drops what was not said yet.
    void Stop();

private:
    void Send();

    Welmo::System::MutexValue _lock;
    Welmo::Ref<Welmo::System::ScheduledItem> _item GUARDED_BY(_lock);
};

}  // namespace HostAgent
