// The key with which the host encrypts what it writes of itself.
#pragma once

#include "platform/base_types/encryption.h"
#include "platform/host_agent/inventory.h"
#include "platform/host_agent/task_manager.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

/// Takes the host from incapable to prepared and safe. Of a key only its id is kept.
class CryptoManager : public Kor::Encryption::CryptoManagerHost, public Ardel::ManagedObjectImpl {
public:
    CryptoManager(Inventory* inventory, const Welmo::Ref<TaskManager>& tasks);

    /// Raises InvalidState unless the host is incapable.
    void Prepare() override;
    /// Raises InvalidState for an incapable host, and AlreadyExists for one that is safe with another key.
    void Enable(Kor::Encryption::CryptoKeyPlain* key) override;
    /// Raises InvalidState unless the host is safe. The task's work passes the call gate as "HostAgent.ChangeKey.task".
    void ChangeKey(Kor::Encryption::CryptoKeyPlain* key, Welmo::Ref<Ardel::MoRef>& result) override;

    HostCrypto GetState() const;

private:
    Inventory* const _inventory;  // null: the host is incapable for good
    const Welmo::Ref<TaskManager> _tasks;
    Welmo::System::MutexValue _turn;  // one change at a time
};

}  // namespace HostAgent
