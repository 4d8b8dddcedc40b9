#include "platform/simulated_host/sanitize.h"

#include <algorithm>

#include "platform/runtime/clock.h"

namespace SimulatedHost {

namespace {
constexpr int64_t kSecond = 1'000'000;
}

ErasingProgress GetErasingProgress(const Disk& disk) {
    const int64_t left = std::max<int64_t>(disk.erasingEnd - Welmo::Clock::UtcMicros(), 0);
    const int64_t length = std::max<int64_t>(disk.erasingEnd - disk.erasingBegin, 1);
    return {static_cast<int>((length - std::min(left, length)) * 100 / length), (left + kSecond - 1) / kSecond};
}

void BeginErasing(const Host& state, Disk& disk, Erasing kind) {
    disk.erasing = kind;
    disk.erasingBegin = Welmo::Clock::UtcMicros();
    disk.erasingEnd = disk.erasingBegin + state.sanitizeSeconds * kSecond;
    disk.used = 0;
}

}  // namespace SimulatedHost
