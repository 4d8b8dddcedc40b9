// The agent's tasks.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/host_agent/task.h"

namespace HostAgent {

/// Tasks that have ended stay for ten minutes, for those who ask late. No id is ever used again, not even by the
/// agent's next start.
class TaskManager : public Kor::TaskManager, public Ardel::ManagedObjectImpl {
public:
    TaskManager();

    void CreateTask(const std::string& name, bool cancelable, Welmo::Ref<Ardel::MoRef>& result) override;
    Welmo::Ref<Task> MakeTask(const std::string& name, bool cancelable);
    std::vector<Welmo::Ref<Kor::TaskInfo>> GetTasks() const;
    /// Ends serving all tasks.
    void Clear();

private:
    void ForgetLater(int number);
    void Forget(int number);

    const std::string _idPrefix;
    mutable Welmo::System::MutexValue _lock;
    int _lastNumber = 0;
    std::map<int, Welmo::Ref<Task>> _tasks;
};

}  // namespace HostAgent
