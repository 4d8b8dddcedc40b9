#pragma once

#include <string>

namespace KelmCtl::Pexa {

struct PexaUtilDataEfficiency {
    /// Throws PexaCtlException.
    static void CreateDedupStore(const std::string& clusterUuid, const std::string& dedupStoreUuid);
};

}  // namespace KelmCtl::Pexa
