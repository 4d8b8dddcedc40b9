// This host's place in its clusters, read anew for each question.
#pragma once

#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "types/kor/cluster/configuration.h"

namespace Hostsvc {

/// Operations let the kernel's exceptions pass, unless they say otherwise.
class ClusterQueries : public Component {
public:
    ClusterQueries(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                   const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _logger(logger) {}

    /// An empty uuid means the first cluster; for one that the host isn't in, the status stays as it was. Throws
    /// SystemError when the kernel doesn't answer.
    void QueryHostStatus(Welmo::Ref<Kor::Pexa::Host::ClusterStatus>& status, const std::string& clusterUuid)
        REQUIRES(theProviderLock);
    void GetPexaRuntimeInfo(Welmo::Ref<Kor::Pexa::Host::PexaRuntimeInfo>& info) REQUIRES(theProviderLock);
    /// The data nodes of the first cluster; empty on a host that is none.
    Welmo::Ref<Ardel::DataArray<Kor::Pexa::Host::MembershipInfo>> GetMembershipList() const;

    void GetConfigGeneration(Welmo::Ref<Kor::Cluster::PexaConfigGeneration>& generation,
                             const std::string& clusterUuid);
    void UpdateConfigGeneration(const std::string& saldUuid, std::int64_t number, std::int64_t time,
                                const std::string& clusterUuid);

    bool IsLargeScaleClusterSupport();

private:
    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
