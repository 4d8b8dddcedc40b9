// From which sites of a stretched cluster objects can be used.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/util/component.h"
#include "types/directory/kernel_status_codes.h"

namespace Hostsvc {

/// Sites, as this host sees them. They can be combined.
enum Sites : uint8_t { NO_SITE = 0, OWN_SITE = 1, OTHER_SITE = 2, BOTH_SITES = 3 };

/// Where this host is.
struct HostSite {
    bool isStretched = false;  // its cluster has two sites and a witness, or it is a client of such a one
    bool isClient = false;
    PEXAUUID cluster{};
    PEXAUUID faultDomain{};

    /// Throws PexaCtlException.
    static HostSite Read(const KelmCtl::Pexa::PexaInfo& kernel);
    bool operator==(const HostSite&) const = default;
};

class ReadLocality : public Component {
public:
    ReadLocality(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// The sites from which all these objects can be used, each named by its uuid, "##" and its cluster's. Without a
    /// cluster the host's first is meant. An object that nobody knows anything of is passed over.
    uint8_t GetVmSiteComplianceState(const std::vector<std::string>& objects, const HostSite& site) const;

private:
    uint8_t GetObjectSiteComplianceState(const std::string& object, const std::string& cluster,
                                         const HostSite& site) const;
    /// The fault domain of a cluster that counts as this host's site; zero when both are equally near. Nothing: nobody
    /// has said so for another cluster.
    std::optional<PEXAUUID> GetSiteAffinity(const PEXAUUID& cluster, const HostSite& site) const;
    KELM_ReturnStatus ReadSiteComplianceFromConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster,
                                                         const PEXAUUID& affinity, uint8_t& state) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
