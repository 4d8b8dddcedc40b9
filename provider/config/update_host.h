// The part of a configuration update that concerns a host with storage of its own, or without any.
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

    /// What is asked for, and what that means for the host's part in its clusters.
    struct Request {
        const Kor::Pexa::Host::ConfigInfo& config;
        const NicConfigs& nics;
        const PresentRole& present;
        const UpdateDecision& decision;
        const std::vector<ClusterTarget>& targets;
    };
    /// Gives the provider lock back while the host leaves a cluster. Throws faults and PexaCtlException; the same
    /// update again then does the rest.
    void Update(const Request& request) REQUIRES(theProviderLock);

private:
    using ConfigInfoEx = Kor::Pexa::Host::ConfigInfoEx;

    void Apply(const Request& request) REQUIRES(theProviderLock);
    void UpdateMode(const Request& request) const;
    void LeaveClusters(const Request& request) REQUIRES(theProviderLock);
    void ForgetClusters(const Request& request) const REQUIRES(theProviderLock);
    void JoinClusters(const Request& request) REQUIRES(theProviderLock);
    void UpdateDataEfficiency(const ConfigInfoEx& config) const REQUIRES(theProviderLock);
    void UpdatePeers(const ConfigInfoEx& config) const REQUIRES(theProviderLock);
    /// What is kept of them on any host.
    void UpdateOtherClusters(const ConfigInfoEx& config) const;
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
