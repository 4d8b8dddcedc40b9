#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace Welmo {

/// Every function of the platform passes through this gate, so that tests can record its calls, delay them and make
/// them fail. The gate does nothing until a test installs a simulated clock or calls one of the functions for tests.
class CallGate {
public:
    /// What a failing call does: it returns a status, or calls a function that throws. The function may take the call's
    /// subject as its argument.
    using Failure = std::variant<int64_t, std::function<void()>, std::function<void(std::string_view subject)>>;

    /// Every function of the platform calls this first, for example Enter("PexaInfoDisk.RemoveCapacityDisk", disk).
    /// `subject` is what the call is about, such as a disk. Returns 0, or the status that a test has set with Fail().
    /// If the test has set a function instead, calls that function, which throws. Waits while a test delays or holds
    /// the call, so the caller must not hold a lock.
    static int64_t Enter(std::string_view call, std::string_view subject = {});

    // The functions below are for tests. An empty `call` or `subject` matches all calls or subjects.

    /// Lets the next `skip` matching calls succeed, and makes the following `times` matching calls fail.
    static void Fail(std::string_view call, std::string_view subject, Failure what, int skip = 0, int times = 1);
    /// Makes every matching call take `micros` microseconds longer.
    static void Delay(std::string_view call, std::string_view subject, int64_t micros);
    /// Makes matching calls wait until Release() is called with the same arguments.
    static void Hold(std::string_view call, std::string_view subject = {});
    static void Release(std::string_view call, std::string_view subject = {});
    /// Returns all recorded calls, from the oldest to the newest, each as "call" or "call subject".
    static std::vector<std::string> Calls();
    /// Deletes all recorded calls, failures and delays, and releases all calls that are held.
    static void Reset();
};

}  // namespace Welmo
