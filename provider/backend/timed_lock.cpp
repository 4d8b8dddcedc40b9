/*
 * Waits for the mutex that guards changes to the host's disks, and turns a wait that takes too
 * long into a Timedout fault that explains the reason to the user.
 */
#include "provider/backend/timed_lock.h"

#include "platform/base_types/faults.h"
#include "platform/object_framework/base_faults.h"
#include "provider/backend/backend_log.h"

namespace Pexasvc {

std::string ExplainLockTimeout(const std::string& disk) {
    return (disk.empty() ? "The operation" : "Disk " + disk) +
           " had to wait too long for another change to this host's disks, such as an evacuation. Try again when that "
           "change has finished.";
}

PexaSynchronized::PexaSynchronized(Welmo::System::MutexValue& mutex, const std::string& disk, int64_t timeout,
                                   Welmo::System::Place place)
    : _mutex(mutex) {
    if (mutex.LockFor(timeout, place)) return;
    Log().Log(Welmo::LEVEL_VERBOSE, "Exit PexaSynchronized timeout %1", static_cast<const void*>(&mutex));
    // The destructor doesn't run if the constructor throws, so a mutex that was never locked isn't
    // unlocked.
    Ardel::ThrowFaultWithMsg<Kor::Fault::Timedout>(ExplainLockTimeout(disk));
}

}  // namespace Pexasvc
