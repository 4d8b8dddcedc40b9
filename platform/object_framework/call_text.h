// Calls and their answers as texts, which cross from the caller to the server and back.
#pragma once

#include <string>

#include "platform/object_framework/fault.h"
#include "platform/object_framework/managed_object.h"

namespace Ardel {

struct CallRequest {
    std::string objectId;
    std::string method;
    Welmo::Ref<RequestContext> context;
    ArgumentList arguments;
};

/// The context may be null.
std::string WriteCall(const MoRef& ref, const ManagedMethod& method, const ArgumentList& arguments,
                      const RequestContext* context);
/// Raises a runtime fault for a text that holds no call.
CallRequest ReadCall(std::string text);

std::string WriteResult(const Any* result);
std::string WriteFault(const MethodFault* fault);
/// The result; throws the fault if the answer holds one.
Welmo::Ref<Any> ReadAnswer(std::string text);

}  // namespace Ardel
