// Configures the encryption of network traffic between hosts, both within the host's cluster and with other clusters.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/util/component.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// Reads and changes the encryption of network traffic. The update methods throw SystemError if the kernel refuses a
/// change; the changes before it are kept. The other methods throw PexaCtlException on failure.
class TransitEncryption : public Component {
public:
    using Info = Kor::Pexa::Host::DataInTransitEncryptionInfo;

    TransitEncryption(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                      const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Changes the settings for traffic within a cluster that this host belongs to. Fields without a value are left
    /// unchanged.
    void UpdateDataInTransitEncryptionInfo(const std::string& clusterUuid, const Info& info);
    /// Returns the settings for traffic within the host's first cluster. All fields are unset if the host is in no
    /// cluster, or in several clusters with different settings.
    Welmo::Ref<Info> GetDataInTransitEncryptionInfo() const;

    // The next two methods are for traffic with clusters whose storage this host uses, and with clusters that use this
    // host's storage. They fail unless the kernel's feature switch PEXA_Wevra_DIT is on.

    void UpdateRemoteDataInTransitEncryptionInfo(const Info& info);
    Welmo::Ref<Ardel::DataArray<Info>> GetRemoteDataInTransitEncryptionInfos() const;

private:
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
