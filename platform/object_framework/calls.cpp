#include "platform/object_framework/calls.h"

#include "platform/object_framework/base_faults.h"

namespace Ardel {

void CheckOperationIndex(int index, std::size_t operationCount) {
    if (index < 0 || static_cast<std::size_t>(index) >= operationCount) ThrowInvalidArgument("index");
}

void CheckArgumentCount(std::size_t expected, std::size_t given) {
    if (given != expected) ThrowInvalidArgument("arguments");
}

}  // namespace Ardel
