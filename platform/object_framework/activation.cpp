#include "platform/object_framework/activation.h"

namespace Ardel {

namespace {
thread_local Activation* sCurrent = nullptr;
}

Activation::Activation(RequestContext* context) : _context(context), _outer(sCurrent) { sCurrent = this; }
Activation::~Activation() { sCurrent = _outer; }

Activation* GetCurrentActivation() { return sCurrent; }

}  // namespace Ardel
