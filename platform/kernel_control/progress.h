// How the storage kernel reports the progress of an operation to its task.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"
#include "platform/runtime/locks.h"

namespace HostCtl::Pexa {

/// A task of `count` equal steps. The text is the task's reference; without one nothing is reported.
struct EqualSequentialProgress {
    std::string task;
    uint32_t count = 1;
};

/// One step of it, from 0. Refers to the progress, which outlives it.
class SequentialProgressStep {
public:
    SequentialProgressStep(uint32_t index, const EqualSequentialProgress& progress)
        : _index(index), _progress(progress) {}

    /// Percent of this step. A failing report is logged and does not disturb the operation.
    void Report(int percent) const;

private:
    const uint32_t _index;
    const EqualSequentialProgress& _progress;
};

/// Several parts that go on at the same time. With the data of a kernel call it moves that call's step, as long as the
/// call runs. Any thread may use it.
class ParallelProgress {
public:
    ParallelProgress(std::string name, std::size_t children, const TaskProgressCbData& callData = {})
        : _name(std::move(name)), _callData(callData), _percents(children) {}

    void UpdateWholeProgress(std::size_t child, int percent);
    /// The mean, rounded down.
    int GetWholePercent() const;

private:
    const std::string _name;
    const TaskProgressCbData _callData;
    mutable Welmo::System::MutexValue _lock;
    std::vector<int> _percents GUARDED_BY(_lock);
};

/// A running kernel call's step, for whoever gets the data.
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

/// The same for taking a disk group back.
struct RestampProgressInfo {
    std::string task;
    uint32_t count = 1;
    uint32_t index = 0;
};

}  // namespace HostCtl::Pexa
