#include "provider/backend/timed_lock.h"

#include "platform/base_types/faults.h"
#include "provider/backend/backend_log.h"

namespace Pexasvc {

PexaSynchronized::PexaSynchronized(Welmo::System::MutexValue& mutex, int64_t timeout, Welmo::System::Place place)
    : _mutex(mutex) {
    if (mutex.LockFor(timeout, place)) return;
    Log().Log(Welmo::LEVEL_VERBOSE, "Exit PexaSynchronized timeout %1", static_cast<const void*>(&mutex));
    Kor::Fault::Timedout::Exception().Throw();
}

}  // namespace Pexasvc
