#pragma once

#include <vector>

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"

namespace Hostsvc {

// The kernel's numbers for the types of nodes in other clusters. Types 3 to 6 belong to clusters whose storage this
// host uses, and type 8 to clusters that use this host's storage.
constexpr uint32_t kRemoteNode = 3;
constexpr uint32_t kRemoteWitness = 5;
constexpr uint32_t kRemoteMetadataNode = 6;
constexpr uint32_t kClientNode = 8;

constexpr bool IsServerNode(uint32_t type) { return type >= kRemoteNode && type <= kRemoteMetadataNode; }

/// Maintains the kernel's list of unicast agents. Each agent is the network address of a node in another cluster that
/// this host communicates with.
class UnicastAgents : public Component {
public:
    using Record = HostCtl::Pexa::UnicastAgentRecord;
    /// Selects which agents an update replaces: those of clusters whose storage this host uses, or those of clusters
    /// that use this host's storage.
    enum Scope : int { SERVER_CLUSTERS = 3, CLIENT_CLUSTERS = 8 };

    UnicastAgents(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Adds and removes agents until the kernel's agents of this scope match `requested`. Skips agents of server
    /// clusters that the directory doesn't know. Throws SystemError if the kernel refuses a change, if an address is
    /// invalid, or if an agent belongs to this host's own cluster. `skipLocalCheck` allows agents of the host's own
    /// cluster. All requested agents are checked before the first change.
    void UpdateUnicastAgents(const std::vector<Record>& requested, bool skipLocalCheck, Scope scope)
        REQUIRES(theProviderLock);
    /// Removes the agents of all other clusters. Call this when the host no longer uses or serves other clusters.
    /// `wasClient` means that the agents were added while the host was in client mode. Throws SystemError if the kernel
    /// refuses.
    void RemoveUnicastAgents(bool wasClient) REQUIRES(theProviderLock);

private:
    void CheckAreRemote(const std::vector<Record>& agents) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
