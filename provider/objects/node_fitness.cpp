#include "provider/objects/node_fitness.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/runtime/on_exit.h"
#include "provider/directory/object_entries.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

/// Counts an object's up-to-date components inside and outside a fault domain. A count of -1 means that the object has
/// no components there at all.
struct Sides {
    const PEXAUUID faultDomain;
    const uint64_t referenceValue;
    int inside = -1;
    int outside = -1;

    void Count(const PexaDobmNode& top) {
        VisitNodes(top, [this](const PexaDobmNode& node) {
            if (node.type != DOBM_NODE_COMPONENT) return;
            int& side = node.faultDomainId == faultDomain ? inside : outside;
            side = std::max(side, 0);
            if (node.marker != 0 && node.marker < referenceValue) ++side;
        });
    }
    void CountBelow(const PexaDobmNode& top) {
        for (const PexaDobmNode* child = top.firstChild; child != nullptr; child = child->nextSibling) Count(*child);
    }
};

}  // namespace

bool DependsOnOtherFaultDomains(const PexaDobmNode& root, const PEXAUUID& faultDomain) {
    Sides sides{faultDomain, root.referenceValue};
    const PexaDobmNode* first = root.firstChild;
    if (root.subConfiguration == 0) {
        sides.Count(root);
    } else if (first != nullptr && first->type == DOBM_NODE_COPIES) {
        sides.CountBelow(*first);
    } else if (first != nullptr && first->type == DOBM_NODE_PARTS) {
        for (const PexaDobmNode* part = first->firstChild; part != nullptr; part = part->nextSibling) {
            if (part->type == DOBM_NODE_COPIES) sides.CountBelow(*part);
        }
    }
    return sides.inside >= 0 && sides.outside > sides.inside;
}

void NodeFitness::PostLocalObjectUpdate(const EntryEvent& event) {
    {
        const ScopedLock guard(_lock);
        if (event.entry != nullptr) {
            _changes.objects.insert(event.entry->uuid);
        } else if (event.status == KELM_IS_ENABLED || event.status == KELM_EOVERFLOW) {
            _changes.isAll = true;
        } else {
            return;
        }
    }
    Schedule();
}

void NodeFitness::Schedule() {
    _work.Request([self = Ref<NodeFitness>(this)] { self->ComputeObjectAvailabilityScores(); });
}

void NodeFitness::ComputeObjectAvailabilityScores() {
    const ScopedLock workGuard(_workLock);
    Changes changes;
    {
        const ScopedLock guard(_lock);
        std::swap(changes, _changes);
    }
    Changes left = changes;  // if an exception is thrown, all of them are evaluated again
    const Welmo::OnExit again([&] {
        if (left.objects.empty() && !left.isAll) return;
        {
            const ScopedLock guard(_lock);
            _changes.objects.merge(left.objects);
            _changes.isAll = _changes.isAll || left.isAll;
        }
        Schedule();
    });
    PEXAUUID faultDomain{};
    PexaUuidFromText(_kernel->GetInfoFaultDomain().GetFaultDomainId(), faultDomain);
    std::set<PEXAUUID> unread;
    if (changes.isAll) {
        const KELM_ReturnStatus status = ScanLocalObjects(faultDomain);
        if (status == KELM_SHUTTING_DOWN) left = {};  // when the directory is available again, another scan starts
        if (status != KELM_OK) return;                // the count is unknown, so don't publish it
    } else {
        unread = Evaluate(changes.objects, faultDomain);
    }
    if (const KELM_ReturnStatus status = UpdateNodeFitness(); status != KELM_OK && status != KELM_SHUTTING_DOWN) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to update node fitness value: %1 ", KelmStatusToString(status));
        return;
    }
    left = {.objects = std::move(unread)};
}

KELM_ReturnStatus NodeFitness::ScanLocalObjects(const PEXAUUID& faultDomain) {
    std::set<PEXAUUID> dependent;
    std::vector<PEXAUUID> damaged;
    const KELM_ReturnStatus status = VisitQuilmObjects(
        true,
        [&](const QUILMEntryHeader& entry, const PexaDobmNode& root) {
            if (DependsOnOtherFaultDomains(root, faultDomain)) dependent.insert(entry.uuid);
            return true;
        },
        &damaged);
    if (status == KELM_SHUTTING_DOWN) {
        _logger->Log(Welmo::LEVEL_INFO, "Stop object full scan when Pexa is disabled");
        return status;
    }
    if (status != KELM_OK) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to traverse local DOBM_OBJECT: %1 ", KelmStatusToString(status));
        return status;
    }
    for (const PEXAUUID& uuid : damaged) {
        if (_dependentObjects.contains(uuid)) dependent.insert(uuid);
    }
    _dependentObjects = std::move(dependent);
    return KELM_OK;
}

std::set<PEXAUUID> NodeFitness::Evaluate(const std::set<PEXAUUID>& objects, const PEXAUUID& faultDomain) {
    std::set<PEXAUUID> unread;
    for (const PEXAUUID& uuid : objects) {
        bool isDependent = _dependentObjects.contains(uuid);  // keeps its value if the object's layout is damaged
        const KELM_ReturnStatus status = VisitQuilmObject(
            uuid,
            [&](const QUILMEntryHeader&, const PexaDobmNode& root) {
                isDependent = DependsOnOtherFaultDomains(root, faultDomain);
                return true;
            },
            true);
        if (status == KELM_OK || status == KELM_NOT_FOUND) {
            if (isDependent && status == KELM_OK) {
                _dependentObjects.insert(uuid);
            } else {
                _dependentObjects.erase(uuid);
            }
        } else if (status != KELM_SHUTTING_DOWN) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "Failed to query object %1 during fitness refresh %2",
                         PexaUuidToText(uuid), KelmStatusToString(status));
            unread.insert(uuid);
        }
    }
    return unread;
}

KELM_ReturnStatus NodeFitness::UpdateNodeFitness() const {
    _logger->Log(Welmo::LEVEL_INFO, "Updating node fitness value to %1", _dependentObjects.size());
    return KelmCtl::Pexa::PexaUtil::UpdateNodeFitnessEntry({static_cast<uint32_t>(_dependentObjects.size())});
}

}  // namespace Hostsvc
