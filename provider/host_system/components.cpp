/*
 * Takes the listed components through start, refresh and stop, so that a failure in one doesn't
 * cost the others their turn. The start flag of an entry outlives the refresh that set it.
 */
#include "provider/host_system/components.h"

namespace Hostsvc {

void Components::RefreshLocked() {
    std::exception_ptr first;
    const auto attempt = [&](const auto& step) {
        try {
            step();
            return true;
        } catch (...) {
            if (!first) first = std::current_exception();
            return false;
        }
    };
    for (Entry& entry : _entries) {
        if (!_isStarting || entry.isStarted) continue;
        // A component whose start throws keeps isStarted false, so the next refresh tries again;
        // the loop below still refreshes it.
        entry.isStarted = attempt([&]() NO_THREAD_SAFETY_ANALYSIS { entry.component->StartLocked(); });
    }
    for (const Entry& entry : _entries) {
        attempt([&]() NO_THREAD_SAFETY_ANALYSIS { entry.component->RefreshLocked(); });
    }
    if (first) std::rethrow_exception(first);
}

void Components::Stop(const Welmo::Service::Logger& logger) {
    for (auto entry = _entries.rbegin(); entry != _entries.rend(); ++entry) {
        try {
            entry->component->Stop();
        } catch (const std::exception& e) {
            logger.Log(Welmo::LEVEL_ERROR, "Failed to stop %1: %2", entry->component->ToString(), e);
        }
    }
}

}  // namespace Hostsvc
