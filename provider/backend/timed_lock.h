#pragma once

#include <string>

#include "platform/runtime/locks.h"

namespace Pexasvc {

/// Returns the message of a Timedout fault, for an operation that waited too long for another change to this host's
/// disks. `disk` is the name of the disk that should have been changed, or empty if the operation isn't about a single
/// disk.
std::string ExplainLockTimeout(const std::string& disk);

/// Locks the mutex that guards changes to this host's disks, and unlocks it at the end of the scope. Throws
/// Kor::Fault::Timedout if the mutex isn't free within `timeout` microseconds. `disk` is used only for the message of
/// that fault.
class SCOPED_CAPABILITY PexaSynchronized {
public:
    static constexpr int64_t kTimeout = 240'000'000;  // 240 s, in microseconds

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
