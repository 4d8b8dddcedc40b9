// The cluster's encryption, as the API carries it to this host and back.
#pragma once

#include "provider/backend/encryption.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

using Pexasvc::EncryptionUpdateSpec;

/// What is unset stays so; a list without entries becomes unset.
EncryptionUpdateSpec ToEncryptionUpdateSpec(const Kor::Pexa::Host::EncryptionInfo& info);
/// With all keys and secrets that are set.
Welmo::Ref<Kor::Pexa::Host::EncryptionInfo> ToEncryptionInfo(const EncryptionUpdateSpec& state);

/// Whether keys or key servers are asked for. The all-zero KEK, which is named by empty ids, needs none.
bool NamesKeys(const EncryptionUpdateSpec& wanted);
/// The key servers' cluster; empty for none.
std::string GetKeyProviderId(const EncryptionUpdateSpec& specification);

}  // namespace Hostsvc
