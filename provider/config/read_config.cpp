/*
 * Gathers this host's configuration from the kernel, the host state, the backend and the settings
 * components into new API objects. The short form comes straight from the host state. The extended
 * form starts with the host state's part under the provider lock, and the fill functions then add
 * network data and settings to the same object. Settings that the host or its kernel doesn't
 * support stay unset, so that readers can tell them from settings that are off. Each caller's
 * reference is replaced as the last step, so an exception leaves it as it was.
 */
#include "provider/config/read_config.h"

#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/switches.h"
#include "provider/config/feature_settings.h"
#include "types/kor/pexa/lifecycle.h"
#include "types/kor/pexa/snapshots.h"

namespace Hostsvc {

using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using Kor::Pexa::Host::IpConfigEx;
using Kor::Pexa::Host::PortConfigEx;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

void ConfigReader::GetConfig(Ref<ConfigInfo>& config, bool refresh, bool extended) {
    if (!extended) {
        _parts.state->GetConfig(config, refresh);
        return;
    }
    // The disks are fetched before the lock is taken, so that the provider lock isn't held while
    // the host agent is asked. They can therefore be slightly older than the rest of the
    // configuration.
    const Ref<HostDisks> agentDisks = _parts.state->GetAgentDisks().Get(refresh);
    const ProviderGuard guard(_lock);
    // Dropping the caches under the same lock as the reads below keeps another holder of the lock
    // from filling them again in between.
    if (refresh) _parts.state->InvalidateAllLocked();
    const bool isEnabled = _parts.state->IsPexaEnabledCachedLocked();  // throws if the configuration can't be read
    Ref<ConfigInfoEx> whole;
    // This call has to create the object, because `whole` is still null here and the two fill
    // functions dereference it.
    _parts.state->GetConfigLocked(whole, agentDisks.Get(), false);
    FillNetworkInfo(*whole);
    FillSettings(*whole, isEnabled);
    config = whole;
}

// Runs under the provider lock that GetConfig() holds. A witness counts as no member even if
// `isEnabled` is true, because its node type isn't DATA_NODE. It therefore gets neither peers nor
// preferred sites unless it is in client mode.
void ConfigReader::FillSettings(ConfigInfoEx& config, bool isEnabled) const {
    const bool hasRemoteEncryption = PexaUtil::IsPexaWevraDITVornelEnabled();
    const bool isMember = isEnabled && _kernel->GetNodeType() == KelmCtl::Pexa::DATA_NODE;  // a data node in a cluster

    config.mode = _kernel->GetInfoCluster().GetModeConfig();
    const bool isClient = config.mode.GetValue() == Kor::Pexa::MODE_MODE_COMPUTE;
    config.encryptionInfo = _parts.readEncryption();
    FillDataEfficiencyInfo(config);
    // Without the feature the whole object stays unset, which differs from a limit of 0.
    // Settings::UpdateFeatures() checks the same feature, so a configuration that was read can be
    // applied again.
    if (PexaUtil::IsPexaFeatureEnabled(PexaUtil::FEATURE_RESYNC_LIMIT)) {
        config.resyncIopsLimitInfo = new Kor::Pexa::ResyncIopsInfo;
        config.resyncIopsLimitInfo->resyncIops = _kernel->GetResyncIopsLimit();
    }
    config.datastoreInfo = _parts.settings.datastores->GetDatastoreConfig();
    // A host in client mode uses the storage of other clusters without having to be a data node
    // itself, so either condition is enough.
    if (isClient || isMember) {
        config.unicastConfig = _parts.settings.unicastPeers->BuildServerClusterUnicastConfig();
        config.serverClusterConfigs = _parts.settings.siteAffinities->GetRemoteServerClusterConfigs();
    }
    if (hasRemoteEncryption && isMember) {
        config.clientUnicastConfig = _parts.settings.unicastPeers->BuildClientClusterUnicastConfig();
    }
    if (!isClient && isMember && PexaUtil::IsPexaSnapServiceVornelEnabled()) {
        config.snapServiceConfig = new Kor::Pexa::SnapServiceConfig;
        config.snapServiceConfig->enabled = PexaUtil::IsSnapServiceConfiguredTelvi();
    }
    if (PexaUtil::IsPexaDedicatedNicVornelEnabled()) {
        config.deconvergedNetConfig = new Kor::Pexa::PexaDeconvergedNetConfig;
        config.deconvergedNetConfig->enabled = _kernel->GetDeconvergedNetwork();
    }
    FillExtendedConfig(config);
    // This object is created in any case, so a datastore that doesn't reclaim space is reported as
    // `enable` = false and not as an unset field.
    config.unmapConfig = new Kor::Pexa::PexaUnmapConfig;
    config.unmapConfig->enable = IsUnmapOn(*_kernel);
    FillWitnessHostConfig(config);
    config.dataInTransitEncryptionInfo = _parts.settings.transitEncryption->GetDataInTransitEncryptionInfo();
    if (hasRemoteEncryption) {
        config.remoteDITInfos = _parts.settings.transitEncryption->GetRemoteDataInTransitEncryptionInfos();
    }
}

// Adds one port for each interface, in the order of the backend. An interface with several kinds
// of traffic gets one port with several types: with pexaTraffic and witnessTraffic set, the list
// is "pexa", "witness". Without interfaces, the result is a network object without ports.
void ConfigReader::FillNetworkInfo(ConfigInfoEx& config) const {
    std::vector<Pexasvc::PexaNicConfig> nics;
    _backend->GetNicConfigs(nics, false);
    const bool hasExternalTraffic = PexaUtil::IsPexaDedicatedNicVornelEnabled();
    const Ref<ConfigInfo::NetworkInfo> network(new ConfigInfo::NetworkInfo);
    for (const Pexasvc::PexaNicConfig& nic : nics) {
        const Ref<IpConfigEx> addresses(new IpConfigEx);
        addresses->upstreamIpAddress = nic.upstreamIpV4Address;
        addresses->downstreamIpAddress = nic.downstreamIpV4Address;
        // The backend gives an empty string if there is no IPv6 address. The API field then stays
        // unset, while the IPv4 fields are copied even if they are empty.
        if (!nic.upstreamIpV6Address.empty()) addresses->upstreamIpV6Address = nic.upstreamIpV6Address;
        if (!nic.downstreamIpV6Address.empty()) addresses->downstreamIpV6Address = nic.downstreamIpV6Address;
        const Ref<PortConfigEx> port(new PortConfigEx);
        port->device = nic.kelmnicName;
        port->ipConfig = addresses;
        const auto carries = [&](const char* type) { port->GetTrafficTypes()->push_back(type); };
        if (nic.pexaTraffic) carries("pexa");
        if (nic.witnessTraffic) carries("witness");
        if (nic.pexaExternalTraffic && hasExternalTraffic) carries("pexaExternal");
        network->GetPort()->push_back(port);
    }
    config.networkInfo = network;
}

void ConfigReader::FillDataEfficiencyInfo(ConfigInfoEx& config) const {
    const uint32_t mode = _kernel->GetDataEfficiencyMode();
    if (!KelmCtl::Pexa::PexaUtilDataEfficiency::IsPexa2GlobalDedupVornelEnabled()) {
        config.dataEfficiencyInfo = new Kor::Pexa::DataEfficiencyConfig;
    } else {
        const Ref<Kor::Pexa::DataEfficiencyConfigEx> info(new Kor::Pexa::DataEfficiencyConfigEx);
        // The extended object is stored under its base type first. Both the storage pool branch
        // and the shared code at the end then fill this same object.
        config.dataEfficiencyInfo = info;
        if (_kernel->GetInfoCluster().IsPexaKrennEnabled(true)) {
            const KelmCtl::Pexa::PexaInfoDataEfficiency& dedup = _kernel->GetInfoDataEfficiency();
            info->dedupEnabled = dedup.IsDedupEnabled(false);
            info->dedupPaused = dedup.GetKrennGlobalDedupState(false) == KelmCtl::Pexa::DEDUP_PAUSED;
            const std::string store = KelmCtl::Pexa::PexaUtilDataEfficiency::GetDefaultDedupStoreUuid();
            // An empty id means that there is no default store, and the field stays unset, because
            // a request with an empty store id is rejected when deduplication is to be enabled.
            if (!store.empty()) info->dedupStoreUuid = store;
            return;
        }
    }
    config.dataEfficiencyInfo->dedupEnabled = mode == KelmCtl::Pexa::EFFICIENCY_DEDUP;
    config.dataEfficiencyInfo->compressionEnabled = mode == KelmCtl::Pexa::EFFICIENCY_COMPRESSION;
}

void ConfigReader::FillExtendedConfig(ConfigInfoEx& config) const {
    const KelmCtl::Pexa::PexaInfo& kernel = *_kernel;
    const Ref<Kor::Pexa::PexaExtendedConfig> settings(new Kor::Pexa::PexaExtendedConfig);
    settings->objectRepairTimer = kernel.GetRepairTimer();
    // The API field has the opposite sense of the kernel's setting: if the kernel reads from the
    // local site, the field is false. Whoever writes the setting has to negate it as well.
    settings->disableSiteReadLocality = !kernel.GetSiteReadLocality();
    settings->enableCustomizedSwapObject = kernel.GetCustomizedSwapObject();
    settings->largeScaleClusterSupport =
        PexaUtil::IsZamu11OverrideEnabled() || kernel.GetInfoCluster().IsLargeScaleClusterSupport();
    settings->proactiveRebalanceInfo = new Kor::Pexa::ProactiveRebalanceInfo;
    settings->proactiveRebalanceInfo->enabled = kernel.GetRebalanceEnabled();
    settings->proactiveRebalanceInfo->threshold = kernel.GetRebalanceThreshold();
    // The kernel's numbers are turned into names here. CapacityReservationCodeToState() throws for
    // an unknown number, and then the whole read fails.
    settings->capacityReservationInfo = new Kor::Pexa::CapacityReservationInfo;
    settings->capacityReservationInfo->hostRebuildThreshold =
        std::string(CapacityReservationCodeToState(kernel.GetHostRebuildThreshold()));
    settings->capacityReservationInfo->pexaOpSpaceThreshold =
        std::string(CapacityReservationCodeToState(kernel.GetOpSpaceThreshold()));
    config.extendedConfig = settings;
    config.internalExtendedConfig = new Kor::Pexa::PexaInternalExtendedConfig;
    config.internalExtendedConfig->saldMaxDiskVersion = static_cast<uint8_t>(kernel.GetVcMaxDiskVersion());
}

// A data node leaves the field unset. Any other host gets a list with one entry for each cluster
// that it knows, since a witness can serve several. The list is empty if there are none.
void ConfigReader::FillWitnessHostConfig(ConfigInfoEx& config) const {
    if (_kernel->GetNodeType() == KelmCtl::Pexa::DATA_NODE) return;
    const Ref<Ardel::DataArray<Kor::Pexa::WitnessHostConfig>> clusters(
        new Ardel::DataArray<Kor::Pexa::WitnessHostConfig>);
    for (const std::string& uuid : _kernel->GetInfoCluster().GetPexaClusterUuidList()) {
        const Ref<Kor::Pexa::WitnessHostConfig> cluster(new Kor::Pexa::WitnessHostConfig);
        cluster->subClusterUuid = uuid;
        cluster->preferredFaultDomainName = _kernel->GetInfoFaultDomain().GetWitnessPreferredFdName(uuid);
        clusters->push_back(cluster);
    }
    config.witnessHostConfig = clusters;
}

// FillSettings() puts the configured limit into the same type and field, so the two results look
// alike, and callers must remember which one they asked for.
void ConfigReader::GetResyncIops(Ref<Kor::Pexa::ResyncIopsInfo>& info) const {
    if (!PexaUtil::IsPexaFeatureEnabled(PexaUtil::FEATURE_RESYNC_LIMIT)) return;
    const int32_t bandwidth = _kernel->GetCurrentResyncBandwidth();
    _logger->Log(Welmo::LEVEL_INFO, "Bandwidth: %1", bandwidth);
    info = new Kor::Pexa::ResyncIopsInfo;
    info->resyncIops = bandwidth;
}

void ConfigReader::GetPexaMetricsConfig(Ref<Kor::Pexa::MetricsConfig>& config) const {
    const ProviderGuard guard(_lock);
    const Ref<Kor::Pexa::MetricsConfig> metrics(new Kor::Pexa::MetricsConfig);
    for (const HostCtl::Pexa::PexaMetricsConfig& known : _kernel->GetMetricsConfigs()) {
        const Ref<Kor::Pexa::MetricProfile> profile(new Kor::Pexa::MetricProfile);
        profile->authToken = known.GetAuthToken();
        metrics->GetProfiles()->push_back(profile);
    }
    config = metrics;
}

}  // namespace Hostsvc
