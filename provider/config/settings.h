// The components that keep a part of the host's settings each.
#pragma once

#include "provider/config/datastores.h"
#include "provider/config/feature_settings.h"
#include "provider/config/remote_clusters.h"
#include "provider/config/transit_encryption.h"
#include "provider/config/unicast_peers.h"
#include "provider/snapshots/snapshot_transport.h"

namespace Hostsvc {

struct Settings {
    Welmo::Ref<FeatureSettings> features;
    Welmo::Ref<DatastoreSettings> datastores;
    Welmo::Ref<UnicastPeers> unicastPeers;
    Welmo::Ref<SiteAffinities> siteAffinities;
    Welmo::Ref<TransitEncryption> transitEncryption;
    Welmo::Ref<PexaService::SnapSvcDltTransport> snapshotTransport{};

    /// The clusters that this host uses: their sites, datastores and hosts. A client's own cluster may be among them.
    void UpdateServerClusters(const Kor::Pexa::Host::ConfigInfoEx& requested, bool isClient) const
        REQUIRES(theProviderLock);
    /// What is left of that, and of the clusters that this host served, once it is in none and no client.
    void ForgetOtherClusters() const REQUIRES(theProviderLock);

    /// A client has few of them.
    void UpdateFeatures(const Kor::Pexa::Host::ConfigInfoEx& requested, bool isClient) const;
    void UpdateRemoteTransitEncryption(const Kor::Pexa::Host::ConfigInfoEx& requested) const;
};

}  // namespace Hostsvc
