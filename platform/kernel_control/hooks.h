// Functions that the storage kernel calls back. There is one of each in the process.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>

#include "platform/runtime/locks.h"

namespace HostCtl::Pexa {

/// A function that may be replaced, or taken back with null, while others call it: a call that has begun goes on with
/// the function it found. Without one, calls do nothing and answer an empty value. For static objects only.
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
    Function& _function GUARDED_BY(_mutex) = *new Function;  // outlives threads that end after the process's exit began
};

/// What the kernel asks of the daemon's own services.
enum class ServiceControlAction { Start = 1, Stop = 2 };

/// Not to be taken for KelmCtl::Pexa::PexaInfo, which asks the kernel.
struct PexaInfo {
    /// Task reference, start time in seconds since 1970, percent.
    static Hook<void(const std::string&, uint64_t, int)> taskProgFun;
    static Hook<void(ServiceControlAction)> serviceControlCallback;
    /// The operation id of the calling thread.
    static Hook<std::string()> getOpIdCallback;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa {

struct PexaInfoBase {
    static HostCtl::Pexa::Hook<void()> syncConfigurationCallback;
};

}  // namespace KelmCtl::Pexa
