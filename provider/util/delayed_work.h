#pragma once

#include <functional>

#include "platform/runtime/locks.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

/// Work that is done once, some time after it was asked for; what is asked for before then changes nothing. A member of
/// whoever does the work, whom the work itself keeps alive: Request([self = Ref<Owner>(this)] { ... }).
class DelayedWork {
public:
    explicit DelayedWork(std::chrono::microseconds delay) : _delay(delay) {}

    /// True: it waits from now on. May be called under any lock.
    bool Request(const std::function<void()>& work) {
        const Welmo::System::ScopedLock guard(_lock);
        if (_item || _isStopped) return false;
        Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(
            [this, work] {
                if (Begin()) work();
            },
            _delay, _item);
        return true;
    }
    bool IsWaiting() const {
        const Welmo::System::ScopedLock guard(_lock);
        return static_cast<bool>(_item);
    }
    /// Drops what was asked for.
    void Cancel() { Drop(false); }
    /// And lets nobody ask any more. Work that has begun goes on.
    void Stop() { Drop(true); }

private:
    bool Begin() {
        const Welmo::System::ScopedLock guard(_lock);
        const bool isWanted = static_cast<bool>(_item);
        _item = nullptr;
        return isWanted;
    }
    void Drop(bool isStopped) {
        Welmo::Ref<Welmo::System::ScheduledItem> item;
        {
            const Welmo::System::ScopedLock guard(_lock);
            item.Swap(_item);
            _isStopped = _isStopped || isStopped;
        }
        if (item) item->Cancel();
    }

    const std::chrono::microseconds _delay;
    mutable Welmo::System::MutexValue _lock;
    Welmo::Ref<Welmo::System::ScheduledItem> _item GUARDED_BY(_lock);
    bool _isStopped GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
