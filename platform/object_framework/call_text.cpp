#include "platform/object_framework/call_text.h"

#include <string_view>

#include "platform/object_framework/faults.h"
#include "platform/object_framework/soap_document.h"

namespace Ardel {

namespace {

const SoapTag kObject("object");
const SoapTag kMethod("method");
const SoapTag kKey("key");
const SoapTag kValue("value");
const SoapTag kArgument("argument");
const SoapTag kResult("result");
const SoapTag kFault("fault");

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

CallRequest ReadCall(std::string text) {
    const SoapDocument document(std::move(text));
    CallRequest call;
    call.context = CreateRequestContext();
    std::string key;
    for (const pugi::xml_node element : document.GetRoot()) {
        const std::string_view name = element.name();
        if (name == kArgument.GetName()) {
            call.arguments.push_back(SoapDocument::Read(element));
        } else if (name == kObject.GetName()) {
            call.objectId = SoapDocument::ReadText(element);
        } else if (name == kMethod.GetName()) {
            call.method = SoapDocument::ReadText(element);
        } else if (name == kKey.GetName()) {
            key = SoapDocument::ReadText(element);
        } else if (name == kValue.GetName()) {
            call.context->Set(key, SoapDocument::Read(element).Get());
        } else {
            ThrowRuntimeFault("The text holds no call");
        }
    }
    return call;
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

Welmo::Ref<Any> ReadAnswer(std::string text) {
    const SoapDocument document(std::move(text));
    const Welmo::Ref<Any> value = SoapDocument::Read(document.GetRoot());
    if (document.GetRoot().name() != kFault.GetName()) return value;
    if (auto* fault = dynamic_cast<FaultBase*>(value.Get())) fault->Raise();
    ThrowRuntimeFault("The answer holds no fault where it announces one");
}

}  // namespace Ardel
