#include "platform/runtime/locks.h"

#include "platform/runtime/exception.h"
#include "platform/runtime/scheduler.h"

namespace Welmo::System {

namespace {

[[noreturn]] void PanicTakenTwice(const Place& second, const Place& first) {
    Panic("A lock is taken twice by one thread: at %s:%u, held since %s:%u\n", second.file_name(), second.line(),
          first.file_name(), first.line());
}

}  // namespace

/// What a mutex does when somebody else wants it too. The bit kWaiters is set and cleared with the scheduler's lock
/// held.
struct MutexSlowPath {
    using Held = Scheduler::Held;

    static uintptr_t WaitersBit(const MutexValue& mutex) {
        return Scheduler::Get().FindWaiterLocked(&mutex) != nullptr ? MutexValue::kWaiters : 0;
    }

    /// On the real clock a lock that is given back is free for whoever comes first, which spares running threads a
    /// switch. Who has lost it that way once gets it handed over. On a simulated clock it is always handed over.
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
        const uintptr_t heir = next->id;
        scheduler.EndWaitLocked(*next);
        if (handOver) mutex._state.store(heir | WaitersBit(mutex), std::memory_order_release);
    }

    static bool Lock(MutexValue& mutex, int64_t deadline, const Place& place) NO_THREAD_SAFETY_ANALYSIS {
        if (mutex.IsHeld()) PanicTakenTwice(place, mutex._place);
        // A lock is mostly held for less time than a thread needs to fall asleep.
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
    if (!IsHeld()) Panic("A lock is given back by a thread that doesn't hold it\n");
    const auto held = Scheduler::Get().Take();
    MutexSlowPath::ReleaseLocked(*this);
}

bool ConditionVariable::WaitUntil(MutexValue& mutex, int64_t deadline, Place place, bool endsWithSleeps) {
    if (!mutex.IsHeld())
        Panic("A condition is waited for without its lock at %s:%u\n", place.file_name(), place.line());
    return Scheduler::Get().Block([&](Scheduler::Held& held) {
        ++_waiters;
        MutexSlowPath::ReleaseLocked(mutex);
        const bool woken = Scheduler::Get().Park(held, {.object = this,
                                                        .reason = "a condition",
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
    const auto held = scheduler.Take();
    if (ThreadRecord* thread = scheduler.FindWaiterLocked(this)) scheduler.EndWaitLocked(*thread);
}

void ConditionVariable::Broadcast() {
    if (_waiters == 0) return;
    const auto held = Scheduler::Get().Take();
    Scheduler::Get().EndWaitsLocked(this);
}

void RWLock::CheckNotHeld(Place place) const {
    if (IsHeld()) PanicTakenTwice(place, _place);
    for (const auto& [lock, first] : Scheduler::Self().shared) {
        if (lock == this) PanicTakenTwice(place, first);
    }
}

void RWLock::LockShared(Place place) {
    CheckNotHeld(place);
    uint64_t state = _state.load(std::memory_order_relaxed);
    while ((state & (kWaiters | kWriter)) == 0 &&
           !_state.compare_exchange_weak(state, state + kReader, std::memory_order_acquire)) {
    }
    if ((state & (kWaiters | kWriter)) != 0) LockContended(kReader, place);
    Scheduler::Self().shared.emplace_back(this, place);
}

void RWLock::UnlockShared() {
    auto& shared = Scheduler::Self().shared;
    if (std::erase_if(shared, [this](const auto& entry) { return entry.first == this; }) == 0) {
        Panic("A lock is given back by a thread that doesn't hold it\n");
    }
    if (_state.fetch_sub(kReader, std::memory_order_release) == kReader + kWaiters) HandOn();
}

void RWLock::Lock(Place place) {
    CheckNotHeld(place);
    uint64_t state = 0;
    if (!_state.compare_exchange_strong(state, kWriter, std::memory_order_acquire)) LockContended(kWriter, place);
    _writer.store(ThisThreadId(), std::memory_order_relaxed);
    _place = place;
}

void RWLock::Unlock() {
    if (!IsHeld()) Panic("A lock is given back by a thread that doesn't hold it\n");
    _writer.store(0, std::memory_order_relaxed);
    if (_state.fetch_sub(kWriter, std::memory_order_release) == kWriter + kWaiters) HandOn();
}

bool RWLock::IsHeld() const { return _writer.load(std::memory_order_relaxed) == ThisThreadId(); }

void RWLock::LockContended(uint64_t wanted, Place place) {
    Scheduler::Get().Block([&](Scheduler::Held& held) {
        for (;;) {
            uint64_t state = _state.load(std::memory_order_relaxed);
            const bool isFree = wanted == kWriter ? state == 0 : (state & (kWaiters | kWriter)) == 0;
            const uint64_t next = isFree ? state + wanted : state | kWaiters;
            if (!_state.compare_exchange_strong(state, next, std::memory_order_acquire)) continue;
            // Whoever ends the wait has entered this thread as a holder.
            return isFree ||
                   Scheduler::Get().Park(
                       held, {.object = this, .reason = "a reader-writer lock", .place = place, .wanted = wanted});
        }
    });
}

void RWLock::HandOn() {
    Scheduler& scheduler = Scheduler::Get();
    const auto held = scheduler.Take();
    // Nobody holds the lock and kWaiters keeps everybody out, unless another thread was faster here.
    if (_state.load(std::memory_order_acquire) != kWaiters) return;
    uint64_t state = 0;
    ThreadRecord* next = scheduler.FindWaiterLocked(this);
    while (next != nullptr && (state == 0 || (state != kWriter && next->wanted == kReader))) {
        state += next->wanted;
        // Entered before the thread can run.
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
