/*
 * Brings the host agent to the configured host key and loads the keys for mounting disks.
 * EnsureHostCryptoState() compares the configuration with the key cache and the agent's runtime
 * state, and asks the key servers only if they differ. A host without a key gets one through
 * Enable(), while a host that is already safe goes through ChangeHostKey(), which waits for a task
 * of the agent. SetHostCryptoSafe() and CheckAndLoadKeys() wrap this for callers with different
 * needs for locks and errors. The provider lock must be free during the wait.
 */
#include "provider/encryption/host_key.h"

#include "platform/base_types/faults.h"
#include "platform/kernel_control/host_roles.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/string_util.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/quayd_connection.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using KelmCtl::Pexa::PexaInfoEncrypt;
using Kor::HostSystem;
using Kor::Encryption::CryptoKeyId;
using Kor::Encryption::CryptoKeyPlain;
using PexaMgmt::QuaydConnection;
using Welmo::Ref;

namespace {

// The first read comes without a sleep, so 41 reads contain 40 sleeps of 3 s, which makes 120 s in
// total.
constexpr int kMaxTaskReads = 41;
constexpr int64_t kTaskReadMicros = 3'000'000;

using RuntimeInfo = HostSystem::RuntimeInfo;

// Asks the agent anew on each call, so a result from before Prepare() must be replaced by another
// read.
Ref<RuntimeInfo> ReadRuntime() {
    Ref<RuntimeInfo> runtime;
    QuaydConnection::GetInstance()->GetHostSystem()->GetRuntime(runtime);
    return runtime;
}

// An unset state counts as incapable. After this check has returned false, cryptoState is
// therefore known to be set.
bool IsIncapable(const RuntimeInfo& runtime) {
    return runtime.cryptoState.GetValueOr(HostSystem::CRYPTOSTATE_INCAPABLE) == HostSystem::CRYPTOSTATE_INCAPABLE;
}

Ref<CryptoKeyId> MakeKeyId(const std::string& keyId, const std::string& cluster) {
    Ref<CryptoKeyId> id(new CryptoKeyId);
    id->keyId = keyId;
    id->providerId = new Kor::Encryption::KeyProviderId;
    id->providerId->id = cluster;
    return id;
}

}  // namespace

// Returns true if the key id is present, along with a cluster id unless a cloud key service is
// used. Otherwise the missing key is tolerated, with the result false, only if Krenn and
// encryption are enabled and there is no DEK id yet. All other combinations throw.
bool HostKey::HasHostKey(const std::string& keyId, const std::string& cluster) const {
    const PexaInfoEncrypt& encrypt = _kernel->GetInfoEncrypt();
    const bool isCloudKms = encrypt.IsEncryptionUseCloudKms();
    if (!keyId.empty() && (isCloudKms || !cluster.empty())) return true;
    if (isCloudKms) {
        _logger->Log(Welmo::LEVEL_ERROR, "%1 host key id %2", "EnsureHostCryptoState", keyId);
    } else {
        _logger->Log(Welmo::LEVEL_ERROR, "%1 host key id %2 kms cluster id %3", "EnsureHostCryptoState", keyId,
                     cluster);
    }
    if (!_kernel->GetInfoCluster().IsPexaKrennEnabled(true) || !encrypt.IsEncryptionEnabled() ||
        !encrypt.GetDekId().empty()) {
        throw PexaCtlException("Host key not valid");
    }
    _logger->Log(Welmo::LEVEL_INFO, "%1 skip load host key due to encryption is disabled", "EnsureHostCryptoState");
    return false;
}

void HostKey::EnsureHostCryptoState() const {
    const PexaInfoEncrypt& encrypt = _kernel->GetInfoEncrypt();
    if (encrypt.IsInCldx()) {
        _logger->Log(Welmo::LEVEL_INFO, "Core dump encryption is disabled in Cldx");
        return;
    }
    const std::string keyId = encrypt.GetRealHostKeyId();
    const std::string cluster = encrypt.GetKmsClusterId();
    if (!HasHostKey(keyId, cluster)) return;
    // This check needs neither the agent nor the key servers, so it comes before both.
    if (encrypt.IsHostKeyMatchKeyCache()) {
        _logger->Log(Welmo::LEVEL_INFO, "Host key is in key cache. Host is already safe with the same key.");
        return;
    }

    Kor::Encryption::CryptoManagerHost* const agent = QuaydConnection::GetInstance()->GetCryptoManager();
    Ref<RuntimeInfo> runtime = ReadRuntime();
    if (IsIncapable(*runtime)) {
        try {
            agent->Prepare();
        } catch (const Kor::Fault::InvalidState::Exception&) {  // another client has already prepared the host
            _logger->Log(Welmo::LEVEL_INFO, "Failed to prepare host crypto state");
        }
        // Whether Prepare() succeeded or another client was faster, the state read now decides.
        runtime = ReadRuntime();
        if (IsIncapable(*runtime)) throw PexaCtlException("Cannot prepare host crypto state");
    }
    const bool isSafe = runtime->cryptoState.GetValue() == HostSystem::CRYPTOSTATE_SAFE;
    const Ref<CryptoKeyPlain> key(new CryptoKeyPlain);
    // The id is enough for the comparison below. The key data follows later, so an unchanged key
    // causes no request to the key servers.
    key->keyId = MakeKeyId(keyId, cluster);
    if (isSafe && runtime->cryptoKeyId && runtime->cryptoKeyId->_IsEqual(key->keyId.Get(), false)) {
        _logger->Log(Welmo::LEVEL_INFO, "Host is already safe with the same key (keyId:%1 KmsClusterId:%2)", keyId,
                     cluster);
        return;
    }

    try {
        key->keyData = Welmo::StringUtil::Base64Encode(encrypt.RetrieveHostKey());
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to retrieve host key from KMS: %1", e);
        // A safe host can go on with its present key. A host that isn't safe has none to fall back
        // on, so its caller must learn of the failure.
        if (isSafe) return;
        throw;
    }
    // The key is retrieved for the configuration of that moment, not for the ids read above. If h1
    // became h2 meanwhile, the data of h2 would be sent under the id h1.
    if (encrypt.GetRealHostKeyId() != keyId || encrypt.GetKmsClusterId() != cluster) {
        return EnsureHostCryptoState();  // start again, because the configuration has changed
    }
    key->algorithm = "AES-256";
    if (isSafe) return ChangeHostKey(key.Get());
    try {
        agent->Enable(key.Get());
        _logger->Log(Welmo::LEVEL_INFO, "Initial host key set to keyId:%1 (KmsClusterId:%2)", keyId, cluster);
    } catch (const Kor::Fault::AlreadyExists::Exception& e) {
        // The host keeps the key that it got in the meantime. The next call finds it safe and
        // takes the path through ChangeHostKey().
        _logger->Log(Welmo::LEVEL_WARNING, "Host is already in crypto safe state with a different host key: %1", e);
    }
}

// Starts the change in the agent and polls its task. A refused or failed change is only logged,
// because the host still has its old key; only a missing result throws.
void HostKey::ChangeHostKey(CryptoKeyPlain* key) const {
    QuaydConnection* const agent = QuaydConnection::GetInstance();
    Ref<Ardel::MoRef> ref;
    try {
        agent->GetCryptoManager()->ChangeKey(key, ref);
    } catch (const Kor::Fault::InvalidState::Exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to change host key: %1", e);
        return;
    }
    const Ref<Kor::Task> task = agent->CreateStub<Kor::Task>(ref.Get());
    for (int reads = 0; reads < kMaxTaskReads; ++reads) {
        // Leaving the loop here ends in the same fault as a timeout, since the result of the
        // change is unknown.
        if (reads > 0 && !Welmo::Clock::Sleep(kTaskReadMicros)) break;  // the daemon is shutting down
        Ref<Kor::TaskInfo> info;
        task->GetInfo(info);
        // A read without info uses up one of the attempts, so a task that never reports anything
        // times out too.
        if (!info) continue;
        if (info->state == PexaTaskSvcLib::TASK_SUCCESS) {
            _logger->Log(Welmo::LEVEL_INFO, "Host key changed to keyId:%1 (KmsClusterId:%2)", key->keyId->keyId,
                         key->keyId->providerId->id);
            return;
        }
        if (info->state == PexaTaskSvcLib::TASK_ERROR) {
            _logger->Log(Welmo::LEVEL_WARNING, "Failed to change host key with error: %1", info->error);
            return;
        }
    }
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("ChangeKey task timed out");
}

void HostKey::SetHostCryptoSafe() const {
    // The pause lies outside the try block, so the lock is held again by the time an exception
    // reaches the caller.
    const ProviderPause pause(_lock);
    try {
        EnsureHostCryptoState();
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error setting host in crypto safe state: %1", e.GetMessage());
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

bool HostKey::CheckAndLoadKeys() const {
    // Stays false if anything below throws, which tells the caller not to mount yet.
    bool isLoaded = false;
    try {
        bool isEnabled = false;
        {
            // The guard covers only the cached flag. Its scope must end before
            // EnsureHostCryptoState(), which can wait for minutes.
            const ProviderGuard guard(_lock);
            isEnabled = _state->IsPexaEnabledCachedLocked();
        }
        const bool isWitness = _kernel->GetNodeType() != KelmCtl::Pexa::DATA_NODE;
        const PexaInfoEncrypt& encrypt = _kernel->GetInfoEncrypt();
        const bool isEncrypted = encrypt.IsEncryptionEnabled();
        if (!isEnabled || isWitness || !isEncrypted) {
            _logger->Log(Welmo::LEVEL_INFO, "No need to load keys,pexaEnabled: %1, witness: %2, encryption: %3",
                         isEnabled, isWitness, isEncrypted);
            // With nothing to load, mounting needs no keys, so this counts as success.
            return true;
        }
        _logger->Log(Welmo::LEVEL_INFO, "Ensure host crypto safe before load KEK");
        // If this throws, no disk keys are loaded. An unreachable key server doesn't throw on a
        // host that is already safe, so loading continues there.
        EnsureHostCryptoState();
        if (_kernel->GetInfoCluster().IsPexaKrennEnabled(true)) {
            isLoaded = encrypt.CheckAndLoadKeysPexa2();
        } else {
            // The kernel skips disk groups whose key is missing. Allow mounting anyway: a group whose key is lost
            // forever must not block the other groups.
            const bool isComplete = encrypt.CheckAndLoadKeys();
            if (!isComplete) _logger->Log(Welmo::LEVEL_WARNING, "Keys of disk groups are missing");
            isLoaded = true;
        }
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to check and load keys: %1", e.GetMessage());
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Exception happened while running CheckAndLoadKeys: %1", e);
    }
    _logger->Log(Welmo::LEVEL_INFO, "CheckAndLoadKeys loaded: %1", isLoaded);
    return isLoaded;
}

// Callers remove a key after the configuration has stopped using it. A failure leaves a
// superfluous key in the cache and must not undo their work.
void HostKey::RemoveKeyFromKeyCache(const std::string& keyId) const {
    try {
        _kernel->GetInfoEncrypt().RemoveKeyFromKeyCache(keyId);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to remove old key from key cache: %1", e);
    }
}

}  // namespace Hostsvc
