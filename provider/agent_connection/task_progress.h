// Reports the progress of tasks to the host agent.
#pragma once

#include <deque>
#include <string>
#include <utility>

#include "platform/base_types/tasks.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"

namespace Hostsvc {

/// Returns the overall progress of a task with `count` items, while the item with this `index` is at `percent`. The
/// result is at most 99, because 100 is reserved for the end of the task.
int GetCappedProgress(int count, int index, int percent);
struct TimeLeft {
    long days, hours, minutes, seconds;
};
/// Estimates how long a task will continue to run. `elapsedSeconds` is the time that it took to reach `percent`.
TimeLeft EstimateTimeLeft(long elapsedSeconds, int percent);

/// Sends progress reports to tasks.
///
/// The functions whose names begin with "Post" queue a report and return immediately. Queued reports are sent in order,
/// one at a time. A task's progress never decreases, even if a lower value is reported. Failed reports are logged and
/// otherwise ignored.
///
/// All functions except Update() throw InvalidStateException if the thread pool is shutting down.
class TaskProgress : public Welmo::ObjectImpl {
public:
    explicit TaskProgress(const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// Sends a report at once. The arguments are those of GetCappedProgress(). Does nothing if `task` is null. Throws
    /// no exceptions.
    void Update(Kor::Task* task, int count, int index, int percent);
    /// Queues the report that Update() would send.
    void Post(const Welmo::Ref<Kor::Task>& task, int count, int index, int percent);
    /// Queues a new description of the task.
    void PostDescription(const Welmo::Ref<Kor::Task>& task, const Welmo::Ref<Ardel::LocalizableMessage>& description);

    // These functions queue a report from the storage kernel. `taskText` is the result of GetTaskText(). If it is empty
    // or malformed, the report is dropped. They throw ConnectionException if there is no connection to the host agent
    // yet and none can be opened.
    void PostDiskOperation(const std::string& taskText, int count, int index, int percent);
    void PostTask(const std::string& taskText, std::uint64_t startSeconds, int percent);

    /// Waits until all queued reports are sent, but no longer than 10 s. Call this before you end a task, so that no
    /// report follows its end.
    void Settle();
    /// Waits like Settle(), and then reports 100 percent.
    void Complete(Kor::Task* task);

private:
    void SetProgress(Kor::Task* task, int percent);
    /// Stores the reported progress, and returns the highest progress of this task so far.
    int RaiseHighest(const std::string& taskId, int percent);
    void PostInOrder(const std::function<void()>& report);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<Welmo::System::WorkQueue> _queue;
    Welmo::System::MutexValue _lock;
    /// The ids of recent tasks, with their highest progress.
    std::deque<std::pair<std::string, int>> _highest GUARDED_BY(_lock);
};

/// Returns the text by which the storage kernel identifies the task, or an empty text if `task` is null.
std::string GetTaskText(Kor::Task* task);

}  // namespace Hostsvc
