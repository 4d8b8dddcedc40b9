/*
 * Turns the steps listed for a host state into timers on the application's thread pool, and
 * applies each to the world when it is due. A timer carries its step's name and revision, and does
 * nothing if the current state no longer lists that pair. A step that throws is scheduled again.
 */
#include "platform/simulated_host/actor.h"

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/exception.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

void Actor::ScheduleSteps(const Host& state) {
    Steps steps = _list(state);
    for (const auto& [name, step] : steps) {
        const auto known = _scheduled.find(name);
        // A step with an unchanged revision keeps its earlier timer, even if its delay differs.
        if (known == _scheduled.end() || known->second.revision != step.revision) Schedule(name, step);
    }
    _scheduled = std::move(steps);
}

void Actor::Schedule(const std::string& name, const Step& step) {
    auto* application = Welmo::Service::GetApp();
    if (application == nullptr) return;
    try {
        Welmo::Ref<Welmo::System::ScheduledItem> timer;
        application->GetThreadPool()->ScheduleTimer<void>(
            [this, name, revision = step.revision](auto*) { TakeStep(name, revision); }, step.delayMicros, timer);
    } catch (const Welmo::InvalidStateException&) {
        // The process is shutting down. The next process continues the work from the saved state.
    }
}

void Actor::TakeStep(const std::string& name, uint64_t revision) {
    const auto isDue = [&](const Host& state) {
        const Steps steps = _list(state);
        const auto step = steps.find(name);
        return step != steps.end() && step->second.revision == revision;
    };
    try {
        if (!isDue(*_world.Read())) return;
        const int64_t failure = Welmo::CallGate::Enter("Actor", _entryType);
        _world.Apply([&](Host& state) {
            // Checks again, because the state may have changed since it was read above.
            if (isDue(state)) _take(state, name, static_cast<KELM_ReturnStatus>(failure));
        });
    } catch (...) {
        // Retries after one second with the same revision, so the retry also lapses if the step
        // has changed by then.
        Schedule(name, {revision, 1'000'000});
        throw;
    }
}

}  // namespace SimulatedHost
