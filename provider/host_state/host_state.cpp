/*
 * Reads the host's configuration and storage information from the backend and keeps them as two
 * cached parts, each with its own validity flag. The public functions take the provider lock and
 * call the Locked ones, which fill the parts that are invalid. The host agent's disks are fetched
 * before the lock is taken and passed down as a pointer. A part that couldn't be read completely
 * stays invalid, so the next reader tries again.
 */
#include "provider/host_state/host_state.h"

#include "platform/base_types/hosts.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/object_framework/base_faults.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using Welmo::Ref;

void HostState::SetStaleHandler(std::function<void()> handler) {
    const ProviderGuard guard(_lock);
    // The old handler moves into the parameter, which is destroyed after `guard` has released the
    // lock. So the objects that the old handler captured aren't destroyed under the lock.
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
        // A false result and an exception both leave the cache invalid, and the exception ends in
        // the log. Callers must therefore check `_configValid`.
        _configValid = _backend->GetConfigInfoEx(_config);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to refresh PEXA host config info %1", e);
        _configValid = false;
    }
}

bool HostState::IsPexaEnabledCachedLocked() {
    RefreshHostConfigInfoLocked();
    if (!_configValid) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("The host's configuration is unavailable");
    return _config->enabled.GetValueOr(false);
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
    // Incomplete information is still used for the current caller, but isn't marked as valid.
    _storageInfoValid = !needCacheRefresh;
    if (needCacheRefresh && _onStale) _onStale();
}

void HostState::FillStorageInfoLocked(HostDisks* agentDisks, ConfigInfo& config) {
    RefreshStorageInfoLocked(agentDisks);
    config.storageInfo = _storageInfo->_Clone();
}

ConfigInfoEx* HostState::GetHostConfigInfoLocked(HostDisks* agentDisks) {
    RefreshHostConfigInfoLocked();
    // If the backend has never delivered a configuration, callers get a nearly empty one instead
    // of a null pointer.
    if (!_config) _config = new ConfigInfoEx;
    _config->hostSystem = Ardel::MakeMoRef(Ardel::GetMoType<Kor::HostSystem>(), "ha-host");
    try {
        // If this throws PexaCtlException, the configuration keeps whatever storage information it
        // had. `_storageInfoValid` is still false then, which is how GetConfigLocked() knows that
        // the result is incomplete. Other exceptions, such as SystemError, reach the caller.
        FillStorageInfoLocked(agentDisks, *_config);
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error getting storage info: %1", e);
    }
    return _config.Get();
}

bool HostState::GetConfig(Ref<ConfigInfo>& config, bool refresh) {
    const Ref<HostDisks> agentDisks = _agentDisks.Get(refresh);
    const ProviderGuard guard(_lock);
    Ref<ConfigInfoEx> extended;
    const bool isComplete = GetConfigLocked(extended, agentDisks.Get(), refresh);
    // This copies the ConfigInfo part and drops the fields that ConfigInfoEx adds.
    config = new ConfigInfo(*extended);
    return isComplete;
}

bool HostState::GetConfigLocked(Ref<ConfigInfoEx>& config, HostDisks* agentDisks, bool refresh) {
    if (refresh) InvalidateAllLocked();
    const bool isCached = _configValid && _storageInfoValid;
    config = new ConfigInfoEx(isCached ? *_config : *GetHostConfigInfoLocked(agentDisks));
    // The kernel is asked for this setting on each call, so it is current even if the rest comes
    // from the cache.
    config->pexaKrennEnabled = _kernel->GetInfoCluster().IsPexaKrennEnabled(true);
    return _configValid && _storageInfoValid;
}

Ref<ConfigInfo> HostState::ReadWholeConfig() {
    Ref<ConfigInfo> config;
    if (!GetConfig(config, true)) {
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("The host's configuration could not be read completely");
    }
    return config;
}

}  // namespace Hostsvc
