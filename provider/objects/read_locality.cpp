#include "provider/objects/read_locality.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

HostSite HostSite::Read(const KelmCtl::Pexa::PexaInfo& kernel) {
    HostSite site;
    site.isClient = PexaUtil::IsPexaScClientEnabled() && kernel.IsStretchedClient();
    site.isStretched = site.isClient || PexaUtil::IsInStretchedClusterModeTelvi();
    PexaUuidFromText(kernel.GetInfoCluster().GetFirstClusterUuid(), site.cluster);
    PexaUuidFromText(kernel.GetInfoFaultDomain().GetFaultDomainId(), site.faultDomain);
    return site;
}

uint8_t ReadLocality::GetVmSiteComplianceState(const std::vector<std::string>& objects, const HostSite& site) const {
    uint8_t state = BOTH_SITES;
    for (const std::string& text : objects) {
        const size_t end = text.find("##");
        const std::string object = text.substr(0, end);
        try {
            state &= GetObjectSiteComplianceState(object, end != std::string::npos ? text.substr(end + 2) : "", site);
        } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to get read locality stats for object %1: %2", object, e);
        }
        if (state == NO_SITE) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "VM object %1 is inaccesible by both sites", object);
            break;
        }
    }
    return state;
}

uint8_t ReadLocality::GetObjectSiteComplianceState(const std::string& object, const std::string& cluster,
                                                   const HostSite& site) const {
    const PEXAUUID uuid = PexaUtil::StringToPexaUuid(object);
    const PEXAUUID clusterUuid = cluster.empty() ? site.cluster : PexaUtil::StringToPexaUuid(cluster);
    uint8_t state = NO_SITE;
    const std::optional<PEXAUUID> affinity = GetSiteAffinity(clusterUuid, site);
    if (!affinity) {
        _logger->Log(Welmo::LEVEL_WARNING, "The site affinity for remote object : %1 is null.", object);
    }
    if (!affinity || ReadSiteComplianceFromConfigStatus(uuid, clusterUuid, *affinity, state) != KELM_OK) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to get siteComplianceState from CONFIG_STATUS for object %1",
                     object);
        PexaUtil::ComputeObjectActiveReadLocality(object, state);
    }
    return state & BOTH_SITES;
}

std::optional<PEXAUUID> ReadLocality::GetSiteAffinity(const PEXAUUID& cluster, const HostSite& site) const {
    if (!site.isClient && cluster == site.cluster) return site.faultDomain;
    const std::string affinity = _kernel->GetAffinitizedSite(PexaUuidToText(cluster));
    if (affinity.empty() && !site.isClient) return std::nullopt;
    PEXAUUID faultDomain{};
    PexaUuidFromText(affinity, faultDomain);
    return faultDomain;
}

KELM_ReturnStatus ReadLocality::ReadSiteComplianceFromConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster,
                                                                   const PEXAUUID& affinity, uint8_t& state) const {
    constexpr uint32_t kServing = 0x1 | 0x2;
    constexpr uint32_t kLastWithoutLocality = 18;  // object version
    const PexaQuilmUtil::QuilmUtil directory;
    QuilmFullEntry entry;
    if (const KELM_ReturnStatus status = FindConfigStatus(object, cluster, entry)) return status;
    state = NO_SITE;
    if (!entry->IsHealthy()) {
        _logger->Log(Welmo::LEVEL_WARNING, "Unhealthy CONFIG_STATUS entry for object: %1.", PexaUuidToText(object));
        return KELM_OK;
    }
    QuilmPayload<PexaConfigurationPolicyState> record;
    if (const KELM_ReturnStatus status = record.Read(*entry)) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to unmarshal PexaConfigurationPolicyState with error: %1",
                     KelmStatusToString(status));
        return status;
    }
    if (record->objectVersion <= kLastWithoutLocality) return KELM_NOT_FOUND;
    if ((record->state & kServing) != kServing) return KELM_OK;
    if (record->readLocalityFdId.IsZero() || affinity.IsZero()) {
        state = BOTH_SITES;
    } else {
        state = record->readLocalityFdId == affinity ? OWN_SITE : OTHER_SITE;
    }
    return KELM_OK;
}

}  // namespace Hostsvc
