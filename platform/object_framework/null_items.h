#pragma once

#include "platform/object_framework/any.h"

namespace Ardel {

/// Whether an array in the value, at any depth, holds a null. Whoever serves a request expects none.
bool HasNullItem(const Any& value);

}  // namespace Ardel
