#include "platform/host_agent/crypto_manager.h"

#include "platform/base_types/faults.h"
#include "platform/base_types/hosts.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/task_service/task_service.h"

namespace HostAgent {

using Kor::HostSystem;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

HostCrypto MakeSafeState(const Kor::Encryption::CryptoKeyPlain& key) {
    if (!key.keyId) Ardel::ThrowInvalidArgument("key.keyId");
    const Kor::Encryption::KeyProviderId* provider = key.keyId->providerId.Get();
    return {HostSystem::CRYPTOSTATE_SAFE, key.keyId->keyId, provider != nullptr ? provider->id : ""};
}

[[noreturn]] void Refuse(const std::string& refusal, const HostCrypto& current) {
    Ardel::ThrowFaultWithMsg<Kor::Fault::InvalidState>(refusal + ": the host's crypto state is " + current.state);
}

}  // namespace

CryptoManager::CryptoManager(Inventory* inventory, const Ref<TaskManager>& tasks)
    : ManagedObjectImpl("ha-crypto-manager"), _inventory(inventory), _tasks(tasks) {}

HostCrypto CryptoManager::GetState() const {
    HostCrypto state = _inventory != nullptr ? _inventory->GetCrypto() : HostCrypto();
    if (state.state.empty()) state.state = HostSystem::CRYPTOSTATE_INCAPABLE;
    return state;
}

void CryptoManager::Prepare() {
    Welmo::CallGate::Enter("HostAgent.Prepare");
    const ScopedLock guard(_changeLock);
    const HostCrypto current = GetState();
    if (_inventory == nullptr || current.state != HostSystem::CRYPTOSTATE_INCAPABLE) {
        Refuse("The host can't be prepared for encryption", current);
    }
    _inventory->SetCrypto({.state = HostSystem::CRYPTOSTATE_PREPARED});
}

void CryptoManager::Enable(Kor::Encryption::CryptoKeyPlain* key) {
    Welmo::CallGate::Enter("HostAgent.Enable");
    const ScopedLock guard(_changeLock);
    const HostCrypto before = GetState();
    const HostCrypto after = MakeSafeState(*key);
    if (before.state == HostSystem::CRYPTOSTATE_INCAPABLE) Refuse("The host key can't be set", before);
    if (before.state == after.state && (before.keyId != after.keyId || before.providerId != after.providerId)) {
        Ref<Ardel::MethodFault>(new Kor::Fault::AlreadyExists)->Raise();
    }
    _inventory->SetCrypto(after);
}

void CryptoManager::ChangeKey(Kor::Encryption::CryptoKeyPlain* key, Ref<Ardel::MoRef>& result) {
    Welmo::CallGate::Enter("HostAgent.ChangeKey");
    const HostCrypto current = GetState();
    if (current.state != HostSystem::CRYPTOSTATE_SAFE) Refuse("The host key can't be changed", current);
    const HostCrypto after = MakeSafeState(*key);
    const Ref<Task> task = _tasks->MakeTask("kor.encryption.CryptoManagerHost.changeKey", false);
    result = task->_GetRef();
    task->SetState(PexaTaskSvcLib::TASK_RUNNING, nullptr, nullptr);
    Welmo::Service::GetApp()->GetThreadPool()->Post([self = Ref<CryptoManager>(this), task, after] {
        try {
            Welmo::CallGate::Enter("HostAgent.ChangeKey.task");
            const ScopedLock guard(self->_changeLock);
            self->_inventory->SetCrypto(after);
        } catch (const std::exception& e) {
            return task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, Ardel::MakeSystemError(e.what()).Get());
        }
        task->SetState(PexaTaskSvcLib::TASK_SUCCESS, nullptr, nullptr);
    });
}

}  // namespace HostAgent
