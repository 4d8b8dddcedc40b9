// The site that this host prefers in each stretched cluster whose datastore it mounts.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// An update of the server clusters first adds what is new, and at its end removes what is no longer there. Each throws
/// SystemError for what the kernel refuses; the same call again then does the rest.
class SiteAffinities : public Component {
public:
    using ServerClusters = Ardel::DataArray<Kor::Pexa::Host::RemotePexaServerClusterConfig>;

    SiteAffinities(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// A cluster without an affinity keeps the one that it has.
    void AddSiteAffinity(const ServerClusters* clusters);
    /// Of clusters that aren't in the list. Without a list that is all.
    void RemoveSiteAffinity(const ServerClusters* clusters);
    /// The sites' ids serve as their names. Throws PexaCtlException.
    Welmo::Ref<ServerClusters> GetRemoteServerClusterConfigs() const;

private:
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
