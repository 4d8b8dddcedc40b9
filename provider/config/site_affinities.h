// Manages which site this host prefers in each cluster whose storage it uses. Only clusters that extend over several
// sites have such a setting.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// Stores the preferred sites. An update calls AddSiteAffinity() first, and RemoveSiteAffinity() last. Both throw
/// SystemError if the kernel refuses a change. To complete the remaining changes, repeat the same call.
class SiteAffinities : public Component {
public:
    using ServerClusters = Ardel::DataArray<Kor::Pexa::Host::RemotePexaServerClusterConfig>;

    SiteAffinities(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Saves the preferred sites that `clusters` contains. A cluster without a site in this list keeps its current one.
    /// Does nothing if `clusters` is null.
    void AddSiteAffinity(const ServerClusters* clusters);
    /// Deletes the preferred sites of all clusters that aren't in `clusters`. If `clusters` is null, deletes all
    /// preferred sites.
    void RemoveSiteAffinity(const ServerClusters* clusters);
    /// Returns each server cluster with its preferred site. The site's `name` contains its id. Throws PexaCtlException
    /// on failure.
    Welmo::Ref<ServerClusters> GetRemoteServerClusterConfigs() const;

private:
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
