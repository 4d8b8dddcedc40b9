/*
 * Runs the simulated clock, on which one thread at a time has the turn and time moves only when no
 * thread is ready. DispatchLocked() gives the turn to the first ready thread, or else jumps to the
 * earliest deadline among the parked threads and ends that wait. Messages between threads and
 * waits for other processes hold it back, because they finish in real time. A separate watch
 * thread measures real time and aborts with a report about all threads when nothing moves.
 * SimulatedClock ties this together: it installs the clock, starts the watch, and undoes both in
 * reverse order.
 */
#include "platform/runtime/simulated_clock.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <sstream>

#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/scheduler.h"

namespace Welmo::System {

namespace {

constexpr int64_t kSecond = 1'000'000;
constexpr int64_t kDay = 86'400 * kSecond;

std::string Seconds(int64_t micros) {
    std::ostringstream text;
    text << static_cast<double>(micros) / kSecond << " s";
    return text.str();
}

std::string ToText(const std::source_location& place) {
    return std::string(place.file_name()) + ":" + std::to_string(place.line());
}

// Measures the processor time of all threads in the process, including the watch thread itself.
int64_t ProcessWorkMicros() {
    timespec used{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
    return used.tv_sec * kSecond + used.tv_nsec / 1000;
}

}  // namespace

void Scheduler::Install(int64_t utcMicros) {
    ThreadRecord& self = Self();
    const Held held(_mutex);
    if (IsSimulated()) Panic("A simulated clock is already installed\n");
    // Start at a whole second, so that code which rounds times gets the same results in every run.
    const int64_t now = (Clock::MonotonicMicros() / kSecond + 1) * kSecond;
    // If the monotonic time is 12.3 s, the simulated clock starts at 13 s; if it is exactly 12 s,
    // it also starts at 13 s.
    sNow = now;
    sUtcOffset = utcMicros - now;
    _running = &self;
    _owner = &self;
    // Set last, because other threads read this flag without the lock and must find the new time
    // once they see it.
    sSimulated = true;
}

void Scheduler::Uninstall() {
    const Held held(_mutex);
    // Must come before `sSimulated` is cleared, so that a thread which switches to the real clock
    // already finds the time that was added.
    sAdded += sNow - Clock::RealMonotonicMicros();
    sSimulated = false;
    _running = nullptr;
    _owner = nullptr;
    // These threads were waiting for a turn that no one will give them now.
    for (ThreadRecord* thread : _ready) thread->mayRun = true;
    _ready.clear();
    for (ThreadRecord* thread : _threads) thread->wake.notify_one();
}

void Scheduler::GiveTurnLocked() {
    // The caller must make sure that `_ready` isn't empty.
    _running = _ready.front();
    _ready.pop_front();
    ++_moves;
    _running->mayRun = true;
    _running->wake.notify_one();
}

void Scheduler::DispatchLocked() {
    while (IsSimulated() && _running == nullptr && !IsMessageInTransitLocked()) {
        if (!_ready.empty()) return GiveTurnLocked();
        ThreadRecord* next = nullptr;
        for (const auto& [object, thread] : _parked) {
            if (thread->deadline == kNever) continue;
            // Equal deadlines are decided by `order`. Of two waits that end at 5 s with orders 3
            // and 7, the one with 3 ends first, and one with kLast ends after both.
            if (next == nullptr ||
                std::pair(thread->deadline, thread->order) < std::pair(next->deadline, next->order)) {
                next = thread;
            }
        }
        if (next == nullptr || !CanAdvanceLocked()) return;
        MoveTimeLocked(next->deadline);
        EndWaitLocked(*next, true);
    }
}

bool Scheduler::IsMessageInTransitLocked() const {
    int asked = 0;
    int answering = 0;
    for (const ThreadRecord* thread : _threads) {
        if (thread->isInExternalWait && thread->externalWaitKind == ExternalWait::OwnResponse) ++asked;
        if (thread->isHandlingRequest || thread->mayBeRequestReader) ++answering;
    }
    // With two threads waiting for responses from this process and one thread handling a request,
    // 2 > 1 means that one message hasn't been read yet.
    return asked > answering;
}

bool Scheduler::CanAdvanceLocked() const {
    bool stopped = false;
    bool advanced = false;
    for (const ThreadRecord* thread : _threads) {
        if (thread->waitsFor != nullptr && thread->order == kLast) advanced = true;
        // Such a thread runs without having the turn, for example because it was already running
        // when the clock was installed. Moving the time now would change it in the middle of that
        // thread's work.
        if (thread->waitsFor == nullptr && thread->mayRun && !thread->ignoresTurns && !thread->isInExternalWait)
            return false;
        if (!thread->isInExternalWait) continue;
        if (thread->externalWaitKind == ExternalWait::Response) return false;
        if (thread->externalWaitKind == ExternalWait::Stop) stopped = true;
    }
    // Flags are combined only after the loop, because the thread in Advance() may come after the
    // one that waits for the stop request.
    return !stopped || advanced;
}

void Scheduler::MoveTimeLocked(int64_t to) {
    ++_moves;
    if (to <= sNow) return;
    sNow = to;
    // Catches a stuck owner that Watch() can't notice, because a periodic timer of another thread
    // keeps increasing `_moves`. The limit also covers the owner's own sleeps: one of 25 hours
    // aborts, while Advance() may pass any length of time, because its order is kLast.
    if (_owner == nullptr || to - _owner->since <= kDay) return;
    if (_owner->isInExternalWait ? _owner->externalWaitKind == ExternalWait::OwnResponse
                                 : _owner->waitsFor != nullptr && _owner->order != kLast) {
        FailLocked("The thread that created the simulated clock has waited for more than 24 simulated hours.");
    }
}

void Scheduler::Watch(int64_t timeout, const bool& end, std::condition_variable& ended) {
    // With a timeout of 1 s, the interval is 0.2 s, so five quiet intervals in a row lead to the
    // abort.
    const int64_t interval = std::min(timeout, kSecond / 5);
    Held held(_mutex);
    uint64_t moves = _moves;
    int64_t work = ProcessWorkMicros();
    int64_t quiet = 0;
    while (!ended.wait_for(held, std::chrono::microseconds(interval), [&end] { return end; })) {
        // More than 1% of the interval counts as work, which is 2 ms of processor time for an
        // interval of 0.2 s. A long computation that never calls the scheduler therefore isn't
        // reported.
        const bool worked = ProcessWorkMicros() - work > interval / 100;
        // A program that only waits for the request to stop is idle, not stuck.
        const bool idles = _running == nullptr && std::any_of(_threads.begin(), _threads.end(), [](const auto* thread) {
                               return thread->isInExternalWait && thread->externalWaitKind == ExternalWait::Stop;
                           });
        quiet = moves == _moves && !worked && !idles ? quiet + interval : 0;
        if (quiet >= timeout) {
            FailLocked("No thread has made progress for " + Seconds(timeout) +
                       " of real time. The usual cause is a thread that holds a standard mutex while it waits in the "
                       "runtime, or a wait outside the runtime that has no ExternalWait.");
        }
        // DispatchLocked() runs no other thread while a message is in transit between two threads. But the thread that
        // has to read the message may be waiting for one of the ready threads, so let the next one run if nothing has
        // happened for a while.
        if (moves == _moves && _running == nullptr && !_ready.empty()) GiveTurnLocked();
        // Read after the forced turn above, so that this turn doesn't count as progress in the
        // next interval. If the thread that got it does nothing, `quiet` keeps growing.
        moves = _moves;
        work = ProcessWorkMicros();
    }
}

void Scheduler::SetFlagAndNotify(bool& flag, std::condition_variable& condition) {
    // Without the lock, the flag could change between the watch thread's test and its wait, and
    // the notification would be lost until the next interval.
    const Held held(_mutex);
    flag = true;
    condition.notify_all();
}

std::string Scheduler::DescribeLocked(const ThreadRecord& thread) const {
    // Indexed by ExternalWait::Kind, so the texts must stay in the order of its values.
    static constexpr const char* kExternalWaits[] = {"a response from another process", "a response from this process",
                                                     "a client's request", "the request to stop the program"};
    std::string text = "  " + thread.name;
    if (const WorkName* work = thread.work) text += ", in " + work->ToText();
    if (&thread == _running) return text + ": running";
    if (thread.isInExternalWait) return text + ": waits for " + kExternalWaits[thread.externalWaitKind];
    if (thread.waitsFor == nullptr) return text + (thread.mayRun ? ": runs without having the turn" : ": ready to run");
    text += std::string(": waits for ") + thread.reason;
    if (thread.place.line() != 0) text += " at " + ToText(thread.place);
    if (thread.deadline != kNever) text += ", " + Seconds(thread.deadline - sNow) + " left";
    if (thread.mutex != nullptr) {
        // The mutex knows its holder only by thread id, so the name is looked up among the
        // records. A holder without a record appears as "another thread".
        const auto [holder, place] = thread.mutex->GetHolder();
        const auto found = std::find_if(_threads.begin(), _threads.end(),
                                        [id = holder](const ThreadRecord* other) { return other->id == id; });
        text +=
            ", which " + (found != _threads.end() ? (*found)->name : "another thread") + " locked at " + ToText(place);
    }
    return text;
}

void Scheduler::FailLocked(const std::string& why) const {
    std::string text = why + "\n";
    for (const ThreadRecord* thread : _threads) text += DescribeLocked(*thread) + "\n";
    // Don't use the log here, because a thread may hold its lock.
    std::fputs(text.c_str(), stderr);
    std::abort();
}

}  // namespace Welmo::System

namespace Welmo::Test {

using System::Scheduler;

struct SimulatedClock::Watch {
    bool end = false;
    std::condition_variable ended;
    std::thread thread;
};

SimulatedClock::SimulatedClock(int64_t startUtcMicros, int64_t timeoutMicros) : _watch(new Watch) {
    Scheduler::Get().Install(startUtcMicros);
    // Started after Install(), so that it watches a clock that is already running. It uses a plain
    // std::thread and never calls Self(), so it has no record and needs no turn.
    _watch->thread =
        std::thread([this, timeoutMicros] { Scheduler::Get().Watch(timeoutMicros, _watch->end, _watch->ended); });
}

SimulatedClock::~SimulatedClock() {
    Scheduler::Get().SetFlagAndNotify(_watch->end, _watch->ended);
    // The watch thread needs the scheduler's lock to leave its wait, so join without holding it.
    // The clock is removed only after that.
    _watch->thread.join();
    Scheduler::Get().Uninstall();
}

void SimulatedClock::Advance(int64_t micros) {
    if (!IsInstalled()) throw InvalidStateException("No simulated clock is installed");
    Scheduler& scheduler = Scheduler::Get();
    scheduler.Block([&](Scheduler::Held& held) {
        // kLast makes this wait end after all others with the same deadline. In an Advance() of 5
        // s, threads whose timers end after 3 s and 5 s both run until they wait again before this
        // call returns. The same value tells CanAdvanceLocked() that time may pass although a
        // thread waits for the stop request.
        return scheduler.Park(held, {.object = &scheduler,
                                     .reason = "the simulated time to pass",
                                     .deadline = Scheduler::DeadlineAfter(micros),
                                     .order = Scheduler::kLast});
    });
}

bool SimulatedClock::IsInstalled() { return Scheduler::IsSimulated(); }

}  // namespace Welmo::Test
