/*
 * Distributes a requested configuration over the components that own the settings, and clears what
 * belongs to other clusters when the host leaves. Parts that the request leaves unset are mostly
 * skipped, and switches of the kernel and client mode decide about others. An exception from a
 * component ends the operation, and the steps before it stay done.
 */
#include "provider/config/settings.h"

#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/switches.h"
#include "types/kor/pexa/snapshots.h"

namespace Hostsvc {

using Kor::Pexa::Host::ConfigInfoEx;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

// If cluster A is replaced by cluster B, the site for B is set before B's datastore is mounted,
// and the site for A goes only after A's datastore has been unmounted.
void Settings::UpdateServerClusters(const ConfigInfoEx& requested, bool isClient) const {
    const SiteAffinities::ServerClusters* clusters = requested.serverClusterConfigs.Get();
    siteAffinities->AddSiteAffinity(clusters);
    if (requested.datastoreInfo) datastores->UpdateDatastoreConfig(*requested.datastoreInfo);
    if (requested.unicastConfig) unicastPeers->UpdateServerClusterUnicastConfig(*requested.unicastConfig, isClient);
    // API calls don't transmit empty lists. If the list of clusters is missing but the request contains datastores,
    // treat the list as empty, and delete all preferred sites.
    if (clusters != nullptr || (requested.datastoreInfo && !isClient)) siteAffinities->RemoveSiteAffinity(clusters);
}

void Settings::ForgetOtherClusters(bool wasClient) const {
    unicastPeers->ForgetClusters(wasClient);
    siteAffinities->RemoveSiteAffinity(nullptr);
    if (!PexaUtil::IsPexaWevraDITVornelEnabled()) return;
    const auto known = transitEncryption->GetRemoteDataInTransitEncryptionInfos();
    for (TransitEncryption::Info* info : *known) {
        // The entry that was read is reused because it still names its cluster, and an update
        // without a cluster id is rejected.
        info->enabled = false;
        info->transitionState.Unset();
        info->rekeyInterval = 0;
        transitEncryption->UpdateRemoteDataInTransitEncryptionInfo(*info);
    }
}

void Settings::UpdateFeatures(const ConfigInfoEx& requested, bool isClient) const {
    if (!isClient) {
        features->UpdateExtendedConfig(requested.extendedConfig.Get(), requested.internalExtendedConfig.Get());
        if (requested.rdmaConfig) features->UpdateRdmaConfig(requested.rdmaConfig->rdmaEnabled);
    }
    if (requested.unmapConfig) features->UpdateUnmapConfig(*requested.unmapConfig);
    if (requested.resyncIopsLimitInfo && !isClient && PexaUtil::IsPexaFeatureEnabled(PexaUtil::FEATURE_RESYNC_LIMIT)) {
        features->UpdateResyncIopsLimitConfig(requested.resyncIopsLimitInfo->resyncIops);
    }
    if (requested.snapServiceConfig && PexaUtil::IsPexaSnapServiceVornelEnabled()) {
        features->UpdateSnapServiceConfig(requested.snapServiceConfig->enabled);
        // This runs after the kernel has accepted the service. It needs `snapshotTransport`, which
        // is null by default in this struct.
        if (requested.snapServiceConfig->enabled) snapshotTransport->Create();
    }
    if (requested.deconvergedNetConfig && PexaUtil::IsPexaDedicatedNicVornelEnabled()) {
        const bool isEnabled = requested.deconvergedNetConfig->enabled;
        // A client may turn the separate network off, but a request to turn it on is ignored.
        if (!isEnabled || !isClient) features->UpdateDeconvergedNetConfig(isEnabled);
    }
    if (requested.metricsConfig && !isClient && PexaUtil::IsPexaFeatureEnabled(PexaUtil::FEATURE_METRICS)) {
        features->UpdateMetricsConfig(*requested.metricsConfig);
    }
}

void Settings::UpdateRemoteTransitEncryption(const ConfigInfoEx& requested) const {
    if (!requested.remoteDITInfos || !PexaUtil::IsPexaWevraDITVornelEnabled()) return;
    for (const TransitEncryption::Info* info : *requested.remoteDITInfos) {
        transitEncryption->UpdateRemoteDataInTransitEncryptionInfo(*info);
    }
}

}  // namespace Hostsvc
