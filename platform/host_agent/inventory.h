// What the host agent shows of the host it runs on.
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

/// How far the host has come in encrypting what it writes of itself, and with which key.
struct HostCrypto {
    std::string state{};  // of Kor::HostSystem::CryptoState; empty after the host's start
    std::string keyId{};
    std::string providerId{};
};

/// The host's devices and settings. Its operations may be called from any thread.
class Inventory {
public:
    virtual ~Inventory() = default;

    /// The devices present now, as new objects that belong to the caller.
    virtual Welmo::Ref<Ardel::DataArray<Kor::Host::ScsiLun>> Luns() = 0;
    virtual std::vector<DatastoreEntry> Datastores() = 0;
    /// The agent's advanced options that are set, by name.
    virtual std::map<std::string, std::string> Options() = 0;
    virtual HostCrypto GetCrypto() = 0;
    virtual void SetCrypto(const HostCrypto& state) = 0;
    /// Looks for devices that came or went.
    virtual void Rescan() = 0;
    /// Called after each change of the devices or datastores, on the thread that made it, without a lock held, with
    /// whether a device has come or gone. Null for none.
    virtual void SetChangeHandler(std::function<void(bool haveDevicesMoved)> handler) = 0;
};

/// The inventory of the host this process runs on. Whichever library stands for the host defines it; the first call
/// reads the host's state and throws when that can't be read.
Inventory& GetHostInventory();

}  // namespace HostAgent
