// Saves the simulated host's state in a file, so that it survives the end of the process.
#pragma once

#include <string>
#include <utility>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// The state file. Many processes can read it, but only the one that holds the lock may change it. If an operation
/// fails, it throws PexaCtlException with the file's name and the reason.
class StateFile {
public:
    explicit StateFile(std::string path) : _path(std::move(path)) {}
    ~StateFile() { Unlock(); }
    StateFile(const StateFile&) = delete;
    StateFile& operator=(const StateFile&) = delete;

    /// Returns the default host if no state has been saved yet.
    Host Load() const;
    /// Replaces the file atomically: if the process dies while saving, the old state is kept.
    void Save(Host& state) const;

    /// Locks the file for changes. Returns false if another process holds the lock.
    bool Lock();
    void Unlock();
    bool IsLocked() const { return _lock >= 0; }

private:
    [[noreturn]] void Fail(const std::string& action, const std::string& reason) const;

    const std::string _path;
    int _lock = -1;
};

}  // namespace SimulatedHost
