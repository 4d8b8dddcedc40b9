// Determines from which sites of a stretched cluster an object can be used. Such a cluster has two sites and a witness.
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

/// The two sites of a stretched cluster, as seen from this host. The values can be combined.
enum Sites : uint8_t { NO_SITE = 0, OWN_SITE = 1, OTHER_SITE = 2, BOTH_SITES = 3 };

/// The location of this host. Created for a single query.
struct HostSite {
    bool isStretched = false;  // the host is in a stretched cluster, or a client of one
    bool isClient = false;
    PEXAUUID cluster{};
    PEXAUUID faultDomain{};
    std::map<PEXAUUID, std::optional<PEXAUUID>> affinities{};  // cached results of GetSiteAffinity()

    /// Reads the location of this host from the kernel. Throws PexaCtlException.
    static HostSite Read(const KelmCtl::Pexa::PexaInfo& kernel);
};

/// Determines the sites from which objects can be used. In a stretched cluster, caches the results for all objects that
/// PexaObjectStateMonitor watches. 5 s after such an object has changed, it is read again, together with other changed
/// objects. All other objects are read during each query.
class ReadLocality : public Component {
public:
    ReadLocality(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    void RefreshLocked() override REQUIRES(theProviderLock);
    void Stop() override;

    /// Returns the sites from which all of these objects can be used. Each text in `objects` is an object's uuid,
    /// optionally followed by "##" and the uuid of the object's cluster. Without a cluster, the object is searched for
    /// in the host's first cluster. Ignores an object if reading its state fails.
    uint8_t GetVmSiteComplianceState(const std::vector<std::string>& objects, HostSite& site);

private:
    /// A cached result for an object that is being watched.
    struct WatchedObject {
        PEXAUUID cluster{};
        uint64_t change = 0;                 // number of the object's last change
        std::optional<uint8_t> state{};      // unset if the object hasn't been read since then
        std::optional<PEXAUUID> affinity{};  // the result of GetSiteAffinity() on which `state` is based
    };

    void RegisterObjectConfigStatusCallback();
    void UnregisterObjectConfigStatusCallback();
    void PexaObjectConfigStatusCallback(const PEXAUUID& object, const PEXAUUID& cluster, bool isSubscribed);
    void ReadChangedObjects();

    uint8_t GetObjectSiteComplianceState(const PEXAUUID& object, const PEXAUUID& cluster, HostSite& site);
    uint8_t ComputeSiteComplianceState(const PEXAUUID& object, const PEXAUUID& cluster,
                                       const std::optional<PEXAUUID>& affinity) const;
    /// Returns the fault domain that represents this host's site in the given cluster. A zero uuid means that neither
    /// site is closer to the host. If the cluster isn't the host's own and no site is configured for it, returns a zero
    /// uuid on a client, and no value on other hosts.
    std::optional<PEXAUUID> GetSiteAffinity(const PEXAUUID& cluster, HostSite& site) const;
    KELM_ReturnStatus ReadSiteComplianceFromConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster,
                                                         const PEXAUUID& affinity, uint8_t& state) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _readChanged{5s};
    Welmo::System::MutexValue _lock;
    bool _isRegistered GUARDED_BY(_lock) = false;
    std::map<PEXAUUID, WatchedObject> _watched GUARDED_BY(_lock);
    uint64_t _lastChange GUARDED_BY(_lock) = 0;
};

}  // namespace Hostsvc
