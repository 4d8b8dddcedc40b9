#include "platform/kernel_control/info_cluster.h"

#include "platform/kernel_control/operation.h"

// This host is in no cluster.
namespace KelmCtl::Pexa {

std::shared_ptr<HostCtl::Pexa::PexaClusterInfo> PexaInfoCluster::GetClusterInfo(bool) const {
    EnterGate("PexaInfoCluster.GetClusterInfo");
    return std::make_shared<HostCtl::Pexa::PexaClusterInfo>();
}

void PexaInfoCluster::GetClusterInfoDetailed(HostCtl::Pexa::PexaClusterInfoDetailed& info, const std::string&) const {
    EnterGate("PexaInfoCluster.GetClusterInfoDetailed");
    info = {};
}

std::string PexaInfoCluster::GetFirstClusterUuid() const {
    EnterGate("PexaInfoCluster.GetFirstClusterUuid");
    return "";
}

std::string PexaInfoCluster::GetModeConfig() const {
    EnterGate("PexaInfoCluster.GetModeConfig");
    return SimulatedHost::World::Get().Read().mode;
}

bool PexaInfoCluster::IsComputeMode() const {
    EnterGate("PexaInfoCluster.IsComputeMode");
    return SimulatedHost::World::Get().Read().mode == "Mode_Compute";
}

bool PexaInfoCluster::IsPexaKrennEnabled(bool) const {
    EnterGate("PexaInfoCluster.IsPexaKrennEnabled");
    return false;
}

std::vector<HostCtl::Pexa::PexaKelmNicConfig> PexaInfoNetwork::GetKelmNicConfigs() const {
    EnterGate("PexaInfoNetwork.GetKelmNicConfigs");
    return {};
}

std::string PexaInfoFaultDomain::GetHostFaultDomain() const {
    EnterGate("PexaInfoFaultDomain.GetHostFaultDomain");
    return "";
}

}  // namespace KelmCtl::Pexa
