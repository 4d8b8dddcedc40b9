/*
 * Looks up storage object entries in the cluster directory, turns the payload of an entry into a
 * configuration tree and lends both to a visitor. The tree lives only as long as the visit.
 * Finding nothing more is no proof that nothing else exists, so CheckClusterReady() has the last
 * word when a walk reaches its end or a lookup misses.
 */
#include "provider/directory/object_entries.h"

#include "platform/runtime/log.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"

namespace {

/// Reads the configuration from the object's entry, and returns what `visit` returns. If the configuration is damaged,
/// adds the object to `damaged` and returns true, so that the walk continues.
bool VisitEntry(const QUILMEntryHeader& entry, const QuilmObjectVisitor& visit,
                std::vector<PEXAUUID>* damaged = nullptr) {
    PexaDobmNode* root = nullptr;
    if (PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, entry.Payload(), entry.payloadLength, &root) != KELM_OK) {
        Welmo::Service::Logger::sDefaultLogger->Log(
            Welmo::LEVEL_ERROR, "resynceta: Umarshalling issue with object: %1, buffer size: %2, revision: %3",
            PexaUuidToText(entry.uuid), entry.payloadLength, entry.revision);
        if (damaged != nullptr) damaged->push_back(entry.uuid);
        return true;
    }
    // Also runs if `visit` throws. A visitor must copy what it wants to keep, because the nodes
    // are gone once it has returned.
    const Welmo::OnExit release([&] { PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root); });
    return visit(entry, *root);
}

}  // namespace

KELM_ReturnStatus VisitQuilmObjects(bool onlyOwned, const QuilmObjectVisitor& visit, std::vector<PEXAUUID>* damaged) {
    const PexaQuilmUtil::QuilmUtil directory;
    EntryWalk objects(onlyOwned ? OwnEntries(QUILM_TYPE_DOBM_OBJECT) : AllEntries(QUILM_TYPE_DOBM_OBJECT));
    while (objects.Next()) {
        if (!VisitEntry(*objects, visit, damaged)) return KELM_OK;
    }
    const KELM_ReturnStatus status = objects.GetStatus();
    // A directory that is still loading may have listed only some of the objects, so reaching the
    // end is a success only if the directory is ready.
    return status == KELM_OK ? CheckClusterReady({}) : status;
}

KELM_ReturnStatus VisitQuilmObject(const PEXAUUID& uuid, const QuilmObjectVisitor& visit, bool onlyOwned,
                                   const PEXAUUID& cluster) {
    const PexaQuilmUtil::QuilmUtil directory;
    EntryWalk object(onlyOwned ? OwnEntry(QUILM_TYPE_DOBM_OBJECT, uuid, cluster)
                               : EntryOf(QUILM_TYPE_DOBM_OBJECT, uuid, cluster));
    const KELM_ReturnStatus status = object.Find();
    // With a single entry there is no walk to end, so the visitor's result is dropped.
    if (status == KELM_OK) VisitEntry(*object, visit);
    if (status != KELM_NOT_FOUND) return status;
    const KELM_ReturnStatus ready = CheckClusterReady(cluster);
    return ready == KELM_OK ? KELM_NOT_FOUND : ready;
}
