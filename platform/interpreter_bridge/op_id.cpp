/*
 * Keeps a chain of operation ids for each thread, and logs where operations begin and end. The
 * objects live on the stack and point to the one they replace, so they must end in the reverse
 * order of their creation, on the thread that created them. The log context is changed and
 * restored along with the chain.
 */
#include "platform/interpreter_bridge/op_id.h"

#include "platform/object_framework/activation.h"
#include "platform/runtime/log.h"

namespace PyCppArdel {

namespace {

thread_local const OpIdOnStack* tInnermost = nullptr;

std::string Join(const std::string& first, const std::string& second) {
    return first.empty() || second.empty() ? first + second : first + "-" + second;
}

}  // namespace

OpIdOnStack::OpIdOnStack(const std::string& first, const std::string& second)
    : _opId(Join(first, second)), _outer(tInnermost), _outerLogText(Welmo::Service::SetLogContext("opID", _opId)) {
    // This address stays valid because the class can't be copied, and ForEvent() constructs its
    // result directly in the caller's variable.
    tInnermost = this;
}

OpIdOnStack::~OpIdOnStack() {
    tInnermost = _outer;
    Welmo::Service::SetLogContext("opID", _outerLogText);
}

std::string OpIdOnStack::GetOpId() { return tInnermost != nullptr ? tInnermost->_opId : ""; }

OpTracer::OpTracer(std::string name, Welmo::Service::Logger* logger) : _logger(logger), _name(std::move(name)) {
    // A null logger is allowed and turns the tracer off.
    if (_logger) _logger->Log(Welmo::LEVEL_TRIVIA, "%1 begins", _name);
}

OpTracer::~OpTracer() {
    if (_logger) _logger->Log(Welmo::LEVEL_TRIVIA, "%1 ends", _name);
}

}  // namespace PyCppArdel

std::string PyCppArdel_GetRequestContext(const std::string& key) {
    const Ardel::Activation* activation = Ardel::GetCurrentActivation();
    if (activation == nullptr || activation->GetRequestContext() == nullptr) return "";
    const Welmo::Ref<Ardel::Any> value = activation->GetRequestContext()->Get(key);
    // The cast gives null both for a missing value and for one that isn't a string, so both cases
    // end in the empty string.
    const auto* text = dynamic_cast<const Ardel::Primitive<std::string>*>(value.Get());
    return text != nullptr ? text->GetValue() : "";
}
