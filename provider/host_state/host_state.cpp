#include "provider/host_state/host_state.h"

#include "platform/base_types/hosts.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/host_state/member_counts.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::MembershipInfo;
using Kor::Pexa::Host::PexaRuntimeInfo;
using Welmo::Ref;

void HostState::SetStaleHandler(std::function<void()> handler) {
    const ProviderGuard guard(_lock);
    _onStale.swap(handler);
}

void HostState::InvalidateStorageInfoCache() {
    const ProviderGuard guard(_lock);
    InvalidateStorageInfoCacheLocked();
}

void HostState::InvalidateAllLocked() {
    _configValid = false;
    _storageInfoValid = false;
}

void HostState::RefreshHostConfigInfoLocked() {
    if (_configValid) return;
    try {
        _configValid = _backend->GetConfigInfoEx(_config);
    } catch (const HostCtl::Lib::HostCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to refresh PEXA host config info %1", e);
        _configValid = false;
    }
}

bool HostState::IsPexaEnabledCachedLocked() {
    RefreshHostConfigInfoLocked();
    return _config && _config->enabled.GetValueOr(false);
}

bool HostState::IsPexaEnabled() {
    const ProviderGuard guard(_lock);
    return _kernel->GetInfoCluster().GetClusterInfo(true)->enabled;
}

bool HostState::IsModeEnabled() {
    const ProviderGuard guard(_lock);
    return _kernel->GetInfoCluster().GetModeConfig() != "Mode_None";
}

void HostState::RefreshStorageInfoLocked(HostDisks* agentDisks) {
    if (_storageInfoValid) return;
    bool needCacheRefresh = false;
    _backend->GetStorageInfo(agentDisks, _storageInfo, needCacheRefresh);
    if (!_storageInfo) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("Failed to get _storageInfoCached");
    _storageInfoValid = !needCacheRefresh;
    if (needCacheRefresh && _onStale) _onStale();
}

void HostState::FillStorageInfoLocked(HostDisks* agentDisks, ConfigInfo& config) {
    RefreshStorageInfoLocked(agentDisks);
    config.storageInfo = _storageInfo->_Clone();
}

ConfigInfo* HostState::GetHostConfigInfoLocked(HostDisks* agentDisks) {
    RefreshHostConfigInfoLocked();
    if (!_config) _config = new Kor::Pexa::Host::ConfigInfoEx;
    _config->hostSystem = Ardel::MakeMoRef(Ardel::GetMoType<Kor::HostSystem>(), "ha-host");
    try {
        FillStorageInfoLocked(agentDisks, *_config);
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error getting storage info: %1", e);
    }
    return _config.Get();
}

bool HostState::GetConfig(Ref<ConfigInfo>& config, bool refresh, bool extended) {
    if (extended) Ardel::ThrowNotSupported("The extended form of GetConfig");
    const Ref<HostDisks> agentDisks = _agentDisks.Get(refresh);
    const ProviderGuard guard(_lock);
    if (refresh) InvalidateAllLocked();
    const ConfigInfo* source =
        _configValid && _storageInfoValid ? _config.Get() : GetHostConfigInfoLocked(agentDisks.Get());
    config = new ConfigInfo(*source);
    config->pexaKrennEnabled = _kernel->GetInfoCluster().IsPexaKrennEnabled(true);
    return _configValid && _storageInfoValid;
}

Ref<ConfigInfo> HostState::ReadWholeConfig() {
    Ref<ConfigInfo> config;
    if (!GetConfig(config, true, false)) {
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("The host's configuration could not be read completely");
    }
    return config;
}

void HostState::GetPexaRuntimeInfoLocked(Ref<PexaRuntimeInfo>& info) {
    HostCtl::Pexa::PexaClusterInfoDetailed cluster;
    _kernel->GetInfoCluster().GetClusterInfoDetailed(cluster, "");
    Ref<PexaRuntimeInfo> result(new PexaRuntimeInfo);
    result->GetMembershipList();
    result->GetDiskIssues();
    if (KelmCtl::Pexa::PexaUtil::GetNodeType() == 0 && cluster.enabled) {
        std::set<std::string> witnesses;
        KelmCtl::Pexa::PexaUtil::GetWitnessNodesFromQuilm(witnesses);
        if (witnesses.empty()) {
            _logger->Log(Welmo::LEVEL_WARNING,
                         "Unable to retrieve witness host info from QUILM. NODE entry may not pop up completely if it "
                         "is a stretched cluster");
        }
        for (const auto& member : cluster.members) {
            if (witnesses.contains(member.uuid)) continue;
            const Ref<MembershipInfo> membership(new MembershipInfo);
            membership->nodeUuid = member.uuid;
            membership->hostname = member.hostName;
            result->membershipList->push_back(membership);
        }
    }
    info = result;
    _logger->Log(Welmo::LEVEL_INFO, "Complete, nodeCount: %1, runtime info: %2",
                 Pexasvc::Util::GetRuntimeInfoMemberCount(info.Get()), Ardel::SkipUnsetFormatter(info.Get()));
}

}  // namespace Hostsvc
