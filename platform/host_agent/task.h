// What a caller follows of a long operation.
#pragma once

#include <functional>
#include <string>

#include "platform/base_types/tasks.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

/// States never go back, and a final one is final: what comes after it is passed over, with a line in the log, because
/// those who report progress may be a little late. Cancelling only marks the task; its owner ends it.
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

}  // namespace HostAgent
