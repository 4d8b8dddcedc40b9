#pragma once

#include <exception>
#include <string>

#include "platform/kernel_control/pexa_info.h"

namespace Hostsvc {

/// Remembers the cluster to which this host belonged when a request arrived. Data that the request moves must stay in
/// this cluster. Create this object when the request arrives, because the request may have to wait for hours before it
/// runs.
class RequestCluster {
public:
    /// Throws no exceptions. If the cluster can't be read, FindObstacle() throws the exception later, so that the
    /// request's task can report it.
    RequestCluster();

    /// Returns the reason if data can't be moved any more, because the host has left the remembered cluster. Otherwise
    /// returns an empty string. This includes hosts that were in no cluster when the request arrived, because they have
    /// no other hosts for their data anyway. Throws PexaCtlException if the kernel can't tell the cluster.
    std::string FindObstacle() const;

private:
    Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    std::string _uuid;
    std::exception_ptr _failure;
};

}  // namespace Hostsvc
