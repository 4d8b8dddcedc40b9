// The encryption settings of this host, as clients read and change them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernel_control/info_encrypt.h"
#include "platform/runtime/optional.h"
#include "provider/backend/pexa_manager.h"

namespace Pexasvc {

/// Encryption settings of this host. If they were read from the kernel, all fields have a value. A request to change
/// them has values only for the fields that should change. Contains secret keys, so never log it.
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

/// Changes whether disks must be erased before this host uses them. Does nothing if `wanted.eraseDisksBeforeUse` has no
/// value. Works without any encryption key. Throws PexaCtlException.
void UpdateEraseDisksBeforeUse(const KelmCtl::Pexa::PexaInfoEncrypt& kernel, const EncryptionUpdateSpec& wanted);

}  // namespace Pexasvc
