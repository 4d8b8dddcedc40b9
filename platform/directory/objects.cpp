/*
 * Tells from the cluster directory whether an object was deleted, and hands out compliance handles
 * from a counter shared by the whole process.
 */
#include "platform/directory/objects.h"

#include <atomic>
#include <string>

#include "platform/directory/directory.h"
#include "platform/runtime/call_gate.h"

using Quilm::Directory;
using Welmo::CallGate;

bool PEXA_IsObjectDeleted(const PEXAUUID* cluster, const PEXAUUID* object) {
    CallGate::Enter("PEXA_IsObjectDeleted", PexaUuidToText(*object));
    QuilmQuery query{};
    query.uuid = *object;
    query.cluster = *cluster;
    query.type = QUILM_TYPE_DOBM_OBJECT;
    query.flags = QuilmQuery::kAnyOwner;
    uint32_t ready = 0;
    Quilm::Entry found;
    // A missing entry alone proves nothing if the host doesn't know the cluster, so the cluster's
    // status must be available too.
    return Directory::Get().Find(query, false, nullptr, found) == KELM_NOT_FOUND &&
           Directory::Get().GetStatus(*cluster, ready) == KELM_OK;
}

KELM_ReturnStatus PexaCompliance_Init(uint64_t* handle) {
    // The increment is atomic, so concurrent callers get different handles. The first one is 1.
    static std::atomic<uint64_t> last{0};
    // A nonzero status from the gate ends the call before `*handle` is written.
    if (const int64_t status = CallGate::Enter("PexaCompliance_Init")) return static_cast<KELM_ReturnStatus>(status);
    *handle = ++last;
    return KELM_OK;
}

void PexaCompliance_Deinit(uint64_t handle) { CallGate::Enter("PexaCompliance_Deinit", std::to_string(handle)); }

KELM_ReturnStatus PexaCompliance_IsObjectAccessible(uint64_t, const PEXAUUID*, bool*) { return KELM_NOT_SUPPORTED; }
