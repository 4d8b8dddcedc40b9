#pragma once

#include <algorithm>

#include "platform/base_types/faults.h"
#include "platform/base_types/tasks.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/locks.h"
#include "provider/host_state/request_cluster.h"

namespace Hostsvc {

/// A request to decommission or recommission this host. Other threads can call Stop() to make a decommissioning fail,
/// even if it hasn't started yet. Stop() has no effect on a request to recommission the host, or after the operation
/// has ended.
class DecommissionRequest : public Welmo::ObjectImpl {
public:
    /// `givenTask` may be null. `givenCluster` is the cluster to which this host belonged when the request arrived. It
    /// isn't used for requests to recommission the host. If `timeoutSeconds` is 0, the request has no timeout.
    explicit DecommissionRequest(Kor::Task* givenTask, const RequestCluster& givenCluster = {}, int timeoutSeconds = 0)
        : task(givenTask),
          cluster(givenCluster),
          _deadline(timeoutSeconds > 0 ? Welmo::Clock::MonotonicMicros() + timeoutSeconds * std::int64_t{1'000'000}
                                       : kNever) {}

    /// Stops the request, so that CheckStopped() throws `newReason`. Does nothing if the request was already stopped,
    /// or if Finish() was called.
    void Stop(Ardel::MethodFault* newReason) {
        const Welmo::Ref<Ardel::MethodFault> reason(newReason);
        const Welmo::System::ScopedLock guard(_lock);
        if (!_reason && !_isFinished) _reason = reason;
    }
    /// Throws the reason if the request was stopped.
    void CheckStopped() { Check(false); }
    /// Does the same as CheckStopped(), and also prevents the request from being stopped later.
    void Finish() { Check(true); }

    /// Returns the number of microseconds until the request's timeout, but at most `limit`. Returns 0 after the
    /// timeout.
    std::int64_t GetTimeLeft(std::int64_t limit) const {
        return std::clamp(_deadline - Welmo::Clock::MonotonicMicros(), std::int64_t{0}, limit);
    }

    const Welmo::Ref<Kor::Task> task;
    const RequestCluster cluster;
    std::uint64_t operationNumber = 0;  // the number of the request's operation, counted from 1; 0 if it hasn't started
    bool wasInService = true;           // the host wasn't in maintenance mode before this request

private:
    static constexpr std::int64_t kNever = INT64_MAX;

    void Check(bool isFinished) {
        Welmo::Ref<Ardel::MethodFault> reason;
        {
            const Welmo::System::ScopedLock guard(_lock);
            reason = _reason;
            _isFinished = _isFinished || isFinished;
        }
        if (reason) reason->Raise();
    }

    const std::int64_t _deadline;
    Welmo::System::MutexValue _lock;
    Welmo::Ref<Ardel::MethodFault> _reason GUARDED_BY(_lock);
    bool _isFinished GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
