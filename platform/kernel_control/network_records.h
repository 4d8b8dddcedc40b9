// Network addresses, interfaces and remote hosts, as they are exchanged with the storage kernel.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace HostCtl::Network {

/// An IPv4 address in text form, which is kept unchanged. The constructor throws PexaCtlException if the text isn't an
/// IPv4 address.
class Ipv4Address {
public:
    Ipv4Address() = default;
    explicit Ipv4Address(std::string text);
    static bool IsValidAddress(const std::string& text);
    const std::string& ToString() const { return _text; }

private:
    std::string _text;
};

/// An IPv6 address in text form, which is kept unchanged. An empty text means that there is no address. The constructor
/// throws PexaCtlException for any other text that isn't an IPv6 address.
class Ipv6Address {
public:
    Ipv6Address() = default;
    explicit Ipv6Address(std::string text);
    static bool IsValidAddress(const std::string& text);
    const std::string& ToString() const { return _text; }

private:
    std::string _text;
};

}  // namespace HostCtl::Network

namespace HostCtl::Pexa {

/// The port that hosts use to talk to each other if no other port is configured.
inline constexpr int32_t kDefaultUnicastPort = 12321;
/// The time-to-live of multicast packets if no other value is configured.
inline constexpr int32_t kDefaultMulticastTtl = 5;

struct PexaIpAddress {
    bool isIpv6 = false;
    Network::Ipv4Address ipv4;
    Network::Ipv6Address ipv6;

    static PexaIpAddress Ipv4(const std::string& text) { return {false, Network::Ipv4Address(text), {}}; }
    static PexaIpAddress Ipv6(const std::string& text) { return {true, {}, Network::Ipv6Address(text)}; }
    const std::string& ToString() const { return isIpv6 ? ipv6.ToString() : ipv4.ToString(); }
};

/// A kernel network interface that carries the storage product's traffic.
class PexaKelmNicConfig {
public:
    PexaKelmNicConfig(std::string name, PexaIpAddress agentGroup, PexaIpAddress primaryGroup, int32_t agentPort,
                      int32_t primaryPort, int32_t unicastPort, int32_t multicastTtl, std::string uuid)
        : _name(std::move(name)),
          _agentGroup(std::move(agentGroup)),
          _primaryGroup(std::move(primaryGroup)),
          _agentPort(agentPort),
          _primaryPort(primaryPort),
          _unicastPort(unicastPort),
          _multicastTtl(multicastTtl),
          _uuid(std::move(uuid)) {}

    const std::string& GetKelmnicName() const { return _name; }
    const PexaIpAddress& GetAgentMulticastGroup() const { return _agentGroup; }
    const PexaIpAddress& GetPrimaryMulticastGroup() const { return _primaryGroup; }
    int32_t GetAgentMulticastPort() const { return _agentPort; }
    int32_t GetPrimaryMulticastPort() const { return _primaryPort; }
    int32_t GetHostUnicastPort() const { return _unicastPort; }
    int32_t GetMulticastTTL() const { return _multicastTtl; }
    const std::string& GetIfaceUuid() const { return _uuid; }

private:
    std::string _name;
    PexaIpAddress _agentGroup;
    PexaIpAddress _primaryGroup;
    int32_t _agentPort;
    int32_t _primaryPort;
    int32_t _unicastPort;
    int32_t _multicastTtl;
    std::string _uuid;
};

/// An interface that can also have IPv6 multicast groups. Unlike the base class, it contains the kinds of traffic that
/// the interface carries.
class PexaKelmNicConfig2 : public PexaKelmNicConfig {
public:
    PexaKelmNicConfig2(std::string name, PexaIpAddress agentGroup, PexaIpAddress agentGroupV6,
                       PexaIpAddress primaryGroup, PexaIpAddress primaryGroupV6, int32_t agentPort, int32_t primaryPort,
                       int32_t unicastPort, int32_t multicastTtl, bool pexa, bool witness, std::string uuid,
                       bool external)
        : PexaKelmNicConfig(std::move(name), std::move(agentGroup), std::move(primaryGroup), agentPort, primaryPort,
                            unicastPort, multicastTtl, std::move(uuid)),
          pexaTraffic(pexa),
          witnessTraffic(witness),
          externalTraffic(external),
          _agentGroupV6(std::move(agentGroupV6)),
          _primaryGroupV6(std::move(primaryGroupV6)) {}
    /// Creates the configuration of a new interface, with the default unicast port and time-to-live.
    PexaKelmNicConfig2(std::string name, PexaIpAddress agentGroup, PexaIpAddress agentGroupV6,
                       PexaIpAddress primaryGroup, PexaIpAddress primaryGroupV6, int32_t agentPort, int32_t primaryPort,
                       bool pexa, bool witness, bool external)
        : PexaKelmNicConfig2(std::move(name), std::move(agentGroup), std::move(agentGroupV6), std::move(primaryGroup),
                             std::move(primaryGroupV6), agentPort, primaryPort, kDefaultUnicastPort,
                             kDefaultMulticastTtl, pexa, witness, "", external) {}

    const PexaIpAddress& GetAgentV6MulticastGroup() const { return _agentGroupV6; }
    const PexaIpAddress& GetPrimaryV6MulticastGroup() const { return _primaryGroupV6; }

    bool pexaTraffic;
    bool witnessTraffic;
    bool externalTraffic;

private:
    PexaIpAddress _agentGroupV6;
    PexaIpAddress _primaryGroupV6;
};

/// A node of another cluster that this host talks to.
struct UnicastAgentRecord {
    std::string hostUuid;
    uint32_t nodeType = 0;  // 3 to 6: this host uses the node's cluster; 8: this host serves the node's cluster
    bool flag = false;
    std::string address;
    uint32_t port = 0;
    std::string spare1{}, spare2{};
    std::string thumbprint{};
    std::string clusterUuid{};
    std::string nicType{};

    bool operator==(const UnicastAgentRecord&) const = default;
};

}  // namespace HostCtl::Pexa
