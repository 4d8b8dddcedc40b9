#pragma once

#include <boost/json/object.hpp>
#include <string>

#include "platform/kernel_control/progress.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {

/// Evacuates the data from a disk of this host, or from its whole disk group if it is a cache disk. Other cluster
/// members can follow the progress in the disk's DISK_DECOM_STATE entry in the cluster directory.
///
/// Run() does all the work on the caller's thread. Each step passes the call gate as "Actor" with the subject
/// "DISK_DECOM_STATE", so that tests can delay it or make it fail.
class DataMove {
public:
    /// `disk` is the storage uuid of the disk. `name` is used in error messages.
    DataMove(std::string disk, std::string name, SimulatedHost::EvacuationMode mode)
        : _disk(std::move(disk)), _name(std::move(name)), _mode(mode) {}

    /// Evacuates the data, applies `change` to the host's state and deletes the disk's directory entry.
    ///
    /// Throws PexaCtlException if the evacuation fails, or if another program cancels it by changing or deleting the
    /// directory entry. In both cases, all data is still on the disk. The entry is deleted after a cancellation. After
    /// any other failure, it is kept and contains the error.
    void Run(const HostCtl::Pexa::SequentialProgressStep& step, const SimulatedHost::World::Change& change);

private:
    // These three functions return false if another program has canceled the evacuation.
    bool MoveData(const HostCtl::Pexa::SequentialProgressStep& step, const SimulatedHost::World::Change& change);
    bool RunStep(int percent, const SimulatedHost::World::Change& change);
    bool Wait(int64_t micros) const;

    void CleanUp();
    void EnterStep();
    void RecordFailure() const;
    bool IsMoving(const SimulatedHost::Host& state) const;
    void Write(SimulatedHost::Host& state, const boost::json::object& fields) const;

    const std::string _disk;
    const std::string _name;
    const SimulatedHost::EvacuationMode _mode;
    boost::json::object _failure;  // the fields to write into the directory entry after a failure
};

}  // namespace KelmCtl::Pexa
