#include "platform/simulated_host/world.h"

#include <memory>

#include "platform/directory/directory.h"

namespace SimulatedHost {

using Welmo::System::ScopedLock;

namespace {

/// Leaves the file locked or not, as it was.
struct BorrowedLock {
    explicit BorrowedLock(StateFile& stateFile) : file(stateFile), wasLocked(stateFile.IsLocked()) {}
    ~BorrowedLock() {
        if (!wasLocked) file.Unlock();
    }
    BorrowedLock(const BorrowedLock&) = delete;
    BorrowedLock& operator=(const BorrowedLock&) = delete;

    StateFile& file;
    const bool wasLocked;
};

}  // namespace

World& World::Get() {
    static World* const world = [] {
        auto host = std::make_unique<World>("/etc/orvanta/simulated_host.json");
        PEXAUUID node{};
        PexaUuidFromText(host->Read().nodeUuid, node);
        Quilm::Directory::Get().SetNodeUuid(node);
        return host.release();
    }();
    return *world;
}

World::World(const std::string& path) : _file(path), _state(_file.Load()) {}

bool World::Own() {
    ScopedLock lock(_mutex);
    if (!_file.IsLocked() && _file.Lock()) _state = _file.Load();
    return _file.IsLocked();
}

HostState World::Read() {
    ScopedLock lock(_mutex);
    return _file.IsLocked() ? _state : _file.Load();
}

void World::Apply(const Change& change, bool save) {
    ScopedLock lock(_mutex);
    const BorrowedLock borrowed(_file);
    if (!_file.Lock()) {
        throw HostCtl::Lib::Pexa::PexaCtlException("Another process manages this host's disks; nothing was changed");
    }
    HostState state = borrowed.wasLocked ? _state : _file.Load();
    const HostState before = state;
    change(state);
    CheckState(state);
    if (!save || state == before) return;
    _file.Save(state);
    _state = std::move(state);
}

void World::ApplyToDevices(const Change& change) {
    Apply(change);
    std::function<void()> handler;
    {
        ScopedLock lock(_mutex);
        handler = _deviceHandler;
    }
    if (handler) handler();
}

void World::SetDeviceHandler(std::function<void()> handler) {
    ScopedLock lock(_mutex);
    _deviceHandler = std::move(handler);
}

}  // namespace SimulatedHost
