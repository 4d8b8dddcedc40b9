// Manages the network addresses of hosts in other clusters: those whose storage this host uses (server clusters), and
// those that use this host's storage (client clusters).
#pragma once

#include "provider/cluster/unicast_agents.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// Reads and replaces the lists of hosts in other clusters. All methods can throw PexaCtlException. Those that change a
/// list can also throw SystemError, like UnicastAgents.
class UnicastPeers : public Component {
public:
    using ServerClusters = Kor::Pexa::Host::ServerClusterUnicastConfig;
    using ClientClusters = Kor::Pexa::Host::ClientClusterUnicastConfig;

    UnicastPeers(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<UnicastAgents>& agents,
                 const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _agents(agents), _logger(logger) {}

    /// Replaces the list of hosts in server clusters. Throws SystemError if a host belongs to this host's own cluster,
    /// unless `skipLocalCheck` is true.
    void UpdateServerClusterUnicastConfig(ServerClusters& config, bool skipLocalCheck) REQUIRES(theProviderLock);
    /// Replaces the list of hosts in client clusters. Also deletes the stored settings of client clusters that aren't
    /// in the new list.
    void UpdateClientClusterUnicastConfig(ClientClusters& config) REQUIRES(theProviderLock);
    /// Deletes both lists. Call this when the host has left its clusters or client mode. `wasClient` means that it has
    /// left client mode.
    void ForgetClusters(bool wasClient) REQUIRES(theProviderLock) { _agents->RemoveUnicastAgents(wasClient); }

    /// These two methods return null if the kernel has no unicast agents at all.
    Welmo::Ref<ServerClusters> BuildServerClusterUnicastConfig() const;
    Welmo::Ref<ClientClusters> BuildClientClusterUnicastConfig() const;

private:
    std::vector<HostCtl::Pexa::UnicastAgentRecord> ListAgents() const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<UnicastAgents> _agents;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
