// Callbacks through which the storage kernel's library calls this process. There is only one instance of each.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>

#include "platform/runtime/locks.h"

namespace HostCtl::Pexa {

/// A callback that can be replaced, or removed by assigning null, while other threads call it. A call in progress
/// continues with the function that was set when it began. If no function is set, a call does nothing and returns a
/// default value. Use it only for static objects, because its memory is never freed.
template <class Signature>
class Hook;

template <class Result, class... Arguments>
class Hook<Result(Arguments...)> {
public:
    using Function = std::function<Result(Arguments...)>;

    Hook() = default;
    Hook(const Hook&) = delete;
    Hook& operator=(const Hook&) = delete;

    Hook& operator=(Function function) {
        Welmo::System::ScopedLock lock(_mutex);
        _function.swap(function);
        return *this;
    }
    explicit operator bool() const { return static_cast<bool>(Get()); }
    Result operator()(Arguments... arguments) const {
        Function function = Get();
        return function ? function(std::forward<Arguments>(arguments)...) : Result();
    }

private:
    Function Get() const {
        Welmo::System::ScopedLock lock(_mutex);
        return _function;
    }

    mutable Welmo::System::MutexValue _mutex;
    /// Never freed, because threads may still call it while the process exits.
    Function& _function GUARDED_BY(_mutex) = *new Function;
};

/// An action that the kernel requests for the management daemon's services.
enum class ServiceControlAction { Start = 1, Stop = 2 };

/// The callbacks for progress, services and operation ids. Don't confuse this type with KelmCtl::Pexa::PexaInfo,
/// through which the process calls the kernel.
struct PexaInfo {
    /// Reports the progress of a task. The arguments are the task's reference, its start time in seconds since 1970,
    /// and the progress in percent.
    static Hook<void(const std::string&, uint64_t, int)> taskProgFun;
    static Hook<void(ServiceControlAction)> serviceControlCallback;
    /// Returns the operation id of the calling thread.
    static Hook<std::string()> getOpIdCallback;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa {

struct PexaInfoBase {
    static HostCtl::Pexa::Hook<void()> syncConfigurationCallback;
};

}  // namespace KelmCtl::Pexa
