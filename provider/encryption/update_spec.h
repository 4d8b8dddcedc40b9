// Converts the encryption settings between the type that API callers use and the one that the provider uses.
#pragma once

#include "provider/backend/encryption.h"
#include "types/kor/pexa/host/configuration.h"

namespace Hostsvc {

using Pexasvc::EncryptionUpdateSpec;

/// Converts settings from the API. Unset fields stay unset, and empty lists become unset.
EncryptionUpdateSpec ToEncryptionUpdateSpec(const Kor::Pexa::Host::EncryptionInfo& info);
/// Converts settings to the API's type. The result contains all keys and secrets that are set.
Welmo::Ref<Kor::Pexa::Host::EncryptionInfo> ToEncryptionInfo(const EncryptionUpdateSpec& state);

/// Returns true if the request contains keys or key servers. Returns false for the all-zero KEK, which is requested
/// with empty ids and needs neither.
bool NamesKeys(const EncryptionUpdateSpec& wanted);
/// Returns the id of the key servers' cluster, or an empty string if there are no key servers.
std::string GetKeyProviderId(const EncryptionUpdateSpec& specification);

}  // namespace Hostsvc
