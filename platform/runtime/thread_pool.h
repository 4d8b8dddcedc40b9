// The pool that runs short work, its queues and its timers.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/runtime/object.h"

namespace Welmo::System {

struct PoolState;

/// Work that was scheduled. Dropping the reference does not cancel it.
class ScheduledItem : public ObjectImpl {
public:
    /// True: the run had not started and never will. Does not wait for a run that has started.
    virtual bool Cancel() = 0;
};

struct WorkQueueSpec {
    std::string name;
    /// Without effect.
    int capacity = 16;
    /// How many of the queue's items run at once.
    int concurrency = 1;
};

/// Work that starts in the order in which it was posted, a few items at once.
class WorkQueue : public ObjectImpl {
public:
    /// Throws InvalidStateException once the pool shuts down.
    virtual void Post(std::function<void()> function) = 0;
    /// The item joins the queue when the time is over.
    virtual Ref<ScheduledItem> PostAfter(std::function<void()> function, int64_t micros) = 0;

    /// The name of the queue whose item the calling thread runs, or "".
    static std::string Current();
};

/// Runs work on threads that it adds while the others wait. Nothing runs inside a call that posts it, and nothing that
/// an item throws goes further than the log.
class ThreadPool {
public:
    ThreadPool();
    /// Shuts down. Items that are still running then keep what they need of the pool.
    ~ThreadPool();
    ThreadPool(const ThreadPool&) = delete;
    ThreadPool& operator=(const ThreadPool&) = delete;

    /// Throws InvalidStateException once the pool shuts down, as do all calls that add work.
    void Post(std::function<void()> function);

    /// Runs the function once after that time, at once for 0 or less. The item is stored before the function can start.
    template <class Result>
    void ScheduleTimer(std::function<Result(ScheduledItem*)> function, int64_t micros, Ref<ScheduledItem>& item) {
        Schedule(std::move(function), micros, item);
    }

    /// The queue of that name, made with these numbers if it is new.
    Ref<WorkQueue> GetWorkQueue(const WorkQueueSpec& spec);

    /// Drops what has not started, ends sleeps, and waits up to 10 s for what runs. False: something still does, and
    /// its name was logged.
    bool Shutdown();

private:
    void Schedule(std::function<void(ScheduledItem*)> function, int64_t micros, Ref<ScheduledItem>& item);

    const std::shared_ptr<PoolState> _state;
};

}  // namespace Welmo::System
