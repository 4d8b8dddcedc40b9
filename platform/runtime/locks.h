// Locks and conditions. None is recursive: who takes one twice ends the process with both places instead of hanging.
#pragma once

#include <atomic>
#include <cstdint>
#include <source_location>
#include <utility>

#include "platform/runtime/object.h"
#include "platform/runtime/thread_safety.h"

namespace Welmo::System {

/// Where a lock was taken. Filled in by the compiler.
using Place = std::source_location;

/// Names the calling thread while it lives. Even, and never 0.
inline uintptr_t ThisThreadId() { return reinterpret_cast<uintptr_t>(__builtin_thread_pointer()); }

/// A lock to hold as a plain member. Given back by the thread that took it.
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
    /// False: not free within that time.
    bool LockFor(int64_t micros, Place place = Place::current()) TRY_ACQUIRE(true);
    /// By the calling thread.
    bool IsHeld() const { return (_state.load(std::memory_order_relaxed) & ~kWaiters) == ThisThreadId(); }

    /// The thread that holds it, 0 for none, and where it took it. For reports while nobody changes it.
    std::pair<uintptr_t, Place> GetHolder() const {
        return {_state.load(std::memory_order_relaxed) & ~kWaiters, _place};
    }

private:
    friend struct MutexSlowPath;

    static constexpr uintptr_t kWaiters = 1;

    void LockContended(Place place);
    void UnlockContended();

    // The holder, 0 for none. With kWaiters, threads wait and the lock is given back through UnlockContended.
    std::atomic<uintptr_t> _state{0};
    Place _place;
};

/// A counted lock, for classes that share or replace theirs.
class Mutex : public ObjectImpl, public MutexValue {};

class ConditionVariable : public ObjectImpl {
public:
    /// Gives the lock back while it waits. Returns only after Signal or Broadcast.
    void Wait(MutexValue& mutex, Place place = Place::current()) REQUIRES(mutex);
    /// False: the time is over.
    bool WaitFor(MutexValue& mutex, int64_t micros, Place place = Place::current()) REQUIRES(mutex);
    /// As WaitFor. False also, at once or early, when the thread pool is shutting down.
    bool SleepFor(MutexValue& mutex, int64_t micros, Place place = Place::current()) REQUIRES(mutex);

    /// Wakes the thread that has waited longest.
    void Signal();
    void Broadcast();

private:
    bool WaitUntil(MutexValue& mutex, int64_t deadline, Place place, bool endsWithSleeps = false);

    std::atomic<int> _waiters{0};
};

/// Many readers or one writer. Readers that come after a waiting writer wait too.
class CAPABILITY("reader-writer lock") RWLock : public ObjectImpl {
public:
    void LockShared(Place place = Place::current()) ACQUIRE_SHARED();
    void UnlockShared() RELEASE_SHARED();
    void Lock(Place place = Place::current()) ACQUIRE();
    void Unlock() RELEASE();
    /// For writing, by the calling thread.
    bool IsHeld() const;

private:
    static constexpr uint64_t kWaiters = 1;
    static constexpr uint64_t kWriter = 2;
    static constexpr uint64_t kReader = 4;

    void CheckNotHeld(Place place) const;
    void LockContended(uint64_t wanted, Place place);
    void HandOn();

    // kWaiters, kWriter, and kReader for each reader. With kWaiters, everybody else goes through the scheduler.
    std::atomic<uint64_t> _state{0};
    std::atomic<uintptr_t> _writer{0};
    Place _place;
};

/// An object that lends its lock to callers, so that several calls see one state.
class CAPABILITY("object lock") LockableObject : public virtual Object {
public:
    virtual void Lock(Place place = Place::current()) ACQUIRE() = 0;
    virtual void Unlock() RELEASE() = 0;
    /// By the calling thread.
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

/// Holds a lock to the end of the scope. May give it back and take it again in between.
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

/// Holds an RWLock or an RWLockableObjectImpl for reading.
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

/// Holds an RWLock or an RWLockableObjectImpl for writing.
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
/// For locks that are taken with LockFor.
Ref<Mutex> CreateTimedMutex();
Ref<ConditionVariable> CreateConditionVariable();
/// All kinds behave alike.
Ref<RWLock> CreateRWLock(int kind);
Ref<LockableObject> CreateLockable();
}  // namespace SystemFactory

}  // namespace Welmo::System
