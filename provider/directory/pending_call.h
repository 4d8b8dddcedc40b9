// Calls of the directory that wait for its answer.
#pragma once

#include <vector>

#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "types/directory/entry.h"
#include "types/directory/kernel_status_codes.h"

namespace Hostsvc {

/// One operation under way, and whoever waits for its status.
class QUILMContext : public Welmo::ObjectImpl {
public:
    /// KELM_ALREADY_IN_PROGRESS: another one is under way. KELM_SHUTTING_DOWN: nobody waits any more.
    KELM_ReturnStatus SetPending();
    /// It was not begun after all.
    void ClearPending() { WakeWaiters(KELM_OK); }
    /// Blocks until somebody tells the status.
    KELM_ReturnStatus Wait();
    void WakeWaiters(KELM_ReturnStatus status);
    /// At the end no answer may come: whoever waits, and whoever comes later, gets KELM_SHUTTING_DOWN.
    void Stop();

private:
    Welmo::System::MutexValue _lock;
    const Welmo::Ref<Welmo::System::ConditionVariable> _answered =
        Welmo::System::SystemFactory::CreateConditionVariable();
    bool _isPending GUARDED_BY(_lock) = false;
    bool _isStopped GUARDED_BY(_lock) = false;
    KELM_ReturnStatus _status GUARDED_BY(_lock) = KELM_OK;
};

/// Writes an entry and returns what has become of it. While the directory answers "already exists", the entry is
/// written again, ten times, 3 s apart. Throws PexaCtlException on a thread that must not wait; nothing was written
/// then.
KELM_ReturnStatus QuilmUpdateEntry(const QUILMEntryHeader& header, const std::vector<uint8_t>& payload,
                                   const Welmo::Ref<QUILMContext>& context,
                                   const Welmo::Ref<Welmo::Service::Logger>& logger);

}  // namespace Hostsvc
