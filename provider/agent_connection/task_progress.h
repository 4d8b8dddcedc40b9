// The progress of tasks, as disk operations and the kernel report it.
#pragma once

#include <deque>
#include <string>
#include <utility>

#include "platform/base_types/tasks.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"

namespace Hostsvc {

/// What a task shows while item `index` of `count` is at `percent`: never more than 99, which leaves 100 to the end.
int GetCappedProgress(int count, int index, int percent);
/// "2 days 3 hours 4 minutes 5 seconds": the time left when the work so far took this many seconds.
struct TimeLeft {
    long days, hours, minutes, seconds;
};
TimeLeft EstimateTimeLeft(long elapsedSeconds, int percent);

/// Reports run one after the other, in the order in which they came. A task's progress never falls, also when what is
/// reported does. Who reports doesn't wait. A report that fails is logged and costs nothing else.
class TaskProgress : public Welmo::ObjectImpl {
public:
    explicit TaskProgress(const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// Sets the progress at once. A null task is passed over. Throws nothing.
    void Update(Kor::Task* task, int count, int index, int percent);
    /// The same as a report.
    void Post(const Welmo::Ref<Kor::Task>& task, int count, int index, int percent);
    /// What the task shows beside its progress, as a report.
    void PostDescription(const Welmo::Ref<Kor::Task>& task, const Welmo::Ref<Ardel::LocalizableMessage>& description);

    // Reports of the kernel, which knows the task by the text of its reference. A framework fault on the way to the
    // task is swallowed.
    void PostDiskOperation(const std::string& taskText, int count, int index, int percent);
    void PostTask(const std::string& taskText, std::uint64_t startSeconds, int percent);

    /// Returns when the reports that came before are done. Before a task's end, so that none of them comes after it.
    void Settle();
    /// Settles, and then shows 100 percent.
    void Complete(Kor::Task* task);

private:
    void SetProgress(Kor::Task* task, int percent);
    /// The highest that was reported of the task.
    int Raise(const std::string& taskId, int percent);
    void PostInOrder(const std::function<void()>& report);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<Welmo::System::WorkQueue> _queue;
    Welmo::System::MutexValue _lock;
    std::deque<std::pair<std::string, int>> _highest GUARDED_BY(_lock);  // of the tasks that were reported last
};

/// The text by which the kernel knows the task; empty for none.
std::string GetTaskText(Kor::Task* task);

}  // namespace Hostsvc
