// One place through which every platform operation passes, so that tests can see, slow down and break it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace Welmo {

/// Without a test it does nothing. It listens once a simulated clock is installed or one of the test functions was
/// called.
class CallGate {
public:
    /// A status to answer, or a function that throws; it may ask for the call's subject.
    using Failure = std::variant<int64_t, std::function<void()>, std::function<void(std::string_view subject)>>;

    /// The first line of an operation: Enter("PexaInfoDisk.RemoveCapacityDisk", disk). Returns the injected status, 0
    /// for none; throws what was injected. Waits while the call is held. The caller holds no lock.
    static int64_t Enter(std::string_view call, std::string_view subject = {});

    // For tests. An empty call or subject stands for any.

    /// Lets the next `skip` matching calls pass, then fails the `times` after them.
    static void Fail(std::string_view call, std::string_view subject, Failure what, int skip = 0, int times = 1);
    /// Every matching call takes that long.
    static void Delay(std::string_view call, std::string_view subject, int64_t micros);
    /// Matching calls wait until Release with the same names.
    static void Hold(std::string_view call, std::string_view subject = {});
    static void Release(std::string_view call, std::string_view subject = {});
    /// What has entered, in order: "call" or "call subject".
    static std::vector<std::string> Calls();
    /// Forgets calls, failures and delays, and lets go what is held.
    static void Reset();
};

}  // namespace Welmo
