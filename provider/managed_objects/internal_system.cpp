#include "provider/managed_objects/internal_system.h"

#include "platform/runtime/application.h"
#include "platform/runtime/config.h"

namespace Hostsvc {

PexaInternalSystemImpl::PexaInternalSystemImpl(const std::string& id)
    : ManagedObjectImpl(id),
      _memoryMax(static_cast<uint32_t>(
          Welmo::Service::GetApp()->GetConfig()->GetRoot()->GetInt("PexaInternalSystem/memoryMax", 8 << 20))) {}

std::string PexaInternalSystemImpl::QueryQuilm(DumpRequest::Items* queries) {
    const DumpRequest request = ReadDumpRequest(queries);
    const std::string text = DumpDirectory(request, _memoryMax);
    return request.isGzip ? GzipBase64Encode(text) : text;
}

}  // namespace Hostsvc
