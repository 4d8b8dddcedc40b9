// The components that manage this host's settings, and the operations that involve several of them.
#pragma once

#include "provider/config/datastores.h"
#include "provider/config/feature_settings.h"
#include "provider/config/site_affinities.h"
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

    /// Updates the settings for the clusters whose storage this host uses: the preferred site in each cluster, the
    /// mounted datastores, and the addresses of the clusters' hosts. `isClient` means that this host is in client mode.
    /// In that case, the addresses may belong to the cluster that it joined as a client.
    void UpdateServerClusters(const Kor::Pexa::Host::ConfigInfoEx& requested, bool isClient) const
        REQUIRES(theProviderLock);
    /// Deletes the settings for all clusters that this host used or served. Call this when the host has left its last
    /// cluster, or has left client mode. `wasClient` means that it has left client mode.
    void ForgetOtherClusters(bool wasClient) const REQUIRES(theProviderLock);

    /// Updates the settings of the storage features. If `isClient` is true, ignores those that a host in client mode
    /// doesn't have.
    void UpdateFeatures(const Kor::Pexa::Host::ConfigInfoEx& requested, bool isClient) const;
    void UpdateRemoteTransitEncryption(const Kor::Pexa::Host::ConfigInfoEx& requested) const;
};

}  // namespace Hostsvc
