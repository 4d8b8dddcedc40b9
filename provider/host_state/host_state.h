#pragma once

#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/agent_connection/agent_disks.h"
#include "provider/backend/pexa_manager.h"
#include "provider/util/component.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// This host's configuration and storage information. Both are cached until they are invalidated.
///
/// The provider lock guards the cache. Callers of functions whose names end in "Locked" must hold it; the other
/// functions lock it themselves.
class HostState : public Component {
public:
    using StorageInfo = Kor::Pexa::Host::ConfigInfo::StorageInfo;

    HostState(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
              const Welmo::Ref<Welmo::Service::Logger>& logger, const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
              const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend)
        : _lock(providerLock), _logger(logger), _kernel(kernel), _backend(backend) {}

    void RefreshLocked() override REQUIRES(theProviderLock) { InvalidateAllLocked(); }
    void Stop() override { SetStaleHandler(nullptr); }

    /// Returns the cache of the disks that the host agent reports. Don't hold a lock while you call AgentDisks::Get().
    AgentDisks& GetAgentDisks() { return _agentDisks; }

    /// Drops the cached storage information. The next reader gets it from the storage backend again.
    void InvalidateStorageInfoCache();
    void InvalidateStorageInfoCacheLocked() REQUIRES(theProviderLock) { _storageInfoValid = false; }
    void InvalidateAllLocked() REQUIRES(theProviderLock);

    /// Returns whether the product is enabled, according to the cached configuration. Throws SystemError if the
    /// configuration can't be read.
    bool IsPexaEnabledCachedLocked() REQUIRES(theProviderLock);
    bool IsPexaEnabled();
    bool IsModeEnabled();

    /// Sets `config` to a copy of the configuration, without the settings that ConfigReader adds. If `refresh` is true,
    /// drops the cache first. Returns false if some data could not be read, and is therefore missing or outdated.
    /// Passes on the exceptions of the host agent. Don't hold a lock during this call.
    bool GetConfig(Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, bool refresh);
    /// Does the same as GetConfig() for a caller that already holds the provider lock. `agentDisks` is the result of
    /// GetAgentDisks().Get(refresh), which must be called before the lock is acquired.
    bool GetConfigLocked(Welmo::Ref<Kor::Pexa::Host::ConfigInfoEx>& config, HostDisks* agentDisks, bool refresh)
        REQUIRES(theProviderLock);
    /// Drops the cache, reads the configuration, and returns it. Throws SystemError if some data could not be read, and
    /// passes on the exceptions of the host agent. Don't hold a lock during this call.
    Welmo::Ref<Kor::Pexa::Host::ConfigInfo> ReadWholeConfig();

    /// Sets a function that is called if some of the storage information could not be read. The function runs while the
    /// provider lock is held.
    void SetStaleHandler(std::function<void()> handler);

private:
    void RefreshHostConfigInfoLocked() REQUIRES(theProviderLock);
    void RefreshStorageInfoLocked(HostDisks* agentDisks) REQUIRES(theProviderLock);
    void FillStorageInfoLocked(HostDisks* agentDisks, Kor::Pexa::Host::ConfigInfo& config) REQUIRES(theProviderLock);
    Kor::Pexa::Host::ConfigInfoEx* GetHostConfigInfoLocked(HostDisks* agentDisks) REQUIRES(theProviderLock);

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Pexasvc::PexaManagerImpl> _backend;
    AgentDisks _agentDisks;
    std::function<void()> _onStale GUARDED_BY(theProviderLock);
    Welmo::Ref<Kor::Pexa::Host::ConfigInfoEx> _config GUARDED_BY(theProviderLock);
    bool _configValid GUARDED_BY(theProviderLock) = false;
    Welmo::Ref<StorageInfo> _storageInfo GUARDED_BY(theProviderLock);
    bool _storageInfoValid GUARDED_BY(theProviderLock) = false;
};

}  // namespace Hostsvc
