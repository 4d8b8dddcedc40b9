#include "provider/directory/first_cluster.h"

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"

std::string GetOwnClusterUuid(const KelmCtl::Pexa::PexaInfoCluster& kernel) {
    const std::string first = kernel.GetFirstClusterUuid();
    const bool isNode = !first.empty() && kernel.GetClusterInfo(true)->enabled && kernel.IsNodeInPexaCluster(first);
    return isNode ? first : "";
}

KELM_ReturnStatus FindFirstCluster(PEXAUUID& cluster) {
    try {
        const Welmo::Ref<KelmCtl::Pexa::PexaInfo> plugin = HostCtl::PexaPluginFactory::GetPexaPlugin();
        const KelmCtl::Pexa::PexaInfoCluster& kernel = plugin->GetInfoCluster();
        if (PexaUuidFromText(kernel.GetFirstClusterUuid(), cluster) && !cluster.IsZero()) return KELM_OK;
        return kernel.GetClusterInfo(true)->enabled || kernel.IsComputeMode() ? KELM_NOT_READY : KELM_SHUTTING_DOWN;
    } catch (const std::exception& e) {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "Failed to find out the host's cluster: %1", e);
        return KELM_FAILURE;
    }
}
