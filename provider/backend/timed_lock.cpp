#include "provider/backend/timed_lock.h"

#include "platform/base_types/faults.h"
#include "provider/backend/backend_log.h"

namespace Pexasvc {

constexpr int64_t kTimeout = 240'000'000;

PexaSynchronized::PexaSynchronized(Welmo::System::MutexValue& mutex, Welmo::System::Place place) : _mutex(mutex) {
    if (mutex.LockFor(kTimeout, place)) return;
    Log().Log(Welmo::LEVEL_VERBOSE, "Exit PexaSynchronized timeout %1", static_cast<const void*>(&mutex));
    Kor::Fault::Timedout::Exception().Throw();
}

}  // namespace Pexasvc
