#include "provider/monitors/datastore_capability.h"

#include "platform/kernel_control/cluster_entries.h"
#include "provider/util/kernel_status.h"

namespace PexaDatastoreCapability {

using KelmCtl::Pexa::PexaUtil::IsLocalHostQuilmMaster;

void DatastoreCapabilityHelper::UponMasterUpdate(const EntryEvent& event) {
    constexpr const char* kName = "UponMasterUpdate";
    switch (event.status) {
        case KELM_OK:
        case KELM_IS_ENABLED:
            break;
        case KELM_EOVERFLOW:
            _logger->Log(Welmo::LEVEL_WARNING, "%1 returnStatus: %2", kName, KelmStatusToString(event.status));
            break;
        case KELM_NOT_FOUND:
            _logger->Log(Welmo::LEVEL_INFO, "%1 returnStatus: %2", kName, KelmStatusToString(event.status));
            break;
        case KELM_IS_DISABLED:
            _republish.Cancel();  // the next subscription will schedule this again
            return;
        default:
            return;
    }
    // Republish even if the entry names another host. That host may lead only briefly, but long enough to overwrite
    // this host's capabilities.
    RePublishQuilmDsCapEntry(event.cluster);
}

void DatastoreCapabilityHelper::RePublishQuilmDsCapEntry(const PEXAUUID& cluster) {
    _logger->Log(Welmo::LEVEL_INFO, "%1", "RePublishQuilmDsCapEntry");
    _republish.Cancel();
    _republish.Request([self = Welmo::Ref<DatastoreCapabilityHelper>(this), cluster] { self->Publish(cluster); });
}

void DatastoreCapabilityHelper::Publish(const PEXAUUID& cluster) {
    try {
        PEXAUUID leader;
        if (!IsLocalHostQuilmMaster(cluster, leader)) return;
        _logger->Log(Welmo::LEVEL_INFO, "Republish QUILM DATASTORE_CAPABILITY entry.");
        _publish(cluster);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Datastore capability entry is not published: %1", e);
        _republish.Request([self = Welmo::Ref<DatastoreCapabilityHelper>(this), cluster] { self->Publish(cluster); });
    }
}

}  // namespace PexaDatastoreCapability
