// Provides the keys that a host needs before it can use encrypted disks: the host key, which the host agent uses, and
// the keys in the kernel's key cache.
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

    /// Ensures that the host agent encrypts the host's own sensitive data, such as core dumps, with the configured host
    /// key. If the host agent uses another key, this waits up to 2 minutes for the change, so the caller must not hold
    /// a lock. If the new key is unavailable, the host keeps its old key, and the next call tries again. Throws
    /// PexaCtlException, SystemError if the change times out, and the exceptions of the host agent.
    void EnsureHostCryptoState() const;
    /// Calls EnsureHostCryptoState() for a caller that holds the provider lock, and releases the lock during the call.
    /// Throws SystemError instead of PexaCtlException.
    void SetHostCryptoSafe() const REQUIRES(theProviderLock);
    /// Loads the keys that are needed to mount disks. Call this before mounting disks. Returns false if they can't be
    /// mounted yet, usually because the host key or another key that all disks need is unavailable. Throws no
    /// exceptions. Don't hold a lock during this call.
    bool CheckAndLoadKeys() const;

    /// Removes a key from the kernel's key cache. Errors are only logged.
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
