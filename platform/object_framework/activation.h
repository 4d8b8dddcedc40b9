// The context of the call that the current thread is handling.
#pragma once

#include "platform/object_framework/managed_object.h"

namespace Ardel {

class Activation {
public:
    /// Sets the context of the call that this thread is handling. The destructor restores the previous one.
    explicit Activation(RequestContext* context);
    ~Activation();
    Activation(const Activation&) = delete;
    Activation& operator=(const Activation&) = delete;

    RequestContext* GetRequestContext() const { return _context.Get(); }

private:
    const Welmo::Ref<RequestContext> _context;
    Activation* const _outer;
};

/// Returns null if the current thread isn't handling a call.
Activation* GetCurrentActivation();

}  // namespace Ardel
