// The provider lock. The compiler checks who holds it, under one name for all components.
#pragma once

#include "platform/runtime/locks.h"

namespace Hostsvc {

/// What the provider lock guards is GUARDED_BY(theProviderLock); who expects it held REQUIRES(theProviderLock). There
/// is one provider in the process, and the lock is an object that it makes first and hands to its components.
class CAPABILITY("provider lock") ProviderLockName {};
inline ProviderLockName theProviderLock;  // NOLINT(misc-definitions-in-headers)

/// Holds the provider lock to the end of the scope. May give it back and take it again in between.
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

/// For an operation whose caller holds the lock: gives it back to the end of the scope, around a call that takes long
/// or needs others to get on. What was read before may be old afterwards.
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
