// What the directory of the host's first cluster has about its objects.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/simulated_host/directory/entry_store.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// Appends an entry of this type, uuid and owner.
using AddEntry = std::function<Quilm::Entry&(uint8_t type, const std::string& uuid, const std::string& owner,
                                             std::vector<uint8_t> payload)>;
/// In the order in which they are written. The host has a first cluster.
void AddObjectEntries(const Host& state, const AddEntry& add);
/// Whether entries of this type go with the object, and not with their owner.
bool IsObjectEntry(uint8_t type);

}  // namespace SimulatedHost
