#pragma once

#include <exception>
#include <string>

#include "platform/kernel_control/pexa_info.h"

namespace Hostsvc {

/// The cluster that the host is in while this is made: there the data goes that a request moves. Made when the request
/// comes, because its turn may come hours later.
class RequestCluster {
public:
    /// A failure to read it is kept for whoever asks: it belongs to the request's task.
    RequestCluster();

    /// Why data can't be moved any more: the host has left that cluster. Empty while it can, and when it was in none:
    /// then there was nowhere to move data to from the beginning. Throws PexaCtlException.
    std::string FindObstacle() const;

private:
    Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    std::string _uuid;
    std::exception_ptr _failure;
};

}  // namespace Hostsvc
