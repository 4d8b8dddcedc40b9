// The host's settings that the storage kernel stores. All of them survive a restart, except the settings for metrics.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace HostCtl::Pexa {

/// A profile for sending the host's metrics. Its authentication token is secret.
class PexaMetricsConfig {
public:
    PexaMetricsConfig(std::string token, std::string text, int32_t number);

    /// Returns an id that was calculated from the token, but doesn't reveal it. The id is different after a restart.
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

/// The sites that this host prefers in other clusters. Maps the uuid of a server cluster to the site's name and id.
using SiteAffinityMap = std::map<std::string, std::pair<std::string, std::string>>;

/// Reads and changes the host's settings. All methods throw PexaCtlException on failure.
class PexaInfoSettings {
public:
#define SETTING(name, member, type, defaultValue) \
    type Get##name() const;                       \
    void Set##name(type value) const;
#include "platform/kernel_control/settings.def"
#undef SETTING
    int32_t GetCurrentResyncBandwidth() const;

    /// Sets the host's mode to "Mode_None" or "Mode_Storage". The third mode, "Mode_Compute", is set when the host
    /// joins a cluster as a client.
    void SetMode(const std::string& mode) const;
    /// Checks whether the host can change its architecture to `personality`: 1 for disk groups, 2 for a storage pool
    /// (Krenn). Throws if disks are in use that don't fit this architecture.
    void ValidateChange(bool needPersonalityChange, uint8_t personality, bool needLeave, bool needEnable) const;

    // The settings for metrics are kept only in memory, and are lost when the process restarts.

    std::vector<HostCtl::Pexa::PexaMetricsConfig> GetMetricsConfigs() const;
    /// Adds the settings, or replaces those with the same instance id.
    void SetMetricsConfig(const HostCtl::Pexa::PexaMetricsConfig& config) const;
    void DeleteMetricsConfig(const std::string& instanceId) const;

    // The preferred sites are kept in three places:
    // - in the kernel, which uses them (the next three functions)
    // - in the stored settings (the three functions after those)
    // - in Telvi, the kernel's tree of statistics and states (functions in PexaUtil)

    /// Returns the id of the site that the host prefers in this cluster, or an empty string if there is none.
    std::string GetAffinitizedSite(const std::string& clusterUuid) const;
    void SetAffinitizedSite(const std::string& clusterUuid, const std::string& siteId) const;
    void RemoveAffinitizedSites(const std::vector<std::string>& clusterUuids) const;

    void GetStoredSiteAffinities(SiteAffinityMap& affinities) const;
    /// Adds or replaces these entries, and leaves the others unchanged.
    void StoreSiteAffinities(const SiteAffinityMap& affinities) const;
    void RemoveStoredSiteAffinities(const std::vector<std::string>& clusterUuids) const;
};

class PexaInfoSettingStore {
public:
    /// Deletes the stored settings of the clusters that this host serves, except those in `remaining`. Throws
    /// PexaCtlException on failure.
    void RemoveClientClustersFromSettingStore(const std::set<std::string>& remaining) const;
};

// All functions in this namespace throw PexaCtlException on failure.
namespace PexaUtil {

bool IsSnapServiceConfiguredTelvi();
void SetClientHostAffinitizedSiteToTelvi(const std::string& clusterUuid, const std::string& siteId);
void RemoveClientHostAffinitizedSiteInfoFromTelvi(const std::string& clusterUuid);
void GetServerClusterUuidsFromTelvi(std::vector<std::string>& clusterUuids);

}  // namespace PexaUtil

}  // namespace KelmCtl::Pexa
