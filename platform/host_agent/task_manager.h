#pragma once

#include <deque>
#include <map>
#include <string>
#include <vector>

#include "platform/host_agent/task.h"
#include "platform/runtime/thread_pool.h"

namespace HostAgent {

/// Creates the host agent's tasks. A task is deleted ten minutes after its end, so that clients can still read its
/// result. It is deleted earlier if 10,000 other tasks end in that time. Task ids are never reused, not even after a
/// restart of the agent.
class TaskManager : public Kor::TaskManager, public Ardel::ManagedObjectImpl {
public:
    TaskManager();

    void CreateTask(const std::string& name, bool cancelable, Welmo::Ref<Ardel::MoRef>& result) override;
    Welmo::Ref<Task> MakeTask(const std::string& name, bool cancelable);
    std::vector<Welmo::Ref<Kor::TaskInfo>> GetTasks() const;
    /// Stops serving all tasks.
    void Clear();

private:
    struct EndedTask {
        int number;
        Welmo::Ref<Welmo::System::ScheduledItem> removal;
    };

    void RemoveLater(int number);
    void Remove(int number);

    const std::string _idPrefix;
    mutable Welmo::System::MutexValue _lock;
    int _lastNumber = 0;
    std::map<int, Welmo::Ref<Task>> _tasks;
    std::deque<EndedTask> _ended;  // the task that ended first comes first
};

}  // namespace HostAgent
