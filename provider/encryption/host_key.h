// The keys that must be at hand before encrypted data is: the host's own, and those in the kernel's cache.
#pragma once

#include <string>

#include "platform/base_types/encryption.h"
#include "platform/kernel_control/pexa_info.h"
#include "provider/host_state/host_state.h"
#include "provider/util/component.h"

namespace Hostsvc {

class HostKey : public Component {
public:
    HostKey(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
            const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
            const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _lock(providerLock), _kernel(kernel), _state(state), _logger(logger) {}

    /// Has the host agent protect what the host writes of itself, with the configured host key. Hold no lock: a change
    /// of the key is awaited for up to 2 minutes. Throws PexaCtlException, and what the host agent throws. A host that
    /// is safe with another key stays so when the new one can't be had; the next call tries again.
    void EnsureHostCryptoState() const;
    /// The same for callers who hold the provider lock, which is given back meanwhile. Throws SystemError instead of
    /// PexaCtlException.
    void SetHostCryptoSafe() const REQUIRES(theProviderLock);
    /// To be asked before disks are mounted. False: they may not be yet, because the host isn't safe or the keys that
    /// all of them need aren't at hand. Throws nothing.
    bool CheckAndLoadKeys() const;

    /// What the kernel refuses here is logged.
    void RemoveKeyFromKeyCache(const std::string& keyId) const;

private:
    bool HasHostKey(const std::string& keyId, const std::string& cluster) const;
    void ChangeHostKey(Kor::Encryption::CryptoKeyPlain* key) const;

    const Welmo::Ref<Welmo::System::LockableObject> _lock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
};

}  // namespace Hostsvc
