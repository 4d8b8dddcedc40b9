#pragma once

#include <string>

#include "platform/runtime/locks.h"

namespace Pexasvc {

/// Says that a change waited too long for another one. An empty `disk` means that the change isn't about a single disk.
std::string ExplainLateTurn(const std::string& disk);

/// Holds the lock for changes of the host's disks to the end of the scope. Throws Kor::Fault::Timedout, with the text
/// of ExplainLateTurn(), if the lock isn't free in time.
class SCOPED_CAPABILITY PexaSynchronized {
public:
    static constexpr int64_t kTimeout = 240'000'000;  // microseconds

    explicit PexaSynchronized(Welmo::System::MutexValue& mutex, const std::string& disk = "",
                              int64_t timeout = kTimeout, Welmo::System::Place place = Welmo::System::Place::current())
        ACQUIRE(mutex);
    ~PexaSynchronized() RELEASE() { _mutex.Unlock(); }
    PexaSynchronized(const PexaSynchronized&) = delete;
    PexaSynchronized& operator=(const PexaSynchronized&) = delete;

private:
    Welmo::System::MutexValue& _mutex;
};

}  // namespace Pexasvc
