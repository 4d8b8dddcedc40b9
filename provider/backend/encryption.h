// How the host's data is to be encrypted, or is.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/info_encrypt.h"
#include "platform/runtime/optional.h"
#include "provider/backend/pexa_manager.h"

namespace Pexasvc {

/// Nothing is set at first. A request says what it wants with the fields that are set. Holds secrets: never print one.
struct EncryptionUpdateSpec {
    Welmo::Optional<bool> enabled, changing, eraseDisksBeforeUse, syncing;
    Welmo::Optional<uint32_t> dekGenerationId;
    Welmo::Optional<std::string> kekId, hostKeyId;
    Welmo::Optional<std::string> clientCert, clientKey;
    Welmo::Optional<std::vector<HostCtl::Pexa::KmsInfo>> kmsList;
    Welmo::Optional<std::vector<std::string>> kmsServerCerts;
    Welmo::Optional<std::string> dekId, wrappedDek, oldDekId, oldWrappedDek;
    Welmo::Optional<std::string> kekVerifier, dekVerifier, oldDekVerifier, iv;
};

/// Whether new disks are to be erased first, if the request says so. That needs no key. Throws PexaCtlException.
void UpdateErasing(const KelmCtl::Pexa::PexaInfoEncrypt& kernel, const EncryptionUpdateSpec& wanted);

}  // namespace Pexasvc
