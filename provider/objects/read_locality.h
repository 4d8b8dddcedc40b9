// From which sites of a stretched cluster objects can be used.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/directory/kernel_status_codes.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Sites, as this host sees them. They can be combined.
enum Sites : uint8_t { NO_SITE = 0, OWN_SITE = 1, OTHER_SITE = 2, BOTH_SITES = 3 };

/// Where this host is, for the length of one query.
struct HostSite {
    bool isStretched = false;  // its cluster has two sites and a witness, or it is a client of such a one
    bool isClient = false;
    PEXAUUID cluster{};
    PEXAUUID faultDomain{};
    std::map<PEXAUUID, std::optional<PEXAUUID>> affinities{};  // to other clusters, as far as they were asked for

    /// Throws PexaCtlException.
    static HostSite Read(const KelmCtl::Pexa::PexaInfo& kernel);
};

/// In a stretched cluster it remembers the states of the objects that the object-state monitor follows, and looks at
/// those that have changed 5 s later, together. All others are read for each query.
class ReadLocality : public Component {
public:
    ReadLocality(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// The sites from which all these objects can be used, each named by its uuid, "##" and its cluster's. Without a
    /// cluster the host's first is meant. An object that nobody knows anything of is passed over.
    uint8_t GetVmSiteComplianceState(const std::vector<std::string>& objects, HostSite& site);

private:
    /// What is known of an object that the monitor follows.
    struct Followed {
        PEXAUUID cluster{};
        uint64_t change = 0;                 // number of its last one
        std::optional<uint8_t> state{};      // none since then
        std::optional<PEXAUUID> affinity{};  // for which the state was computed
    };

    void RegisterObjectConfigStatusCallback();
    void UnregisterObjectConfigStatusCallback();
    void PexaObjectConfigStatusCallback(const PEXAUUID& object, const PEXAUUID& cluster, bool isFollowed);
    void ReadChangedObjects();

    uint8_t GetObjectSiteComplianceState(const PEXAUUID& object, const PEXAUUID& cluster, HostSite& site);
    uint8_t ComputeSiteComplianceState(const PEXAUUID& object, const PEXAUUID& cluster,
                                       const std::optional<PEXAUUID>& affinity) const;
    /// The fault domain of a cluster that counts as this host's site; zero when both are equally near. Nothing: nobody
    /// has said so for another cluster.
    std::optional<PEXAUUID> GetSiteAffinity(const PEXAUUID& cluster, HostSite& site) const;
    KELM_ReturnStatus ReadSiteComplianceFromConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster,
                                                         const PEXAUUID& affinity, uint8_t& state) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _readChanged{5s};
    Welmo::System::MutexValue _lock;
    bool _isRegistered GUARDED_BY(_lock) = false;
    std::map<PEXAUUID, Followed> _followed GUARDED_BY(_lock);
    uint64_t _lastChange GUARDED_BY(_lock) = 0;
};

}  // namespace Hostsvc
