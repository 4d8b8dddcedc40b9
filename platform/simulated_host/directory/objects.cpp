#include "platform/directory/objects.h"

#include <atomic>
#include <cstring>
#include <string>

#include "platform/directory/payload_codec.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/status_gate.h"

using Quilm::Directory;

bool PEXA_IsObjectDeleted(const PEXAUUID* cluster, const PEXAUUID* object) {
    EnterCFunction("PEXA_IsObjectDeleted", PexaUuidToText(*object));
    QuilmQuery query{};
    query.uuid = *object;
    query.cluster = *cluster;
    query.type = QUILM_TYPE_DOBM_OBJECT;
    query.flags = QuilmQuery::kAnyOwner;
    uint32_t ready = 0;
    Quilm::Entry found;
    return Directory::Get().Find(query, false, nullptr, found) == KELM_NOT_FOUND &&
           Directory::Get().GetStatus(*cluster, ready) == KELM_OK;
}

KELM_ReturnStatus PexaCompliance_Init(uint64_t* handle) {
    static std::atomic<uint64_t> last{0};
    if (const auto status = EnterCFunction("PexaCompliance_Init")) return status;
    *handle = ++last;
    return KELM_OK;
}

void PexaCompliance_Deinit(uint64_t handle) { EnterCFunction("PexaCompliance_Deinit", std::to_string(handle)); }

KELM_ReturnStatus PexaCompliance_IsObjectAccessible(uint64_t, const PEXAUUID* object, bool* isAccessible) {
    if (const auto status = EnterCFunction("PexaCompliance_IsObjectAccessible", PexaUuidToText(*object))) return status;
    QuilmQuery query{};
    query.uuid = *object;
    query.type = QUILM_TYPE_CONFIG_STATUS;
    query.flags = QuilmQuery::kAnyOwner | QuilmQuery::kAnyCluster;
    Quilm::Entry found;
    if (const KELM_ReturnStatus status = Directory::Get().Find(query, false, nullptr, found)) return status;
    PexaConfigurationPolicyState record{};
    if (const KELM_ReturnStatus status = ReadPayload(found.payload, record)) return status;
    constexpr uint32_t kServing = 0x1 | 0x2;
    constexpr uint32_t kLost = 0x20 | 0x40;  // the object is temporarily or permanently lost
    *isAccessible = found.header.IsHealthy() && (record.state & (kServing | kLost)) == kServing;
    return KELM_OK;
}

KELM_ReturnStatus PEXA_LookupNuvkoName(const PEXAUUID* cluster, const PEXAUUID* parent, const char* name,
                                       PEXAUUID* object, uint32_t) {
    if (const auto status = EnterCFunction("PEXA_LookupNuvkoName", name)) return status;
    QuilmQuery query{};
    query.cluster = *cluster;
    query.type = QUILM_TYPE_NUVKO_NAME;
    query.flags = QuilmQuery::kAnyOwner | QuilmQuery::kAnyUuid;
    Quilm::Entry found;
    for (bool next = false;; next = true) {
        if (const KELM_ReturnStatus status = Directory::Get().Find(query, next, nullptr, found)) return status;
        QuilmNuvkoName record{};
        if (ReadPayload(found.payload, record) != KELM_OK) continue;
        const bool isMeant = record.cid == *parent && record.ufn != nullptr && std::strcmp(record.ufn, name) == 0;
        if (isMeant) *object = record.uuid;
        ExprMsh_DeallocStructure(&exprDefaultAlloc, PayloadSchema<QuilmNuvkoName>::kFields, &record);
        if (isMeant) return KELM_OK;
    }
}
