#pragma once

#include "platform/runtime/locks.h"

namespace Pexasvc {

/// Holds a lock to the end of the scope. Throws Kor::Fault::Timedout when it isn't free within 240 s.
class SCOPED_CAPABILITY PexaSynchronized {
public:
    explicit PexaSynchronized(Welmo::System::MutexValue& mutex,
                              Welmo::System::Place place = Welmo::System::Place::current()) ACQUIRE(mutex);
    ~PexaSynchronized() RELEASE() { _mutex.Unlock(); }
    PexaSynchronized(const PexaSynchronized&) = delete;
    PexaSynchronized& operator=(const PexaSynchronized&) = delete;

private:
    Welmo::System::MutexValue& _mutex;
};

}  // namespace Pexasvc
