#include "platform/object_framework/fault.h"

#include "platform/object_framework/type.h"
#include "platform/runtime/exception.h"

namespace Ardel {

FaultBase::Exception::Exception(MethodFault* fault)
    : Welmo::Exception(std::string("Fault cause: ") + fault->_GetTypeInfo().name + "\n"), _fault(fault) {}
FaultBase::Exception::Exception(const Exception&) = default;
FaultBase::Exception::~Exception() = default;

int FaultBase::GetResponseCode() const { return Welmo::Http::ResponseCode::InternalServerError; }

}  // namespace Ardel
