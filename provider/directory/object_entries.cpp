#include "provider/directory/object_entries.h"

#include "platform/directory/quilm.h"
#include "platform/runtime/log.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"

namespace {

/// What the visitor answers.
bool VisitEntry(const QUILMEntryHeader& entry, const QuilmObjectVisitor& visit, PEXAUUID* damaged = nullptr) {
    PexaDobmNode* root = nullptr;
    if (PEXADOBM_UmshSingleConfiguration(&exprDefaultAlloc, entry.Payload(), entry.payloadLength, &root) != KELM_OK) {
        Welmo::Service::Logger::sDefaultLogger->Log(
            Welmo::LEVEL_ERROR, "resynceta: Umarshalling issue with object: %1, buffer size: %2, revision: %3",
            PexaUuidToText(entry.uuid), entry.payloadLength, entry.revision);
        if (damaged != nullptr) *damaged = entry.uuid;
        return true;
    }
    const Welmo::OnExit release([&] { PEXADOBM_DeallocConfiguration(&exprDefaultAlloc, root); });
    return visit(entry, *root);
}

}  // namespace

KELM_ReturnStatus VisitQuilmObjects(bool ofThisHost, const QuilmObjectVisitor& visit, PEXAUUID* damaged) {
    const PexaQuilmUtil::QuilmUtil directory;
    QuilmQuery query{};
    query.type = QUILM_TYPE_DOBM_OBJECT;
    query.flags = ofThisHost ? 0x0a : 0x0b;
    if (ofThisHost) query.owner = kThisHostUuid;
    QuilmFullEntry entry;
    bool goesOn = true;
    for (int next = 0; goesOn; next = 1) {
        const KELM_ReturnStatus status = QUILM_FindFullEntryByQuery(&query, next, &exprDefaultAlloc, entry.Out());
        if (status == KELM_NOT_FOUND) return CheckClusterReady({});
        if (status != KELM_OK) return status;
        goesOn = VisitEntry(*entry, visit, damaged);
    }
    return KELM_OK;
}

KELM_ReturnStatus VisitQuilmObject(const PEXAUUID& uuid, const QuilmObjectVisitor& visit, bool ofThisHost) {
    const PexaQuilmUtil::QuilmUtil directory;
    QuilmQuery query{};
    query.type = QUILM_TYPE_DOBM_OBJECT;
    query.flags = ofThisHost ? 0x08 : 0x09;
    if (ofThisHost) query.owner = kThisHostUuid;
    query.uuid = uuid;
    QuilmFullEntry entry;
    const KELM_ReturnStatus status = QUILM_FindFullEntryByQuery(&query, 0, &exprDefaultAlloc, entry.Out());
    if (status == KELM_OK) VisitEntry(*entry, visit);
    if (status != KELM_NOT_FOUND) return status;
    const KELM_ReturnStatus ready = CheckClusterReady({});
    return ready == KELM_OK ? KELM_NOT_FOUND : ready;
}
