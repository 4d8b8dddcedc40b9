// The served call that the current thread is working on.
#pragma once

#include "platform/object_framework/managed_object.h"

namespace Ardel {

class Activation {
public:
    /// Makes the thread work on a call with this context, until the end of the scope.
    explicit Activation(RequestContext* context);
    ~Activation();
    Activation(const Activation&) = delete;
    Activation& operator=(const Activation&) = delete;

    RequestContext* GetRequestContext() const { return _context.Get(); }

private:
    const Welmo::Ref<RequestContext> _context;
    Activation* const _outer;
};

/// Null when the thread serves no call.
Activation* GetCurrentActivation();

}  // namespace Ardel
