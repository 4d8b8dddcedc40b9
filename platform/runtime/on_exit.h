#pragma once

#include <utility>

namespace Welmo {

/// Logs the current exception as a warning. Must be called in a catch block.
void LogCleanUpFailure() noexcept;

/// Calls the function at the end of the scope. If it throws, the exception is logged and not passed on.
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

    /// Cancels the call of the function.
    void Dismiss() { _armed = false; }

private:
    Function _function;
    bool _armed = true;
};

}  // namespace Welmo
