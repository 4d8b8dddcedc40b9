// Operation ids: the text that names the request or event for which a thread works. Needs no interpreter.
#pragma once

#include <string>

#include "platform/runtime/object.h"

namespace Welmo::Service {
class Logger;
}

namespace PyCppArdel {

/// A scope with an operation id of its own, which every log line of the thread carries. The id consists of those of the
/// two texts that are not empty, joined by "-". The previous id is back when the scope ends.
class OpIdOnStack {
public:
    OpIdOnStack(const std::string& first, const std::string& second);
    /// Named after an event, unless the thread already works for something.
    static OpIdOnStack ForEvent(const std::string& name) { return {GetOpId().empty() ? name : "", GetOpId()}; }
    ~OpIdOnStack();
    OpIdOnStack(const OpIdOnStack&) = delete;
    OpIdOnStack& operator=(const OpIdOnStack&) = delete;

    /// The id of the thread's innermost scope; empty without one.
    static std::string GetOpId();

private:
    const std::string _opId;
    const OpIdOnStack* const _outer;
    std::string _outerLogText;
};

/// Logs the begin and the end of an operation at level 7.
class OpTracer {
public:
    OpTracer(std::string name, Welmo::Service::Logger* logger);
    ~OpTracer();
    OpTracer(const OpTracer&) = delete;
    OpTracer& operator=(const OpTracer&) = delete;

private:
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const std::string _name;
};

}  // namespace PyCppArdel

/// A text that travels with the request that this thread serves ("operationID"); empty without a request or value.
std::string PyCppArdel_GetRequestContext(const std::string& key);
