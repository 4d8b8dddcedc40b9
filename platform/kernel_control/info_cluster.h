// The host's place in the storage clusters, and its fault domain.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"

namespace KelmCtl::Pexa {

// All operations throw PexaCtlException. An empty cluster uuid means the host's first cluster.

class PexaInfoCluster {
public:
    std::shared_ptr<HostCtl::Pexa::PexaClusterInfo> GetClusterInfo(bool refresh) const;
    void GetClusterInfoDetailed(HostCtl::Pexa::PexaClusterInfoDetailed& info, const std::string& clusterUuid) const;
    /// Empty when the host is in no cluster.
    std::string GetFirstClusterUuid() const;
    /// The clusters that the host is a node of.
    std::vector<std::string> GetPexaClusterUuidList() const;
    bool IsNodeInPexaCluster(const std::string& clusterUuid) const;
    /// "Mode_None", "Mode_Storage" or "Mode_Compute".
    std::string GetModeConfig() const;
    bool IsComputeMode() const;
    bool IsPexaKrennEnabled(bool refresh) const;
    bool IsLargeScaleClusterSupport() const;
    void SetLargeScaleClusterSupport(bool isSupported) const;
    /// Whether space that is freed goes back to this server cluster.
    void UpdateDHCIUnmapState(const std::string& clusterUuid, bool isEnabled) const;
    /// Whether the host is in maintenance, as it was last told. It outlives a reboot.
    void SetHostDecommissionConfig(HostCtl::Pexa::DecommissionState state, HostCtl::Pexa::DecommissionMode mode,
                                   uint32_t version) const;
    void GetHostDecommissionConfig(HostCtl::Pexa::DecommissionState& state, HostCtl::Pexa::DecommissionMode& mode,
                                   uint32_t& version) const;
    /// Empty when none was set.
    HostCtl::Pexa::PexaConfigGeneration GetConfigGeneration(const std::string& clusterUuid) const;
};

class PexaInfoFaultDomain {
public:
    /// Empty for none.
    std::string GetHostFaultDomain() const;
    /// As a uuid's text; a host without a fault domain is one of its own.
    std::string GetFaultDomainId() const;
    void SetHostFaultDomain(const std::string& name) const;
    void SetDefaultHostFaultDomain() const;
    void SetPreferredFaultDomain(const std::string& name, const std::string& clusterUuid) const;
    /// The same name, for a witness; empty for none.
    std::string GetWitnessPreferredFdName(const std::string& clusterUuid) const;
    void GetPreferredFaultDomainInfo(const std::string& clusterUuid, std::string& name, std::string& id) const;
};

}  // namespace KelmCtl::Pexa
