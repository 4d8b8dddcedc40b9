// Calls and their answers as texts, which cross from the caller to the server and back.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/object_framework/fault.h"
#include "platform/object_framework/managed_object.h"
#include "platform/object_framework/soap_document.h"

namespace Ardel {

/// In the context of a call, for whom it is made.
inline constexpr const char* kRealUser = "realUser";

/// The context may be null.
std::string WriteCall(const MoRef& ref, const ManagedMethod& method, const ArgumentList& arguments,
                      const RequestContext* context);

/// A call that came in. Its text is taken apart at once, but values are made of it only when they are asked for, so
/// that it is known before who calls what. It may come from anywhere: whatever is wrong with it raises a runtime fault,
/// and so does one that would take much more memory than any real call.
class CallRequest {
public:
    explicit CallRequest(std::string text);

    const std::string& GetObjectId() const { return _objectId; }
    const std::string& GetMethod() const { return _method; }
    /// Whom the context names; the caller when it names nobody.
    std::string GetUser(const std::string& caller) const;
    /// False for one that is missing or null.
    bool HasArgument(std::size_t index) const;

    /// The "operationID" in it can be logged as it is.
    Welmo::Ref<RequestContext> ReadContext();
    ArgumentList ReadArguments();

private:
    SoapDocument _document;
    std::string _objectId;
    std::string _method;
    std::vector<std::pair<std::string, pugi::xml_node>> _context;
    std::vector<pugi::xml_node> _arguments;
};

std::string WriteResult(const Any* result);
std::string WriteFault(const MethodFault* fault);
/// The result; throws the fault if the answer holds one.
Welmo::Ref<Any> ReadAnswer(std::string text);

}  // namespace Ardel
