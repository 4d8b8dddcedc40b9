// The kernel network interfaces and unicast agents of the storage product.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/network_records.h"

namespace KelmCtl::Pexa {

/// Interfaces are known by name, and need not exist on the host. All operations throw PexaCtlException.
class PexaInfoNetwork {
public:
    std::vector<HostCtl::Pexa::PexaKelmNicConfig> GetKelmNicConfigs() const;
    std::vector<HostCtl::Pexa::PexaKelmNicConfig2> GetKelmNicConfigs2() const;

    /// Adds the interface, or replaces the one of this name. The first form keeps the traffic that it carries; a new
    /// one carries "pexa".
    void AddKelmNic(const HostCtl::Pexa::PexaKelmNicConfig& config) const;
    void AddKelmNic(const HostCtl::Pexa::PexaKelmNicConfig2& config) const;
    /// Takes off one kind of traffic: "pexa", "witness" or "pexaExternal". With the last one the interface goes. What
    /// isn't there is no failure. The flag has no effect.
    void RemoveKelmNic(const std::string& name, bool flag, const std::string& trafficType) const;
    void RefreshKelmnicInfo() const;

    /// The flags and the two texts have no effect.
    void AddUnicastAgent(const std::string& node, uint32_t type, bool flag, const HostCtl::Pexa::PexaIpAddress& address,
                         uint32_t port, bool flag2, const std::string& text, const std::string& text2,
                         const std::string& thumbprint, const std::string& cluster, const std::string& nicType) const;
};

}  // namespace KelmCtl::Pexa
