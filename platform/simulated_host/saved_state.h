// The host's state on disk. It outlives the process, and one process at a time may change it.
#pragma once

#include <string>
#include <utility>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// All operations throw PexaCtlException with the file's name and the reason.
class StateFile {
public:
    explicit StateFile(std::string path) : _path(std::move(path)) {}
    ~StateFile() { Unlock(); }
    StateFile(const StateFile&) = delete;
    StateFile& operator=(const StateFile&) = delete;

    /// The default host when nothing has been saved yet.
    Host Load() const;
    /// Replaces the file in one step: a process that dies meanwhile leaves the old state.
    void Save(Host& state) const;

    /// Who changes the state holds the lock. False: another process has it.
    bool Lock();
    void Unlock();
    bool IsLocked() const { return _lock >= 0; }

private:
    [[noreturn]] void Fail(const std::string& action, const std::string& reason) const;

    const std::string _path;
    int _lock = -1;
};

}  // namespace SimulatedHost
