#include "provider/agent_connection/task_progress.h"

#include <algorithm>
#include <memory>

#include "platform/base_types/versions.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/soap_reader.h"
#include "platform/object_framework/soap_writer.h"
#include "platform/runtime/application.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {
constexpr std::int64_t kSettleTimeoutMicros = 10'000'000;
}

int GetCappedProgress(int count, int index, int percent) {
    const int items = std::max(count, 1);
    return std::min(index * (100 / items) + (percent == 0 ? 1 : percent) / items, 99);
}

TimeLeft EstimateTimeLeft(long elapsedSeconds, int percent) {
    const long left = elapsedSeconds * (100 - percent) / (percent + 1);
    return {left / 86400, left / 3600 % 24, left / 60 % 60, left % 60};
}

TaskProgress::TaskProgress(const Ref<Welmo::Service::Logger>& logger)
    : _logger(logger), _queue(Welmo::Service::GetApp()->GetThreadPool()->GetWorkQueue({"TaskProgress"})) {}

int TaskProgress::RaiseHighest(const std::string& taskId, int percent) {
    constexpr std::size_t kMaxTasks = 100;  // more tasks than run at the same time
    const ScopedLock guard(_lock);
    const auto known = std::ranges::find(_highest, taskId, &std::pair<std::string, int>::first);
    if (known != _highest.end()) {
        percent = std::max(percent, known->second);
        _highest.erase(known);
    }
    _highest.emplace_back(taskId, percent);
    if (_highest.size() > kMaxTasks) _highest.pop_front();
    return percent;
}

void TaskProgress::SetProgress(Kor::Task* task, int percent) {
    try {
        task->SetProgress(RaiseHighest(task->_GetRef()->GetId(), percent));
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
    }
}

void TaskProgress::Update(Kor::Task* task, int count, int index, int percent) {
    if (task != nullptr) SetProgress(task, GetCappedProgress(count, index, percent));
}

void TaskProgress::PostInOrder(const std::function<void()>& report) {
    _queue->Post(Pexa::PyPexaCommonUtil::WithOpId(report));
}

void TaskProgress::Post(const Ref<Kor::Task>& task, int count, int index, int percent) {
    PostInOrder([self = Ref<TaskProgress>(this), task, count, index, percent] {
        self->Update(task.Get(), count, index, percent);
    });
}

void TaskProgress::PostDescription(const Ref<Kor::Task>& task, const Ref<Ardel::LocalizableMessage>& description) {
    PostInOrder([self = Ref<TaskProgress>(this), task, description] {
        try {
            if (task) task->SetDescription(description.Get());
        } catch (const std::exception& e) {
            self->_logger->Log(Welmo::LEVEL_WARNING, "Failed to update task description: %1", e);
        }
    });
}

namespace {

Ref<Kor::Task> FindTask(const std::string& taskText) {
    const Ref<Ardel::Any> value = Ardel::DeserializeSoapToObject(taskText);
    return PexaMgmt::QuaydConnection::GetInstance()->CreateStub<Kor::Task>(
        Ardel::NarrowAnyTo<Ardel::MoRef>(value.Get()));
}

}  // namespace

void TaskProgress::PostDiskOperation(const std::string& taskText, int count, int index, int percent) {
    try {
        Post(FindTask(taskText), count, index, percent);
    } catch (const Ardel::MethodFault::Exception&) {  // `taskText` is empty or malformed, so drop the report
    }
}

void TaskProgress::PostTask(const std::string& taskText, std::uint64_t startSeconds, int percent) {
    try {
        PostInOrder([self = Ref<TaskProgress>(this), task = FindTask(taskText), startSeconds, percent] {
            self->SetProgress(task.Get(), percent);
            const long elapsed = Welmo::Clock::UtcMicros() / 1'000'000 - static_cast<long>(startSeconds);
            const TimeLeft left = EstimateTimeLeft(elapsed, percent);
            self->_logger->Log(Welmo::LEVEL_INFO,
                               "Pexa task progress: %1%, Time Remaining: %2 days %3 hours %4 minutes %5 seconds",
                               percent, left.days, left.hours, left.minutes, left.seconds);
        });
    } catch (const Ardel::MethodFault::Exception&) {  // `taskText` is empty or malformed, so drop the report
    }
}

void TaskProgress::Settle() {
    struct Mark : Welmo::ObjectImpl {
        Welmo::System::MutexValue lock;
        Welmo::System::ConditionVariable reached;
        bool isReached = false;
    };
    const Ref<Mark> mark(new Mark);
    // The queued item below owns this pointer. Its deleter runs when the item is destroyed: after all earlier reports,
    // or when the thread pool shuts down and drops its queue.
    std::shared_ptr<void> last(nullptr, [mark](void*) {
        const ScopedLock guard(mark->lock);
        mark->isReached = true;
        mark->reached.Broadcast();
    });
    _queue->Post([last = std::move(last)] {});
    ScopedLock guard(mark->lock);
    // After the timeout, continue anyway, because ending the task is more important than the order of its reports.
    if (!mark->isReached) mark->reached.WaitFor(mark->lock, kSettleTimeoutMicros);
}

void TaskProgress::Complete(Kor::Task* task) {
    constexpr int kAll = 100;
    Settle();
    if (task != nullptr) SetProgress(task, kAll);
}

std::string GetTaskText(Kor::Task* task) {
    return task != nullptr ? Ardel::SerializeObjectToSoap(task->_GetRef(), Kor::officialVersions[1]) : "";
}

}  // namespace Hostsvc
