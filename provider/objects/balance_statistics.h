// Tells whoever places virtual machines which hosts suit each of them.
#pragma once

#include "platform/object_framework/values.h"
#include "provider/host_state/cluster_status.h"
#include "provider/objects/read_locality.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// For each of a list of hosts the site that it is in, or NO_SITE.
using MemberSites = std::vector<Sites>;

/// For a client of the cluster, whose list has the text "1" where the second site begins. The position is one in the
/// client's own site.
MemberSites SplitMembersByIndex(const std::vector<std::string>& members, int position);
/// By what the cluster's directory says of the hosts.
MemberSites SplitMembersByFaultDomain(const std::vector<std::string>& members, const PEXAUUID& faultDomain);

class BalanceStatistics : public Component {
public:
    using Pairs = Ardel::DataArray<Ardel::KeyAnyValue>;

    BalanceStatistics(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                      const Welmo::Ref<ClusterQueries>& clusterQueries, const Welmo::Ref<ReadLocality>& readLocality,
                      const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _clusterQueries(clusterQueries), _readLocality(readLocality), _logger(logger) {}

    /// `vms` has the objects of each machine by its uuid, `sizes` in the same order its bytes. Lists that don't fit
    /// together are refused as InvalidArgument; sizes beyond the last machine don't count.
    Welmo::Ref<Kor::Pexa::Host::BlncStats> QueryPexaBlncStats(const std::vector<std::string>& members, const Pairs& vms,
                                                              const Pairs& sizes, int splitPosition) const;

private:
    MemberSites SelectMembers(const std::vector<std::string>& members, int splitPosition, const HostSite& site) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<ClusterQueries> _clusterQueries;
    const Welmo::Ref<ReadLocality> _readLocality;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
