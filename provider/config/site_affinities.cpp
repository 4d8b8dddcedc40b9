#include "provider/config/site_affinities.h"

#include <set>

#include "provider/config/kernel_change.h"

namespace Hostsvc {

using KelmCtl::Pexa::SiteAffinityMap;
using Kor::Pexa::Host::RemotePexaServerClusterConfig;
using Kor::Pexa::Host::SiteAffinityInfo;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

void SiteAffinities::AddSiteAffinity(const ServerClusters* clusters) {
    if (clusters == nullptr) return;
    SiteAffinityMap wanted;
    for (const RemotePexaServerClusterConfig* cluster : *clusters) {
        const Ref<SiteAffinityInfo>& site = cluster->siteAffinity;
        if (site) wanted[cluster->clusterUuid] = {site->name, site->siteId.GetValueOr("")};
    }
    ChangeKernel(*_logger, "Error updating site affinity to TELVI and settingstore due to exception: %1", [&] {
        SiteAffinityMap stored;
        _kernel->GetStoredSiteAffinities(stored);
        SiteAffinityMap changed;
        for (const auto& [cluster, site] : wanted) {
            const auto& [name, givenId] = site;
            const auto known = stored.find(cluster);
            const bool isKnown = known != stored.end() && known->second.first == name && !known->second.second.empty();
            // GetRemoteServerClusterConfigs() returns the site's id as its name, and no id. So if a client sends this
            // configuration back, the name is the id.
            const std::string& siteId = !givenId.empty() ? givenId : isKnown ? known->second.second : name;
            if (known != stored.end() && known->second.second == siteId) continue;
            _logger->Log(Welmo::LEVEL_INFO, "Adding site affinity for cluster: %1", cluster);
            // Delete the stored site first, and store the new one last. If a step in between fails, the next attempt
            // finds no stored site, and repeats all steps.
            if (known != stored.end()) _kernel->RemoveStoredSiteAffinities({cluster});
            PexaUtil::SetClientHostAffinitizedSiteToTelvi(cluster, siteId);
            _kernel->SetAffinitizedSite(cluster, siteId);
            changed[cluster] = {name, siteId};
        }
        if (!changed.empty()) _kernel->StoreSiteAffinities(changed);
    });
}

void SiteAffinities::RemoveSiteAffinity(const ServerClusters* clusters) {
    std::set<std::string> wanted;
    if (clusters != nullptr) {
        for (const RemotePexaServerClusterConfig* cluster : *clusters) wanted.insert(cluster->clusterUuid);
    }
    ChangeKernel(*_logger, "Error removing site affinity from TELVI and settingstore due to exception: %1", [&] {
        std::vector<std::string> removed;
        PexaUtil::GetServerClusterUuidsFromTelvi(removed);
        std::erase_if(removed, [&](const std::string& cluster) { return wanted.contains(cluster); });
        if (removed.empty()) return;
        _kernel->RemoveStoredSiteAffinities(removed);
        _kernel->RemoveAffinitizedSites(removed);
        // The list of clusters is read from Telvi, the kernel's tree of states. So delete the sites there last: if an
        // earlier step fails, the next attempt still finds the clusters.
        for (const std::string& cluster : removed) {
            _logger->Log(Welmo::LEVEL_INFO, "Removing site affinity for cluster: %1", cluster);
            PexaUtil::RemoveClientHostAffinitizedSiteInfoFromTelvi(cluster);
        }
    });
}

Ref<SiteAffinities::ServerClusters> SiteAffinities::GetRemoteServerClusterConfigs() const {
    std::vector<std::string> known;
    PexaUtil::GetServerClusterUuidsFromTelvi(known);
    const Ref<ServerClusters> clusters(new ServerClusters);
    for (const std::string& uuid : known) {
        const Ref<RemotePexaServerClusterConfig> cluster(new RemotePexaServerClusterConfig);
        cluster->clusterUuid = uuid;
        cluster->siteAffinity = new SiteAffinityInfo;
        cluster->siteAffinity->name = _kernel->GetAffinitizedSite(uuid);
        clusters->push_back(cluster);
    }
    return clusters;
}

}  // namespace Hostsvc
