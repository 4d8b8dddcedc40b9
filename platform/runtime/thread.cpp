#include "platform/runtime/thread.h"

#include <cxxabi.h>
#include <pthread.h>

#include <thread>

#include "platform/runtime/log.h"
#include "platform/runtime/scheduler.h"

namespace Welmo::System {

namespace {
int sForkCount = 0;  // written only where a process begins, with one thread
[[maybe_unused]] const int sIsCounting = ::pthread_atfork(nullptr, nullptr, [] { sForkCount++; });
}  // namespace

struct Thread::State : ObjectImpl {
    bool hasEnded = false;
    std::thread thread;
};

Thread::Thread(const std::string& name, std::function<void()> function) : _state(new State) {
    Scheduler& scheduler = Scheduler::Get();
    ThreadRecord* thread = [&] {
        const auto held = scheduler.Take();
        return scheduler.PrepareThreadLocked(name, nullptr);
    }();
    _state->thread = scheduler.StartThread(thread, [name, state = _state, function = std::move(function)]() mutable {
        // Also when the thread is forced to end.
        const struct End {
            ~End() {
                const auto held = Scheduler::Get().Take();
                state.hasEnded = true;
                Scheduler::Get().EndWaitsLocked(&state);
            }
            State& state;
        } end{*state.Get()};
        RunGuarded(name, function);
        // What the function holds goes before whoever waits for its end goes on.
        function = nullptr;
    });
}

Thread::~Thread() {
    if (_state->thread.get_id() == std::this_thread::get_id()) {
        _state->thread.detach();
    } else {
        Join();
    }
}

void Thread::Join() {
    if (!_state->thread.joinable()) return;
    Scheduler::Get().Block([&](Scheduler::Held& held) {
        return _state->hasEnded || Scheduler::Get().Park(held, {.object = _state.Get(), .reason = "a thread's end"});
    });
    _state->thread.join();
}

void RunWork(const WorkName& name, const std::function<void()>& function) {
    struct Current {
        explicit Current(const WorkName& name) : outer(self.work.exchange(&name)) {}
        ~Current() { self.work = outer; }
        ThreadRecord& self = Scheduler::Self();
        const WorkName* const outer;
    };
    const Current current(name);
    try {
        function();
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (const std::exception& error) {
        Service::Logger::sDefaultLogger->Log(LEVEL_ERROR, "Unhandled exception in %1: %2", name.ToText(), error);
    } catch (...) {
        Service::Logger::sDefaultLogger->Log(LEVEL_ERROR, "Unhandled exception in %1: %2", name.ToText(),
                                             "of an unknown kind");
    }
}

void RunGuarded(const std::string& name, const std::function<void()>& function) { RunWork({.text = name}, function); }

int GetForkCount() { return sForkCount; }

ExternalWait::ExternalWait(Kind kind) : _isOutermost(Scheduler::Get().EnterOutside(kind)) {}
ExternalWait::~ExternalWait() noexcept(false) {
    if (_isOutermost) Scheduler::Get().LeaveOutside();
}

ForeignCode::ForeignCode() : _isOutermost(Scheduler::Get().EnterForeign()) {}
ForeignCode::~ForeignCode() {
    if (_isOutermost) Scheduler::Get().LeaveForeign();
}

void SetWaitHooks(void (*before)(), void (*after)(), void (*interrupted)()) {
    Scheduler::Get().SetHooks(before, after, interrupted);
}

void AskInterrupt() { Scheduler::Get().AskInterrupt(); }

}  // namespace Welmo::System
