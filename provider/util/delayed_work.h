#pragma once

#include <cstdint>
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
            [this, work, number = ++_number] {
                if (Begin(number)) work();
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
    /// False: it was dropped when it was just beginning, and the item is somebody else's by now.
    bool Begin(std::uint64_t number) {
        const Welmo::System::ScopedLock guard(_lock);
        if (!_item || number != _number) return false;
        _item = nullptr;
        return true;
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
    std::uint64_t _number GUARDED_BY(_lock) = 0;  // of the last request
    bool _isStopped GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
