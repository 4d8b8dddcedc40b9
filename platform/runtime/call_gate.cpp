/*
 * Decides for a platform call whether it is recorded, delayed, held or made to fail. One Gate
 * object for the whole process keeps the plans that the functions for tests add, and Enter()
 * applies them in a fixed order: record and choose the failure, sleep, wait while held, then fail.
 * All lists are guarded by one mutex, which Enter() releases before it sleeps and before it runs a
 * planned function. Once the gate is active, it stays active.
 */
#include "platform/runtime/call_gate.h"

#include <algorithm>
#include <atomic>

#include "platform/runtime/clock.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/simulated_clock.h"

namespace Welmo {

using System::ConditionVariable;
using System::MutexValue;
using System::ScopedLock;

namespace {

// Matches() treats an empty field as a wildcard, but operator== compares the fields literally.
// Release() relies on the latter.
struct Pattern {
    std::string call;
    std::string subject;

    bool Matches(std::string_view otherCall, std::string_view otherSubject) const {
        return (call.empty() || call == otherCall) && (subject.empty() || subject == otherSubject);
    }
    bool operator==(const Pattern&) const = default;
};

struct PlannedFailure {
    Pattern pattern;
    CallGate::Failure what;
    int skip;
    int times;
};

// `isActive` is atomic because Enter() reads it without the mutex.
struct Gate {
    std::atomic<bool> isActive{false};
    MutexValue mutex;
    ConditionVariable released;
    std::vector<std::string> calls GUARDED_BY(mutex);
    std::vector<PlannedFailure> failures GUARDED_BY(mutex);
    std::vector<std::pair<Pattern, int64_t>> delays GUARDED_BY(mutex);
    std::vector<Pattern> holds GUARDED_BY(mutex);

    // The gate is never deleted, so threads that still run while the process exits can use it.
    static Gate& Get() {
        static auto* const gate = new Gate;
        return *gate;
    }

    /// Returns the failure that a test has planned for this call, or status 0 if the call should succeed. If several
    /// planned failures match, the call counts toward the `skip` of each, but uses up only the first one that is due.
    CallGate::Failure NextFailure(std::string_view call, std::string_view subject) REQUIRES(mutex) {
        CallGate::Failure next = int64_t{0};
        bool found = false;
        for (PlannedFailure& planned : failures) {
            if (!planned.pattern.Matches(call, subject)) continue;
            // With skip 1 and times 2, the first matching call lowers `skip` and succeeds, the
            // next two fail, and later ones succeed again. The used-up entry stays in the list
            // without effect.
            if (planned.skip > 0) {
                --planned.skip;
            } else if (!found && planned.times > 0) {
                --planned.times;
                next = planned.what;
                found = true;
            }
        }
        return next;
    }
};

}  // namespace

int64_t CallGate::Enter(std::string_view call, std::string_view subject) {
    Gate& gate = Gate::Get();
    // Calls that take this exit are not recorded, so Calls() doesn't show them later.
    if (!gate.isActive && !Test::SimulatedClock::IsInstalled()) return 0;

    Failure failure;
    int64_t delay = 0;
    {
        // The failure is chosen here, before any waiting. A Fail() that comes while this call
        // sleeps or is held doesn't change its result.
        const ScopedLock lock(gate.mutex);
        gate.calls.push_back(std::string(call) + (subject.empty() ? "" : " ") + std::string(subject));
        failure = gate.NextFailure(call, subject);
        // Matching delays add up: 5 s for all subjects and 2 s for this one make 7 s.
        for (const auto& [pattern, micros] : gate.delays) {
            if (pattern.Matches(call, subject)) delay += micros;
        }
    }
    if (delay > 0) Clock::Sleep(delay);
    {
        const ScopedLock lock(gate.mutex);
        // The list is searched again after each wakeup, because a release may concern another
        // pattern, and a second hold may still match. A Hold() added during the delay also takes
        // effect.
        while (std::any_of(gate.holds.begin(), gate.holds.end(),
                           [&](const Pattern& pattern) { return pattern.Matches(call, subject); })) {
            gate.released.Wait(gate.mutex);
        }
    }
    if (const auto* status = std::get_if<int64_t>(&failure)) return *status;
    if (const auto* fail = std::get_if<std::function<void()>>(&failure)) (*fail)();
    if (const auto* fail = std::get_if<std::function<void(std::string_view)>>(&failure)) (*fail)(subject);
    return 0;
}

void CallGate::Fail(std::string_view call, std::string_view subject, Failure what, int skip, int times) {
    Gate& gate = Gate::Get();
    const ScopedLock lock(gate.mutex);
    gate.isActive = true;
    gate.failures.push_back({{std::string(call), std::string(subject)}, std::move(what), skip, times});
}

void CallGate::Delay(std::string_view call, std::string_view subject, int64_t micros) {
    Gate& gate = Gate::Get();
    const ScopedLock lock(gate.mutex);
    gate.isActive = true;
    gate.delays.push_back({{std::string(call), std::string(subject)}, micros});
}

void CallGate::Hold(std::string_view call, std::string_view subject) {
    Gate& gate = Gate::Get();
    const ScopedLock lock(gate.mutex);
    gate.isActive = true;
    gate.holds.push_back({std::string(call), std::string(subject)});
}

void CallGate::Release(std::string_view call, std::string_view subject) {
    Gate& gate = Gate::Get();
    const ScopedLock lock(gate.mutex);
    // This removes all equal patterns, not all matching ones. Releasing "Disk.Add" with an empty
    // subject doesn't end a hold on "Disk.Add" with "naa.1".
    std::erase(gate.holds, Pattern{std::string(call), std::string(subject)});
    gate.released.Broadcast();
}

std::vector<std::string> CallGate::Calls() {
    Gate& gate = Gate::Get();
    const ScopedLock lock(gate.mutex);
    // Asking for the calls also starts the recording, so a test can call this first and get later
    // calls afterwards.
    gate.isActive = true;
    return gate.calls;
}

void CallGate::Reset() {
    Gate& gate = Gate::Get();
    const ScopedLock lock(gate.mutex);
    gate.isActive = true;
    gate.calls.clear();
    gate.failures.clear();
    gate.delays.clear();
    gate.holds.clear();
    // Held calls sleep on this condition, so without the broadcast they would not notice that
    // `holds` is empty.
    gate.released.Broadcast();
}

}  // namespace Welmo
