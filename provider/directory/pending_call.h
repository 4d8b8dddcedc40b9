// Calls of the directory that wait for its answer.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"

namespace Hostsvc {

/// One operation under way, and whoever waits for its status.
class QUILMContext : public Welmo::ObjectImpl {
public:
    /// KELM_ALREADY_IN_PROGRESS: another one is under way. KELM_SHUTTING_DOWN: nobody waits any more.
    KELM_ReturnStatus SetPending();
    /// It has ended, or was not begun after all. What the directory still says of it counts for nothing.
    void ClearPending();
    /// The number of the answer that Wait waits for, from here on.
    std::uint64_t ExpectAnswer();
    /// Blocks until somebody tells the status, or until this time of the monotonic clock: KELM_TIMEOUT.
    KELM_ReturnStatus Wait(std::int64_t end);
    /// An answer that nobody waits for is passed over.
    void WakeWaiters(std::uint64_t answer, KELM_ReturnStatus status);
    /// At the end no answer may come: whoever waits, and whoever comes later, gets KELM_SHUTTING_DOWN.
    void Stop();

private:
    Welmo::System::MutexValue _lock;
    const Welmo::Ref<Welmo::System::ConditionVariable> _answered =
        Welmo::System::SystemFactory::CreateConditionVariable();
    bool _isPending GUARDED_BY(_lock) = false;
    bool _isStopped GUARDED_BY(_lock) = false;
    std::uint64_t _expected GUARDED_BY(_lock) = 0;
    std::optional<KELM_ReturnStatus> _status GUARDED_BY(_lock);
};

/// Writes an entry and returns what has become of it. While the directory answers "already exists", the entry is
/// written again, ten times, 3 s apart. KELM_TIMEOUT: a minute has passed without an answer; the entry may be there or
/// not, but isn't written again. Throws PexaCtlException on a thread that must not wait; nothing was written then.
KELM_ReturnStatus QuilmUpdateEntry(const QUILMEntryHeader& header, const std::vector<uint8_t>& payload,
                                   const Welmo::Ref<QUILMContext>& context,
                                   const Welmo::Ref<Welmo::Service::Logger>& logger);

}  // namespace Hostsvc
