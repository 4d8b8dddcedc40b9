// The host agent's access to the host's devices, datastores and settings. Each kind of host implements this interface.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/object_framework/array.h"

namespace Kor::Host {
class ScsiLun;
}

namespace HostAgent {

struct DatastoreEntry {
    std::string id;
    std::string name;
    std::string type;
    std::string containerId;

    bool operator==(const DatastoreEntry&) const = default;
};

/// The host's encryption state, and the id of the host key.
struct HostCrypto {
    std::string state{};  // a value of Kor::HostSystem::CryptoState, or empty after a restart of the host
    std::string keyId{};
    std::string providerId{};
};

/// All functions are thread-safe.
class Inventory {
public:
    virtual ~Inventory() = default;

    /// Returns the devices that are present now. The returned objects belong to the caller.
    virtual Welmo::Ref<Ardel::DataArray<Kor::Host::ScsiLun>> Luns() = 0;
    virtual std::vector<DatastoreEntry> Datastores() = 0;
    /// Returns the host agent's advanced options by name. Options that aren't set are missing.
    virtual std::map<std::string, std::string> Options() = 0;
    virtual HostCrypto GetCrypto() = 0;
    virtual void SetCrypto(const HostCrypto& state) = 0;
    /// Looks for devices that were added or removed.
    virtual void Rescan() = 0;
    /// Sets the function that is called after each change to the devices or datastores. `haveDevicesChanged` is true if
    /// a device was added or removed. The function runs on the thread that made the change, without a lock held. If
    /// `handler` is null, changes are no longer reported.
    virtual void SetChangeHandler(std::function<void(bool haveDevicesChanged)> handler) = 0;
};

/// Returns the inventory of the host on which this process runs. The host's own library defines this function, not the
/// host agent. The first call reads the host's state, and throws an exception if that fails.
Inventory& GetHostInventory();

}  // namespace HostAgent
