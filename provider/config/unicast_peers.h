// The hosts of other clusters that this host talks to: of those that it uses, and of those that it serves.
#pragma once

#include "provider/cluster/unicast_agents.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// Each list replaces the one before. Throws what UnicastAgents throws; reading throws PexaCtlException.
class UnicastPeers : public Component {
public:
    using ServerClusters = Kor::Pexa::Host::ServerClusterUnicastConfig;
    using ClientClusters = Kor::Pexa::Host::ClientClusterUnicastConfig;

    UnicastPeers(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<UnicastAgents>& agents,
                 const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _agents(agents), _logger(logger) {}

    /// Unless the local check is skipped, a host of the own cluster is refused.
    void UpdateServerClusterUnicastConfig(ServerClusters& config, bool skipLocalCheck) REQUIRES(theProviderLock);
    /// Also forgets what was known of client clusters that the list doesn't name.
    void UpdateClientClusterUnicastConfig(ClientClusters& config) REQUIRES(theProviderLock);
    /// For a host that has left its clusters.
    void ForgetClusters() REQUIRES(theProviderLock) { _agents->RemoveUnicastAgents(); }

    /// Null when the host talks to nobody.
    Welmo::Ref<ServerClusters> BuildServerClusterUnicastConfig() const;
    Welmo::Ref<ClientClusters> BuildClientClusterUnicastConfig() const;

private:
    std::vector<HostCtl::Pexa::UnicastAgentRecord> ListAgents() const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<UnicastAgents> _agents;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
