// The managed object that represents the host: its encryption state and its datastores.
#pragma once

#include "platform/base_types/hosts.h"
#include "platform/host_agent/crypto_manager.h"
#include "platform/host_agent/datastores.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/call_gate.h"

namespace HostAgent {

class HostSystem : public Kor::HostSystem, public Ardel::ManagedObjectImpl {
public:
    HostSystem(const Welmo::Ref<Datastores>& datastores, const Welmo::Ref<CryptoManager>& crypto)
        : ManagedObjectImpl("ha-host"), _datastores(datastores), _crypto(crypto) {}

    void GetRuntime(Welmo::Ref<RuntimeInfo>& result) override {
        Welmo::CallGate::Enter("HostAgent.GetRuntime");
        const HostCrypto crypto = _crypto->GetState();
        result = new RuntimeInfo;
        result->cryptoState = crypto.state;
        if (crypto.keyId.empty()) return;
        result->cryptoKeyId = new Kor::Encryption::CryptoKeyId;
        result->cryptoKeyId->keyId = crypto.keyId;
        result->cryptoKeyId->providerId = new Kor::Encryption::KeyProviderId;
        result->cryptoKeyId->providerId->id = crypto.providerId;
    }
    void GetDatastore(Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) override {
        _datastores->GetDatastore(result);
    }

private:
    const Welmo::Ref<Datastores> _datastores;
    const Welmo::Ref<CryptoManager> _crypto;
};

}  // namespace HostAgent
