#pragma once

#include "platform/object_framework/any.h"

namespace Ardel {

/// Returns true if the value is or contains an array with a null item, at any depth. The server rejects such arguments,
/// because the methods of managed objects don't expect null items.
bool HasNullItem(const Any& value);

}  // namespace Ardel
