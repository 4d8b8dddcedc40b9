#pragma once

#include "platform/runtime/locks.h"

namespace Pexasvc {

/// Holds a lock to the end of the scope. Throws Kor::Fault::Timedout when it isn't free in time.
class SCOPED_CAPABILITY PexaSynchronized {
public:
    static constexpr int64_t kTimeout = 240'000'000;  // microseconds

    explicit PexaSynchronized(Welmo::System::MutexValue& mutex, int64_t timeout = kTimeout,
                              Welmo::System::Place place = Welmo::System::Place::current()) ACQUIRE(mutex);
    ~PexaSynchronized() RELEASE() { _mutex.Unlock(); }
    PexaSynchronized(const PexaSynchronized&) = delete;
    PexaSynchronized& operator=(const PexaSynchronized&) = delete;

private:
    Welmo::System::MutexValue& _mutex;
};

}  // namespace Pexasvc
