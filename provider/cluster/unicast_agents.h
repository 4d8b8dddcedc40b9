// The nodes of other clusters with which this host talks.
#pragma once

#include <vector>

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"

namespace Hostsvc {

// How the kernel lists hosts of other clusters. Of those that this host uses, some are of type 4 too.
constexpr uint32_t kRemoteNode = 3;
constexpr uint32_t kRemoteWitness = 5;
constexpr uint32_t kRemoteMetadataNode = 6;
constexpr uint32_t kClientNode = 8;

constexpr bool IsServerNode(uint32_t type) { return type >= kRemoteNode && type <= kRemoteMetadataNode; }

class UnicastAgents : public Component {
public:
    using Record = HostCtl::Pexa::UnicastAgentRecord;
    /// Whose nodes a list names: of clusters that this host uses, or of those that it serves.
    enum Scope : int { SERVER_CLUSTERS = 3, CLIENT_CLUSTERS = 8 };

    UnicastAgents(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Brings the kernel's agents of this scope in line with the list. Unless the local check is skipped, each must
    /// belong to a cluster other than the host's. Throws SystemError; a wrong cluster or address changes nothing.
    void UpdateUnicastAgents(const std::vector<Record>& requested, bool skipLocalCheck, Scope scope)
        REQUIRES(theProviderLock);
    /// For a host that neither uses nor serves other clusters any more. Throws SystemError.
    void RemoveUnicastAgents() REQUIRES(theProviderLock);

private:
    void CheckAreRemote(const std::vector<Record>& agents) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
