// Applies configuration updates on hosts that aren't clients of another cluster.
#pragma once

#include "provider/cluster/membership.h"
#include "provider/cluster/network.h"
#include "provider/config/settings.h"
#include "provider/config/update_decision.h"
#include "provider/encryption/object_conversion.h"
#include "provider/encryption/update.h"
#include "provider/objects/policy_cache.h"

namespace Hostsvc {

class HostUpdate : public Welmo::ObjectImpl {
public:
    HostUpdate(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<DatastoreRefresh>& datastoreRefresh,
               const Welmo::Ref<EncryptionUpdate>& encryption, const Welmo::Ref<ObjectConversions>& conversions,
               const Welmo::Ref<PexaObjProfCache>& objectProfiles, const Welmo::Ref<Membership>& membership,
               const Welmo::Ref<Network>& network, const Settings& settings,
               const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel),
          _datastoreRefresh(datastoreRefresh),
          _encryption(encryption),
          _conversions(conversions),
          _objectProfiles(objectProfiles),
          _membership(membership),
          _network(network),
          _settings(settings),
          _logger(logger) {}

    /// The requested configuration, the host's role before the update, and the changes that follow from them.
    struct Request {
        const Kor::Pexa::Host::ConfigInfo& config;
        const NicConfigs& nics;
        const CurrentRole& present;
        const UpdateDecision& decision;
        const std::vector<ClusterTarget>& targets;
    };
    /// Applies an update. Releases the provider lock while the host leaves a cluster or changes its encryption keys.
    /// Throws faults and PexaCtlException. After a failure, repeat the same update to complete the remaining changes.
    void Update(const Request& request) REQUIRES(theProviderLock);

private:
    using ConfigInfoEx = Kor::Pexa::Host::ConfigInfoEx;

    void Apply(const Request& request) REQUIRES(theProviderLock);
    /// Returns true if the update starts or ends storage mode. Throws InvalidArgument if the host's architecture
    /// doesn't support that mode.
    bool ChangesStorageMode(const Request& request) const;
    /// Returns the datastores that were mounted before.
    std::vector<HostCtl::Pexa::PexaDatastore> LeaveClusters(const Request& request) REQUIRES(theProviderLock);
    void ForgetClusters(const Request& request) const REQUIRES(theProviderLock);
    void JoinClusters(const Request& request) REQUIRES(theProviderLock);
    /// If the host is about to join a cluster with a storage pool, changes the deduplication and compression of disk
    /// groups. The host can't do that after it has joined, but needs the settings if it returns to disk groups later.
    void UpdateDataEfficiencyBeforeJoining(const Request& request) const REQUIRES(theProviderLock);
    void UpdateDataEfficiency(const ConfigInfoEx& config) const REQUIRES(theProviderLock);
    void UpdatePeers(const ConfigInfoEx& config) const REQUIRES(theProviderLock);
    /// Updates the settings about other clusters, except settings that only data nodes have. UpdatePeers() updates
    /// those.
    void UpdateOtherClusters(const ConfigInfoEx& config) const;
    void UpdateEncryption(const Request& request) REQUIRES(theProviderLock);
    void UpdateTransitEncryption(const Request& request, const ConfigInfoEx& config) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<EncryptionUpdate> _encryption;
    const Welmo::Ref<ObjectConversions> _conversions;
    const Welmo::Ref<PexaObjProfCache> _objectProfiles;
    const Welmo::Ref<Membership> _membership;
    const Welmo::Ref<Network> _network;
    const Settings _settings;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
