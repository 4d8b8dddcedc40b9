/*
 * Reports the policy that an object should have, the one it has now, and whether the two agree.
 * The state stores the current policy as a set of differences, which are laid over a second copy
 * of the expected policy. Both resulting records go to the caller, and the temporary record with
 * the differences is freed here.
 */
#include "platform/kernel_control/compliance.h"

#include <algorithm>

#include "platform/directory/payload_codec.h"
#include "platform/directory/payload_record.h"
#include "platform/directory/policy_text.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/status_gate.h"
#include "platform/simulated_host/world.h"

namespace {

// An empty text succeeds and doesn't touch `policy`, while a failed read resets it to an empty
// record.
KELM_ReturnStatus ReadPolicy(const std::string& text, PexaConfigurationPolicy& policy) {
    const KELM_ReturnStatus status = text.empty() ? KELM_OK : ReadPayload(PolicyFromText(text), policy);
    if (status != KELM_OK) policy = {};
    return status;
}

/// Copies the attributes that are set in `changes` to `policy`. `changes` receives the old values, so that the caller
/// can free them.
void Exchange(PexaConfigurationPolicy& policy, PexaConfigurationPolicy& changes) {
    auto* const changed = reinterpret_cast<uint8_t*>(&policy);
    auto* const from = reinterpret_cast<uint8_t*>(&changes);
    for (const auto* field = PayloadSchema<PexaConfigurationPolicy>::kFields; field->name != nullptr; ++field) {
        // An attribute that isn't set in `changes` keeps its value in `policy`.
        if (!IsPresent(*field, from)) continue;
        // The swapped bytes run from the value to the end of its 32-bit presence flag, so the flag
        // must follow the value. With offsets 8 and 12, the bytes 8 to 15 change places.
        const uint64_t end = field->presentOffset + sizeof(uint32_t);
        std::swap_ranges(from + field->valueOffset, from + end, changed + field->valueOffset);
    }
}

}  // namespace

KELM_ReturnStatus PexaCompliance_GetComplianceDetail(uint64_t, const PEXAUUID* object,
                                                     PexaConfigurationPolicy* expected,
                                                     PexaConfigurationPolicy* current, bool* isCompliant, void*, void*,
                                                     void*, int* health, void*, void*, void*, void*, void*, void*) {
    const std::string uuid = PexaUuidToText(*object);
    if (const auto status = EnterCFunction("PexaCompliance_GetComplianceDetail", uuid)) return status;
    const SimulatedHost::World::Snapshot state = SimulatedHost::World::Get().Read();
    const auto known = std::ranges::find(state->objects, uuid, &SimulatedHost::Object::uuid);
    if (known == state->objects.end() || GetFirstCluster(*state) == nullptr) return KELM_NOT_FOUND;
    if (const KELM_ReturnStatus status = ReadPolicy(known->policy, *expected)) return status;
    // The text is parsed again instead of copying the record, so that the two results don't share
    // allocated values.
    if (const KELM_ReturnStatus status = ReadPolicy(known->policy, *current)) return status;
    PexaConfigurationPolicy changes{};
    if (const KELM_ReturnStatus status = ReadPolicy(known->current, changes)) return status;
    Exchange(*current, changes);
    // Must follow Exchange(): by now `changes` holds the replaced values, while the new ones
    // belong to `current`.
    ExprMsh_DeallocStructure(&exprDefaultAlloc, PayloadSchema<PexaConfigurationPolicy>::kFields, &changes);
    *isCompliant = MakePayload(*current) == MakePayload(*expected);
    *health = *isCompliant ? 0 : 1;
    return KELM_OK;
}
