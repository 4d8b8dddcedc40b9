// Moving the data off a disk of this host, while the cluster looks on.
#pragma once

#include <boost/json/object.hpp>
#include <string>

#include "platform/kernel_control/progress.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {

/// Off one disk, or off the group of a cache disk. All of it happens in Run, on the caller's thread, in steps that pass
/// the call gate as "Actor" with subject "DISK_DECOM_STATE".
class DataMove {
public:
    /// By storage uuid. Failures call the disk by its name.
    DataMove(std::string disk, std::string name, SimulatedHost::EvacuationMode mode)
        : _disk(std::move(disk)), _name(std::move(name)), _mode(mode) {}

    /// Then changes the host's state, and the disk's entry goes. Throws PexaStorageException, also when it was stopped:
    /// then nothing has moved. After any other failure the entry stays and tells the reason.
    void Run(const HostCtl::Pexa::SequentialProgressStep& step, const SimulatedHost::World::Change& change);

private:
    // False: somebody stopped it.
    bool MoveData(const HostCtl::Pexa::SequentialProgressStep& step, const SimulatedHost::World::Change& change);
    bool TakeStep(int percent, const SimulatedHost::World::Change& change);
    bool Wait(int64_t micros) const;

    void CleanUp();
    void EnterStep();
    void TellFailure() const;
    bool IsMoving(const SimulatedHost::Host& state) const;
    void Write(SimulatedHost::Host& state, const boost::json::object& fields) const;

    const std::string _disk;
    const std::string _name;
    const SimulatedHost::EvacuationMode _mode;
    boost::json::object _failure;  // what the entry says after one
};

}  // namespace KelmCtl::Pexa
