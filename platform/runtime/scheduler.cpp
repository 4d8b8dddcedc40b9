/*
 * Blocks and wakes the runtime's threads under one mutex. A thread that must wait enters itself in
 * `_parked`, gives up its turn and sleeps on its own condition variable until `mayRun` is true.
 * Whoever ends the wait removes the entry and makes the thread ready: on the real clock it runs at
 * once, while on a simulated clock it joins `_ready` until DispatchLocked() picks it. Waits
 * outside the runtime skip `_parked`, but give up and regain the turn in the same way. Threads of
 * a pool also report when they block and resume, so that the pool can supply a replacement.
 */
#include "platform/runtime/scheduler.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>

#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"

namespace Welmo::System {

constinit std::atomic<bool> Scheduler::sSimulated{false};
constinit std::atomic<int64_t> Scheduler::sNow{0};
constinit std::atomic<int64_t> Scheduler::sUtcOffset{0};
constinit std::atomic<int64_t> Scheduler::sAdded{0};

namespace {

thread_local ThreadRecord* tSelf = nullptr;
thread_local bool tHasEnded = false;

std::string NameOfThisThread() {
    if (getpid() == gettid()) return "main";
    char name[16] = "";
    pthread_getname_np(pthread_self(), name, sizeof(name));
    return name;
}

}  // namespace

/// Deletes the thread's record after all other thread-local objects of the thread have been destroyed.
struct ThreadEnd {
    ~ThreadEnd() {
        tHasEnded = true;
        // Clears `tSelf` before the record is deleted. If a later destructor of this thread uses
        // the runtime, Self() then creates a new record, which ignores turns because `tHasEnded`
        // is set.
        Scheduler::Get().Forget(std::exchange(tSelf, nullptr));
    }
};

std::string WorkName::ToText() const {
    if (function == nullptr) return text;
    const std::string name = GetReadableName(*function);
    return text.empty() ? name : text + " (" + name + ")";
}

Scheduler& Scheduler::Get() {
    static auto* const scheduler = new Scheduler;
    return *scheduler;
}

ThreadRecord& Scheduler::Self() {
    if (tSelf == nullptr) {
        auto* thread = new ThreadRecord;
        thread->name = NameOfThisThread();
        thread->ignoresTurns = tHasEnded;
        {
            Scheduler& scheduler = Get();
            // Locks the mutex directly, because TakeLock() calls Self() and would recurse without
            // end while `tSelf` is still null.
            const Held held(scheduler._mutex);
            scheduler._threads.push_back(thread);
        }
        Adopt(thread);
    }
    return *tSelf;
}

void Scheduler::Adopt(ThreadRecord* thread) {
    thread->id = ThisThreadId();
    tSelf = thread;
    // Threads that the runtime starts create this object before all other thread-local objects, so it is destroyed
    // last.
    if (!tHasEnded) static thread_local const ThreadEnd end;
}

void Scheduler::Forget(ThreadRecord* thread) {
    {
        const Held held(_mutex);
        std::erase(_threads, thread);
        std::erase(_ready, thread);
        // The record may hold the turn, either because its thread is ending or because the thread
        // could not be started. Clearing `_running` lets DispatchLocked() pass the turn on;
        // otherwise the other threads would wait for a deleted record.
        if (_owner == thread) _owner = nullptr;
        if (_running == thread) _running = nullptr;
        DispatchLocked();
    }
    delete thread;
}

int64_t Scheduler::DeadlineAfter(int64_t micros) {
    const int64_t now = Clock::MonotonicMicros();
    if (micros <= 0) return now;
    // Compares without adding first, so the sum can't overflow. With `now` = 5 and `micros` =
    // kNever, the limit is kNever - 5, so the result is kNever.
    return micros < kNever - now ? now + micros : kNever;
}

void Scheduler::SetHooks(void (*before)(), void (*after)(), void (*interrupted)()) {
    _beforeWait.store(before, std::memory_order_release);
    _afterWait.store(after, std::memory_order_release);
    _interrupted.store(interrupted, std::memory_order_release);
}

ThreadRecord* Scheduler::MarkBlockedLocked(ThreadRecord& self) {
    // The flag pairs each OnBlockedLocked() with one OnResumedLocked(). A thread that parks while
    // it is in foreign code is already counted, so it asks for no second replacement.
    if (self.pool == nullptr || self.isCountedAsBlocked) return nullptr;
    self.isCountedAsBlocked = true;
    return self.pool->OnBlockedLocked();
}

void Scheduler::MarkUnblockedLocked(ThreadRecord& thread) {
    if (!thread.isCountedAsBlocked || thread.isInForeignCode) return;
    thread.isCountedAsBlocked = false;
    thread.pool->OnResumedLocked();
}

void Scheduler::StartReplacement(Held& held, const ThreadRecord& self, ThreadRecord* replacement) {
    if (replacement == nullptr) return;
    // Other threads can change the scheduler's state while the lock is released here, so callers
    // must check again what they knew before. Park() does this by testing `mayRun` in its loop.
    held.unlock();
    self.pool->Start(replacement);
    held.lock();
}

void Scheduler::GiveUpTurn(Held& held, ThreadRecord& self) {
    self.mayBeRequestReader = false;
    ThreadRecord* const replacement = MarkBlockedLocked(self);
    if (_running == &self) _running = nullptr;
    DispatchLocked();
    StartReplacement(held, self, replacement);
}

void Scheduler::MakeReadyLocked(ThreadRecord& thread) {
    MarkUnblockedLocked(thread);
    if (IsSimulated() && !thread.ignoresTurns) {
        _ready.push_back(&thread);
        DispatchLocked();
    } else {
        thread.mayRun = true;
        thread.wake.notify_one();
    }
}

bool Scheduler::Park(Held& held, const Wait& wait) {
    if (wait.endsWithSleeps && _sleepsEnded > 0) return false;
    // Reads `tSelf` without a check, so the caller must have got the lock through TakeLock(),
    // which creates the record.
    ThreadRecord& self = *tSelf;
    const bool wasOutside = std::exchange(self.isInExternalWait, false);
    self.waitsFor = wait.object;
    self.reason = wait.reason;
    self.place = wait.place;
    self.mutex = wait.mutex;
    self.since = Clock::MonotonicMicros();
    self.deadline = wait.deadline;
    self.order = wait.order != 0 ? wait.order : NextOrderLocked();
    self.wanted = wait.wanted;
    self.endsWithSleeps = wait.endsWithSleeps;
    self.timedOut = false;
    self.mayRun = false;
    _parked.emplace_back(wait.object, &self);

    // The wait must be fully recorded before this call. If no other thread is ready on a simulated
    // clock, DispatchLocked() may move the time to this very deadline and end the wait, so that
    // `mayRun` is already true when the loop starts.
    GiveUpTurn(held, self);
    while (!self.mayRun) {
        // A simulated clock ends this wait itself. If the clock is removed before that, Uninstall() wakes all waiting
        // threads, and they wait here for the rest of their time.
        if (self.waitsFor == nullptr || self.deadline == kNever || IsSimulated()) {
            self.wake.wait(held);
            continue;
        }
        const int64_t left = self.deadline - Clock::MonotonicMicros();
        constexpr int64_t kHour = 3'600'000'000;
        if (left <= 0) {
            EndWaitLocked(self, true);
        } else {
            // Sleeps for at most one hour at a time and then computes the rest again. A wait of
            // 2.5 hours takes steps of 1, 1 and 0.5 hours.
            self.wake.wait_for(held, std::chrono::microseconds(std::min(left, kHour)));
        }
    }
    // The thread parked in the middle of an external wait. Its flag was cleared so that it counted
    // as parked; now it is outside again and must give back the turn it just received.
    // EndExternalWait() gets a new one later.
    if (wasOutside) {
        self.isInExternalWait = true;
        GiveUpTurn(held, self);
    }
    return !self.timedOut;
}

ThreadRecord* Scheduler::FindWaiterLocked(const void* object, bool newest) const {
    const auto waitsForIt = [object](const auto& entry) { return entry.first == object; };
    if (newest) {
        const auto found = std::find_if(_parked.rbegin(), _parked.rend(), waitsForIt);
        return found != _parked.rend() ? found->second : nullptr;
    }
    const auto found = std::find_if(_parked.begin(), _parked.end(), waitsForIt);
    return found != _parked.end() ? found->second : nullptr;
}

void Scheduler::EndWaitLocked(ThreadRecord& thread, bool timedOut) {
    // The entry must be gone before MakeReadyLocked(), which may dispatch and search `_parked` for
    // the next deadline. An entry left behind could be ended twice.
    std::erase_if(_parked, [&thread](const auto& entry) { return entry.second == &thread; });
    thread.waitsFor = nullptr;
    thread.timedOut = timedOut;
    MakeReadyLocked(thread);
}

void Scheduler::EndWaitsLocked(const void* object) {
    while (ThreadRecord* thread = FindWaiterLocked(object)) EndWaitLocked(*thread);
}

bool Scheduler::Sleep(int64_t micros) {
    // Park() returns false when the deadline passes, so Sleep() returns true only after the full
    // time, and false if the sleep was ended early or not allowed to start.
    return Block([&](Held& held) {
        return _sleepsEnded == 0 &&
               !Park(held,
                     {.object = &_sleepsEnded, .reason = "the end of its sleep", .deadline = DeadlineAfter(micros)});
    });
}

void Scheduler::EndSleepsLocked() {
    ++_sleepsEnded;
    EndWaitsLocked(&_sleepsEnded);
    const auto isSleep = [](const auto& entry) { return entry.second->endsWithSleeps; };
    // Searches from the start each time, because EndWaitLocked() erases from `_parked` and makes
    // iterators invalid.
    for (auto found = _parked.begin(); (found = std::ranges::find_if(_parked, isSleep)) != _parked.end();) {
        EndWaitLocked(*found->second, true);
    }
}

bool Scheduler::BeginExternalWait(ExternalWait::Kind kind) {
    ThreadRecord& self = Self();
    if (self.isInExternalWait) return false;
    CallHook(_beforeWait);
    self.externalWaitKind = kind;
    // On the real clock, only a thread pool needs to know about this wait. If the thread belongs to none, return
    // without taking the lock, because every call over a socket comes through here.
    if (!IsSimulated() && self.pool == nullptr) return true;
    Held held(_mutex);
    self.isInExternalWait = true;
    self.since = Clock::MonotonicMicros();
    if (kind == ExternalWait::ClientRequest) self.isHandlingRequest = false;
    GiveUpTurn(held, self);
    return true;
}

void Scheduler::EndExternalWait() {
    ThreadRecord& self = Self();
    // Checks the clock as well as the flag, because the wait may have begun on the real clock,
    // where a thread without a pool doesn't set the flag. If a simulated clock was installed
    // meanwhile, the thread still has to queue for a turn.
    if (IsSimulated() || self.isInExternalWait) {
        Held held(_mutex);
        self.isInExternalWait = false;
        // Must come before MakeReadyLocked(). With one thread waiting for its own process's
        // response and no reader counted, 1 > 0 means a message in transit and no turn is given;
        // with this flag set, 1 > 1 is false and this thread can run.
        if (self.externalWaitKind == ExternalWait::ClientRequest) self.isHandlingRequest = true;
        if (_running != &self) {
            self.mayRun = false;
            MakeReadyLocked(self);
            self.wake.wait(held, [&self] { return self.mayRun; });
        }
    }
    CallHook(_afterWait);
}

bool Scheduler::EnterForeignCode() {
    ThreadRecord& self = Self();
    if (self.pool == nullptr || self.isInForeignCode) return false;
    Held held(_mutex);
    self.isInForeignCode = true;
    StartReplacement(held, self, MarkBlockedLocked(self));
    return true;
}

void Scheduler::LeaveForeignCode() {
    ThreadRecord& self = Self();
    const Held held(_mutex);
    // Cleared first, because MarkUnblockedLocked() does nothing while the flag is set.
    self.isInForeignCode = false;
    MarkUnblockedLocked(self);
}

ThreadRecord* Scheduler::PrepareThreadLocked(const std::string& name, WorkerPool* pool) {
    auto* thread = new ThreadRecord;
    thread->name = name;
    thread->pool = pool;
    thread->mayRun = false;
    thread->mayBeRequestReader = pool == nullptr;
    _threads.push_back(thread);
    MakeReadyLocked(*thread);
    return thread;
}

std::thread Scheduler::StartThread(ThreadRecord* thread, std::function<void()> function) {
    try {
        return std::thread([this, thread, function = std::move(function)] {
            Adopt(thread);
            // Linux allows 16 bytes for a thread's name, including the final zero, and rejects
            // longer names instead of cutting them.
            pthread_setname_np(pthread_self(), thread->name.substr(0, 15).c_str());
            {
                Held held(_mutex);
                // The turn may have been given before this thread started. The predicate notices
                // that, so the early notification isn't lost.
                thread->wake.wait(held, [thread] { return thread->mayRun; });
            }
            function();
        });
    } catch (...) {
        Forget(thread);
        throw;
    }
}

}  // namespace Welmo::System
