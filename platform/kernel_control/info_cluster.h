// The host's place in the storage cluster and its network.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"

namespace KelmCtl::Pexa {

/// All operations throw PexaCtlException.
class PexaInfoCluster {
public:
    std::shared_ptr<HostCtl::Pexa::PexaClusterInfo> GetClusterInfo(bool refresh) const;
    /// An empty uuid means the first cluster.
    void GetClusterInfoDetailed(HostCtl::Pexa::PexaClusterInfoDetailed& info, const std::string& clusterUuid) const;
    /// Empty when the host is in no cluster.
    std::string GetFirstClusterUuid() const;
    /// "Mode_None", "Mode_Storage" or "Mode_Compute".
    std::string GetModeConfig() const;
    bool IsComputeMode() const;
    bool IsPexaKrennEnabled(bool refresh) const;
};

class PexaInfoNetwork {
public:
    std::vector<HostCtl::Pexa::PexaKelmNicConfig> GetKelmNicConfigs() const;
};

class PexaInfoFaultDomain {
public:
    /// Empty for none.
    std::string GetHostFaultDomain() const;
};

}  // namespace KelmCtl::Pexa
