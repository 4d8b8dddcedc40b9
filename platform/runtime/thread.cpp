/*
 * Runs functions in threads that the Scheduler knows, and passes wait scopes and hooks on to it. A
 * Thread and its running function share a State, which therefore outlives whichever ends first.
 * The function's end is announced under the scheduler's lock, and Join() waits for that before it
 * joins the real thread.
 */
#include "platform/runtime/thread.h"

#include <cxxabi.h>
#include <pthread.h>

#include <thread>

#include "platform/runtime/log.h"
#include "platform/runtime/scheduler.h"

namespace Welmo::System {

namespace {
int sForkCount = 0;  // needs no lock, because it changes only right after a fork, when the new process has one thread
// The handler runs in the child only. Memory is copied by the fork, so a child's child counts 2.
[[maybe_unused]] const int sIsCounting = ::pthread_atfork(nullptr, nullptr, [] { sForkCount++; });
}  // namespace

struct Thread::State : ObjectImpl {
    bool hasEnded = false;
    std::thread thread;
};

Thread::Thread(const std::string& name, std::function<void()> function) : _state(new State) {
    Scheduler& scheduler = Scheduler::Get();
    ThreadRecord* thread = [&] {
        const auto held = scheduler.TakeLock();
        return scheduler.PrepareThreadLocked(name, nullptr);
    }();
    _state->thread = scheduler.StartThread(thread, [name, state = _state, function = std::move(function)]() mutable {
        // This code is in a destructor, because it must run even if the thread is forced to end.
        const struct End {
            ~End() {
                const auto held = Scheduler::Get().TakeLock();
                // Set under the same lock under which Join() checks it, so that a waiting thread
                // can't miss the change.
                state.hasEnded = true;
                Scheduler::Get().EndWaitsLocked(&state);
            }
            State& state;
        } end{*state.Get()};
        RunGuarded(name, function);
        // Destroy the function and all that it holds before Join() returns in another thread.
        function = nullptr;
    });
}

Thread::~Thread() {
    // A thread can't join itself, and destroying a std::thread that is still joinable would
    // terminate the process.
    if (_state->thread.get_id() == std::this_thread::get_id()) {
        _state->thread.detach();
    } else {
        Join();
    }
}

void Thread::Join() {
    if (!_state->thread.joinable()) return;
    Scheduler::Get().Block([&](Scheduler::Held& held) {
        return _state->hasEnded ||
               Scheduler::Get().Park(held, {.object = _state.Get(), .reason = "the end of a thread"});
    });
    // The function has ended by now, so this waits only for the thread's last steps.
    _state->thread.join();
}

void RunWork(const WorkName& name, const std::function<void()>& function) {
    struct Current {
        explicit Current(const WorkName& name) : outer(self.work.exchange(&name)) {}
        ~Current() { self.work = outer; }
        // Must stay above `outer`, whose initializer already uses it. The destructor restores the
        // outer name, so calls may be nested.
        ThreadRecord& self = Scheduler::Self();
        const WorkName* const outer;
    };
    const Current current(name);
    try {
        function();
    } catch (const abi::__forced_unwind&) {
        // Must come before the general handlers, because the C library aborts the process if this
        // exception is swallowed.
        throw;
    } catch (const std::exception& error) {
        Service::Logger::sDefaultLogger->Log(LEVEL_ERROR, "Unhandled exception in %1: %2", name.ToText(), error);
    } catch (...) {
        Service::Logger::sDefaultLogger->Log(LEVEL_ERROR, "Unhandled exception in %1: %2", name.ToText(),
                                             "an unknown type of exception");
    }
}

void RunGuarded(const std::string& name, const std::function<void()>& function) { RunWork({.text = name}, function); }

int GetForkCount() { return sForkCount; }

ExternalWait::ExternalWait(Kind kind) : _isOutermost(Scheduler::Get().BeginExternalWait(kind)) {}
// Destructors are noexcept by default, so without noexcept(false) an exception from
// EndExternalWait() would terminate the process.
ExternalWait::~ExternalWait() noexcept(false) {
    if (_isOutermost) Scheduler::Get().EndExternalWait();
}

ForeignCode::ForeignCode() : _isOutermost(Scheduler::Get().EnterForeignCode()) {}
ForeignCode::~ForeignCode() {
    if (_isOutermost) Scheduler::Get().LeaveForeignCode();
}

void SetWaitHooks(void (*before)(), void (*after)(), void (*interrupted)()) {
    Scheduler::Get().SetHooks(before, after, interrupted);
}

void CheckForInterrupt() { Scheduler::Get().CheckForInterrupt(); }

}  // namespace Welmo::System
