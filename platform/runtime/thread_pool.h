// A thread pool for short work, with queues and timers.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/runtime/object.h"

namespace Welmo::System {

struct PoolState;

/// Work that was posted or scheduled. The work runs even if nobody keeps a reference to this object.
class ScheduledItem : public ObjectImpl {
public:
    /// Prevents the work from starting, and returns true. If the work has already started, returns false at once and
    /// doesn't wait for its end.
    virtual bool Cancel() = 0;
};

struct WorkQueueSpec {
    std::string name;
    /// Has no effect.
    int capacity = 16;
    /// The maximum number of the queue's items that run at the same time.
    int concurrency = 1;
};

/// Starts its items in the order in which they were posted, and runs only a limited number at the same time.
class WorkQueue : public ObjectImpl {
public:
    /// Adds an item to the queue. Throws InvalidStateException if the pool is shutting down or was shut down.
    virtual void Post(std::function<void()> function) = 0;
    /// Adds an item to the queue after `micros` microseconds. Throws InvalidStateException like Post().
    virtual Ref<ScheduledItem> PostAfter(std::function<void()> function, int64_t micros) = 0;

    /// Returns the name of the queue whose item the calling thread is running, or "" if there is none.
    static std::string Current();
};

/// Runs work on threads of its own, and adds threads while existing ones wait. If all threads are busy and no work has
/// started for a second, adds another one, except on a simulated clock. A posted function never runs inside the call
/// that posts it. If a function throws, the exception is logged.
class ThreadPool {
public:
    ThreadPool();
    /// Shuts the pool down, and waits up to 10 s for running functions. Functions that take longer continue safely
    /// after the pool has been destroyed.
    ~ThreadPool();
    ThreadPool(const ThreadPool&) = delete;
    ThreadPool& operator=(const ThreadPool&) = delete;

    /// Runs the function as soon as a thread is free. All functions that add work throw InvalidStateException if the
    /// pool is shutting down or was shut down.
    void Post(std::function<void()> function);

    /// Runs the function once after `micros` microseconds, or as soon as possible if `micros` is 0 or less. Sets `item`
    /// before the function can start.
    template <class Result>
    void ScheduleTimer(std::function<Result(ScheduledItem*)> function, int64_t micros, Ref<ScheduledItem>& item) {
        Schedule(std::move(function), micros, item);
    }

    /// Returns the queue named `spec.name`. If there is none, creates it with the other settings of `spec`.
    Ref<WorkQueue> GetWorkQueue(const WorkQueueSpec& spec);

    /// Drops all work that hasn't started, and waits up to 10 s for running work. If some is still running after that,
    /// logs its name and returns false.
    ///
    /// Also ends all sleeps in the process. New sleeps end at once until the pool is destroyed. If some of its work is
    /// still running at that point, sleeps stay disabled.
    bool Shutdown();

private:
    void Schedule(std::function<void(ScheduledItem*)> function, int64_t micros, Ref<ScheduledItem>& item);

    const std::shared_ptr<PoolState> _state;
};

}  // namespace Welmo::System
