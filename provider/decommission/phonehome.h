#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace Hostsvc {

/// Tells somebody outside what has happened here: an operation id, and when it began in milliseconds since 1970.
using PhonehomeCallback = std::function<void(const std::string& opId, std::uint64_t beginMillis)>;
/// By the event's name; empty when nobody wants to know.
using PhonehomeFinder = std::function<PhonehomeCallback(const std::string& event)>;

}  // namespace Hostsvc
