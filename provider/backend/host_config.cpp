#include "platform/kernel_control/pexa_util.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/pexa_manager.h"
#include "types/kor/pexa/cluster_settings.h"

namespace Pexasvc {

using HostCtl::Pexa::PexaKelmNicConfig;
using KelmCtl::Pexa::PexaInfo;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using Welmo::Ref;

namespace {

void MarshalClusterInfo(const PexaInfo& info, ConfigInfoEx& configInfo) {
    info.Refresh();
    HostCtl::Pexa::PexaClusterInfoDetailed cluster;
    info.GetInfoCluster().GetClusterInfoDetailed(cluster, "");

    Ref<ConfigInfo::ClusterInfo> clusterInfo(new ConfigInfo::ClusterInfo);
    clusterInfo->uuid = std::string();
    clusterInfo->nodeUuid = std::string();
    if (cluster.enabled) {
        clusterInfo->uuid = info.GetInfoCluster().GetFirstClusterUuid();
        clusterInfo->nodeUuid = cluster.nodeUuid;
    } else if (info.GetInfoCluster().GetModeConfig() == Kor::Pexa::MODE_MODE_COMPUTE) {
        clusterInfo->uuid = info.GetInfoCluster().GetFirstClusterUuid();
        clusterInfo->nodeUuid = KelmCtl::Pexa::PexaUtil::GetNodeUuid();
    }
    configInfo.enabled = cluster.enabled;
    configInfo.clusterInfo = clusterInfo;
}

void MarshalNetworkInfo(const PexaInfo& info, ConfigInfoEx& configInfo) {
    using PortConfig = ConfigInfo::NetworkInfo::PortConfig;
    Ref<ConfigInfo::NetworkInfo> networkInfo(new ConfigInfo::NetworkInfo);
    for (const PexaKelmNicConfig& nic : info.GetInfoNetwork().GetKelmNicConfigs()) {
        Ref<PortConfig> port(new PortConfig);
        port->ipConfig = new Kor::Pexa::Host::IpConfig;
        port->ipConfig->upstreamIpAddress = nic.GetPrimaryMulticastGroup().ToString();
        port->ipConfig->downstreamIpAddress = nic.GetAgentMulticastGroup().ToString();
        port->device = nic.GetKelmnicName();
        networkInfo->GetPort()->push_back(port);
    }
    configInfo.networkInfo = networkInfo;
}

void MarshalFaultDomainInfo(const PexaInfo& info, ConfigInfoEx& configInfo) {
    Ref<ConfigInfo::FaultDomainInfo> faultDomainInfo(new ConfigInfo::FaultDomainInfo);
    faultDomainInfo->name = info.GetInfoFaultDomain().GetHostFaultDomain();
    configInfo.faultDomainInfo = faultDomainInfo;
}

}  // namespace

bool PexaManagerImpl::GetConfigInfoEx(Ref<ConfigInfoEx>& configInfo) {
    if (!configInfo) configInfo = new ConfigInfoEx;
    const struct {
        const char* failure;
        void (*marshal)(const PexaInfo& info, ConfigInfoEx& configInfo);
    } parts[] = {
        {"Error getting cluster info: %1", MarshalClusterInfo},
        {"Error getting network info: %1", MarshalNetworkInfo},
        {"Error retrieving host fault domain info when marshalling: %1", MarshalFaultDomainInfo},
    };
    bool isComplete = true;
    for (const auto& part : parts) {
        try {
            part.marshal(*_info, *configInfo);
        } catch (const std::exception& e) {
            Log().Log(Welmo::LEVEL_ERROR, part.failure, e);
            isComplete = false;
        }
    }
    return isComplete;
}

}  // namespace Pexasvc
