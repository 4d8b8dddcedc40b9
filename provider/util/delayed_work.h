#pragma once

#include <cstdint>
#include <functional>

#include "platform/runtime/locks.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

/// Work that runs once, some time after it was requested. Further requests are ignored while one is waiting.
///
/// This object is usually a member of the object that does the work. The work must keep that object alive:
///
///     _work.Request([self = Ref<Owner>(this)] { self->DoWork(); });
class DelayedWork {
public:
    explicit DelayedWork(std::chrono::microseconds delay) : _delay(delay) {}

    /// Schedules the work. Returns false if other work is already waiting, or if Stop() was called. Throws an exception
    /// if the thread pool has shut down. Can be called while holding any lock.
    bool Request(const std::function<void()>& work) {
        const Welmo::System::ScopedLock guard(_lock);
        if (_item || _isStopped) return false;
        Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(
            [this, work, number = ++_number] {
                if (TryStart(number)) work();
            },
            _delay, _item);
        return true;
    }
    bool IsWaiting() const {
        const Welmo::System::ScopedLock guard(_lock);
        return static_cast<bool>(_item);
    }
    /// Cancels the work that is waiting. Work that has already started continues.
    void Cancel() { Drop(false); }
    /// Does the same as Cancel(), and also prevents all later requests.
    void Stop() { Drop(true); }

private:
    /// Returns false if the work was canceled while it was starting. In that case, `_item` may already belong to the
    /// next request.
    bool TryStart(std::uint64_t number) {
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
    std::uint64_t _number GUARDED_BY(_lock) = 0;  // the number of the last request
    bool _isStopped GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
