// Reads and changes the host's membership in storage clusters, and its fault domain.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"

namespace KelmCtl::Pexa {

// All methods of the next two classes throw PexaCtlException on failure. In GetClusterInfoDetailed() and the methods
// for the preferred fault domain, an empty uuid means the host's first cluster.

class PexaInfoCluster {
public:
    std::shared_ptr<HostCtl::Pexa::PexaClusterInfo> GetClusterInfo(bool refresh) const;
    void GetClusterInfoDetailed(HostCtl::Pexa::PexaClusterInfoDetailed& info, const std::string& clusterUuid) const;
    /// Returns the uuid of the first cluster that this host is a node of. On a client, returns the uuid of the cluster
    /// whose storage it uses. Returns an empty string if there is neither.
    std::string GetFirstClusterUuid() const;
    /// Returns the uuids of the clusters that this host is a node of.
    std::vector<std::string> GetPexaClusterUuidList() const;
    /// Returns true if this host is a node of the cluster. On a client, may also return true for the cluster whose
    /// storage it uses. The field `enabled` in GetClusterInfo() is false on a client.
    bool IsNodeInPexaCluster(const std::string& clusterUuid) const;
    /// Returns "Mode_None", "Mode_Storage" or "Mode_Compute".
    std::string GetModeConfig() const;
    bool IsComputeMode() const;
    bool IsPexaKrennEnabled(bool refresh) const;
    bool IsLargeScaleClusterSupport() const;
    void SetLargeScaleClusterSupport(bool isSupported) const;
    /// Sets whether freed space is returned to this server cluster.
    void UpdateDHCIUnmapState(const std::string& clusterUuid, bool isEnabled) const;
    /// Saves whether the host is in maintenance mode. The saved values survive a reboot.
    void SetHostDecommissionConfig(HostCtl::Pexa::DecommissionState state, HostCtl::Pexa::DecommissionMode mode,
                                   uint32_t version) const;
    void GetHostDecommissionConfig(HostCtl::Pexa::DecommissionState& state, HostCtl::Pexa::DecommissionMode& mode,
                                   uint32_t& version) const;
    /// If no generation was set for the cluster, only the field `clusterUuid` of the result has a value.
    HostCtl::Pexa::PexaConfigGeneration GetConfigGeneration(const std::string& clusterUuid) const;
};

class PexaInfoFaultDomain {
public:
    /// Returns the name of the host's fault domain, or an empty string if it has none.
    std::string GetHostFaultDomain() const;
    /// Returns the id of the host's fault domain as the text of a uuid. If the host isn't assigned to a fault domain,
    /// the id is unique to this host.
    std::string GetFaultDomainId() const;
    void SetHostFaultDomain(const std::string& name) const;
    void SetDefaultHostFaultDomain() const;
    void SetPreferredFaultDomain(const std::string& name, const std::string& clusterUuid) const;
    /// Returns the name that SetPreferredFaultDomain() set, or an empty string if there is none. Intended for
    /// witnesses.
    std::string GetWitnessPreferredFdName(const std::string& clusterUuid) const;
    void GetPreferredFaultDomainInfo(const std::string& clusterUuid, std::string& name, std::string& id) const;
};

}  // namespace KelmCtl::Pexa
