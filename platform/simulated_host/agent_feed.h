// The simulated host's disks, as the host agent sees them.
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
    /// Without effect: Luns always shows the present disks.
    void Rescan() override;
    void SetChangeHandler(std::function<void(bool haveDevicesMoved)> handler) override;
};

}  // namespace SimulatedHost
