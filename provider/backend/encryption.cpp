#include "provider/backend/encryption.h"

#include "platform/object_framework/base_faults.h"

namespace Pexasvc {

EncryptionUpdateSpec PexaManagerImpl::GetEncryptionInfo(bool) const { Ardel::ThrowNotSupported("GetEncryptionInfo"); }

ClaimUnmountedDGReq PexaManagerImpl::UpdateEncryption(const EncryptionUpdateSpec&) {
    Ardel::ThrowNotSupported("UpdateEncryption");
}

}  // namespace Pexasvc
