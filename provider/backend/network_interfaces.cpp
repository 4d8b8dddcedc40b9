#include <algorithm>
#include <array>
#include <set>

#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/pexa_manager.h"

namespace Pexasvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaIpAddress;
using HostCtl::Pexa::PexaKelmNicConfig2;

namespace {

/// A type of traffic: its name, and its fields in PexaNicConfig and in the kernel's configuration.
struct TrafficType {
    const char* name;
    bool PexaNicConfig::* isWanted;
    bool PexaKelmNicConfig2::* isCarried;
};
constexpr TrafficType kPexa{"pexa", &PexaNicConfig::pexaTraffic, &PexaKelmNicConfig2::pexaTraffic};
constexpr TrafficType kWitness{"witness", &PexaNicConfig::witnessTraffic, &PexaKelmNicConfig2::witnessTraffic};
constexpr TrafficType kExternal{"pexaExternal", &PexaNicConfig::pexaExternalTraffic,
                                &PexaKelmNicConfig2::externalTraffic};
constexpr std::array kTrafficTypes = {kPexa, kWitness, kExternal};

const TrafficType& GetTrafficType(const std::string& name) {
    const auto* known = std::ranges::find(kTrafficTypes, name, &TrafficType::name);
    if (known == kTrafficTypes.end()) throw PexaCtlException("There is no traffic type \"" + name + "\"");
    return *known;
}

template <class Nics>
auto FindByName(Nics& nics, const std::string& name) {
    return std::ranges::find_if(nics, [&](const auto& nic) { return nic.GetKelmnicName() == name; });
}

/// Converts the configuration of an interface to the form that the kernel needs. Settings that `record` doesn't contain
/// are copied from `current`, the interface's configuration in the kernel. `current` is null for a new interface, which
/// gets the default port and time-to-live.
PexaKelmNicConfig2 MakeKernelConfig(const PexaNicConfig& record, const PexaKelmNicConfig2* current) {
    const PexaIpAddress agent = PexaIpAddress::Ipv4(record.downstreamIpV4Address);
    const PexaIpAddress agentV6 = PexaIpAddress::Ipv6(record.downstreamIpV6Address);
    const PexaIpAddress primary = PexaIpAddress::Ipv4(record.upstreamIpV4Address);
    const PexaIpAddress primaryV6 = PexaIpAddress::Ipv6(record.upstreamIpV6Address);
    return {record.kelmnicName,
            agent,
            agentV6,
            primary,
            primaryV6,
            record.downstreamPort,
            record.upstreamPort,
            current != nullptr ? current->GetHostUnicastPort() : HostCtl::Pexa::kDefaultUnicastPort,
            current != nullptr ? current->GetMulticastTTL() : HostCtl::Pexa::kDefaultMulticastTtl,
            record.pexaTraffic,
            record.witnessTraffic,
            current != nullptr ? current->GetIfaceUuid() : "",
            record.pexaExternalTraffic};
}

bool IsSame(const PexaKelmNicConfig2& current, const PexaNicConfig& record) {
    return current.GetPrimaryMulticastGroup().ToString() == record.upstreamIpV4Address &&
           current.GetAgentMulticastGroup().ToString() == record.downstreamIpV4Address &&
           current.GetPrimaryV6MulticastGroup().ToString() == record.upstreamIpV6Address &&
           current.GetAgentV6MulticastGroup().ToString() == record.downstreamIpV6Address &&
           std::ranges::all_of(kTrafficTypes,
                               [&](const auto& type) { return current.*type.isCarried == record.*type.isWanted; }) &&
           current.GetPrimaryMulticastPort() == record.upstreamPort &&
           current.GetAgentMulticastPort() == record.downstreamPort;
}

void CheckNamesDiffer(const std::vector<std::shared_ptr<PexaNicConfig>>& configs) {
    std::set<std::string> names;
    for (const auto& config : configs) {
        if (names.insert(config->kelmnicName).second) continue;
        Log().Log(Welmo::LEVEL_ERROR, "Error validating nic info: duplicate interface names found: \"%1\"",
                  config->kelmnicName);
        const Welmo::Ref<Kor::Fault::DuplicatePexaNetworkInterface> fault(
            new Kor::Fault::DuplicatePexaNetworkInterface);
        fault->device = config->kelmnicName;
        fault->Raise();
    }
}

}  // namespace

bool PexaNicConfig::* FindTraffic(const std::string& type) {
    const auto* known = std::ranges::find(kTrafficTypes, type, &TrafficType::name);
    return known != kTrafficTypes.end() ? known->isWanted : nullptr;
}

void PexaManagerImpl::GetNicConfigs(std::vector<PexaNicConfig>& records, bool refresh) const {
    if (refresh) {
        try {
            _info->Refresh();
        } catch (const PexaCtlException& e) {
            Log().Log(Welmo::LEVEL_WARNING, "Failed to refresh PEXA info: %1", e);
        }
    }
    for (const PexaKelmNicConfig2& nic : _info->GetInfoNetwork().GetKelmNicConfigs2()) {
        records.push_back({.kelmnicName = nic.GetKelmnicName(),
                           .upstreamIpV4Address = nic.GetPrimaryMulticastGroup().ToString(),
                           .downstreamIpV4Address = nic.GetAgentMulticastGroup().ToString(),
                           .upstreamIpV6Address = nic.GetPrimaryV6MulticastGroup().ToString(),
                           .downstreamIpV6Address = nic.GetAgentV6MulticastGroup().ToString(),
                           .upstreamPort = nic.GetPrimaryMulticastPort(),
                           .downstreamPort = nic.GetAgentMulticastPort(),
                           .pexaTraffic = nic.pexaTraffic,
                           .witnessTraffic = nic.witnessTraffic,
                           .pexaExternalTraffic = nic.externalTraffic});
    }
}

bool PexaManagerImpl::UpdateNetwork(const std::vector<std::shared_ptr<PexaNicConfig>>& configs) {
    CheckNamesDiffer(configs);
    try {
        const KelmCtl::Pexa::PexaInfoNetwork& network = _info->GetInfoNetwork();
        std::vector<PexaKelmNicConfig2> current = network.GetKelmNicConfigs2();
        Log().Log(Welmo::LEVEL_VERBOSE, "Dump IP config from PexaInfo:%1", current.size());
        // Convert all addresses before the first change, so that a malformed address changes nothing.
        std::vector<PexaKelmNicConfig2> wanted;
        for (const auto& config : configs) {
            Log().Log(Welmo::LEVEL_VERBOSE, "Kelmnic name[%1]: %2", wanted.size(), config->kelmnicName);
            const auto known = FindByName(current, config->kelmnicName);
            wanted.push_back(MakeKernelConfig(*config, known == current.end() ? nullptr : &*known));
        }

        bool isChanged = false;
        for (const PexaKelmNicConfig2& nic : wanted) {
            if (FindByName(current, nic.GetKelmnicName()) != current.end()) continue;
            Log().Log(Welmo::LEVEL_INFO, "Adding network port %1", nic.GetKelmnicName());
            network.AddKelmNic(nic);
            isChanged = true;
            Log().Log(Welmo::LEVEL_INFO, "Done adding network port %1", nic.GetKelmnicName());
        }
        // Begin with the interfaces that will carry the storage traffic. If a later change fails, the host is still
        // connected.
        std::ranges::partition(current, [&](const PexaKelmNicConfig2& nic) {
            const auto next = FindByName(wanted, nic.GetKelmnicName());
            return next != wanted.end() && next->pexaTraffic;
        });
        for (const PexaKelmNicConfig2& nic : current) {
            const std::string& name = nic.GetKelmnicName();
            const auto next = FindByName(wanted, name);
            if (next == wanted.end()) {
                Log().Log(Welmo::LEVEL_INFO, "Removing existing network port %1", name);
                for (const TrafficType& type : kTrafficTypes) {
                    if (nic.*type.isCarried) network.RemoveKelmNic(name, false, type.name);
                }
                isChanged = true;
                Log().Log(Welmo::LEVEL_INFO, "Removd existing network port %1", name);
                continue;
            }
            Log().Log(Welmo::LEVEL_INFO, "Updating existing network port %1", name);
            if (IsSame(nic, *configs[static_cast<size_t>(next - wanted.begin())])) {
                Log().Log(Welmo::LEVEL_INFO, "No change to existing network port %1", name);
                continue;
            }
            network.AddKelmNic(*next);
            isChanged = true;
            Log().Log(Welmo::LEVEL_INFO, "Updated existing network port %1", name);
        }
        return isChanged;
    } catch (const PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Error updating PEXA network: %1", e.GetMessage());
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

bool PexaManagerImpl::AddKelmnic(const std::string& name, const std::string& trafficType) {
    const bool isDedicated = KelmCtl::Pexa::PexaUtil::IsPexaDedicatedNicVornelEnabled();
    const TrafficType& type = !isDedicated && trafficType == kExternal.name ? kPexa : GetTrafficType(trafficType);
    const KelmCtl::Pexa::PexaInfoNetwork& network = _info->GetInfoNetwork();
    std::vector<PexaKelmNicConfig2> current = network.GetKelmNicConfigs2();
    const auto known = FindByName(current, name);
    if (known != current.end()) {
        if ((*known).*type.isCarried) return false;
        (*known).*type.isCarried = true;
        network.AddKelmNic(*known);
        return true;
    }
    Log().Log(Welmo::LEVEL_VERBOSE, "Added kelmnic %1 with traffic type %2 into pexa", name, trafficType);
    PexaNicConfig added{.kelmnicName = name, .pexaTraffic = false};
    added.*type.isWanted = true;
    network.AddKelmNic(MakeKernelConfig(added, nullptr));
    return true;
}

bool PexaManagerImpl::RemoveKelmnic(const std::string& name, const std::string& trafficType) {
    const TrafficType& type = GetTrafficType(trafficType);
    const KelmCtl::Pexa::PexaInfoNetwork& network = _info->GetInfoNetwork();
    const std::vector<PexaKelmNicConfig2> current = network.GetKelmNicConfigs2();
    const auto known = FindByName(current, name);
    if (known == current.end()) {
        Log().Log(Welmo::LEVEL_WARNING, "kelmnic %1 is not used by pexa", name);
        return false;
    }
    if (!((*known).*type.isCarried)) return false;
    network.RemoveKelmNic(name, false, type.name);
    return true;
}

}  // namespace Pexasvc
