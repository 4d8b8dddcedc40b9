/*
 * Keeps the simulated host's state as immutable snapshots and replaces the current one when a
 * change succeeds. A change runs on a copy under the mutex and the file lock. The copy is checked,
 * saved, made current and then published to the directory and the actors. While this process
 * doesn't hold the file lock, each read and change loads the file again, because another process
 * may have written it. Writes that arrive through the directory take the same path.
 */
#include "platform/simulated_host/world.h"

#include <memory>

#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/decommission.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/object_conversion.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/resync.h"

namespace SimulatedHost {

using Welmo::System::ScopedLock;

namespace {

/// Unlocks the file at the end of the scope, unless the file was already locked before.
struct RestoreLockState {
    explicit RestoreLockState(StateFile& stateFile) : file(stateFile), wasLocked(stateFile.IsLocked()) {}
    ~RestoreLockState() {
        if (!wasLocked) file.Unlock();
    }
    RestoreLockState(const RestoreLockState&) = delete;
    RestoreLockState& operator=(const RestoreLockState&) = delete;

    StateFile& file;
    const bool wasLocked;
};

std::vector<std::string> ListPresentDisks(const Host& state) {
    std::vector<std::string> names;
    for (const Disk& disk : state.disks) {
        if (disk.present) names.push_back(disk.name);
    }
    return names;
}

}  // namespace

World& World::Get() {
    // The object is never deleted, so it stays usable until the process exits. If loading throws,
    // nothing is kept and the next call tries again.
    static World* const world = [] {
        auto host = std::make_unique<World>("/etc/orvanta/simulated_host.json");
        host->ShowInDirectory();
        return host.release();
    }();
    return *world;
}

World::World(const std::string& path) : _file(path), _state(std::make_shared<Host>(_file.Load())) {}

void World::ShowInDirectory() {
    ScopedLock lock(_mutex);
    Quilm::Directory& directory = Quilm::Directory::Get();
    PEXAUUID node{};
    PexaUuidFromText(_state->nodeUuid, node);
    directory.SetNodeUuid(node);
    _directory = std::make_unique<DirectoryFeed>();
    _directory->Show(*_state);
    // The handler captures `this`. That works because only Get() calls this function, and its
    // World is never deleted.
    directory.SetWriteHandler(
        [this](const PEXAUUID& cluster, const QUILMEntryHeader& header, const std::vector<uint8_t>* payload) {
            // Stays true for a write; only a delete that finds no entry turns the result into
            // KELM_NOT_FOUND.
            bool exists = true;
            try {
                Apply([&](Host& state) {
                    if (payload != nullptr) {
                        WriteEntry(state, cluster, header, *payload, true);
                    } else {
                        exists = DeleteEntry(state, cluster, header);
                    }
                });
            } catch (const HostCtl::Lib::Pexa::PexaCtlException&) {
                return KELM_FAILURE;
            }
            return exists ? KELM_OK : KELM_NOT_FOUND;
        });
}

bool World::Own() {
    {
        ScopedLock lock(_mutex);
        // A second call returns here, so the actors below aren't added twice.
        if (_file.IsLocked()) return true;
        if (!_file.Lock()) return false;
        // The state loaded earlier may be outdated, because other processes could change the file
        // until it was locked.
        _state = std::make_shared<Host>(_file.Load());
    }
    // The file is already locked here, so Apply() leaves it locked when it returns.
    Apply([](Host& state) {
        if (state.rebooting) Reboot(state);
        RestoreCerts(state.encryption);
        // Delete the entries about evacuations of disks, because an evacuation ends with the process that runs it.
        std::erase_if(state.entries, [](const WrittenEntry& entry) {
            return entry.byThisHost && entry.type == QUILM_TYPE_DISK_DECOM_STATE;
        });
    });
    // Apply() updates the links only if the datastores changed, so links that don't match the
    // loaded state are corrected here.
    UpdateMountLinks(ListDatastores(*Read()));
    const ScopedLock lock(_mutex);
    if (_directory) {
        _actors.emplace_back(*this, "NODE_DECOM_STATE", ListDecommissionSteps, TakeDecommissionStep);
        _actors.emplace_back(*this, "QUILM_HOST_ENCR_STATE", ListConversionSteps, TakeConversionStep);
        _actors.emplace_back(*this, "DOBM_OBJECT", ListResyncSteps, TakeResyncStep);
        _actors.emplace_back(*this, "DOBM_OWNER_CANDIDATE", ListMoveSteps, TakeMoveStep);
    }
    // If Apply() published the state above, there were no actors yet. This call schedules their
    // first steps.
    Publish();
    return true;
}

void World::Publish() {
    if (_directory) _directory->Show(*_state);
    for (Actor& actor : _actors) actor.ScheduleSteps(*_state);
}

World::Snapshot World::Read() {
    ScopedLock lock(_mutex);
    return _file.IsLocked() ? _state : std::make_shared<Host>(_file.Load());
}

void World::Apply(const Change& change, bool save) {
    bool haveDatastoresChanged = false;
    {
        ScopedLock lock(_mutex);
        // Must come before Lock(), to see whether the file was locked earlier, and after the mutex
        // lock, so that the file is unlocked before the mutex is released.
        const RestoreLockState lockState(_file);
        if (!_file.Lock()) {
            throw HostCtl::Lib::Pexa::PexaCtlException(
                "Another process manages this host's disks; nothing was changed");
        }
        if (!lockState.wasLocked) _state = std::make_shared<Host>(_file.Load());
        // If anything below throws before `_state` is replaced, only this copy is lost, and
        // snapshots that callers hold never change.
        const auto state = std::make_shared<Host>(*_state);
        change(*state);
        CheckState(*state);  // before the next two functions, which rely on a consistent state
        UpdateObjects(*state);
        DropOutdatedEntries(*state);
        // Try() ends here, after the same checks as Apply(). A change that alters nothing is
        // neither saved nor published.
        if (!save || *state == *_state) return;
        _file.Save(*state);
        haveDatastoresChanged = ListDatastores(*state) != ListDatastores(*_state);
        _state = state;
        Publish();
        if (haveDatastoresChanged) UpdateMountLinks(ListDatastores(*state));
    }
    // Called after the block has released the mutex, because the handler may call Read(), which
    // locks it.
    if (haveDatastoresChanged) CallDeviceHandler(false);
}

void World::ApplyToDevices(const Change& change) {
    bool haveDevicesChanged = false;
    Apply([&](Host& state) {
        const std::vector<std::string> before = ListPresentDisks(state);
        change(state);
        haveDevicesChanged = ListPresentDisks(state) != before;
    });
    // Not reached if the change throws. If the datastores changed too, Apply() has already called
    // the handler once with false.
    CallDeviceHandler(haveDevicesChanged);
}

void World::CallDeviceHandler(bool haveDevicesChanged) {
    std::function<void(bool)> handler;
    {
        ScopedLock lock(_mutex);
        // The copy lets the handler run without the lock, even if SetDeviceHandler() replaces it
        // meanwhile. A replaced handler can therefore still receive a call that had already begun.
        handler = _deviceHandler;
    }
    if (handler) handler(haveDevicesChanged);
}

void World::SetDeviceHandler(std::function<void(bool haveDevicesChanged)> handler) {
    ScopedLock lock(_mutex);
    _deviceHandler = std::move(handler);
}

}  // namespace SimulatedHost
