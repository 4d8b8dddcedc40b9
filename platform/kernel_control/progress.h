// Reports the progress of the storage kernel's operations to the tasks that run them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"
#include "platform/runtime/locks.h"

namespace HostCtl::Pexa {

/// A task that consists of `count` steps of equal length. `task` is the task's reference. If it is empty, no progress
/// is reported.
struct EqualSequentialProgress {
    std::string task;
    uint32_t count = 1;
};

/// One step of a task. The first step has the index 0. The `progress` object must outlive the step.
class SequentialProgressStep {
public:
    SequentialProgressStep(uint32_t index, const EqualSequentialProgress& progress)
        : _index(index), _progress(progress) {}

    /// Reports the progress of this step in percent. Logs an error if that fails, so that the operation can continue.
    void Report(int percent) const;

private:
    const uint32_t _index;
    const EqualSequentialProgress& _progress;
};

/// Calculates the overall progress of several operations that run at the same time. If `callData` belongs to a kernel
/// call that is still running, also reports the result as the progress of that call's current step. Thread-safe.
class ParallelProgress {
public:
    ParallelProgress(std::string name, std::size_t children, const TaskProgressCbData& callData = {})
        : _name(std::move(name)), _callData(callData), _percents(children) {}

    void UpdateWholeProgress(std::size_t child, int percent);
    /// Returns the average of all operations, rounded down.
    int GetWholePercent() const;

private:
    const std::string _name;
    const TaskProgressCbData _callData;
    mutable Welmo::System::MutexValue _lock;
    std::vector<int> _percents GUARDED_BY(_lock);
};

/// While this object exists, callbacks can report the progress of a kernel call's step. To do so, they pass the result
/// of GetData() to a ParallelProgress.
class ReportedStep {
public:
    explicit ReportedStep(const SequentialProgressStep& step);
    ~ReportedStep();
    ReportedStep(const ReportedStep&) = delete;
    ReportedStep& operator=(const ReportedStep&) = delete;

    TaskProgressCbData GetData() const { return {_id, nullptr}; }

private:
    int _id;
};

/// Identifies the step of a task in which a disk group is remounted. `index` is the number of the step, from 0 to
/// `count` - 1.
struct RestampProgressInfo {
    std::string task;
    uint32_t count = 1;
    uint32_t index = 0;
};

}  // namespace HostCtl::Pexa
