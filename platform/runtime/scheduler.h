// The one place where threads of the runtime wait, on the real clock and on a driven one. For the runtime's own
// sources.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <limits>
#include <mutex>
#include <source_location>
#include <string>
#include <thread>
#include <typeinfo>
#include <utility>
#include <vector>

#include "platform/runtime/clock.h"
#include "platform/runtime/thread.h"

namespace Welmo::System {

class MutexValue;
class RWLock;
struct ThreadRecord;

/// What a thread does, as text that is made only when someone reads it.
struct WorkName {
    std::string text;
    /// The type of the work's function, which tells where it was written. May be null.
    const std::type_info* function = nullptr;

    std::string ToText() const;
};

/// RunGuarded for work whose name is seldom read.
void RunWork(const WorkName& name, const std::function<void()>& function);

/// Told when one of its threads stops and starts working. Called with the scheduler's lock held.
class Employer {
public:
    /// May answer a new thread that takes over; the caller starts it once the lock is free.
    virtual ThreadRecord* OnBlockedLocked() = 0;
    virtual void OnResumedLocked() = 0;
    virtual void Start(ThreadRecord* thread) = 0;

protected:
    ~Employer() = default;
};

/// What the scheduler knows of one thread. Guarded by its lock, but for `shared`, which only the thread itself uses.
struct ThreadRecord {
    std::string name;
    uintptr_t id = 0;
    /// What it works on, the innermost.
    std::atomic<const WorkName*> work = nullptr;
    Employer* employer = nullptr;
    /// The employer doesn't count it as working.
    bool rests = false;
    /// In code that may hang: it rests there also while it doesn't wait.
    bool isInForeignCode = false;
    std::condition_variable wake;
    /// May run. False while it waits, and on a simulated clock until its turn comes.
    bool go = true;
    /// Takes no turns: it met the runtime after its own end had begun.
    bool free = false;

    /// Null when it isn't parked.
    const void* waitsFor = nullptr;
    const char* reason = "";
    std::source_location place;
    const MutexValue* mutex = nullptr;
    int64_t since = 0;
    int64_t deadline = 0;
    uint64_t order = 0;
    /// Of a reader-writer lock: what to add to its state.
    uint64_t wanted = 0;
    bool endsWithSleeps = false;
    bool timedOut = false;

    bool isOutside = false;
    ExternalWait::Kind outside = ExternalWait::Response;
    /// Works on a question that it has read.
    bool answers = false;
    /// Has not waited yet: perhaps it was made to read one.
    bool isNewReader = false;

    /// The reader-writer locks it holds for reading, and where it took them.
    std::vector<std::pair<const RWLock*, std::source_location>> shared;
};

class Scheduler {
public:
    using Held = std::unique_lock<std::mutex>;
    static constexpr int64_t kNever = std::numeric_limits<int64_t>::max();
    /// The order of a wait that ends after all others of the same moment.
    static constexpr uint64_t kLast = std::numeric_limits<uint64_t>::max();

    struct Wait {
        const void* object;
        const char* reason;
        int64_t deadline = kNever;
        std::source_location place = {};
        /// 0: the next.
        uint64_t order = 0;
        const MutexValue* mutex = nullptr;
        uint64_t wanted = 0;
        /// Times out, at once or early, when sleeps end.
        bool endsWithSleeps = false;
    };

    /// Never destroyed.
    static Scheduler& Get();
    /// The calling thread's record. Not with the lock held.
    static ThreadRecord& Self();
    /// The monotonic time in that many microseconds; kNever when there is no such time.
    static int64_t DeadlineAfter(int64_t micros);
    static bool IsSimulated() { return sSimulated.load(std::memory_order_acquire); }

    Held Take() {
        Self();
        return Held(_mutex);
    }
    /// Runs the function with the lock held and the wait hooks around it: for whatever parks the calling thread.
    template <class Function>
    auto Block(const Function& function) {
        CallHook(_beforeWait);
        auto result = [&] {
            Held held = Take();
            return function(held);
        }();
        CallHook(_afterWait);
        return result;
    }
    void SetHooks(void (*before)(), void (*after)(), void (*interrupted)());
    void AskInterrupt() { CallHook(_interrupted); }

    /// Waits until someone ends the wait. False: the deadline did. The lock is free meanwhile.
    bool Park(Held& held, const Wait& wait);
    /// The thread that has waited longest for the object, or the shortest time. Null: none does.
    ThreadRecord* FindWaiterLocked(const void* object, bool newest = false) const;
    void EndWaitLocked(ThreadRecord& thread, bool timedOut = false);
    void EndWaitsLocked(const void* object);
    uint64_t NextOrderLocked() { return ++_order; }

    /// As Clock::Sleep.
    bool Sleep(int64_t micros);
    /// Sleeps end and no new ones begin, until AllowSleepsLocked was called as often.
    void EndSleepsLocked();
    void AllowSleepsLocked() { --_sleepsEnded; }

    /// False: the thread is outside already.
    bool EnterOutside(ExternalWait::Kind kind);
    void LeaveOutside();
    /// False: the thread is in foreign code already, or has no employer.
    bool EnterForeign();
    void LeaveForeign();

    /// A thread that is to start. On a simulated clock it has its turn from now on.
    ThreadRecord* PrepareThreadLocked(const std::string& name, Employer* employer);
    /// Starts it. Throws std::system_error when the host gives no thread; the record is gone then.
    std::thread StartThread(ThreadRecord* thread, std::function<void()> function);

    // The simulated clock.
    void Install(int64_t utcMicros);
    void Uninstall();
    /// Ends the process with a report when nothing has moved for that long. Returns once `end` is set and signalled.
    void Watch(int64_t patience, const bool& end, std::condition_variable& ended);
    void SetLocked(bool& flag, std::condition_variable& condition);

private:
    friend class Welmo::Clock;
    friend struct ThreadEnd;

    Scheduler() = default;
    static void CallHook(const std::atomic<void (*)()>& hook) {
        if (auto* function = hook.load(std::memory_order_acquire)) function();
    }

    static void Adopt(ThreadRecord* thread);
    void Forget(ThreadRecord* thread);
    /// Others take the thread's turn and its place with the employer.
    void Rest(Held& held, ThreadRecord& self);
    /// Others take its place with the employer. Null, or a thread to start once the lock is free.
    static ThreadRecord* LeavePlaceLocked(ThreadRecord& self);
    static void TakePlaceLocked(ThreadRecord& thread);
    static void StartSuccessor(Held& held, const ThreadRecord& self, ThreadRecord* successor);
    /// It may go on: at once, or on a simulated clock when its turn comes.
    void MakeReadyLocked(ThreadRecord& thread);

    /// Gives the turn to the next thread if nobody has it, and moves time when all wait.
    void DispatchLocked();
    void GiveTurnLocked();
    /// A thread waits for an answer of this process, and no thread is at work on one. Whoever is to read the question
    /// or the answer will be ready in a moment; others wait for that, or their order would be a matter of luck.
    bool IsMessageOnItsWayLocked() const;
    /// Not while a thread still does what it had begun on the real clock.
    bool CanAdvanceLocked() const;
    void MoveTimeLocked(int64_t to);
    std::string DescribeLocked(const ThreadRecord& thread) const;
    [[noreturn]] void FailLocked(const std::string& why) const;

    static std::atomic<bool> sSimulated;
    /// The monotonic time of the simulated clock, and what to add for its UTC time.
    static std::atomic<int64_t> sNow;
    static std::atomic<int64_t> sUtcOffset;
    /// What simulated clocks have added to the monotonic time so far.
    static std::atomic<int64_t> sAdded;

    std::mutex _mutex;
    std::atomic<void (*)()> _beforeWait{nullptr};
    std::atomic<void (*)()> _afterWait{nullptr};
    std::atomic<void (*)()> _interrupted{nullptr};
    std::vector<ThreadRecord*> _threads;
    /// In the order in which they began to wait, with what they wait for.
    std::vector<std::pair<const void*, ThreadRecord*>> _parked;
    uint64_t _order = 0;
    int _sleepsEnded = 0;

    // Only on a simulated clock: threads that wait for their turn, the one that has it, the one that made the clock,
    // and how often something moved.
    std::deque<ThreadRecord*> _ready;
    ThreadRecord* _running = nullptr;
    ThreadRecord* _owner = nullptr;
    uint64_t _moves = 0;
};

}  // namespace Welmo::System
