#pragma once

#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "types/kor/cluster/configuration.h"

namespace Hostsvc {

/// Reads this host's status in its clusters, and reads and sets the version of a cluster's configuration. Nothing is
/// cached. Unless a comment says otherwise, the functions pass on the exceptions of the kernel.
class ClusterQueries : public Component {
public:
    ClusterQueries(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                   const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _logger(logger) {}

    /// Reads this host's status in the given cluster. An empty `clusterUuid` means the host's first cluster. Leaves
    /// `status` unchanged if the host isn't in that cluster. Throws SystemError if the kernel can't report the status.
    void QueryHostStatus(Welmo::Ref<Kor::Pexa::Host::ClusterStatus>& status, const std::string& clusterUuid)
        REQUIRES(theProviderLock);
    void GetPexaRuntimeInfo(Welmo::Ref<Kor::Pexa::Host::PexaRuntimeInfo>& info) REQUIRES(theProviderLock);
    /// Returns the data nodes of the host's first cluster. The list is empty if this host itself isn't a data node.
    Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::MembershipInfo>> GetMembershipList() const;

    /// These two functions read and set the version (generation) of a cluster's configuration, which the central
    /// management server assigns. Don't hold the provider lock during these calls.
    void GetConfigGeneration(Welmo::Ref<Kor::Cluster::PexaConfigGeneration>& generation,
                             const std::string& clusterUuid);
    void UpdateConfigGeneration(const std::string& saldUuid, std::int64_t number, std::int64_t time,
                                const std::string& clusterUuid);

    /// Don't hold the provider lock during this call.
    bool IsLargeScaleClusterSupport();

private:
    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
