// Generates the directory entries about the storage objects of the host's first cluster.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/simulated_host/directory/entry_store.h"
#include "platform/simulated_host/state.h"

namespace SimulatedHost {

/// A function that adds a directory entry with this type, uuid and owner, and returns the entry.
using AddEntry = std::function<Quilm::Entry&(uint8_t type, const std::string& uuid, const std::string& owner,
                                             std::vector<uint8_t> payload)>;
/// Calls `add` for every directory entry about an object, in the order in which the entries must be written. The host
/// must have a first cluster.
void AddObjectEntries(const Host& state, const AddEntry& add);
/// Returns true if entries of this type describe an object. They belong to the object's owner, and move to the new
/// owner together with the object.
bool IsObjectEntry(uint8_t type);

}  // namespace SimulatedHost
