#pragma once

#include <string>

namespace KelmCtl::Pexa::PexaUtil {

/// What the cluster's nodes prove themselves with. The flag has no effect. Throws PexaCtlException.
std::string FetchPexaSharedSecret(bool flag);

}  // namespace KelmCtl::Pexa::PexaUtil
