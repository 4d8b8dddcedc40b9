#include "provider/config/dedup_change.h"

#include "platform/object_framework/base_faults.h"

namespace Hostsvc {

using KelmCtl::Pexa::DEDUP_OFF;
using KelmCtl::Pexa::DEDUP_ON;
using KelmCtl::Pexa::DEDUP_PAUSED;

namespace {

[[noreturn]] void Refuse(const Welmo::Service::Logger& logger, const char* reason) {
    logger.Log(Welmo::LEVEL_ERROR, reason);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

}  // namespace

std::vector<DedupChange> DecideDedupChanges(const Kor::Pexa::DataEfficiencyConfigEx& requested,
                                            const CurrentDedup& present, const Welmo::Service::Logger& logger) {
    const bool wasPaused = present.state == DEDUP_PAUSED;
    const bool isPaused = requested.dedupPaused.GetValueOr(wasPaused);
    const bool isPauseChanged = isPaused != wasPaused;
    if (isPauseChanged) {
        logger.Log(Welmo::LEVEL_INFO, "Changing host dedupPaused state, cur: %1, old: %2", isPaused, wasPaused);
    }
    const std::string store = requested.dedupStoreUuid.GetValueOr(present.store);
    if (!requested.dedupEnabled) {
        if (present.isEnabled) Refuse(logger, "Disable dedup is not allowed on Pexa Krenn");
        if (!isPauseChanged) return {};
        return {{isPaused ? DEDUP_PAUSED : DEDUP_OFF, store}};
    }

    // An earlier update may have paused or resumed deduplication, and then failed at a later step. If the client
    // repeats this update, it must succeed, even if it doesn't name a store.
    const bool isPauseDone = requested.dedupPaused.IsSet() && (present.isEnabled || wasPaused);
    if (!requested.dedupStoreUuid.IsSet() && !isPauseChanged && !isPauseDone) {
        constexpr const char* kReason =
            "Configuring dedup without specifying dedupStoreUuid under Pexa Krenn is not supported";
        logger.Log(Welmo::LEVEL_ERROR, "%1, current state: %2", kReason, present.state);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(kReason);
    }
    const bool isMismatched = store != present.store && present.state != DEDUP_OFF;
    if (isMismatched) {
        logger.Log(Welmo::LEVEL_WARNING, "Received a mismatched dedupStoreUuid current: %1, new: %2", present.store,
                   store);
    }
    if (present.isEnabled) {
        if (!isPauseChanged && !isMismatched) return {};
        if (isPauseChanged && !isPaused) {
            logger.Log(Welmo::LEVEL_VERBOSE, "Continuing dedup service on current host");
        }
        return {{isPaused ? DEDUP_PAUSED : DEDUP_ON, store}};
    }
    if (store.empty()) {
        if (isPaused && requested.dedupPaused.IsSet()) return {{DEDUP_PAUSED, store}};
        Refuse(logger, "Dedup can not be enabled with empty dedupstore UUID");
    }
    logger.Log(Welmo::LEVEL_INFO, "Enabling global dedup with dedupstore %1", store);
    std::vector<DedupChange> changes = {{DEDUP_ON, store}};
    if (isPaused) changes.push_back({DEDUP_PAUSED, store});
    return changes;
}

}  // namespace Hostsvc
