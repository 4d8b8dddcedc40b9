#pragma once

#include <cstdint>

#include "provider/backend/disk_faults.h"

namespace Pexasvc {

/// Tries each item to the end, and returns the faults of those that failed as one. The attempt takes the item and its
/// position, and returns its fault or null. A fault that it throws ends the loop, and is the answer alone.
template <class Items, class Attempt>
[[nodiscard]] Welmo::Ref<Ardel::MethodFault> ForEachItem(const Items& items, Attempt attempt) {
    Welmo::Ref<Ardel::MethodFault> collected;
    try {
        uint32_t index = 0;
        for (const auto& item : items) {
            const Welmo::Ref<Ardel::MethodFault> fault = attempt(item, index++);
            AccumulateDiskOpFault(fault.Get(), collected);
        }
    } catch (const Ardel::MethodFault::Exception& e) {
        return e.GetFault();
    }
    return collected;
}

}  // namespace Pexasvc
