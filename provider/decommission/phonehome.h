#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace Hostsvc {

/// A Python function that a script has registered, to be notified when an operation ends. `opId` is the operation's id,
/// and `beginMillis` is its start time in milliseconds since 1970.
using PhonehomeCallback = std::function<void(const std::string& opId, std::uint64_t beginMillis)>;
/// Returns the function that is registered for an event, or an empty function if there is none.
using PhonehomeFinder = std::function<PhonehomeCallback(const std::string& event)>;

}  // namespace Hostsvc
