#pragma once

#include <functional>
#include <string>

#include "platform/base_types/tasks.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

/// A task through which clients follow a long operation. A task never returns to an earlier state. Cancel() only marks
/// the task as canceled. The operation that owns the task must end it.
///
/// After the task's end, Cancel() does nothing, and all other updates throw InvalidState.
class Task : public Kor::Task, public Ardel::ManagedObjectImpl {
public:
    /// `onEnd` is called once, when the task ends.
    Task(const std::string& id, const std::string& name, bool cancelable, std::function<void()> onEnd);

    void GetInfo(Welmo::Ref<Kor::TaskInfo>& result) override;
    void SetDescription(Ardel::LocalizableMessage* description) override;
    void SetProgress(int percent) override;
    void SetState(int state, Ardel::Any* result, Ardel::MethodFault* fault) override;
    void Cancel() override;

private:
    /// Calls `change` to update the task's information, and notifies clients that follow the task. Returns false, and
    /// changes nothing, if the task has already ended.
    template <class Change>
    bool Assign(Change change);
    /// Does the same as Assign(), but throws InvalidState if the task has already ended.
    template <class Change>
    void Update(Change change);

    const std::function<void()> _onEnd;
    mutable Welmo::System::MutexValue _lock;
    const Welmo::Ref<Kor::TaskInfo> _info;
};

}  // namespace HostAgent
