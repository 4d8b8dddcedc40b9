#pragma once

#include <string>

namespace KelmCtl::Pexa::PexaUtil {

/// Returns the shared secret with which the cluster's nodes authenticate each other. The flag has no effect. Throws
/// PexaCtlException on failure.
std::string FetchPexaSharedSecret(bool flag);

}  // namespace KelmCtl::Pexa::PexaUtil
