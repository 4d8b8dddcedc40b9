// Helps the cluster's scheduler to place virtual machines. Determines which hosts are suitable for each machine: those
// in a site where the machine's objects can be used.
#pragma once

#include "platform/object_framework/values.h"
#include "provider/host_state/cluster_status.h"
#include "provider/objects/read_locality.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// The site of each host in a list of hosts, or NO_SITE if the host's site is unknown.
using MemberSites = std::vector<Sites>;

/// Returns the site of each member host, as seen by a client of a stretched cluster. The text "1" in `members` marks
/// the beginning of the second site. If it is missing or comes first, all members are in the same site. `position` is
/// the index of a member in the client's own site.
MemberSites SplitMembersByIndex(const std::vector<std::string>& members, int position);
/// Returns the site of each member host, as stored in the cluster's directory. Hosts in `faultDomain` are in this
/// host's own site.
MemberSites SplitMembersByFaultDomain(const std::vector<std::string>& members, const PEXAUUID& faultDomain);

class BalanceStatistics : public Component {
public:
    using Pairs = Ardel::DataArray<Ardel::KeyAnyValue>;

    BalanceStatistics(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                      const Welmo::Ref<ClusterQueries>& clusterQueries, const Welmo::Ref<ReadLocality>& readLocality,
                      const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _clusterQueries(clusterQueries), _readLocality(readLocality), _logger(logger) {}

    /// Returns for each virtual machine which of the `members` are suitable hosts. `vms` contains the machines' uuids
    /// with their objects, and `sizes` the machines' sizes in bytes, in the same order. Throws InvalidArgument if the
    /// two lists don't match, but ignores additional sizes. `splitPosition` is used only on a client of a stretched
    /// cluster: see SplitMembersByIndex().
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
