#include "platform/kernel_control/namespaces.h"

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/status_gate.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {

using SimulatedHost::Namespace;
using SimulatedHost::World;

namespace {

KELM_ReturnStatus SetAutoUnmap(const std::string& datastore, const std::string& name, bool isOn, uint32_t bandwidth) {
    KELM_ReturnStatus status = KELM_NOT_FOUND;
    World::Get().Apply([&](SimulatedHost::Host& state) {
        const auto found = SimulatedHost::FindNamespace(state.namespaces, datastore, name);
        if (found == state.namespaces.end()) return;
        if (!isOn && !found->autoUnmap) {
            throw HostCtl::Lib::Pexa::PexaCtlException("Automatic unmapping isn't on for namespace " + name);
        }
        found->autoUnmap = isOn;
        found->bandwidth = bandwidth;
        status = KELM_OK;
    });
    return status;
}

}  // namespace

KELM_ReturnStatus PexaUtil::GetMountedNamespaces(const std::string& datastore, std::vector<std::string>& namespaces) {
    if (const auto status = EnterForStatus("PexaUtil.GetMountedNamespaces", datastore)) return status;
    const World::Snapshot state = World::Get().Read();
    namespaces.clear();
    for (const Namespace& known : state->namespaces) {
        if (known.datastore == datastore && known.mounted) namespaces.push_back(known.name);
    }
    return KELM_OK;
}

KELM_ReturnStatus PexaUtil::QueryReclaimableSpace(const std::string& datastore, const std::string& name,
                                                  uint64_t& amount, uint32_t& figure) {
    if (const auto status = EnterForStatus("PexaUtil.QueryReclaimableSpace", name)) return status;
    const World::Snapshot state = World::Get().Read();
    const auto found = SimulatedHost::FindNamespace(state->namespaces, datastore, name);
    if (found == state->namespaces.end()) return KELM_NOT_FOUND;
    amount = found->reclaimable;
    figure = found->figure;
    return KELM_OK;
}

KELM_ReturnStatus PexaUtil::EnableNamespaceAutoUnmap(const std::string& datastore, const std::string& name,
                                                     uint32_t bandwidth) {
    if (const auto status = EnterForStatus("PexaUtil.EnableNamespaceAutoUnmap", name)) return status;
    return SetAutoUnmap(datastore, name, true, bandwidth);
}

KELM_ReturnStatus PexaUtil::DisableNamespaceAutoUnmap(const std::string& datastore, const std::string& name) {
    if (const auto status = EnterForStatus("PexaUtil.DisableNamespaceAutoUnmap", name)) return status;
    return SetAutoUnmap(datastore, name, false, 0);
}

}  // namespace KelmCtl::Pexa
