#pragma once

#include <cstdint>

#include "provider/backend/disk_faults.h"

namespace Pexasvc {

/// Calls `attempt` with each item and its index, even if earlier items have failed. `attempt` returns a fault if it
/// fails, otherwise null. Returns the faults combined into one, or null if there were none. If `attempt` throws a
/// fault, stops immediately and returns only that fault.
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
