// Updates entries of the cluster directory, and waits for the results.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"

namespace Hostsvc {

/// Lets threads wait for the result of a directory update. Only one update can be active at a time.
class QUILMContext : public Welmo::ObjectImpl {
public:
    /// Begins an update. Returns KELM_ALREADY_IN_PROGRESS if another one is active, and KELM_SHUTTING_DOWN after Stop()
    /// was called.
    KELM_ReturnStatus SetPending();
    /// Ends the update, even if it was never sent. If the directory completes it later, the result is ignored.
    void ClearPending();
    /// Makes Wait() wait for a new completion, and returns the number of that completion. From now on, earlier
    /// completions are ignored.
    std::uint64_t ExpectCompletion();
    /// Blocks until the update is completed, and returns its status. Returns KELM_TIMEOUT if the update isn't completed
    /// by `deadline`, which is a time of the monotonic clock in microseconds. Returns KELM_SHUTTING_DOWN after Stop()
    /// was called, or if the process is shutting down.
    KELM_ReturnStatus Wait(std::int64_t deadline);
    /// Reports the status of an update to the waiting threads. Does nothing unless `completion` is the number that the
    /// last call of ExpectCompletion() returned.
    void WakeWaiters(std::uint64_t completion, KELM_ReturnStatus status);
    /// Makes all current and future calls return KELM_SHUTTING_DOWN. Must be called on shutdown, because the directory
    /// may not complete updates anymore.
    void Stop();

private:
    Welmo::System::MutexValue _lock;
    const Welmo::Ref<Welmo::System::ConditionVariable> _completed =
        Welmo::System::SystemFactory::CreateConditionVariable();
    bool _isPending GUARDED_BY(_lock) = false;
    bool _isStopped GUARDED_BY(_lock) = false;
    std::uint64_t _expected GUARDED_BY(_lock) = 0;
    std::optional<KELM_ReturnStatus> _status GUARDED_BY(_lock);
};

/// Writes a directory entry and returns the result. If the result is KELM_EXISTS, tries again up to 10 times, every 3
/// s. Returns KELM_TIMEOUT if there is no result after 60 s. In that case, it is unknown whether the entry was or will
/// be written, but there are no more retries. Throws PexaCtlException and writes nothing if the calling thread must not
/// block.
KELM_ReturnStatus QuilmUpdateEntry(const QUILMEntryHeader& header, const std::vector<uint8_t>& payload,
                                   const Welmo::Ref<QUILMContext>& context,
                                   const Welmo::Ref<Welmo::Service::Logger>& logger);

}  // namespace Hostsvc
