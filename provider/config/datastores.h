// Which datastores this host mounts beside its own.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/host_state/datastore_refresh.h"
#include "types/kor/pexa/cluster_configuration.h"

namespace Hostsvc {

class DatastoreSettings : public Component {
public:
    DatastoreSettings(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                      const Welmo::Ref<DatastoreRefresh>& refresh, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _state(state), _refresh(refresh), _logger(logger) {}

    /// Mounts what the list names and nothing else but the default datastores; the uuid says which is which. The host
    /// agent hears of a change. Throws SystemError for what the kernel refuses; what was changed before stays.
    void UpdateDatastoreConfig(Kor::Pexa::DatastoreConfig& config) REQUIRES(theProviderLock);
    /// What is mounted. Throws PexaCtlException.
    Welmo::Ref<Kor::Pexa::DatastoreConfig> GetDatastoreConfig() const;

private:
    /// True: something had to be changed.
    bool MountOnly(const std::vector<HostCtl::Pexa::PexaDatastore>& wanted) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DatastoreRefresh> _refresh;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
