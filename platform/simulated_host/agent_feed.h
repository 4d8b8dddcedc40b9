// Reports the simulated host's disks, datastores and settings to the host agent.
#pragma once

#include "platform/host_agent/inventory.h"

namespace SimulatedHost {

class AgentFeed : public HostAgent::Inventory {
public:
    Welmo::Ref<Ardel::DataArray<Kor::Host::ScsiLun>> Luns() override;
    std::vector<HostAgent::DatastoreEntry> Datastores() override;
    std::map<std::string, std::string> Options() override;
    HostAgent::HostCrypto GetCrypto() override;
    void SetCrypto(const HostAgent::HostCrypto& state) override;
    /// Does nothing, because Luns() always returns the disks that are present now.
    void Rescan() override;
    void SetChangeHandler(std::function<void(bool haveDevicesChanged)> handler) override;
};

}  // namespace SimulatedHost
