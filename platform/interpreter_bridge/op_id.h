// Operation ids. An operation id is a string that identifies the request or event that a thread is handling. It appears
// in the thread's log lines. This file doesn't need a Python interpreter.
#pragma once

#include <string>

#include "platform/runtime/object.h"

namespace Welmo::Service {
class Logger;
}

namespace PyCppArdel {

/// Sets the thread's operation id until the end of the scope, and then restores the previous one. The id consists of
/// `first` and `second`, joined by "-". If one of them is empty, the id is the other one.
class OpIdOnStack {
public:
    OpIdOnStack(const std::string& first, const std::string& second);
    /// Sets the operation id to the name of an event, unless the thread already has an operation id.
    static OpIdOnStack ForEvent(const std::string& name) { return {GetOpId().empty() ? name : "", GetOpId()}; }
    ~OpIdOnStack();
    OpIdOnStack(const OpIdOnStack&) = delete;
    OpIdOnStack& operator=(const OpIdOnStack&) = delete;

    /// Returns the thread's operation id, or an empty string if it has none.
    static std::string GetOpId();

private:
    const std::string _opId;
    const OpIdOnStack* const _outer;
    std::string _outerLogText;
};

/// Logs the beginning and the end of an operation with the level LEVEL_TRIVIA.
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

/// Returns a string from the context of the request that this thread is handling. `key` is, for example, "operationID".
/// Returns an empty string if there is no request, or if its context has no string with this key.
std::string PyCppArdel_GetRequestContext(const std::string& key);
