#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/application.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Pexa::ServiceControlAction;
using HostCtl::Pexa::UnicastAgentRecord;
using SimulatedHost::Host;
using SimulatedHost::UnicastAgent;
using SimulatedHost::World;

namespace {

/// Applies a change of the cluster membership. If this starts or stops the management daemon's services, notifies the
/// daemon on another thread, because the caller may hold locks that the services need.
void ChangeMembership(const World::Change& change) {
    bool wereRunning = false;
    bool areRunning = false;
    World::Get().Apply([&](Host& state) {
        wereRunning = state.servicesRunning;
        change(state);
        areRunning = state.servicesRunning;
    });
    Welmo::Service::Application* application = Welmo::Service::GetApp();
    if (wereRunning == areRunning || application == nullptr) return;
    const auto action = areRunning ? ServiceControlAction::Start : ServiceControlAction::Stop;
    application->GetThreadPool()->GetWorkQueue({"kernel", 16, 1})->Post([action] {
        HostCtl::Pexa::PexaInfo::serviceControlCallback(action);
    });
}

}  // namespace

void PexaInfo::JoinCluster(const PEXAUUID& cluster, bool, uint32_t nodeType, const std::string& preferredFaultDomain,
                           uint32_t personality, bool, bool, bool) const {
    EnterGate("PexaInfo.JoinCluster");
    ChangeMembership([&](Host& state) {
        SimulatedHost::JoinCluster(state, PexaUuidToText(cluster), nodeType, preferredFaultDomain, personality);
    });
}

void PexaInfo::LeaveCluster(const PEXAUUID& cluster, bool) const {
    EnterGate("PexaInfo.LeaveCluster");
    ChangeMembership([&](Host& state) { SimulatedHost::LeaveCluster(state, PexaUuidToText(cluster)); });
}

void PexaInfo::LeaveCluster(bool) const {
    EnterGate("PexaInfo.LeaveCluster");
    ChangeMembership([](Host& state) { SimulatedHost::LeaveCluster(state, ""); });
}

void PexaInfo::ControlServices(ServiceControlAction action) const {
    EnterGate("PexaInfo.ControlServices");
    World::Get().Apply([&](Host& state) { state.servicesRunning = action == ServiceControlAction::Start; });
    HostCtl::Pexa::PexaInfo::serviceControlCallback(action);
}

void PexaInfo::JoinAsComputeClient(const std::string& cluster, bool) const {
    EnterGate("PexaInfo.JoinAsComputeClient");
    World::Get().Apply([&](Host& state) { SimulatedHost::JoinAsClient(state, cluster); });
}

void PexaInfo::ClearComputeMode() const {
    EnterGate("PexaInfo.ClearComputeMode");
    World::Get().Apply(SimulatedHost::LeaveAsClient);
}

uint32_t PexaInfo::GetNodeType() const {
    EnterGate("PexaInfo.GetNodeType");
    return SimulatedHost::GetNodeType(*World::Get().Read());
}

void PexaInfo::ListUnicastAgents(std::vector<UnicastAgentRecord>& agents, bool, const std::string& cluster) const {
    EnterGate("PexaInfo.ListUnicastAgents");
    const World::Snapshot host = World::Get().Read();
    for (const UnicastAgent& agent : host->agents) {
        if (!cluster.empty() && agent.cluster != cluster) continue;
        agents.push_back({.hostUuid = agent.node,
                          .nodeType = agent.type,
                          .address = agent.address,
                          .port = agent.port,
                          .thumbprint = agent.thumbprint,
                          .clusterUuid = agent.cluster,
                          .nicType = agent.nicType});
    }
}

void PexaInfo::RemoveUnicastAgent(const std::string& node, const HostCtl::Pexa::PexaIpAddress& address, uint32_t port,
                                  uint32_t type, bool, const std::string& cluster, bool) const {
    EnterGate("PexaInfo.RemoveUnicastAgent", address.ToString());
    World::Get().Apply([&](Host& state) {
        std::erase_if(state.agents, [&](const UnicastAgent& agent) {
            return agent.node == node && agent.address == address.ToString() && agent.port == port &&
                   agent.type == type && agent.cluster == cluster;
        });
        SimulatedHost::RemoveUnusedClusters(state);
    });
}

bool PexaInfo::IsStretchedClient() const {
    EnterGate("PexaInfo.IsStretchedClient");
    return World::Get().Read()->stretchedClient;
}
void PexaInfo::SetStretchedClient(bool isClient) const {
    EnterGate("PexaInfo.SetStretchedClient");
    World::Get().Apply([&](Host& state) { state.stretchedClient = isClient; });
}
bool PexaInfo::GetTivfs() const {
    EnterGate("PexaInfo.GetTivfs");
    return World::Get().Read()->tivfs;
}
void PexaInfo::SetTivfs(bool isEnabled) const {
    EnterGate("PexaInfo.SetTivfs");
    World::Get().Apply([&](Host& state) { state.tivfs = isEnabled; });
}

void PexaInfo::SetConfigGeneration(const HostCtl::Pexa::PexaConfigGeneration& generation, bool) const {
    EnterGate("PexaInfo.SetConfigGeneration");
    World::Get().Apply([&](Host& state) {
        std::erase_if(state.generations, [&](const auto& known) { return known.cluster == generation.clusterUuid; });
        state.generations.push_back({generation.clusterUuid, generation.saldUuid, generation.number, generation.time});
    });
}

// There is nothing to refresh, because every call reads the host's current state.
void PexaInfo::RefreshKelmnic(const std::string& name) const { EnterGate("PexaInfo.RefreshKelmnic", name); }

}  // namespace KelmCtl::Pexa

Welmo::Ref<KelmCtl::Pexa::PexaInfo> HostCtl::PexaPluginFactory::GetPexaPlugin() {
    return KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
}
