/*
 * Merges the caller's encryption settings with the host's stored configuration, has the kernel
 * generate cluster keys from them, and copies the keys into the API's type. Key server settings of
 * the caller win over the stored ones. Whether the operation is allowed is checked before the
 * kernel generates anything.
 */
#include "provider/encryption/cluster_keys.h"

#include "provider/backend/disk_faults.h"
#include "provider/backend/key_servers.h"
#include "provider/encryption/update_spec.h"

namespace Hostsvc {

using HostCtl::Pexa::KmsContext;
using HostCtl::Pexa::PexaEncrOperation;
using KelmCtl::Pexa::PexaInfoEncrypt;
using Welmo::Ref;

namespace {

// The fallback matters beyond the conversion: unknown text becomes Enablement and therefore also
// skips the check for enabled encryption in GenerateClusterKeys().
PexaEncrOperation ToOperation(const std::string& text) {
    if (text == Kor::Pexa::Host::ENCRYPTIONOPERATION_SHALLOWREKEY) return PexaEncrOperation::ShallowRekey;
    if (text == Kor::Pexa::Host::ENCRYPTIONOPERATION_DEEPREKEY) return PexaEncrOperation::DeepRekey;
    if (text == Kor::Pexa::Host::ENCRYPTIONOPERATION_DISABLEMENT) return PexaEncrOperation::Disablement;
    return PexaEncrOperation::Enablement;
}

KmsContext MakeKmsContext(const EncryptionUpdateSpec& given, const PexaInfoEncrypt& kernel,
                          const Welmo::Service::Logger& logger) {
    KmsContext context;
    logger.Log(Welmo::LEVEL_VERBOSE,
               given.kmsList.IsSet() ? "Get kmsList from encryption config" : "Get kmsList from kms info");
    context.servers = given.kmsList.IsSet() ? given.kmsList.GetValue() : Pexasvc::ReadKeyServers(kernel);
    // The client key and its certificate belong together. If the caller gives only one of them,
    // both come from the host, so that a given key isn't combined with a stored certificate.
    if (given.clientKey.IsSet() && given.clientCert.IsSet()) {
        context.clientKey = given.clientKey.GetValue();
        context.clientCert = given.clientCert.GetValue();
    } else {
        kernel.GetKmsClientKeyAndCert(context.clientKey, context.clientCert);
    }
    context.serverCerts = given.kmsServerCerts.IsSet() ? given.kmsServerCerts.GetValue() : kernel.GetKmsServerCerts();
    return context;
}

}  // namespace

Ref<Kor::Pexa::Host::ClusterKeys> GenerateClusterKeys(const KelmCtl::Pexa::PexaInfo& kernel,
                                                      const Kor::Pexa::Host::EncryptionInfo& information,
                                                      const std::string& operation,
                                                      const Welmo::Service::Logger& logger) {
    const PexaInfoEncrypt& encryption = kernel.GetInfoEncrypt();
    const std::string clusterUuid = kernel.GetInfoCluster().GetFirstClusterUuid();
    const EncryptionUpdateSpec given = ToEncryptionUpdateSpec(information);
    const KmsContext context = MakeKmsContext(given, encryption, logger);
    // Depends on the same condition as the server list in MakeKmsContext(), so that the id and the
    // servers come from the same source.
    const std::string kmsCluster = given.kmsList.IsSet() ? GetKeyProviderId(given) : encryption.GetKmsClusterId();

    const PexaEncrOperation code = ToOperation(operation);
    if (code != PexaEncrOperation::Enablement && !encryption.IsEncryptionEnabled()) {
        logger.Log(Welmo::LEVEL_INFO, "Operation: %1, isEncrEnabled: %2", static_cast<std::uint32_t>(code), false);
        Pexasvc::MakePexaMessageFault("orvanta.pexa.clustermgmt.dataencryption.msg.encryptiondisabled")->Raise();
    }
    HostCtl::Pexa::ClusterKeysInfo made;
    // Ids and an iv that the caller left out are passed on as empty text. Unlike the key server
    // settings, they aren't filled in from the host's configuration.
    encryption.GenerateClusterKeys(clusterUuid, given.kekId.GetValueOr(""), given.hostKeyId.GetValueOr(""), kmsCluster,
                                   context, ScanPartialUuid(given.iv.GetValueOr("")), code, made);
    Ref<Kor::Pexa::Host::ClusterKeys> keys(new Kor::Pexa::Host::ClusterKeys);
    keys->kekId = made.kekId;
    keys->kekVerifier = made.kekVerifier;
    keys->wrappedDek = made.wrappedDek;
    keys->dekVerifier = made.dekVerifier;
    keys->oldWrappedDek = made.oldWrappedDek;
    keys->oldDekVerifier = made.oldDekVerifier;
    keys->hostKeyId = made.hostKeyId;
    return keys;
}

}  // namespace Hostsvc
