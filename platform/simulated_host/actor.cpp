#include "platform/simulated_host/actor.h"

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/exception.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

void Actor::Follow(const Host& state) {
    Steps steps = _list(state);
    for (const auto& [node, step] : steps) {
        const auto known = _scheduled.find(node);
        if (known == _scheduled.end() || known->second.writing != step.writing) Schedule(node, step);
    }
    _scheduled = std::move(steps);
}

void Actor::Schedule(const std::string& node, const Step& step) {
    auto* application = Welmo::Service::GetApp();
    if (application == nullptr) return;
    try {
        Welmo::Ref<Welmo::System::ScheduledItem> timer;
        application->GetThreadPool()->ScheduleTimer<void>(
            [this, node, writing = step.writing](auto*) { TakeStep(node, writing); }, step.micros, timer);
    } catch (const Welmo::InvalidStateException&) {  // the process ends; the host's next owner goes on
    }
}

void Actor::TakeStep(const std::string& node, uint64_t writing) {
    const auto isDue = [&](const Host& state) {
        const Steps steps = _list(state);
        const auto step = steps.find(node);
        return step != steps.end() && step->second.writing == writing;
    };
    try {
        if (!isDue(*_world.Read())) return;
        const int64_t failure = Welmo::CallGate::Enter("Actor", _entryType);
        _world.Apply([&](Host& state) {
            if (isDue(state)) _take(state, node, static_cast<KELM_ReturnStatus>(failure));
        });
    } catch (...) {
        Schedule(node, {writing, 1'000'000});
        throw;
    }
}

}  // namespace SimulatedHost
