// Encryption of the traffic between hosts, within the own cluster and with others.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// Changes throw SystemError for what the kernel refuses; what was set before stays. Reading throws PexaCtlException.
class TransitEncryption : public Component {
public:
    using Info = Kor::Pexa::Host::DataInTransitEncryptionInfo;

    TransitEncryption(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                      const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Of a cluster that this host is in. What is unset stays.
    void UpdateDataInTransitEncryptionInfo(const std::string& clusterUuid, const Info& info);
    /// Of the first cluster; nothing is set without one.
    Welmo::Ref<Info> GetDataInTransitEncryptionInfo() const;

    // With a cluster that this host uses, or that it serves. Only while the kernel's switch for it is on.

    void UpdateRemoteDataInTransitEncryptionInfo(const Info& info);
    Welmo::Ref<Ardel::DataArray<Info>> GetRemoteDataInTransitEncryptionInfos() const;

private:
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
