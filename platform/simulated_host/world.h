// The simulated host: all its state, for this process.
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

/// Every change is saved before it counts; one that throws, or can't be saved, changes nothing. Then it shows in the
/// directory, before the call returns.
class World {
public:
    using Change = std::function<void(Host& state)>;
    /// The state at one moment, shared by its readers. Keep it while you look into it.
    using Snapshot = std::shared_ptr<const Host>;

    /// The host of this process, from /etc/orvanta/simulated_host.json, with its clusters in the directory. Throws when
    /// that file is damaged.
    static World& Get();

    explicit World(const std::string& path);

    /// Keeps other processes from changing the state as long as this one lives. They see its changes. False: another
    /// process was first. A reboot that was asked for takes place now, and the storage kernel goes on with its work.
    bool Own();

    Snapshot Read();
    /// Throws PexaCtlException while another process owns the state.
    void Apply(const Change& change) { Apply(change, true); }
    /// Throws what Apply would throw now, and changes nothing.
    void Try(const Change& change) { Apply(change, false); }
    /// For changes of the devices themselves: calls the device handler afterwards.
    void ApplyToDevices(const Change& change);

    /// Called on the thread that changed the devices or datastores, without a lock held, with whether a device has come
    /// or gone. Null for none.
    void SetDeviceHandler(std::function<void(bool haveDevicesMoved)> handler);

private:
    void Apply(const Change& change, bool save);
    void CallDeviceHandler(bool haveDevicesMoved);
    void ShowInDirectory();
    /// Tells those who follow the state.
    void Publish() REQUIRES(_mutex);

    Welmo::System::MutexValue _mutex;
    StateFile _file GUARDED_BY(_mutex);
    Snapshot _state GUARDED_BY(_mutex);                            // current while the file is locked
    std::unique_ptr<DirectoryFeed> _directory GUARDED_BY(_mutex);  // null: the state shows nowhere
    std::list<Actor> _actors GUARDED_BY(_mutex);                   // none: another process has them
    std::function<void(bool)> _deviceHandler GUARDED_BY(_mutex);
};

}  // namespace SimulatedHost
