#include "platform/object_framework/call_text.h"

#include <string_view>

#include "platform/object_framework/faults.h"

namespace Ardel {

namespace {

const SoapTag kObject("object");
const SoapTag kMethod("method");
const SoapTag kKey("key");
const SoapTag kValue("value");
const SoapTag kArgument("argument");
const SoapTag kResult("result");
const SoapTag kFault("fault");

constexpr const char* kOperationId = "operationID";

/// Limits the memory for a request to about 100 MB for its XML elements, and another 100 MB for its objects.
constexpr SoapLimits kRequestLimits{.markupCharacters = 1'000'000, .objects = 100'000};

/// Removes control characters from an operation's id, and shortens it to 128 bytes. The id appears in every log message
/// about the operation, so it must not contain line breaks or fill the log.
std::string MakeLoggable(std::string id) {
    constexpr std::size_t kMaxLength = 128;
    std::erase_if(id, [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7F'; });
    if (id.size() <= kMaxLength) return id;
    std::size_t end = kMaxLength;
    // Don't cut a UTF-8 character in half.
    while (end > 0 && (static_cast<unsigned char>(id[end]) & 0xC0U) == 0x80U) end--;
    return id.substr(0, end);
}

}  // namespace

std::string WriteCall(const MoRef& ref, const ManagedMethod& method, const ArgumentList& arguments,
                      const RequestContext* context) {
    std::string text = "<call>";
    AppendSoapText(text, kObject, ref.GetId());
    AppendSoapText(text, kMethod, method.GetWireName());
    if (context != nullptr) {
        for (const auto& [key, value] : context->GetAll()) {
            AppendSoapText(text, kKey, key);
            AppendSoapElement(text, kValue, value.Get());
        }
    }
    for (const Welmo::Ref<Any>& argument : arguments) AppendSoapElement(text, kArgument, argument.Get());
    return text += "</call>";
}

CallRequest::CallRequest(std::string text) : _document(std::move(text), kRequestLimits) {
    std::string key;
    for (const pugi::xml_node element : _document.GetRoot()) {
        const std::string_view name = element.name();
        if (name == kArgument.GetName()) {
            _arguments.push_back(element);
        } else if (name == kObject.GetName()) {
            _objectId = SoapDocument::ReadText(element);
        } else if (name == kMethod.GetName()) {
            _method = SoapDocument::ReadText(element);
        } else if (name == kKey.GetName()) {
            key = SoapDocument::ReadText(element);
        } else if (name == kValue.GetName()) {
            _context.emplace_back(key, element);
        } else {
            ThrowRuntimeFault("The request is not a valid call");
        }
    }
}

std::string CallRequest::GetUser(const std::string& caller) const {
    std::string user = caller;
    for (const auto& [key, element] : _context) {
        if (key != kRealUser) continue;
        if (!SoapDocument::IsText(element)) ThrowRuntimeFault("The value of \"realUser\" is not a string");
        user = SoapDocument::ReadText(element);
    }
    return user;
}

bool CallRequest::HasArgument(std::size_t index) const {
    return index < _arguments.size() && !SoapDocument::IsNull(_arguments[index]);
}

Welmo::Ref<RequestContext> CallRequest::ReadContext() {
    Welmo::Ref<RequestContext> context = CreateRequestContext();
    for (const auto& [key, element] : _context) {
        Welmo::Ref<Any> value = _document.Read(element);
        const auto* text = dynamic_cast<const Primitive<std::string>*>(value.Get());
        if (key == kOperationId && text != nullptr) {
            value = new Primitive<std::string>(MakeLoggable(text->GetValue()));
        }
        context->Set(key, value.Get());
    }
    return context;
}

ArgumentList CallRequest::ReadArguments() {
    ArgumentList arguments;
    arguments.reserve(_arguments.size());
    for (const pugi::xml_node element : _arguments) arguments.push_back(_document.Read(element));
    return arguments;
}

std::string WriteResult(const Any* result) {
    std::string text;
    AppendSoapElement(text, kResult, result);
    return text;
}

std::string WriteFault(const MethodFault* fault) {
    std::string text;
    AppendSoapElement(text, kFault, fault);
    return text;
}

Welmo::Ref<Any> ReadResponse(std::string text) {
    SoapDocument document(std::move(text));
    const Welmo::Ref<Any> value = document.Read(document.GetRoot());
    if (document.GetRoot().name() != kFault.GetName()) return value;
    if (auto* fault = dynamic_cast<FaultBase*>(value.Get())) fault->Raise();
    ThrowRuntimeFault("The response should contain a fault but doesn't");
}

}  // namespace Ardel
