/*
 * Reads and changes the settings of the simulated host: the simple ones generated from
 * settings.def, the mode, the sites of clusters and the metrics configs. Operations pass EnterGate
 * first, then read a snapshot of the World or change the Host inside World::Apply. Metrics configs
 * are the exception: they live in a process-wide object with its own lock. They are found by an id
 * that is derived from their token, so the same token leads to the same config as long as the
 * process runs.
 */
#include "platform/kernel_control/info_settings.h"

#include <algorithm>
#include <random>

#include "platform/runtime/locks.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/operation.h"

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaMetricsConfig;
using SimulatedHost::Host;
using SimulatedHost::SiteAffinity;
using SimulatedHost::World;

namespace {

/// Returns a random salt. The public id of an authentication token is a hash of the salt and the token, so that the
/// token can't be found by hashing guesses.
const std::string& GetSalt() {
    // Initialized once, even if several threads come first together. The string is never deleted,
    // so it stays usable while the process exits. A new process gets another salt, and with it
    // other ids for the same tokens.
    static const std::string* const salt = [] {
        std::random_device random;
        auto* text = new std::string;
        // The space keeps the numbers apart: without it, 12 and 3 would give the same text as 1
        // and 23. The last space also separates the salt from the token.
        for (int i = 0; i < 8; ++i) *text += std::to_string(random()) + " ";
        return text;
    }();
    return *salt;
}

// Holds the metrics configs outside the Host, so snapshots and comparisons of the host don't
// include them. The single instance is never destroyed.
struct Metrics {
    static Metrics& Get() {
        static Metrics* const metrics = new Metrics;
        return *metrics;
    }

    Welmo::System::MutexValue lock;
    // Has at most one config for an instance id, which SetMetricsConfig ensures by replacing a
    // known one.
    std::vector<PexaMetricsConfig> configs GUARDED_BY(lock);
};

}  // namespace

// The id has to be computed before the token is moved away. Members are initialized in the order
// of their declaration, so _instanceId must be declared before _token, whatever the order in this
// list.
PexaMetricsConfig::PexaMetricsConfig(std::string token, std::string text, int32_t number)
    : _instanceId(SimulatedHost::MakeUuid(GetSalt() + token)),
      _token(std::move(token)),
      _text(std::move(text)),
      _number(number) {}

namespace KelmCtl::Pexa {

// Turns an entry of settings.def into a getter and a setter. An entry named X gives GetX and SetX,
// which pass the gate as "PexaInfo.GetX" and "PexaInfo.SetX". The standard value isn't used here.
#define SETTING(name, member, type, standard)                                    \
    type PexaInfoSettings::Get##name() const {                                   \
        EnterGate("PexaInfo.Get" #name);                                         \
        return World::Get().Read()->settings.member;                             \
    }                                                                            \
    void PexaInfoSettings::Set##name(type value) const {                         \
        EnterGate("PexaInfo.Set" #name);                                         \
        World::Get().Apply([&](Host& state) { state.settings.member = value; }); \
    }
#include "platform/kernel_control/settings.def"
#undef SETTING

int32_t PexaInfoSettings::GetCurrentResyncBandwidth() const {
    EnterGate("PexaInfo.GetCurrentResyncBandwidth");
    return World::Get().Read()->settings.currentResyncBandwidth;
}

void PexaInfoSettings::SetMode(const std::string& mode) const {
    EnterGate("PexaInfo.SetMode");
    // Refuses other modes, "Mode_Compute" among them, before the host is touched.
    if (mode != "Mode_None" && mode != "Mode_Storage") throw PexaCtlException("The host can't be set to mode " + mode);
    World::Get().Apply([&](Host& state) { state.mode = mode; });
}

// Changes nothing. The result of the check isn't used, so a refusal can reach the caller only as
// an exception. Without a personality change, the number isn't looked at.
void PexaInfoSettings::ValidateChange(bool needPersonalityChange, uint8_t personality, bool, bool) const {
    EnterGate("PexaInfo.ValidateChange");
    if (needPersonalityChange) SimulatedHost::CheckArchitecture(*World::Get().Read(), personality);
}

std::vector<PexaMetricsConfig> PexaInfoSettings::GetMetricsConfigs() const {
    EnterGate("PexaInfo.GetMetricsConfigs");
    Metrics& metrics = Metrics::Get();
    const Welmo::System::ScopedLock guard(metrics.lock);
    // The copy is made before the guard releases the lock, so the caller can use it without
    // locking.
    return metrics.configs;
}

void PexaInfoSettings::SetMetricsConfig(const PexaMetricsConfig& config) const {
    EnterGate("PexaInfo.SetMetricsConfig", config.GetInstanceId());
    Metrics& metrics = Metrics::Get();
    const Welmo::System::ScopedLock guard(metrics.lock);
    // Search and insertion happen under the same lock. Otherwise two threads could both miss the
    // id and add it twice.
    const auto known = std::ranges::find(metrics.configs, config.GetInstanceId(), &PexaMetricsConfig::GetInstanceId);
    if (known != metrics.configs.end()) {
        *known = config;
    } else {
        metrics.configs.push_back(config);
    }
}

void PexaInfoSettings::DeleteMetricsConfig(const std::string& instanceId) const {
    EnterGate("PexaInfo.DeleteMetricsConfig", instanceId);
    Metrics& metrics = Metrics::Get();
    const Welmo::System::ScopedLock guard(metrics.lock);
    std::erase_if(metrics.configs, [&](const auto& config) { return config.GetInstanceId() == instanceId; });
}

std::string PexaInfoSettings::GetAffinitizedSite(const std::string& clusterUuid) const {
    EnterGate("PexaInfo.GetAffinitizedSite", clusterUuid);
    const World::Snapshot host = World::Get().Read();
    const auto found = host->settings.kernelSites.find(clusterUuid);
    // An unknown cluster gives an empty string, which looks the same as a stored empty site.
    return found != host->settings.kernelSites.end() ? found->second : "";
}

void PexaInfoSettings::SetAffinitizedSite(const std::string& clusterUuid, const std::string& siteId) const {
    EnterGate("PexaInfo.SetAffinitizedSite", clusterUuid);
    World::Get().Apply([&](Host& state) { state.settings.kernelSites[clusterUuid] = siteId; });
}

void PexaInfoSettings::RemoveAffinitizedSites(const std::vector<std::string>& clusterUuids) const {
    EnterGate("PexaInfo.RemoveAffinitizedSites");
    World::Get().Apply([&](Host& state) {
        for (const std::string& cluster : clusterUuids) state.settings.kernelSites.erase(cluster);
    });
}

void PexaInfoSettings::GetStoredSiteAffinities(SiteAffinityMap& affinities) const {
    EnterGate("PexaInfo.GetStoredSiteAffinities");
    // Cleared only after the gate, so a failure there leaves the caller's map as it was.
    affinities.clear();
    const World::Snapshot host = World::Get().Read();
    for (const SiteAffinity& stored : host->settings.storedSites)
        affinities[stored.cluster] = {stored.name, stored.siteId};
}

// Merges the given affinities into the stored ones. With a and b stored, storing b and c keeps a,
// replaces b and adds c.
void PexaInfoSettings::StoreSiteAffinities(const SiteAffinityMap& affinities) const {
    EnterGate("PexaInfo.StoreSiteAffinities");
    World::Get().Apply([&](Host& state) {
        std::vector<SiteAffinity>& stored = state.settings.storedSites;
        // Without this step, a known cluster would end up with two entries.
        std::erase_if(stored, [&](const SiteAffinity& known) { return affinities.contains(known.cluster); });
        for (const auto& [cluster, site] : affinities) stored.push_back({cluster, site.first, site.second});
    });
}

// Touches only storedSites. What SetAffinitizedSite wrote to kernelSites for the same clusters
// stays.
void PexaInfoSettings::RemoveStoredSiteAffinities(const std::vector<std::string>& clusterUuids) const {
    EnterGate("PexaInfo.RemoveStoredSiteAffinities");
    World::Get().Apply([&](Host& state) {
        for (const std::string& cluster : clusterUuids) {
            std::erase_if(state.settings.storedSites, [&](const auto& stored) { return stored.cluster == cluster; });
        }
    });
}

void PexaInfoSettingStore::RemoveClientClustersFromSettingStore(const std::set<std::string>& remaining) const {
    EnterGate("PexaInfoSettingStore.RemoveClientClustersFromSettingStore");
    World::Get().Apply([&](Host& state) {
        // Entries with another peer are kept, whatever their cluster. If remaining is empty, all
        // entries with the client peer go.
        std::erase_if(state.settings.transitEncryption, [&](const SimulatedHost::TransitEncryption& known) {
            return known.peer == SimulatedHost::CLIENT_CLUSTER && !remaining.contains(known.cluster);
        });
    });
}

bool PexaUtil::IsSnapServiceConfiguredTelvi() {
    EnterGate("PexaUtil.IsSnapServiceConfiguredTelvi");
    return World::Get().Read()->settings.snapService;
}

void PexaUtil::SetClientHostAffinitizedSiteToTelvi(const std::string& clusterUuid, const std::string& siteId) {
    EnterGate("PexaUtil.SetClientHostAffinitizedSiteToTelvi", clusterUuid);
    // This map is separate from kernelSites, so SetAffinitizedSite and this function don't see
    // each other's values.
    World::Get().Apply([&](Host& state) { state.settings.telviSites[clusterUuid] = siteId; });
}

void PexaUtil::RemoveClientHostAffinitizedSiteInfoFromTelvi(const std::string& clusterUuid) {
    EnterGate("PexaUtil.RemoveClientHostAffinitizedSiteInfoFromTelvi", clusterUuid);
    World::Get().Apply([&](Host& state) { state.settings.telviSites.erase(clusterUuid); });
}

void PexaUtil::GetServerClusterUuidsFromTelvi(std::vector<std::string>& clusterUuids) {
    EnterGate("PexaUtil.GetServerClusterUuidsFromTelvi");
    clusterUuids.clear();
    const World::Snapshot host = World::Get().Read();
    for (const auto& [cluster, siteId] : host->settings.telviSites) clusterUuids.push_back(cluster);
}

}  // namespace KelmCtl::Pexa
