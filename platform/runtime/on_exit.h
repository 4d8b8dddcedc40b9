#pragma once

#include <utility>

namespace Welmo {

/// Logs, at level 4, what a clean-up threw. Called inside a handler.
void LogCleanUpFailure() noexcept;

/// Runs the function at the end of the scope. What it throws is logged and goes no further.
template <class Function>
class [[nodiscard]] OnExit {
public:
    explicit OnExit(Function function) : _function(std::move(function)) {}
    ~OnExit() {
        if (!_armed) return;
        try {
            _function();
        } catch (...) {
            LogCleanUpFailure();
        }
    }
    OnExit(const OnExit&) = delete;
    OnExit& operator=(const OnExit&) = delete;

    /// The function will not run.
    void Dismiss() { _armed = false; }

private:
    Function _function;
    bool _armed = true;
};

}  // namespace Welmo
