// Converts calls, results and faults into the texts that clients and servers exchange, and back.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/object_framework/fault.h"
#include "platform/object_framework/managed_object.h"
#include "platform/object_framework/soap_document.h"

namespace Ardel {

/// The key of the calling user's name in a call's context.
inline constexpr const char* kRealUser = "realUser";

/// Returns the text of a call. `context` may be null.
std::string WriteCall(const MoRef& ref, const ManagedMethod& method, const ArgumentList& arguments,
                      const RequestContext* context);

/// A call that the server has received.
///
/// The constructor parses the text, but creates no values yet. ReadContext() and ReadArguments() do that later, so the
/// server can check the user's privileges first.
///
/// The text may come from an untrusted client. All functions throw a RuntimeFault if they find an error in it, or if
/// the call would take much more memory than any real call.
class CallRequest {
public:
    explicit CallRequest(std::string text);

    const std::string& GetObjectId() const { return _objectId; }
    const std::string& GetMethod() const { return _method; }
    /// Returns the user whom the call's context names, or `caller` if it names none.
    std::string GetUser(const std::string& caller) const;
    /// Returns false if the argument is missing or null.
    bool HasArgument(std::size_t index) const;

    /// Returns the call's context. Its "operationID" is safe to log: it is short, and has no control characters.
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
/// Returns the result that the response contains. If the response contains a fault, throws the fault.
Welmo::Ref<Any> ReadResponse(std::string text);

}  // namespace Ardel
