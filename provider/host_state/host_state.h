// What this host is now: its configuration and storage information, kept until something changes them.
#pragma once

#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/agent_connection/agent_disks.h"
#include "provider/backend/pexa_manager.h"
#include "provider/util/component.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

/// The provider lock guards all of it. Operations whose names end in Locked expect it held; the others take it.
class HostState : public Component {
public:
    using StorageInfo = Kor::Pexa::Host::ConfigInfo::StorageInfo;

    HostState(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
              const Welmo::Ref<Welmo::Service::Logger>& logger, const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
              const Welmo::Ref<Pexasvc::PexaManagerImpl>& backend)
        : _lock(providerLock), _logger(logger), _kernel(kernel), _backend(backend) {}

    void RefreshLocked() override REQUIRES(theProviderLock) { InvalidateAllLocked(); }
    void Stop() override { SetStaleHandler(nullptr); }

    /// The host agent's disks. Hold no lock.
    AgentDisks& GetAgentDisks() { return _agentDisks; }

    /// The next reader asks the storage backend again.
    void InvalidateStorageInfoCache();
    void InvalidateStorageInfoCacheLocked() REQUIRES(theProviderLock) { _storageInfoValid = false; }
    void InvalidateAllLocked() REQUIRES(theProviderLock);

    /// Throws SystemError while the kernel doesn't say.
    bool IsPexaEnabledCachedLocked() REQUIRES(theProviderLock);
    bool IsPexaEnabled();
    bool IsModeEnabled();

    /// The configuration without the settings, as an object of the caller's. With refresh, disks and caches are read
    /// anew. False: a part could not be read, and is missing or old. Hold no lock.
    bool GetConfig(Welmo::Ref<Kor::Pexa::Host::ConfigInfo>& config, bool refresh);
    /// The same for somebody who adds the settings. The disks are those of GetAgentDisks, read anew with refresh.
    bool GetConfigLocked(Welmo::Ref<Kor::Pexa::Host::ConfigInfoEx>& config, HostDisks* agentDisks, bool refresh)
        REQUIRES(theProviderLock);
    /// The configuration read anew, for somebody who keeps it. Throws SystemError when a part could not be read.
    Welmo::Ref<Kor::Pexa::Host::ConfigInfo> ReadWholeConfig();

    /// Called, under the provider lock, when the storage information was read while disks were changing.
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
