// Configures the kernel network interfaces that carry storage traffic, and the unicast agents: the hosts of other
// clusters that this host talks to.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/network_records.h"

namespace KelmCtl::Pexa {

/// Configures network interfaces and unicast agents. Interfaces are identified by their names, and need not exist on
/// the host. All methods throw PexaCtlException on failure.
class PexaInfoNetwork {
public:
    std::vector<HostCtl::Pexa::PexaKelmNicConfig> GetKelmNicConfigs() const;
    std::vector<HostCtl::Pexa::PexaKelmNicConfig2> GetKelmNicConfigs2() const;

    /// These two functions add an interface, or replace the configuration of the interface with the same name. A
    /// PexaKelmNicConfig doesn't contain the kinds of traffic: an existing interface keeps them, and a new one carries
    /// "pexa".
    void AddKelmNic(const HostCtl::Pexa::PexaKelmNicConfig& config) const;
    void AddKelmNic(const HostCtl::Pexa::PexaKelmNicConfig2& config) const;
    /// Removes one kind of traffic from the interface: "pexa", "witness" or "pexaExternal". Deletes the interface if it
    /// carries no other traffic. Does nothing if the interface doesn't exist. The flag has no effect.
    void RemoveKelmNic(const std::string& name, bool flag, const std::string& trafficType) const;
    void RefreshKelmnicInfo() const;

    /// Adds a host of another cluster that this host talks to. The flags, `text` and `text2` have no effect.
    void AddUnicastAgent(const std::string& node, uint32_t type, bool flag, const HostCtl::Pexa::PexaIpAddress& address,
                         uint32_t port, bool flag2, const std::string& text, const std::string& text2,
                         const std::string& thumbprint, const std::string& cluster, const std::string& nicType) const;
};

}  // namespace KelmCtl::Pexa
