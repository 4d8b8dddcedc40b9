/*
 * Works out from which of two sites objects can be used, as a bit mask that is combined over a
 * list of objects with AND. A query takes an object's state from _watched if it is still valid
 * there. Otherwise it reads the object's CONFIG_STATUS entry or, if that gives no answer, asks
 * PexaUtil. The monitor's callback enters changed objects in _watched without a state, and delayed
 * work then fills in the states through the same path as a query. _lock is released while objects
 * are read, so change numbers show whether a result is still current.
 */
#include "provider/objects/read_locality.h"

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/monitors/object_states.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Welmo::Ref;
using Welmo::System::ScopedLock;

HostSite HostSite::Read(const KelmCtl::Pexa::PexaInfo& kernel) {
    HostSite site;
    site.isClient = PexaUtil::IsPexaScClientEnabled() && kernel.IsStretchedClient();
    site.isStretched = site.isClient || PexaUtil::IsInStretchedClusterModeTelvi();
    PexaUuidFromText(GetOwnClusterUuid(kernel.GetInfoCluster()), site.cluster);
    // Matters only if the host isn't a client, because GetSiteAffinity() asks the kernel for a
    // client's site instead.
    PexaUuidFromText(kernel.GetInfoFaultDomain().GetFaultDomainId(), site.faultDomain);
    return site;
}

// Can be called repeatedly, because registering and unregistering do nothing if _isRegistered
// already has the right value. While the callback isn't registered, _watched stays empty and each
// query reads its objects.
void ReadLocality::RefreshLocked() {
    if (HostSite::Read(*_kernel).isStretched) {
        RegisterObjectConfigStatusCallback();
    } else {
        UnregisterObjectConfigStatusCallback();
    }
}

void ReadLocality::Stop() {
    _readChanged.Stop();
    UnregisterObjectConfigStatusCallback();
}

void ReadLocality::RegisterObjectConfigStatusCallback() {
    {
        const ScopedLock guard(_lock);
        // The flag must be set before the callback is installed, because
        // PexaObjectConfigStatusCallback() drops notifications while it is false.
        if (std::exchange(_isRegistered, true)) return;
    }
    PexaObjectStateMonitor::GetInstance()->SetObjConfigStatusCallback(
        [self = Ref<ReadLocality>(this)](const PEXAUUID& object, const PEXAUUID& cluster, bool isSubscribed) {
            self->PexaObjectConfigStatusCallback(object, cluster, isSubscribed);
        });
    _logger->Log(Welmo::LEVEL_VERBOSE, "Register PexaObjectConfigStatusCallback done");
}

void ReadLocality::UnregisterObjectConfigStatusCallback() {
    {
        const ScopedLock guard(_lock);
        if (!std::exchange(_isRegistered, false)) return;
        // Without notifications, nothing would mark these states as outdated.
        _watched.clear();
    }
    PexaObjectStateMonitor::GetInstance()->SetObjConfigStatusCallback(nullptr);
    _logger->Log(Welmo::LEVEL_VERBOSE, "Unregister PexaObjectConfigStatusCallback done");
}

void ReadLocality::PexaObjectConfigStatusCallback(const PEXAUUID& object, const PEXAUUID& cluster, bool isSubscribed) {
    _logger->Log(Welmo::LEVEL_VERBOSE, "Enter PexaObjectConfigStatusCallback object %1, ontrack %2",
                 FormatUuidLogArg(&object), isSubscribed);
    {
        const ScopedLock guard(_lock);
        if (!_isRegistered) return;  // this call was already in progress when the callback was removed
        if (!isSubscribed) {
            _watched.erase(object);
            return;
        }
        // Replacing the whole entry drops the old state, so queries stop using it at once. The new
        // number keeps a read that is already running from storing its outdated result.
        _watched[object] = {.cluster = cluster, .change = ++_lastChange};
    }
    _readChanged.Request([self = Ref<ReadLocality>(this)] { self->ReadChangedObjects(); });
}

// Copies the list first, because GetObjectSiteComplianceState() takes _lock itself. Objects that a
// query has already read since their last change have a state and are skipped.
void ReadLocality::ReadChangedObjects() {
    std::vector<std::pair<PEXAUUID, PEXAUUID>> changed;
    {
        const ScopedLock guard(_lock);
        for (const auto& [object, watched] : _watched) {
            if (!watched.state) changed.emplace_back(object, watched.cluster);
        }
    }
    // Shared by all objects, so that the kernel is asked for a cluster's affinity only once.
    HostSite site = HostSite::Read(*_kernel);
    for (const auto& [object, cluster] : changed) {
        try {
            GetObjectSiteComplianceState(object, cluster, site);
        } catch (const std::exception& e) {  // the next query will read the object instead
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to post readlocality update for object %1: %2",
                         FormatUuidLogArg(&object), e);
        }
    }
}

uint8_t ReadLocality::GetVmSiteComplianceState(const std::vector<std::string>& objects, HostSite& site) {
    // Each object can only remove sites: OWN_SITE (1) & OTHER_SITE (2) gives NO_SITE (0), as no
    // single site can use both objects. An empty list yields BOTH_SITES.
    uint8_t state = BOTH_SITES;
    for (const std::string& text : objects) {
        // "A##B" is split into object A and cluster B. Without "##", `end` is npos and substr()
        // returns the whole text.
        const size_t end = text.find("##");
        const std::string object = text.substr(0, end);
        const std::string cluster = end != std::string::npos ? text.substr(end + 2) : "";
        try {
            state &= GetObjectSiteComplianceState(PexaUtil::StringToPexaUuid(object),
                                                  cluster.empty() ? site.cluster : PexaUtil::StringToPexaUuid(cluster),
                                                  site);
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to get read locality stats for object %1: %2", object, e);
        }
        if (state == NO_SITE) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "VM object %1 is inaccesible by both sites", object);
            break;
        }
    }
    return state;
}

uint8_t ReadLocality::GetObjectSiteComplianceState(const PEXAUUID& object, const PEXAUUID& cluster, HostSite& site) {
    // Determined even if a state is cached, because that state is valid only for the affinity with
    // which it was computed.
    const std::optional<PEXAUUID> affinity = GetSiteAffinity(cluster, site);
    // Changes are numbered from 1, so 0 matches no watched object. The result is then returned
    // without being cached.
    uint64_t change = 0;
    {
        const ScopedLock guard(_lock);
        if (const auto known = _watched.find(object); known != _watched.end() && known->second.cluster == cluster) {
            if (known->second.state && known->second.affinity == affinity) return *known->second.state;
            change = known->second.change;
        }
    }
    const uint8_t state = ComputeSiteComplianceState(object, cluster, affinity);
    const ScopedLock guard(_lock);
    // The object may have changed or been removed while it was read without the lock. If the read
    // began at change 7 and the entry now has number 8, the state stays unset and the object is
    // read again later.
    if (const auto known = _watched.find(object); known != _watched.end() && known->second.change == change) {
        known->second.state = state;
        known->second.affinity = affinity;
    }
    return state;
}

uint8_t ReadLocality::ComputeSiteComplianceState(const PEXAUUID& object, const PEXAUUID& cluster,
                                                 const std::optional<PEXAUUID>& affinity) const {
    uint8_t state = NO_SITE;
    if (!affinity) {
        _logger->Log(Welmo::LEVEL_WARNING, "The site affinity for remote object : %1 is null.",
                     FormatUuidLogArg(&object));
    }
    // Any status except KELM_OK leads to the fallback. KELM_OK with NO_SITE is a final answer and
    // doesn't.
    if (!affinity || ReadSiteComplianceFromConfigStatus(object, cluster, *affinity, state) != KELM_OK) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to get siteComplianceState from CONFIG_STATUS for object %1",
                     FormatUuidLogArg(&object));
        PexaUtil::ComputeObjectActiveReadLocality(PexaUuidToText(object), state);
    }
    return state & BOTH_SITES;
}

// Keeps the kernel's answers in `site`, including a missing affinity, so that further objects in
// the same cluster don't repeat the call.
std::optional<PEXAUUID> ReadLocality::GetSiteAffinity(const PEXAUUID& cluster, HostSite& site) const {
    if (!site.isClient && cluster == site.cluster) return site.faultDomain;
    if (const auto known = site.affinities.find(cluster); known != site.affinities.end()) return known->second;
    const std::string text = _kernel->GetAffinitizedSite(PexaUuidToText(cluster));
    std::optional<PEXAUUID>& affinity = site.affinities[cluster];
    // emplace() creates a zero uuid before the text is parsed. Only a host that isn't a client can
    // end up without a value here.
    if (!text.empty() || site.isClient) PexaUuidFromText(text, affinity.emplace());
    return affinity;
}

// Sets `state` to the sites that can use the object. A status other than KELM_OK means that the
// entry can't answer this, and the caller must determine the state in another way.
KELM_ReturnStatus ReadLocality::ReadSiteComplianceFromConfigStatus(const PEXAUUID& object, const PEXAUUID& cluster,
                                                                   const PEXAUUID& affinity, uint8_t& state) const {
    constexpr uint32_t kLastVersionWithoutLocality = 18;  // version of an object's format
    const PexaQuilmUtil::QuilmUtil directory;
    QuilmFullEntry entry;
    if (const KELM_ReturnStatus status = FindConfigStatus(object, cluster, entry)) return status;
    state = NO_SITE;
    if (!entry->IsHealthy()) {
        _logger->Log(Welmo::LEVEL_WARNING, "Unhealthy CONFIG_STATUS entry for object: %1.", PexaUuidToText(object));
        return KELM_OK;
    }
    QuilmPayload<PexaConfigurationPolicyState> record;
    if (const KELM_ReturnStatus status = record.Read(*entry)) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to unmarshal PexaConfigurationPolicyState with error: %1",
                     KelmStatusToString(status));
        return status;
    }
    // Versions up to 18 are reported as not found to make the caller use its fallback. Version 19
    // is the first whose locality is read from the record.
    if (record->objectVersion <= kLastVersionWithoutLocality) return KELM_NOT_FOUND;
    if (!ObjectPolicyState::FromWord(record->state).isAccessible) return KELM_OK;
    // A zero uuid on either side means there is no preferred site to compare, so an accessible
    // object counts as usable from both.
    if (record->readLocalityFdId.IsZero() || affinity.IsZero()) {
        state = BOTH_SITES;
    } else {
        state = record->readLocalityFdId == affinity ? OWN_SITE : OTHER_SITE;
    }
    return KELM_OK;
}

}  // namespace Hostsvc
