#pragma once

#include "platform/base_types/encryption.h"
#include "platform/host_agent/inventory.h"
#include "platform/host_agent/task_manager.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

/// Manages the host key, which encrypts the host's own sensitive data, such as core dumps. A host is first "incapable"
/// of encryption, then "prepared", and finally "safe", which means that it has a key. This class stores only the key's
/// id, never the key itself.
class CryptoManager : public Kor::Encryption::CryptoManagerHost, public Ardel::ManagedObjectImpl {
public:
    CryptoManager(Inventory* inventory, const Welmo::Ref<TaskManager>& tasks);

    /// Changes the state from "incapable" to "prepared". Throws InvalidState if the host is in another state.
    void Prepare() override;
    /// Sets the host key, and changes the state to "safe". Throws InvalidState if the host is "incapable", and
    /// AlreadyExists if it already has another key.
    void Enable(Kor::Encryption::CryptoKeyPlain* key) override;
    /// Starts a task that replaces the host key, and sets `result` to this task. Throws InvalidState unless the host is
    /// "safe". The task calls CallGate::Enter("HostAgent.ChangeKey.task"), so that tests can delay it or make it fail.
    void ChangeKey(Kor::Encryption::CryptoKeyPlain* key, Welmo::Ref<Ardel::MoRef>& result) override;

    HostCrypto GetState() const;

private:
    Inventory* const _inventory;  // if null, the host is always "incapable"
    const Welmo::Ref<TaskManager> _tasks;
    Welmo::System::MutexValue _changeLock;  // held during each change, so that changes run one at a time
};

}  // namespace HostAgent
