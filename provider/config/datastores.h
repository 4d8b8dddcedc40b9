// Manages which datastores this host mounts in addition to its default datastores.
#pragma once

#include <functional>

#include "platform/kernel_control/pexa_info.h"
#include "provider/host_state/datastore_refresh.h"
#include "types/kor/pexa/cluster_configuration.h"

namespace Hostsvc {

class DatastoreSettings : public Component {
public:
    DatastoreSettings(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                      const Welmo::Ref<DatastoreRefresh>& refresh, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _state(state), _refresh(refresh), _logger(logger) {}

    /// Mounts the datastores in `config`, and unmounts all others except the default ones. If a datastore with the same
    /// uuid is already mounted under another name, renames it. Notifies the host agent of the changes. Throws
    /// SystemError if the kernel refuses a change. In that case, the changes before it are kept, but the host agent
    /// isn't notified of them.
    void UpdateDatastoreConfig(Kor::Pexa::DatastoreConfig& config) REQUIRES(theProviderLock);
    /// Unmounts all datastores except the default ones, and then calls `leave`, which lets the host leave its clusters
    /// or client mode. Returns the datastores that were mounted before. If one of these steps fails, mounts them again,
    /// because the host still needs them, and passes on the exception.
    std::vector<HostCtl::Pexa::PexaDatastore> UnmountAndLeave(const std::function<void()>& leave)
        REQUIRES(theProviderLock);
    /// Mounts those of `datastores` that aren't mounted anymore, except the default ones. Does nothing if the host is
    /// neither in a cluster nor in client mode. Failures are logged.
    void MountAgain(const std::vector<HostCtl::Pexa::PexaDatastore>& datastores) const;
    /// Returns the mounted datastores. Throws PexaCtlException on failure.
    Welmo::Ref<Kor::Pexa::DatastoreConfig> GetDatastoreConfig() const;

private:
    /// Returns true if anything was changed.
    bool MountOnly(const std::vector<HostCtl::Pexa::PexaDatastore>& wanted) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<DatastoreRefresh> _refresh;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
