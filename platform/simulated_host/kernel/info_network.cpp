/*
 * Implements the network calls of the simulated host: it checks the text of IP addresses, lists,
 * adds and removes nics, and records unicast agents. A call on PexaInfoNetwork passes EnterGate
 * first, so an exception raised there leaves the host as it was. Listings read one snapshot of the
 * World, and changes run inside World::Apply on the Host itself. The two AddKelmNic overloads
 * share GetNic and Store, and the two listings share ListNics.
 */
#include "platform/kernel_control/info_network.h"

#include <arpa/inet.h>

#include <algorithm>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/kernel/operation.h"

namespace {

bool IsAddress(int family, const std::string& text) {
    // Sized for IPv6, the larger family: inet_pton writes 16 bytes for it and 4 for IPv4.
    unsigned char address[sizeof(in6_addr)];
    return inet_pton(family, text.c_str(), address) == 1;
}

[[noreturn]] void RefuseAddress(const std::string& text) {
    throw HostCtl::Lib::Pexa::PexaCtlException("Invalid IP address: " + text);
}

}  // namespace

namespace HostCtl::Network {

bool Ipv4Address::IsValidAddress(const std::string& text) { return IsAddress(AF_INET, text); }
bool Ipv6Address::IsValidAddress(const std::string& text) { return IsAddress(AF_INET6, text); }

Ipv4Address::Ipv4Address(std::string text) : _text(std::move(text)) {
    // Empty text is refused too. The check must use _text, because the parameter has been moved
    // from.
    if (!IsValidAddress(_text)) RefuseAddress(_text);
}
Ipv6Address::Ipv6Address(std::string text) : _text(std::move(text)) {
    // Unlike an IPv4 address, an IPv6 address may be empty.
    if (!_text.empty() && !IsValidAddress(_text)) RefuseAddress(_text);
}

}  // namespace HostCtl::Network

namespace KelmCtl::Pexa {

using HostCtl::Pexa::PexaIpAddress;
using HostCtl::Pexa::PexaKelmNicConfig;
using HostCtl::Pexa::PexaKelmNicConfig2;
using SimulatedHost::Host;
using SimulatedHost::KelmNic;
using SimulatedHost::World;

namespace {

// Finds the nic by name or appends a new one. Use the reference before nics changes again, since
// adding or erasing elements may invalidate it.
KelmNic& GetNic(Host& state, const std::string& name) {
    const auto found = std::ranges::find(state.nics, name, &KelmNic::name);
    if (found != state.nics.end()) return *found;
    KelmNic& nic = state.nics.emplace_back();
    nic.name = name;
    // Only a new nic gets this flag. Adding a known nic with a PexaKelmNicConfig therefore keeps
    // its traffic flags.
    nic.pexa = true;
    return nic;
}

// Copies what both config types have in common and leaves IPv6 groups and traffic flags alone. The
// name must be set already, because a config without a uuid gets one derived from it: "nic kelm1"
// for kelm1.
void Store(const PexaKelmNicConfig& config, KelmNic& nic) {
    nic.agentGroup = config.GetAgentMulticastGroup().ToString();
    nic.primaryGroup = config.GetPrimaryMulticastGroup().ToString();
    nic.agentPort = config.GetAgentMulticastPort();
    nic.primaryPort = config.GetPrimaryMulticastPort();
    nic.unicastPort = config.GetHostUnicastPort();
    nic.multicastTtl = config.GetMulticastTTL();
    nic.uuid = !config.GetIfaceUuid().empty() ? config.GetIfaceUuid() : SimulatedHost::MakeUuid("nic " + nic.name);
}

std::vector<PexaKelmNicConfig2> ListNics() {
    std::vector<PexaKelmNicConfig2> configs;
    const World::Snapshot host = World::Get().Read();
    for (const KelmNic& nic : host->nics) {
        configs.emplace_back(nic.name, PexaIpAddress::Ipv4(nic.agentGroup), PexaIpAddress::Ipv6(nic.agentGroupV6),
                             PexaIpAddress::Ipv4(nic.primaryGroup), PexaIpAddress::Ipv6(nic.primaryGroupV6),
                             nic.agentPort, nic.primaryPort, nic.unicastPort, nic.multicastTtl, nic.pexa, nic.witness,
                             nic.uuid, nic.external);
    }
    return configs;
}

}  // namespace

std::vector<PexaKelmNicConfig> PexaInfoNetwork::GetKelmNicConfigs() const {
    EnterGate("PexaInfoNetwork.GetKelmNicConfigs");
    const std::vector<PexaKelmNicConfig2> configs = ListNics();
    // Converts the elements one by one, so both listings return the same nics in the same order.
    return {configs.begin(), configs.end()};
}

std::vector<PexaKelmNicConfig2> PexaInfoNetwork::GetKelmNicConfigs2() const {
    EnterGate("PexaInfoNetwork.GetKelmNicConfigs2");
    return ListNics();
}

void PexaInfoNetwork::AddKelmNic(const PexaKelmNicConfig& config) const {
    EnterGate("PexaInfoNetwork.AddKelmNic", config.GetKelmnicName());
    World::Get().Apply([&](Host& state) { Store(config, GetNic(state, config.GetKelmnicName())); });
}

void PexaInfoNetwork::AddKelmNic(const PexaKelmNicConfig2& config) const {
    EnterGate("PexaInfoNetwork.AddKelmNic", config.GetKelmnicName());
    World::Get().Apply([&](Host& state) {
        KelmNic& nic = GetNic(state, config.GetKelmnicName());
        Store(config, nic);
        nic.agentGroupV6 = config.GetAgentV6MulticastGroup().ToString();
        nic.primaryGroupV6 = config.GetPrimaryV6MulticastGroup().ToString();
        // Overwrites the flag that GetNic may just have set, so a nic can be added without pexa
        // traffic.
        nic.pexa = config.pexaTraffic;
        nic.witness = config.witnessTraffic;
        nic.external = config.externalTraffic;
    });
}

// Takes one kind of traffic from the nic and drops the nic when none is left. With pexa and
// witness set, removing "pexa" keeps the nic and then removing "witness" erases it. An unknown
// name is ignored.
void PexaInfoNetwork::RemoveKelmNic(const std::string& name, bool, const std::string& trafficType) const {
    EnterGate("PexaInfoNetwork.RemoveKelmNic", name);
    World::Get().Apply([&](Host& state) {
        const auto nic = std::ranges::find(state.nics, name, &KelmNic::name);
        if (nic == state.nics.end()) return;
        if (trafficType == "pexa") nic->pexa = false;
        if (trafficType == "witness") nic->witness = false;
        if (trafficType == "pexaExternal") nic->external = false;
        // Must come last, because erasing invalidates the iterator.
        if (!nic->pexa && !nic->witness && !nic->external) state.nics.erase(nic);
    });
}

// There is nothing to refresh, because every call reads the host's current state.
void PexaInfoNetwork::RefreshKelmnicInfo() const { EnterGate("PexaInfoNetwork.RefreshKelmnicInfo"); }

void PexaInfoNetwork::AddUnicastAgent(const std::string& node, uint32_t type, bool, const PexaIpAddress& address,
                                      uint32_t port, bool, const std::string&, const std::string&,
                                      const std::string& thumbprint, const std::string& cluster,
                                      const std::string& nicType) const {
    EnterGate("PexaInfoNetwork.AddUnicastAgent", address.ToString());
    World::Get().Apply([&](Host& state) {
        // Types 3 to 6 are nodes of clusters whose storage this host uses.
        if (type >= 3 && type <= 6 && !cluster.empty()) SimulatedHost::GetOrCreateCluster(state, cluster);
        // Appends without looking for an equal entry, so adding an agent twice stores it twice.
        state.agents.push_back({.node = node,
                                .type = type,
                                .address = address.ToString(),
                                .port = port,
                                .thumbprint = thumbprint,
                                .cluster = cluster,
                                .nicType = nicType});
    });
}

}  // namespace KelmCtl::Pexa
