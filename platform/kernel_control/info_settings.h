// The host's settings. Except for the metrics the storage kernel keeps them as they were set, also over a restart.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace HostCtl::Pexa {

/// Where the host's metrics may be sent. The token is a secret.
class PexaMetricsConfig {
public:
    PexaMetricsConfig(std::string token, std::string text, int32_t number);

    /// Made from the token, and tells nothing of it. Another after a restart.
    const std::string& GetInstanceId() const { return _instanceId; }
    const std::string& GetAuthToken() const { return _token; }
    bool operator==(const PexaMetricsConfig&) const = default;

private:
    std::string _instanceId;
    std::string _token;
    std::string _text;
    int32_t _number;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa {

/// By the server cluster's uuid: the name and the id of the site that this host prefers there.
using SiteAffinityMap = std::map<std::string, std::pair<std::string, std::string>>;

/// All operations throw PexaCtlException.
class PexaInfoSettings {
public:
#define SETTING(name, member, type, standard) \
    type Get##name() const;                   \
    void Set##name(type value) const;
#include "platform/kernel_control/settings.def"
#undef SETTING
    int32_t GetCurrentResyncBandwidth() const;

    /// "Mode_None" or "Mode_Storage"; clients of other clusters join them.
    void SetMode(const std::string& mode) const;
    /// Throws when disks that are claimed don't fit the architecture that the host is to have: 1 disk groups, 2 Krenn.
    void ValidateChange(bool needPersonalityChange, uint8_t personality, bool needLeave, bool needEnable) const;

    // Kept in memory only: a restart forgets them.

    std::vector<HostCtl::Pexa::PexaMetricsConfig> GetMetricsConfigs() const;
    /// Adds it, or replaces the one with its instance id.
    void SetMetricsConfig(const HostCtl::Pexa::PexaMetricsConfig& config) const;
    void DeleteMetricsConfig(const std::string& instanceId) const;

    // The preferred sites, as the kernel uses them, and the map in which they are stored. A third place, Telvi, is
    // reached through PexaUtil.

    /// Empty for none.
    std::string GetAffinitizedSite(const std::string& clusterUuid) const;
    void SetAffinitizedSite(const std::string& clusterUuid, const std::string& siteId) const;
    void RemoveAffinitizedSites(const std::vector<std::string>& clusterUuids) const;

    void GetStoredSiteAffinities(SiteAffinityMap& affinities) const;
    /// Adds or replaces these; others stay.
    void StoreSiteAffinities(const SiteAffinityMap& affinities) const;
    void RemoveStoredSiteAffinities(const std::vector<std::string>& clusterUuids) const;
};

class PexaInfoSettingStore {
public:
    /// Forgets what is stored of clusters that this host serves, except these. Throws PexaCtlException.
    void RemoveClientClustersFromSettingStore(const std::set<std::string>& remaining) const;
};

// These throw PexaCtlException too.
namespace PexaUtil {

bool IsSnapServiceConfiguredTelvi();
void SetClientHostAffinitizedSiteToTelvi(const std::string& clusterUuid, const std::string& siteId);
void RemoveClientHostAffinitizedSiteInfoFromTelvi(const std::string& clusterUuid);
void GetServerClusterUuidsFromTelvi(std::vector<std::string>& clusterUuids);

}  // namespace PexaUtil

}  // namespace KelmCtl::Pexa
