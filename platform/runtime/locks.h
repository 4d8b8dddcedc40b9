// Locks and condition variables. No lock is recursive: if a thread locks the same lock twice, the process aborts with a
// message that names both places in the code.
#pragma once

#include <atomic>
#include <cstdint>
#include <source_location>
#include <utility>

#include "platform/runtime/object.h"
#include "platform/runtime/thread_safety.h"

namespace Welmo::System {

/// The line of code that locks or waits, for error messages. Omit arguments of this type, so that the compiler fills in
/// the caller's line.
using Place = std::source_location;

/// Returns a number that identifies the calling thread while it runs. The number is even and never 0.
inline uintptr_t ThisThreadId() { return reinterpret_cast<uintptr_t>(__builtin_thread_pointer()); }

/// A mutex. Only the thread that locked it may unlock it.
class CAPABILITY("mutex") MutexValue {
public:
    constexpr MutexValue() = default;
    MutexValue(const MutexValue&) = delete;
    MutexValue& operator=(const MutexValue&) = delete;

    void Lock(Place place = Place::current()) ACQUIRE() {
        uintptr_t free = 0;
        if (!_state.compare_exchange_strong(free, ThisThreadId(), std::memory_order_acquire)) LockContended(place);
        _place = place;
    }
    void Unlock() RELEASE() {
        uintptr_t held = ThisThreadId();
        if (!_state.compare_exchange_strong(held, 0, std::memory_order_release)) UnlockContended();
    }
    bool TryLock(Place place = Place::current()) TRY_ACQUIRE(true) {
        uintptr_t free = 0;
        if (!_state.compare_exchange_strong(free, ThisThreadId(), std::memory_order_acquire)) return false;
        _place = place;
        return true;
    }
    /// Waits for at most `micros` microseconds. Returns false if the mutex could not be locked in that time.
    bool LockFor(int64_t micros, Place place = Place::current()) TRY_ACQUIRE(true);
    /// Returns whether the calling thread holds the mutex.
    bool IsHeld() const { return (_state.load(std::memory_order_relaxed) & ~kWaiters) == ThisThreadId(); }

    /// Returns the id of the thread that holds the mutex, and the line that locked it. The id is 0 if no thread holds
    /// the mutex. Use this only for messages: the result may be wrong if another thread locks or unlocks the mutex
    /// meanwhile.
    std::pair<uintptr_t, Place> GetHolder() const {
        return {_state.load(std::memory_order_relaxed) & ~kWaiters, _place};
    }

private:
    friend struct MutexSlowPath;

    static constexpr uintptr_t kWaiters = 1;

    void LockContended(Place place);
    void UnlockContended();

    // The id of the thread that holds the mutex, or 0. The lowest bit is kWaiters: if it is set, threads are waiting
    // for the mutex, and Unlock() must call UnlockContended().
    std::atomic<uintptr_t> _state{0};
    Place _place;
};

/// A reference-counted mutex, for classes that share their mutex with other objects or replace it.
class Mutex : public ObjectImpl, public MutexValue {};

class ConditionVariable : public ObjectImpl {
public:
    /// Unlocks the mutex, waits for Signal() or Broadcast(), and locks the mutex again. There are no spurious wakeups.
    void Wait(MutexValue& mutex, Place place = Place::current()) REQUIRES(mutex);
    /// Like Wait(), but waits for at most `micros` microseconds. Returns false if no signal came in that time.
    bool WaitFor(MutexValue& mutex, int64_t micros, Place place = Place::current()) REQUIRES(mutex);
    /// Like WaitFor(), but also stops waiting and returns false if a thread pool is shutting down or was shut down.
    bool SleepFor(MutexValue& mutex, int64_t micros, Place place = Place::current()) REQUIRES(mutex);

    /// Wakes the thread that has waited longest.
    void Signal();
    void Broadcast();

private:
    bool WaitUntil(MutexValue& mutex, int64_t deadline, Place place, bool endsWithSleeps = false);

    std::atomic<int> _waiters{0};
};

/// A lock that is held either by any number of readers or by one writer. While a writer waits, new readers wait behind
/// it.
class CAPABILITY("reader-writer lock") RWLock : public ObjectImpl {
public:
    void LockShared(Place place = Place::current()) ACQUIRE_SHARED();
    void UnlockShared() RELEASE_SHARED();
    void Lock(Place place = Place::current()) ACQUIRE();
    void Unlock() RELEASE();
    /// Returns whether the calling thread holds the lock for writing.
    bool IsHeld() const;

private:
    static constexpr uint64_t kWaiters = 1;
    static constexpr uint64_t kWriter = 2;
    static constexpr uint64_t kReader = 4;

    void CheckNotHeld(Place place) const;
    void LockContended(uint64_t wanted, Place place);
    void HandOver();

    // The sum of kWriter if a writer holds the lock, kReader for each reader, and kWaiters if threads are waiting.
    // While kWaiters is set, every other thread that wants the lock must wait behind them.
    std::atomic<uint64_t> _state{0};
    std::atomic<uintptr_t> _writer{0};
    Place _place;
};

/// An object that callers can lock, so that it doesn't change between several of their calls.
class CAPABILITY("object lock") LockableObject : public virtual Object {
public:
    virtual void Lock(Place place = Place::current()) ACQUIRE() = 0;
    virtual void Unlock() RELEASE() = 0;
    /// Returns whether the calling thread holds the object's lock.
    virtual bool IsHeld() const = 0;
};

class LockableObjectImpl : public ObjectImpl, public virtual LockableObject {
public:
    void Lock(Place place = Place::current()) override NO_THREAD_SAFETY_ANALYSIS { _mutex.Lock(place); }
    void Unlock() override NO_THREAD_SAFETY_ANALYSIS { _mutex.Unlock(); }
    bool IsHeld() const override { return _mutex.IsHeld(); }

private:
    MutexValue _mutex;
};

class CAPABILITY("object lock") RWLockableObjectImpl : public ObjectImpl {
public:
    void LockShared(Place place = Place::current()) ACQUIRE_SHARED() NO_THREAD_SAFETY_ANALYSIS {
        _lock.LockShared(place);
    }
    void UnlockShared() RELEASE_SHARED() NO_THREAD_SAFETY_ANALYSIS { _lock.UnlockShared(); }
    void Lock(Place place = Place::current()) ACQUIRE() NO_THREAD_SAFETY_ANALYSIS { _lock.Lock(place); }
    void Unlock() RELEASE() NO_THREAD_SAFETY_ANALYSIS { _lock.Unlock(); }

private:
    RWLock _lock;
};

/// Holds a lock until the end of the scope. The lock can be released and locked again in between.
class SCOPED_CAPABILITY ScopedLock {
public:
    explicit ScopedLock(MutexValue& mutex, Place place = Place::current()) ACQUIRE(mutex) : _mutex(&mutex) {
        Lock(place);
    }
    explicit ScopedLock(const Ref<Mutex>& mutex, Place place = Place::current()) ACQUIRE(*mutex) : _mutex(mutex.Get()) {
        Lock(place);
    }
    explicit ScopedLock(LockableObject& object, Place place = Place::current()) ACQUIRE(object) : _object(&object) {
        Lock(place);
    }
    explicit ScopedLock(LockableObject* object, Place place = Place::current()) ACQUIRE(object) : _object(object) {
        Lock(place);
    }
    ScopedLock(const ScopedLock&) = delete;
    ScopedLock& operator=(const ScopedLock&) = delete;
    ~ScopedLock() RELEASE() {
        if (_held) Unlock();
    }

    void Lock(Place place = Place::current()) ACQUIRE() NO_THREAD_SAFETY_ANALYSIS {
        _mutex != nullptr ? _mutex->Lock(place) : _object->Lock(place);
        _held = true;
    }
    void Unlock() RELEASE() NO_THREAD_SAFETY_ANALYSIS {
        _held = false;
        _mutex != nullptr ? _mutex->Unlock() : _object->Unlock();
    }

private:
    MutexValue* const _mutex = nullptr;
    LockableObject* const _object = nullptr;
    bool _held = false;
};

/// Holds an RWLock or an RWLockableObjectImpl for reading until the end of the scope.
template <class Lockable>
class SCOPED_CAPABILITY ScopedReadLock {
public:
    explicit ScopedReadLock(Lockable& lock, Place place = Place::current()) ACQUIRE_SHARED(lock) : _lock(lock) {
        lock.LockShared(place);
    }
    ScopedReadLock(const ScopedReadLock&) = delete;
    ScopedReadLock& operator=(const ScopedReadLock&) = delete;
    ~ScopedReadLock() RELEASE() NO_THREAD_SAFETY_ANALYSIS { _lock.UnlockShared(); }

private:
    Lockable& _lock;
};

/// Holds an RWLock or an RWLockableObjectImpl for writing until the end of the scope.
template <class Lockable>
class SCOPED_CAPABILITY ScopedWriteLock {
public:
    explicit ScopedWriteLock(Lockable& lock, Place place = Place::current()) ACQUIRE(lock) : _lock(lock) {
        lock.Lock(place);
    }
    ScopedWriteLock(const ScopedWriteLock&) = delete;
    ScopedWriteLock& operator=(const ScopedWriteLock&) = delete;
    ~ScopedWriteLock() RELEASE() NO_THREAD_SAFETY_ANALYSIS { _lock.Unlock(); }

private:
    Lockable& _lock;
};

namespace SystemFactory {
Ref<Mutex> CreateMutex();
/// Does the same as CreateMutex(), because all mutexes support LockFor().
Ref<Mutex> CreateTimedMutex();
Ref<ConditionVariable> CreateConditionVariable();
/// Creates a reader-writer lock. `kind` has no effect.
Ref<RWLock> CreateRWLock(int kind);
Ref<LockableObject> CreateLockable();
}  // namespace SystemFactory

}  // namespace Welmo::System
