// The network's part of what the storage kernel is told and tells.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace HostCtl::Network {

/// An address by its text, which stays as it was given. Throws PexaCtlException for a text that is none.
class Ipv4Address {
public:
    Ipv4Address() = default;
    explicit Ipv4Address(std::string text);
    static bool IsValidAddress(const std::string& text);
    const std::string& ToString() const { return _text; }

private:
    std::string _text;
};

/// The same; an empty text is no address, and no failure.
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

/// On which hosts talk to each other when nothing else is said.
inline constexpr int32_t kStandardUnicastPort = 12321;

struct PexaIpAddress {
    bool isIpv6 = false;
    Network::Ipv4Address ipv4;
    Network::Ipv6Address ipv6;

    static PexaIpAddress Ipv4(const std::string& text) { return {false, Network::Ipv4Address(text), {}}; }
    static PexaIpAddress Ipv6(const std::string& text) { return {true, {}, Network::Ipv6Address(text)}; }
    const std::string& ToString() const { return isIpv6 ? ipv6.ToString() : ipv4.ToString(); }
};

/// A kernel network interface that carries the product's traffic.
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

/// The same with IPv6 groups and the kinds of traffic that it carries.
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
    /// The kernel adds the standard unicast port, time-to-live 5 and a uuid.
    PexaKelmNicConfig2(std::string name, PexaIpAddress agentGroup, PexaIpAddress agentGroupV6,
                       PexaIpAddress primaryGroup, PexaIpAddress primaryGroupV6, int32_t agentPort, int32_t primaryPort,
                       bool pexa, bool witness, bool external)
        : PexaKelmNicConfig2(std::move(name), std::move(agentGroup), std::move(agentGroupV6), std::move(primaryGroup),
                             std::move(primaryGroupV6), agentPort, primaryPort, 0, 0, pexa, witness, "", external) {}

    const PexaIpAddress& GetAgentV6MulticastGroup() const { return _agentGroupV6; }
    const PexaIpAddress& GetPrimaryV6MulticastGroup() const { return _primaryGroupV6; }

    bool pexaTraffic;
    bool witnessTraffic;
    bool externalTraffic;

private:
    PexaIpAddress _agentGroupV6;
    PexaIpAddress _primaryGroupV6;
};

/// A node of another cluster with which this host talks.
struct UnicastAgentRecord {
    std::string hostUuid;
    uint32_t nodeType = 0;  // 3 to 6 nodes of a cluster that this host uses, 8 one of a cluster that it serves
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
