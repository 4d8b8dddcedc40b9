// The scheduler handles all waits in the runtime: for locks, condition variables, sleeps and timers. On a simulated
// clock, it also decides which thread runs next. Only files of this folder include this header.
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

/// The name of the work that a thread does, for messages. ToText() builds the text only when it is needed.
struct WorkName {
    std::string text;
    /// The type of the function that does the work. Its name shows where in the code the function is. May be null.
    const std::type_info* function = nullptr;

    std::string ToText() const;
};

/// Like RunGuarded(), but converts the name to text only if the function throws.
void RunWork(const WorkName& name, const std::function<void()>& function);

/// The scheduler's view of a thread pool. The scheduler tells the pool when one of its threads starts or stops waiting,
/// so that the pool can use another thread meanwhile. Functions that end in "Locked" are called with the scheduler's
/// lock held.
class WorkerPool {
public:
    /// Called when a thread of the pool starts to wait. May return a new thread to replace it, which the caller must
    /// pass to Start() after releasing the lock.
    virtual ThreadRecord* OnBlockedLocked() = 0;
    virtual void OnResumedLocked() = 0;
    virtual void Start(ThreadRecord* thread) = 0;

protected:
    ~WorkerPool() = default;
};

/// The scheduler's data about one thread. The scheduler's lock guards all of it except `readLocks`, which only the
/// thread itself uses.
struct ThreadRecord {
    std::string name;
    uintptr_t id = 0;
    /// The work that the thread does. If work runs inside other work, this is the innermost one.
    std::atomic<const WorkName*> work = nullptr;
    WorkerPool* pool = nullptr;
    /// True if the pool counts this thread as waiting.
    bool isCountedAsBlocked = false;
    /// True while the thread is in a ForeignCode scope. The pool counts such a thread as waiting, even if it runs.
    bool isInForeignCode = false;
    std::condition_variable wake;
    /// True if the thread may run. False while it waits, and on a simulated clock until its turn comes.
    bool mayRun = true;
    /// True if the thread runs without waiting for its turn. This is the case if it uses the runtime while it is
    /// ending, after its first record was deleted.
    bool ignoresTurns = false;

    /// The object that the thread waits for, such as a lock. Null unless the thread is in Park().
    const void* waitsFor = nullptr;
    const char* reason = "";
    std::source_location place;
    const MutexValue* mutex = nullptr;
    int64_t since = 0;
    int64_t deadline = 0;
    uint64_t order = 0;
    /// For a reader-writer lock: the number to add to the lock's state when the thread gets the lock. For a mutex: 1 if
    /// the mutex must be handed over to this thread.
    uint64_t wanted = 0;
    bool endsWithSleeps = false;
    bool timedOut = false;

    bool isInExternalWait = false;
    ExternalWait::Kind externalWaitKind = ExternalWait::Response;
    /// True after the thread has read a request, until it begins to wait for the next one.
    bool isHandlingRequest = false;
    /// True if the thread is new and hasn't waited yet. Such a thread may have been created to read a request.
    bool mayBeRequestReader = false;

    /// The reader-writer locks that the thread holds for reading, and the lines that locked them.
    std::vector<std::pair<const RWLock*, std::source_location>> readLocks;
};

class Scheduler {
public:
    /// The scheduler's lock, while it is held. Functions that take it as an argument may release it temporarily.
    using Held = std::unique_lock<std::mutex>;
    static constexpr int64_t kNever = std::numeric_limits<int64_t>::max();
    /// The value of ThreadRecord::order for a thread that wakes up after all other threads with the same deadline.
    static constexpr uint64_t kLast = std::numeric_limits<uint64_t>::max();

    struct Wait {
        const void* object;
        const char* reason;
        int64_t deadline = kNever;
        std::source_location place = {};
        /// Of several waits with the same deadline, the one with the lowest order ends first. 0 puts this wait behind
        /// all earlier ones.
        uint64_t order = 0;
        const MutexValue* mutex = nullptr;
        uint64_t wanted = 0;
        /// If true, the wait also times out when a thread pool shuts down, or at once if that has already happened.
        bool endsWithSleeps = false;
    };

    /// Returns the process's only scheduler. It is never destroyed.
    static Scheduler& Get();
    /// Returns the calling thread's record, and creates it if necessary. The caller must not hold the scheduler's lock.
    static ThreadRecord& Self();
    /// Returns the monotonic time `micros` microseconds from now, or kNever if the type can't represent it.
    static int64_t DeadlineAfter(int64_t micros);
    static bool IsSimulated() { return sSimulated.load(std::memory_order_acquire); }

    Held TakeLock() {
        Self();
        return Held(_mutex);
    }
    /// Calls `function` with the scheduler's lock held. Calls the hooks of SetWaitHooks() before and after that,
    /// without the lock. Call Park() only inside `function`, so that the hooks run. The thread pool's own loops are an
    /// exception, because their threads hold nothing that a hook would release.
    template <class Function>
    auto Block(const Function& function) {
        CallHook(_beforeWait);
        auto result = [&] {
            Held held = TakeLock();
            return function(held);
        }();
        CallHook(_afterWait);
        return result;
    }
    void SetHooks(void (*before)(), void (*after)(), void (*interrupted)());
    void CheckForInterrupt() { CallHook(_interrupted); }

    /// Blocks the calling thread until another thread ends the wait. Returns false if the deadline passed first. The
    /// scheduler's lock is released during the wait.
    bool Park(Held& held, const Wait& wait);
    /// Returns the thread that has waited longest for `object`, or the one that began to wait last if `newest` is true.
    /// Returns null if no thread is waiting for `object`.
    ThreadRecord* FindWaiterLocked(const void* object, bool newest = false) const;
    void EndWaitLocked(ThreadRecord& thread, bool timedOut = false);
    void EndWaitsLocked(const void* object);
    uint64_t NextOrderLocked() { return ++_order; }

    /// Implements Clock::Sleep().
    bool Sleep(int64_t micros);
    /// Ends all sleeps. New ones end at once, until AllowSleepsLocked() has been called as often as this function.
    void EndSleepsLocked();
    void AllowSleepsLocked() { --_sleepsEnded; }

    /// Returns false if the scheduler already knows that the thread is in an external wait. In that case, don't call
    /// EndExternalWait().
    bool BeginExternalWait(ExternalWait::Kind kind);
    void EndExternalWait();
    /// Returns false if the thread is already in foreign code or belongs to no pool. In that case, don't call
    /// LeaveForeignCode().
    bool EnterForeignCode();
    void LeaveForeignCode();

    /// Creates the record of a thread that StartThread() will start. On a simulated clock, this also queues the thread
    /// for its first turn.
    ThreadRecord* PrepareThreadLocked(const std::string& name, WorkerPool* pool);
    /// Starts a prepared thread. If the host can't create a thread, deletes the record and throws std::system_error.
    std::thread StartThread(ThreadRecord* thread, std::function<void()> function);

    // The next functions belong to the simulated clock.
    void Install(int64_t utcMicros);
    void Uninstall();
    /// Aborts the process with a report about all threads if none makes progress for `timeout` microseconds of real
    /// time. Returns after `end` was set and `ended` was notified.
    void Watch(int64_t timeout, const bool& end, std::condition_variable& ended);
    void SetFlagAndNotify(bool& flag, std::condition_variable& condition);

private:
    friend class Welmo::Clock;
    friend struct ThreadEnd;

    Scheduler() = default;
    static void CallHook(const std::atomic<void (*)()>& hook) {
        if (auto* function = hook.load(std::memory_order_acquire)) function();
    }

    static void Adopt(ThreadRecord* thread);
    void Forget(ThreadRecord* thread);
    /// Marks the calling thread as waiting, so that other threads can run. On a simulated clock, the next ready thread
    /// gets its turn. If the calling thread belongs to a thread pool, the pool may start another thread in its place.
    void GiveUpTurn(Held& held, ThreadRecord& self);
    /// Tells the thread's pool that the thread waits. Returns null, or a replacement that the caller must start after
    /// releasing the lock.
    static ThreadRecord* MarkBlockedLocked(ThreadRecord& self);
    static void MarkUnblockedLocked(ThreadRecord& thread);
    static void StartReplacement(Held& held, const ThreadRecord& self, ThreadRecord* replacement);
    /// Lets the thread run: at once on the real clock, or when its turn comes on a simulated clock.
    void MakeReadyLocked(ThreadRecord& thread);

    /// Lets the next ready thread run if no thread is running. If all threads wait, advances the time to the next
    /// deadline. Does nothing on the real clock.
    void DispatchLocked();
    void GiveTurnLocked();
    /// Returns whether a request or a response between two threads of this process has been sent, but not read yet. The
    /// thread that reads it becomes ready at an unpredictable moment of real time. No other thread may run until then,
    /// or the order of events would differ from run to run.
    bool IsMessageInTransitLocked() const;
    /// Returns whether the simulated time may advance. It must not advance while a thread waits for another process, or
    /// still runs code that it began on the real clock. While a thread waits for the request to stop the program, the
    /// time advances only during SimulatedClock::Advance().
    bool CanAdvanceLocked() const;
    void MoveTimeLocked(int64_t to);
    std::string DescribeLocked(const ThreadRecord& thread) const;
    [[noreturn]] void FailLocked(const std::string& why) const;

    static std::atomic<bool> sSimulated;
    /// The monotonic time of the simulated clock, in microseconds.
    static std::atomic<int64_t> sNow;
    /// The number of microseconds to add to sNow to get the simulated UTC time.
    static std::atomic<int64_t> sUtcOffset;
    /// The microseconds by which earlier simulated clocks have moved the monotonic time forward. The real clock adds
    /// them, so that its time never decreases.
    static std::atomic<int64_t> sAdded;

    std::mutex _mutex;
    std::atomic<void (*)()> _beforeWait{nullptr};
    std::atomic<void (*)()> _afterWait{nullptr};
    std::atomic<void (*)()> _interrupted{nullptr};
    std::vector<ThreadRecord*> _threads;
    /// All threads that are in Park(), with the object that each waits for. The thread that has waited longest comes
    /// first.
    std::vector<std::pair<const void*, ThreadRecord*>> _parked;
    uint64_t _order = 0;
    /// How many more times EndSleepsLocked() was called than AllowSleepsLocked(). Threads can sleep only while this is
    /// 0.
    int _sleepsEnded = 0;

    // The following members are used only on a simulated clock.

    /// Threads that are ready and wait for their turn.
    std::deque<ThreadRecord*> _ready;
    /// The thread that has the turn.
    ThreadRecord* _running = nullptr;
    /// The thread that created the clock.
    ThreadRecord* _owner = nullptr;
    /// Counts turns and time steps, so that Watch() notices when nothing happens.
    uint64_t _moves = 0;
};

}  // namespace Welmo::System
