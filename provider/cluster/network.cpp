#include "provider/cluster/network.h"

#include <algorithm>

#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

using HostCtl::Lib::HostCtlException;
using HostCtl::Pexa::PexaKelmNicConfig2;
using KelmCtl::Pexa::PexaUtil::IsPexaDedicatedNicVornelEnabled;
using Pexasvc::PexaNicConfig;
using Names = Ardel::Array<std::string>;
using Welmo::Ref;

namespace {

constexpr const char* kPexa = "pexa";
constexpr const char* kWitness = "witness";
constexpr const char* kExternal = "pexaExternal";
constexpr const char* kExternalFilter = "pexa_external";

/// Groups the names of interfaces by the traffic that they carry. API callers and the host agent get these lists in the
/// same form.
class NicLists {
public:
    explicit NicLists(bool hasExternal) : _hasExternal(hasExternal) {}

    void Add(const std::string& name, bool pexa, bool witness, bool external) {
        if (pexa) _pexa->push_back(name);
        if (witness) _witness->push_back(name);
        if (external) _external->push_back(name);
    }
    Ref<Network::Nics> Make(const std::string& filter) const {
        const Ref<Network::Nics> nics(new Network::Nics);
        const auto add = [&](const char* key, const char* selected, const Ref<Names>& names) {
            if (!filter.empty() && filter != selected) return;
            const Ref<Ardel::KeyAnyValue> entry(new Ardel::KeyAnyValue);
            entry->key = std::string(key);
            entry->value = names.Get();
            nics->push_back(entry);
        };
        add(kPexa, kPexa, _pexa);
        add(kWitness, kWitness, _witness);
        if (_hasExternal) add(kExternal, kExternalFilter, _external);
        return nics;
    }

private:
    const bool _hasExternal;
    const Ref<Names> _pexa{new Names};
    const Ref<Names> _witness{new Names};
    const Ref<Names> _external{new Names};
};

[[noreturn]] void Refuse(const Welmo::Service::Logger& logger, const char* reason) {
    logger.Log(Welmo::LEVEL_ERROR, "Error updating PEXA traffic type: %1", reason);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

/// Returns true if the port names traffic types, and external traffic is one of them.
bool NamesExternalTraffic(const Kor::Pexa::Host::ConfigInfo::NetworkInfo::PortConfig& port) {
    const auto* extended = dynamic_cast<const Kor::Pexa::Host::PortConfigEx*>(&port);
    return extended != nullptr && extended->trafficTypes && std::ranges::count(*extended->trafficTypes, kExternal) > 0;
}

/// Copies all settings that the port contains to `nic`. Returns true if they include traffic types.
bool ApplyPort(const Kor::Pexa::Host::ConfigInfo::NetworkInfo::PortConfig& port, PexaNicConfig& nic) {
    const auto set = [](std::string& value, const std::string& given) {
        if (!given.empty()) value = given;
    };
    if (const auto& addresses = port.ipConfig) {
        set(nic.upstreamIpV4Address, addresses->upstreamIpAddress);
        set(nic.downstreamIpV4Address, addresses->downstreamIpAddress);
        if (const auto* extended = dynamic_cast<const Kor::Pexa::Host::IpConfigEx*>(addresses.Get())) {
            set(nic.upstreamIpV6Address, extended->upstreamIpV6Address.GetValueOr(""));
            set(nic.downstreamIpV6Address, extended->downstreamIpV6Address.GetValueOr(""));
        }
    }
    const auto* extended = dynamic_cast<const Kor::Pexa::Host::PortConfigEx*>(&port);
    if (extended == nullptr || !extended->trafficTypes || extended->trafficTypes->empty()) return false;
    nic.pexaTraffic = nic.witnessTraffic = false;
    // While this feature switch is off, clients can't see which interfaces carry external traffic. Their requests don't
    // contain this setting, so leave it unchanged.
    if (IsPexaDedicatedNicVornelEnabled()) nic.pexaExternalTraffic = false;
    for (const std::string& type : *extended->trafficTypes) nic.*Pexasvc::FindTraffic(type) = true;
    return true;
}

}  // namespace

void Network::RefreshPexaInfo(std::vector<std::shared_ptr<PexaNicConfig>>& nics) const {
    std::vector<PexaNicConfig> configs;
    _backend->GetNicConfigs(configs, false);
    for (const PexaNicConfig& config : configs) nics.push_back(std::make_shared<PexaNicConfig>(config));
}

void Network::GetPexaNics(const std::string& filter, Ref<Nics>& nics) const {
    NicLists lists(IsPexaDedicatedNicVornelEnabled());
    for (const PexaKelmNicConfig2& nic : _kernel->GetInfoNetwork().GetKelmNicConfigs2()) {
        lists.Add(nic.GetKelmnicName(), nic.pexaTraffic, nic.witnessTraffic, nic.externalTraffic);
    }
    nics = lists.Make(filter);
    _logger->Log(Welmo::LEVEL_VERBOSE, "Pexa nics %1", Ardel::SkipUnsetFormatter(nics.Get()));
}

void Network::RefreshPexaKelmnics(const std::string& name) {
    if (name.empty()) {
        if (_refreshRequests++ > 0) return;  // the active refresh handles this request, too
        return Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<Network>(this)] { self->RefreshAll(); });
    }
    const ProviderGuard guard(_lock);
    try {
        _kernel->RefreshKelmnic(name);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "RefreshPexaKelmnics with %1 is failed: %2", name, e);
    }
}

void Network::RefreshAll() {
    int served = 0;
    do {
        served = _refreshRequests;
        const ProviderGuard guard(_lock);
        RefreshKelmnicInfo();
    } while (_refreshRequests.fetch_sub(served) > served);  // repeat if more requests have arrived
}

void Network::RefreshKelmnicInfo() {
    try {
        _kernel->GetInfoNetwork().RefreshKelmnicInfo();
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to refresh kelmnic info: %1", e);
    }
}

void Network::CheckSelection(const std::string& name, const std::string& trafficType) const {
    if (!IsPexaDedicatedNicVornelEnabled()) return;
    const bool isExternal = trafficType == kExternal;
    const bool isOwn = trafficType == kPexa || trafficType == kWitness;
    for (const PexaKelmNicConfig2& nic : _kernel->GetInfoNetwork().GetKelmNicConfigs2()) {
        if (nic.GetKelmnicName() != name) {
            if (isExternal && nic.externalTraffic) {
                Refuse(*_logger, "Configuring multiple Druma Client Network interfaces not supported");
            }
        } else if ((isOwn && nic.externalTraffic) || (isExternal && (nic.pexaTraffic || nic.witnessTraffic))) {
            Refuse(*_logger,
                   "Configuring Pexa/Pexa Witness and Druma Client Network interfaces together not supported");
        }
    }
}

void Network::PostSelection() {
    _state->InvalidateAllLocked();
    NotifyNetworkUpdate();
    _announcements->NotifyHostConfigUpdate();
}

void Network::SelectPexaKelmnic(const std::string& name, const std::string& trafficType, Ref<Nics>& nics) {
    try {
        const ProviderGuard guard(_lock);
        CheckSelection(name, trafficType);
        if (_backend->AddKelmnic(name, trafficType)) {
            _logger->Log(Welmo::LEVEL_INFO, "Posting update traffic type %1 for Pexa kelmnic %2", trafficType, name);
            PostSelection();
        }
    } catch (const HostCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error updating PEXA traffic type %1 for kelmnic %2 with host exception: %3",
                     trafficType, name, e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
    GetPexaNics("", nics);
}

void Network::DeselectPexaKelmnic(const std::string& name, const std::string& trafficType, Ref<Nics>& nics) {
    try {
        const ProviderGuard guard(_lock);
        if (_backend->RemoveKelmnic(name, trafficType)) {
            _logger->Log(Welmo::LEVEL_INFO, "Posting revoke traffic type %1 from Pexa kelmnic %2", trafficType, name);
            PostSelection();
        }
    } catch (const HostCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error revoking PEXA traffic type %1 from kelmnic %2 with host exception: %3",
                     trafficType, name, e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
    GetPexaNics("", nics);
}

void Network::UpdateNetwork(Kor::Pexa::Host::ConfigInfo::NetworkInfo& network) {
    std::vector<std::shared_ptr<PexaNicConfig>> present;
    std::vector<std::shared_ptr<PexaNicConfig>> wanted;
    std::vector<std::shared_ptr<PexaNicConfig>> withoutTypes;  // interfaces whose ports name no traffic types
    std::vector<std::shared_ptr<PexaNicConfig>> external;      // interfaces whose ports name external traffic
    ChangeInterfaces([&] {
        RefreshPexaInfo(present);
        const bool hadStorageTraffic = std::ranges::any_of(present, &PexaNicConfig::pexaTraffic);
        for (const auto* port : *network.GetPort()) {
            const auto known = std::ranges::find(present, port->device, &PexaNicConfig::kelmnicName);
            if (known != present.end()) {
                wanted.push_back(*known);
                present.erase(known);
            } else {
                wanted.push_back(std::make_shared<PexaNicConfig>());
                wanted.back()->kelmnicName = port->device;
            }
            if (!ApplyPort(*port, *wanted.back())) withoutTypes.push_back(wanted.back());
            if (NamesExternalTraffic(*port)) external.push_back(wanted.back());
        }
        if (hadStorageTraffic && std::ranges::none_of(wanted, &PexaNicConfig::pexaTraffic)) {
            for (const std::shared_ptr<PexaNicConfig>& nic : withoutTypes) nic->pexaTraffic = true;
        }
        for (const std::shared_ptr<PexaNicConfig>& other : present) {
            other->pexaTraffic = false;
            wanted.push_back(other);
        }
        // Only one interface can carry external traffic. If the update moves this traffic, take it from the others.
        for (const std::shared_ptr<PexaNicConfig>& nic : wanted) {
            if (!external.empty() && std::ranges::count(external, nic) == 0) nic->pexaExternalTraffic = false;
        }
        const auto isUnused = [](const std::shared_ptr<PexaNicConfig>& nic) {
            return !nic->pexaTraffic && !nic->witnessTraffic && !nic->pexaExternalTraffic;
        };
        // Storage traffic is the default for listed interfaces.
        for (const std::shared_ptr<PexaNicConfig>& nic : withoutTypes) {
            if (isUnused(nic)) nic->pexaTraffic = true;
        }
        std::erase_if(wanted, isUnused);
        return _backend->UpdateNetwork(wanted);
    });
}

void Network::UpdateAdvNetworkConfig(const std::vector<std::shared_ptr<PexaNicConfig>>& configs) {
    ChangeInterfaces([&] { return _backend->UpdateNetwork(configs); });
}

void Network::ChangeInterfaces(const std::function<bool()>& change) {
    Welmo::OnExit notify([this] { NotifyNetworkUpdate(); });  // even if the change fails halfway
    try {
        if (!change()) return notify.Dismiss();
        _logger->Log(Welmo::LEVEL_INFO, "Posting update for network configuration");
    } catch (const HostCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error updating PEXA network with host exception: %1", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

void Network::NotifyNetworkUpdate() {
    _notices->Queue("RefreshPexaNetwork", [self = Ref<Network>(this)] {
        std::vector<PexaNicConfig> configs;
        {
            const ProviderGuard guard(self->_lock);
            self->_backend->GetNicConfigs(configs, true);
        }
        NicLists lists(IsPexaDedicatedNicVornelEnabled());
        for (const PexaNicConfig& nic : configs) {
            lists.Add(nic.kelmnicName, nic.pexaTraffic, nic.witnessTraffic, nic.pexaExternalTraffic);
        }
        UpdateQuaydProperty("pexasystem.nics", lists.Make("").Get());
        PexaMgmt::QuaydConnection::GetInstance()->GetNetworkSystem()->Refresh();
    });
}

}  // namespace Hostsvc
