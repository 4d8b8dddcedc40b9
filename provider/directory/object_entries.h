// Reads the storage objects in the cluster directory, together with their configurations.
#pragma once

#include <exception>
#include <functional>
#include <vector>

#include "platform/directory/entry.h"
#include "platform/directory/object_configuration.h"

/// Receives an object's entry and the root node of its configuration. Returns false to end the walk.
using QuilmObjectVisitor = std::function<bool(const QUILMEntryHeader& entry, const PexaDobmNode& root)>;

/// Calls `visit` for all objects in the host's first cluster, or only for those that this host owns. Logs and skips
/// objects whose configuration is damaged, and adds their uuids to `damaged`. Returns KELM_OK, or the status with which
/// the walk failed. Also fails if the directory isn't ready.
KELM_ReturnStatus VisitQuilmObjects(bool onlyOwned, const QuilmObjectVisitor& visit,
                                    std::vector<PEXAUUID>* damaged = nullptr);
/// Calls `visit` for one object in this cluster. A zero `cluster` means the host's first cluster. Returns
/// KELM_NOT_FOUND if the object doesn't exist, or if `onlyOwned` is true and this host doesn't own it. Returns
/// KELM_NOT_READY instead while the directory is still loading. If the object's configuration is damaged, logs this and
/// returns KELM_OK without calling `visit`.
KELM_ReturnStatus VisitQuilmObject(const PEXAUUID& uuid, const QuilmObjectVisitor& visit, bool onlyOwned = false,
                                   const PEXAUUID& cluster = {});

/// Calls `visit` for a node of an object's configuration and for all nodes below it, each node before its children.
/// Passes on exceptions that `visit` throws.
template <class Visit>
void VisitNodes(const PexaDobmNode& top, const Visit& visit) {
    struct Walk {
        const Visit& visit;
        std::exception_ptr failure;
    } walk{visit, nullptr};
    PexaDobmTraversal traversal{};
    PEXADOBM_TraverseConfiguration(
        &traversal, &top,
        [](const PexaDobmNode* node, PexaDobmTraversal*, void* context) -> KELM_ReturnStatus {
            auto& current = *static_cast<Walk*>(context);
            try {
                current.visit(*node);
                return KELM_OK;
            } catch (const std::exception&) {
                current.failure = std::current_exception();
                return KELM_FAILURE;
            }
        },
        &walk);
    if (walk.failure) std::rethrow_exception(walk.failure);
}
