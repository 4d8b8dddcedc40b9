// The provider lock, which guards state that several components share. The compiler checks that it is held where
// necessary.
#pragma once

#include "platform/runtime/locks.h"

namespace Hostsvc {

/// The provider lock's name in thread-safety annotations. GUARDED_BY(theProviderLock) marks data that the lock guards,
/// and REQUIRES(theProviderLock) marks functions whose callers must hold it.
///
/// The lock itself is an object that the provider creates and passes to its components. One name is enough, because a
/// process has only one provider.
class CAPABILITY("provider lock") ProviderLockName {};
inline ProviderLockName theProviderLock;  // NOLINT(misc-definitions-in-headers)

/// Holds the provider lock until the end of the scope. Unlock() and Lock() can release the lock and take it again in
/// between.
class SCOPED_CAPABILITY ProviderGuard {
public:
    using Place = Welmo::System::Place;

    explicit ProviderGuard(const Welmo::Ref<Welmo::System::LockableObject>& lock, Place place = Place::current())
        ACQUIRE(theProviderLock)
        : _guard(lock.Get(), place) {}
    ~ProviderGuard() RELEASE() = default;
    ProviderGuard(const ProviderGuard&) = delete;
    ProviderGuard& operator=(const ProviderGuard&) = delete;

    void Unlock() RELEASE() { _guard.Unlock(); }
    void Lock(Place place = Place::current()) ACQUIRE() { _guard.Lock(place); }

private:
    Welmo::System::ScopedLock _guard;
};

/// Releases the provider lock until the end of the scope. The caller must hold the lock. Use this around a call that
/// takes long, or that waits for threads that need the lock. Data that was read before may be outdated afterward.
class SCOPED_CAPABILITY ProviderPause {
public:
    explicit ProviderPause(const Welmo::Ref<Welmo::System::LockableObject>& lock) RELEASE(theProviderLock)
        : _lock(lock) {
        _lock->Unlock();
    }
    ~ProviderPause() RELEASE() { _lock->Lock(); }
    ProviderPause(const ProviderPause&) = delete;
    ProviderPause& operator=(const ProviderPause&) = delete;

private:
    const Welmo::Ref<Welmo::System::LockableObject> _lock;
};

}  // namespace Hostsvc
