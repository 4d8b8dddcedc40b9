#include "provider/host_state/capacity_events.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/uuids.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/deferred_work.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using PyCppArdel::OpIdOnStack;
using Welmo::Ref;

void CapacityEvents::StartLocked() {
    IncRef();  // the subscriptions stay as long as the process
    AddPendingQuilmSubscription(QUILM_TYPE_PEXA_CLUSTER_CAPACITY, &QUILMClusterCapacityUpdate, this, nullptr, true,
                                false);
    AddPendingQuilmSubscription(QUILM_TYPE_CLUSTER_CAPACITY_SINGLE_TIER, &QUILMClusterCapacityUpdate, this, nullptr,
                                true, false);
    AddPendingQuilmSubscription(QUILM_TYPE_DATASTORE_CAPABILITY, &QUILMDatastoreCapabilityUpdate, this, nullptr, true,
                                false);
}

KELM_ReturnStatus CapacityEvents::QUILMClusterCapacityUpdate(void* cookie, const QUILMEntryHeader* entry, uint32_t,
                                                             PEXAUUID cluster, KELM_ReturnStatus status) {
    constexpr const char* kName = "QUILMClusterCapacityUpdate";
    const auto& self = *static_cast<CapacityEvents*>(cookie);
    const auto opId = OpIdOnStack::ForEvent(kName);
    self._logger->Log(Welmo::LEVEL_VERBOSE, "%1 subClusterUuid %2 errorCode %3", kName, FormatUuidLogArg(&cluster),
                      KelmStatusToString(status));
    if (entry != nullptr && entry->Type() == QUILM_TYPE_PEXA_CLUSTER_CAPACITY) {
        self._capacity->cluster->UponClusterCapacityUpdate(cluster);
    } else if (entry != nullptr) {
        self._capacity->clusterSingleTier->UponClusterCapacityUpdate(cluster);
    }
    self._refresh->QueueNoConfig();
    return KELM_OK;
}

KELM_ReturnStatus CapacityEvents::QUILMDatastoreCapabilityUpdate(void* cookie, const QUILMEntryHeader*, uint32_t,
                                                                 PEXAUUID cluster, KELM_ReturnStatus status) {
    constexpr const char* kName = "QUILMDatastoreCapabilityUpdate";
    const Ref<CapacityEvents> self(static_cast<CapacityEvents*>(cookie));
    const auto opId = OpIdOnStack::ForEvent(kName);
    self->_logger->Log(Welmo::LEVEL_VERBOSE, "%1 subClusterUuid %2 errorCode %3", kName, FormatUuidLogArg(&cluster),
                       KelmStatusToString(status));
    if (status == KELM_OK || status == KELM_IS_ENABLED || status == KELM_EOVERFLOW) {
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
            [self, cluster] { self->PostDatatoreCapabilityUpdate(cluster); });
    }
    return KELM_OK;
}

void CapacityEvents::PostDatatoreCapabilityUpdate(const PEXAUUID& cluster) {
    const ProviderGuard guard(_lock);
    try {
        if (!UpdateCapability(cluster)) return;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to update remote datastore capbability: %1", e);
        RepeatLater(cluster);
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "Send datastore capability update notification to quayd");
    _refresh->QueueNoConfig();
}

bool CapacityEvents::UpdateCapability(const PEXAUUID& cluster) {
    if (_kernel->GetNodeType() != KelmCtl::Pexa::DATA_NODE) {
        _logger->Log(Welmo::LEVEL_INFO, "Skip datastore capability update on non normal node.");
        return false;
    }
    const std::string uuid = KelmCtl::Pexa::PexaUtil::PexaUuidToString(cluster);
    const std::string own = _kernel->GetInfoCluster().GetFirstClusterUuid();
    if (uuid == own) return true;
    if (own.empty() && !_kernel->GetInfoCluster().IsComputeMode()) {
        _logger->Log(Welmo::LEVEL_INFO, "Skip datastore capability update because QUILM has been disabled.");
        return false;
    }
    _logger->Log(Welmo::LEVEL_INFO, "Setting remote datastore capability to nuvko kelmkernel");
    uint64_t capability = 0;
    const KELM_ReturnStatus status = KelmCtl::Pexa::PexaUtil::GetDsCapFromQUILM(cluster, capability);
    if (status == KELM_OK) {
        _kernel->GetInfoDatastore().SetDatastoreCapabilityForCluster(uuid, capability);
        return true;
    }
    if (status == KELM_SHUTTING_DOWN) {
        _logger->Log(Welmo::LEVEL_INFO,
                     "Cannot get datastore capability from QUILMbecasue Pexa is disabled on local host: %1.",
                     KelmStatusToString(status));
    } else {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to get datastore capability from QUILM: status %1.",
                     KelmStatusToString(status));
        if (status != KELM_NOT_FOUND) RepeatLater(cluster);
    }
    return false;
}

void CapacityEvents::RepeatLater(const PEXAUUID& cluster) {
    constexpr std::int64_t kRepeatMicros = 60'000'000;
    Ref<Welmo::System::ScheduledItem> item;
    Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(
        [self = Ref<CapacityEvents>(this), cluster] {
            if (!self->_isStopped) self->PostDatatoreCapabilityUpdate(cluster);
        },
        kRepeatMicros, item);
}

}  // namespace Hostsvc
