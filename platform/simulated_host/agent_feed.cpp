/*
 * Answers the host agent's questions about disks, datastores, options and encryption from the
 * state that World holds. The getters each read the current state anew and keep no copy, while
 * SetCrypto() writes back through World::Apply(). GetHostInventory() creates the one feed on its
 * first call, after it has tried to take ownership of the state and has registered the controls.
 */
#include "platform/simulated_host/agent_feed.h"

#include "platform/base_types/disks.h"
#include "platform/runtime/log.h"
#include "platform/simulated_host/controls.h"
#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

namespace {

using Kor::Host::ScsiDisk;
using Kor::Host::ScsiLun;

Welmo::Ref<ScsiDisk> MakeScsiDisk(const Disk& disk) {
    const Welmo::Ref<ScsiDisk> scsiDisk = new ScsiDisk;
    scsiDisk->deviceName = "/bvfs/devices/disks/" + disk.name;
    scsiDisk->deviceType = "disk";
    scsiDisk->uuid = disk.name;
    scsiDisk->canonicalName = disk.name;
    scsiDisk->displayName =
        std::string(disk.local ? "Local" : "Remote") + (disk.usb ? " USB" : "") + " Disk (" + disk.name + ")";
    scsiDisk->lunType = ScsiLun::SCSILUNTYPE_DISK;
    scsiDisk->GetOperationalState()->push_back(ScsiLun::STATE_OK);
    scsiDisk->capacity = new Kor::Host::DiskDimensions::Lba;
    scsiDisk->capacity->blockSize = disk.sector4k ? 4096 : 512;
    // The division drops an incomplete last block, so a disk of 1000 bytes with 512-byte blocks
    // reports 1 block. It needs the block size from the line above.
    scsiDisk->capacity->blockCount = static_cast<int64_t>(disk.size) / scsiDisk->capacity->blockSize;
    scsiDisk->ssd = disk.ssd;
    return scsiDisk;
}

}  // namespace

Welmo::Ref<Ardel::DataArray<ScsiLun>> AgentFeed::Luns() {
    const Welmo::Ref<Ardel::DataArray<ScsiLun>> luns = new Ardel::DataArray<ScsiLun>;
    const auto host = World::Get().Read();
    for (const Disk& disk : host->disks) {
        if (disk.present) luns->push_back(MakeScsiDisk(disk).Get());
    }
    return luns;
}

std::vector<HostAgent::DatastoreEntry> AgentFeed::Datastores() {
    // This entry doesn't depend on the state, so the list is never empty, even for a host without
    // a mounted datastore.
    std::vector<HostAgent::DatastoreEntry> entries = {{"local", "local", "local", ""}};
    for (const Datastore& datastore : ListDatastores(*World::Get().Read())) {
        entries.push_back({"pexa:" + datastore.containerId, datastore.name, "pexa", datastore.containerId});
    }
    return entries;
}

std::map<std::string, std::string> AgentFeed::Options() { return World::Get().Read()->agentOptions; }

HostAgent::HostCrypto AgentFeed::GetCrypto() {
    const World::Snapshot host = World::Get().Read();
    return {host->cached.cryptoState, host->cached.hostKeyId, host->cached.hostKeyProvider};
}

void AgentFeed::SetCrypto(const HostAgent::HostCrypto& state) {
    // One Apply() call carries all three fields, so the key id and its provider change together.
    World::Get().Apply([&](Host& host) {
        host.cached.cryptoState = state.state;
        host.cached.hostKeyId = state.keyId;
        host.cached.hostKeyProvider = state.providerId;
    });
}

void AgentFeed::Rescan() {}

void AgentFeed::SetChangeHandler(std::function<void(bool haveDevicesChanged)> handler) {
    World::Get().SetDeviceHandler(std::move(handler));
}

}  // namespace SimulatedHost

HostAgent::Inventory& HostAgent::GetHostInventory() {
    // The lambda runs once, even if several threads make the first call. The feed is never
    // deleted, so the returned reference stays valid until the process exits.
    static Inventory* const inventory = [] {
        // The process that runs the host agent also manages the host's disks, so it must own the host's state.
        if (!SimulatedHost::World::Get().Own()) {
            Welmo::Service::Logger::sDefaultLogger->Log(
                Welmo::LEVEL_WARNING, "Another process manages this host's disks, so this process can't change them");
        }
        SimulatedHost::RegisterControls();
        return new SimulatedHost::AgentFeed;
    }();
    return *inventory;
}
