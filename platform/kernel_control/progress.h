// How the storage kernel reports the progress of an operation to its task.
#pragma once

#include <cstdint>
#include <string>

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

/// The same for taking a disk group back.
struct RestampProgressInfo {
    std::string task;
    uint32_t count = 1;
    uint32_t index = 0;
};

}  // namespace HostCtl::Pexa
