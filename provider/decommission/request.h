// One request to take the host out of service, or back.
#pragma once

#include <algorithm>

#include "platform/base_types/faults.h"
#include "platform/base_types/tasks.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/locks.h"
#include "provider/host_state/request_cluster.h"

namespace Hostsvc {

/// Whether the request must stop, and why. Cancels may come before it begins and after it has ended: this object is
/// theirs too, and then they have no effect.
class DecommissionRequest : public Welmo::ObjectImpl {
public:
    /// The task may be null. 0 seconds mean no time-out.
    explicit DecommissionRequest(Kor::Task* givenTask, int timeoutSeconds = 0)
        : task(givenTask),
          _deadline(timeoutSeconds > 0 ? Welmo::Clock::MonotonicMicros() + timeoutSeconds * std::int64_t{1'000'000}
                                       : kNever) {}

    /// The first reason counts.
    void Stop(Ardel::MethodFault* newReason) {
        const Welmo::Ref<Ardel::MethodFault> reason(newReason);
        const Welmo::System::ScopedLock guard(_lock);
        if (!_reason && !_isFinished) _reason = reason;
    }
    /// Throws the reason, if there is one.
    void CheckStopped() { Check(false); }
    /// The same, and from here on nothing stops it.
    void Finish() { Check(true); }

    /// So many microseconds are left until the time-out, `most` at the most.
    std::int64_t GetTimeLeft(std::int64_t most) const {
        return std::clamp(_deadline - Welmo::Clock::MonotonicMicros(), std::int64_t{0}, most);
    }

    const Welmo::Ref<Kor::Task> task;
    const RequestCluster cluster;
    std::uint64_t turn = 0;    // which operation of this host it became, from 1
    bool wasInService = true;  // the host, before it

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
