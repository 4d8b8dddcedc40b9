#include "platform/runtime/locks.h"

#include "platform/runtime/exception.h"
#include "platform/runtime/scheduler.h"

namespace Welmo::System {

namespace {

[[noreturn]] void PanicLockedTwice(const Place& second, const Place& first) {
    Panic("A thread locked the same lock twice: at %s:%u, after it had locked it at %s:%u\n", second.file_name(),
          second.line(), first.file_name(), first.line());
}

}  // namespace

/// The slow path of MutexValue, for a mutex that other threads hold or wait for. The bit MutexValue::kWaiters is
/// changed only while the scheduler's lock is held.
struct MutexSlowPath {
    using Held = Scheduler::Held;

    static uintptr_t WaitersBit(const MutexValue& mutex) {
        return Scheduler::Get().FindWaiterLocked(&mutex) != nullptr ? MutexValue::kWaiters : 0;
    }

    /// Waits until the calling thread holds the mutex. Returns false if the deadline passed first.
    ///
    /// On the real clock, any running thread can take an unlocked mutex, even if others are waiting for it, because
    /// this saves a thread switch. If a woken thread finds that another thread has taken the mutex, it goes back to the
    /// end of the queue. When its next turn comes, the mutex is handed over to it directly. On a simulated clock, the
    /// mutex is always handed over to the thread that has waited longest.
    static bool AcquireLocked(Held& held, MutexValue& mutex, int64_t deadline, const Place& place) {
        const uintptr_t self = ThisThreadId();
        for (bool hasLost = false;;) {
            uintptr_t state = mutex._state.load(std::memory_order_relaxed);
            if ((state & ~MutexValue::kWaiters) == 0) {
                if (mutex._state.compare_exchange_strong(state, self | WaitersBit(mutex), std::memory_order_acquire))
                    break;
                continue;
            }
            if ((state & MutexValue::kWaiters) == 0 &&
                !mutex._state.compare_exchange_strong(state, state | MutexValue::kWaiters, std::memory_order_relaxed)) {
                continue;
            }
            const bool woken = Scheduler::Get().Park(held, {.object = &mutex,
                                                            .reason = "a lock",
                                                            .deadline = deadline,
                                                            .place = place,
                                                            .mutex = &mutex,
                                                            .wanted = hasLost ? 1U : 0U});
            if (mutex.IsHeld()) break;
            if (!woken) return false;
            hasLost = true;
        }
        mutex._place = place;
        return true;
    }

    static void ReleaseLocked(MutexValue& mutex) {
        Scheduler& scheduler = Scheduler::Get();
        ThreadRecord* next = scheduler.FindWaiterLocked(&mutex);
        if (next == nullptr) {
            mutex._state.store(0, std::memory_order_release);
            return;
        }
        const bool handOver = next->wanted != 0 || Scheduler::IsSimulated();
        if (!handOver) mutex._state.store(0, std::memory_order_release);
        const uintptr_t newHolder = next->id;
        scheduler.EndWaitLocked(*next);
        if (handOver) mutex._state.store(newHolder | WaitersBit(mutex), std::memory_order_release);
    }

    static bool Lock(MutexValue& mutex, int64_t deadline, const Place& place) NO_THREAD_SAFETY_ANALYSIS {
        if (mutex.IsHeld()) PanicLockedTwice(place, mutex._place);
        // Spin briefly before sleeping, because most locks are held for less time than a thread needs to fall asleep.
        for (int i = 0; i < 100 && !Scheduler::IsSimulated(); ++i) {
            if (mutex._state.load(std::memory_order_relaxed) == 0 && mutex.TryLock(place)) return true;
        }
        return Scheduler::Get().Block([&](Held& held) { return AcquireLocked(held, mutex, deadline, place); });
    }
};

void MutexValue::LockContended(Place place) { MutexSlowPath::Lock(*this, Scheduler::kNever, place); }

bool MutexValue::LockFor(int64_t micros, Place place) {
    return TryLock(place) || MutexSlowPath::Lock(*this, Scheduler::DeadlineAfter(micros), place);
}

void MutexValue::UnlockContended() {
    if (!IsHeld()) Panic("A thread unlocks a lock that it doesn't hold\n");
    const auto held = Scheduler::Get().TakeLock();
    MutexSlowPath::ReleaseLocked(*this);
}

bool ConditionVariable::WaitUntil(MutexValue& mutex, int64_t deadline, Place place, bool endsWithSleeps) {
    if (!mutex.IsHeld())
        Panic("A thread waits for a condition variable without holding its mutex, at %s:%u\n", place.file_name(),
              place.line());
    return Scheduler::Get().Block([&](Scheduler::Held& held) {
        ++_waiters;
        MutexSlowPath::ReleaseLocked(mutex);
        const bool woken = Scheduler::Get().Park(held, {.object = this,
                                                        .reason = "a condition variable",
                                                        .deadline = deadline,
                                                        .place = place,
                                                        .endsWithSleeps = endsWithSleeps});
        --_waiters;
        MutexSlowPath::AcquireLocked(held, mutex, Scheduler::kNever, place);
        return woken;
    });
}

void ConditionVariable::Wait(MutexValue& mutex, Place place) { WaitUntil(mutex, Scheduler::kNever, place); }

bool ConditionVariable::WaitFor(MutexValue& mutex, int64_t micros, Place place) {
    return WaitUntil(mutex, Scheduler::DeadlineAfter(micros), place);
}

bool ConditionVariable::SleepFor(MutexValue& mutex, int64_t micros, Place place) {
    return WaitUntil(mutex, Scheduler::DeadlineAfter(micros), place, true);
}

void ConditionVariable::Signal() {
    if (_waiters == 0) return;
    Scheduler& scheduler = Scheduler::Get();
    const auto held = scheduler.TakeLock();
    if (ThreadRecord* thread = scheduler.FindWaiterLocked(this)) scheduler.EndWaitLocked(*thread);
}

void ConditionVariable::Broadcast() {
    if (_waiters == 0) return;
    const auto held = Scheduler::Get().TakeLock();
    Scheduler::Get().EndWaitsLocked(this);
}

void RWLock::CheckNotHeld(Place place) const {
    if (IsHeld()) PanicLockedTwice(place, _place);
    for (const auto& [lock, first] : Scheduler::Self().readLocks) {
        if (lock == this) PanicLockedTwice(place, first);
    }
}

void RWLock::LockShared(Place place) {
    CheckNotHeld(place);
    uint64_t state = _state.load(std::memory_order_relaxed);
    while ((state & (kWaiters | kWriter)) == 0 &&
           !_state.compare_exchange_weak(state, state + kReader, std::memory_order_acquire)) {
    }
    if ((state & (kWaiters | kWriter)) != 0) LockContended(kReader, place);
    Scheduler::Self().readLocks.emplace_back(this, place);
}

void RWLock::UnlockShared() {
    auto& readLocks = Scheduler::Self().readLocks;
    if (std::erase_if(readLocks, [this](const auto& entry) { return entry.first == this; }) == 0) {
        Panic("A thread unlocks a lock that it doesn't hold\n");
    }
    if (_state.fetch_sub(kReader, std::memory_order_release) == kReader + kWaiters) HandOver();
}

void RWLock::Lock(Place place) {
    CheckNotHeld(place);
    uint64_t state = 0;
    if (!_state.compare_exchange_strong(state, kWriter, std::memory_order_acquire)) LockContended(kWriter, place);
    _writer.store(ThisThreadId(), std::memory_order_relaxed);
    _place = place;
}

void RWLock::Unlock() {
    if (!IsHeld()) Panic("A thread unlocks a lock that it doesn't hold\n");
    _writer.store(0, std::memory_order_relaxed);
    if (_state.fetch_sub(kWriter, std::memory_order_release) == kWriter + kWaiters) HandOver();
}

bool RWLock::IsHeld() const { return _writer.load(std::memory_order_relaxed) == ThisThreadId(); }

void RWLock::LockContended(uint64_t wanted, Place place) {
    Scheduler::Get().Block([&](Scheduler::Held& held) {
        for (;;) {
            uint64_t state = _state.load(std::memory_order_relaxed);
            const bool isFree = wanted == kWriter ? state == 0 : (state & (kWaiters | kWriter)) == 0;
            const uint64_t next = isFree ? state + wanted : state | kWaiters;
            if (!_state.compare_exchange_strong(state, next, std::memory_order_acquire)) continue;
            // After a wait, this thread already holds the lock: HandOver() has added it to _state.
            return isFree ||
                   Scheduler::Get().Park(
                       held, {.object = this, .reason = "a reader-writer lock", .place = place, .wanted = wanted});
        }
    });
}

void RWLock::HandOver() {
    Scheduler& scheduler = Scheduler::Get();
    const auto held = scheduler.TakeLock();
    // Hand the lock over only if nobody holds it. While _state is kWaiters, no thread can take it without queueing.
    if (_state.load(std::memory_order_acquire) != kWaiters) return;
    uint64_t state = 0;
    ThreadRecord* next = scheduler.FindWaiterLocked(this);
    while (next != nullptr && (state == 0 || (state != kWriter && next->wanted == kReader))) {
        state += next->wanted;
        // Make the thread a holder of the lock before it can run.
        _state.store(state | kWaiters, std::memory_order_release);
        scheduler.EndWaitLocked(*next);
        next = scheduler.FindWaiterLocked(this);
    }
    if (next == nullptr) _state.fetch_and(~kWaiters, std::memory_order_release);
}

namespace SystemFactory {

Ref<Mutex> CreateMutex() { return Ref<Mutex>(new Mutex); }
Ref<Mutex> CreateTimedMutex() { return CreateMutex(); }
Ref<ConditionVariable> CreateConditionVariable() { return Ref<ConditionVariable>(new ConditionVariable); }
Ref<RWLock> CreateRWLock(int) { return Ref<RWLock>(new RWLock); }
Ref<LockableObject> CreateLockable() { return Ref<LockableObject>(new LockableObjectImpl); }

}  // namespace SystemFactory

}  // namespace Welmo::System
