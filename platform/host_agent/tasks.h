// The agent's tasks.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/base_types/tasks.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/locks.h"

namespace HostAgent {

/// A final state is final: what comes after it is passed over, with a line in the log, because those who report
/// progress may be a little late. Before it, a state never goes back. Cancelling only marks the task; its owner ends
/// it.
class Task : public Kor::Task, public Ardel::ManagedObjectImpl {
public:
    /// The function is called once, when the task has ended.
    Task(const std::string& id, const std::string& name, bool cancelable, std::function<void()> onEnd);

    void GetInfo(Welmo::Ref<Kor::TaskInfo>& result) override;
    void SetDescription(Ardel::LocalizableMessage* description) override;
    void SetProgress(int percent) override;
    void SetState(int state, Ardel::Any* result, Ardel::MethodFault* fault) override;
    void Cancel() override;

private:
    /// Changes the information and tells who follows it. False when the task has ended already.
    template <class Change>
    bool Assign(const char* what, Change change);

    const std::function<void()> _onEnd;
    mutable Welmo::System::MutexValue _lock;
    const Welmo::Ref<Kor::TaskInfo> _info;
};

/// Tasks that have ended stay for ten minutes, for those who ask late. No id is ever used again, not even by the
/// agent's next start.
class TaskManager : public Kor::TaskManager, public Ardel::ManagedObjectImpl {
public:
    TaskManager();

    void CreateTask(const std::string& name, bool cancelable, Welmo::Ref<Ardel::MoRef>& result) override;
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
