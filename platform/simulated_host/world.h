#pragma once

#include <functional>
#include <list>
#include <memory>
#include <string>

#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/locks.h"
#include "platform/simulated_host/actor.h"
#include "platform/simulated_host/directory_feed.h"
#include "platform/simulated_host/saved_state.h"

namespace SimulatedHost {

/// The simulated host on which this process runs. Its state changes only through Apply(). Each change is saved to a
/// file before it takes effect. If a change throws an exception or can't be saved, the state is unchanged. When Apply()
/// returns, the change is also visible in the cluster directory.
class World {
public:
    using Change = std::function<void(Host& state)>;
    /// An immutable copy of the host's state. Keep this pointer as long as you use anything in the copy.
    using Snapshot = std::shared_ptr<const Host>;

    /// Returns the simulated host of this process. The first call loads the host's state from
    /// /etc/orvanta/simulated_host.json, and publishes its clusters in the simulated cluster directory. Throws if the
    /// file is damaged.
    static World& Get();

    explicit World(const std::string& path);

    /// Makes this process the owner of the host's state until this object is destroyed. Other processes can still read
    /// the state, but not change it. Returns false if another process owns the state. Otherwise, also simulates a
    /// reboot if one was requested, and resumes the background work of the storage kernel.
    bool Own();

    Snapshot Read();
    /// Changes the state. Throws PexaCtlException if another process owns it.
    void Apply(const Change& change) { Apply(change, true); }
    /// Throws the exception that Apply() would throw now, but never changes the state.
    void Try(const Change& change) { Apply(change, false); }
    /// Changes the host's disks. Works like Apply(), but also calls the device handler afterwards.
    void ApplyToDevices(const Change& change);

    /// Sets the function to call after each ApplyToDevices() and each change of the mounted datastores.
    /// `haveDevicesChanged` is true if a disk was added or removed. The function is called on the thread that made the
    /// change, without a lock held. `handler` can be null.
    void SetDeviceHandler(std::function<void(bool haveDevicesChanged)> handler);

private:
    void Apply(const Change& change, bool save);
    void CallDeviceHandler(bool haveDevicesChanged);
    void ShowInDirectory();
    /// Updates the directory and the actors to match the new state.
    void Publish() REQUIRES(_mutex);

    Welmo::System::MutexValue _mutex;
    StateFile _file GUARDED_BY(_mutex);
    Snapshot _state GUARDED_BY(_mutex);                            // up to date only while _file is locked
    std::unique_ptr<DirectoryFeed> _directory GUARDED_BY(_mutex);  // null if the state isn't published
    std::list<Actor> _actors GUARDED_BY(_mutex);                   // empty unless this process owns the state
    std::function<void(bool)> _deviceHandler GUARDED_BY(_mutex);
};

}  // namespace SimulatedHost
