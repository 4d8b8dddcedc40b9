// The managed object that lists the host's storage devices.
#pragma once

#include "platform/base_types/disks.h"
#include "platform/host_agent/inventory.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/call_gate.h"

namespace HostAgent {

class StorageSystem : public Kor::Host::StorageSystem, public Ardel::ManagedObjectImpl {
public:
    explicit StorageSystem(Inventory* inventory) : ManagedObjectImpl("storageSystem"), _inventory(inventory) {}

    void GetStorageDeviceInfo(Welmo::Ref<Kor::Host::StorageDeviceInfo>& result) override {
        Welmo::CallGate::Enter("HostAgent.GetStorageDeviceInfo");
        result = new Kor::Host::StorageDeviceInfo;
        if (_inventory != nullptr) result->scsiLun = _inventory->Luns();
    }
    void Rescan() override {
        Welmo::CallGate::Enter("HostAgent.Rescan");
        if (_inventory != nullptr) _inventory->Rescan();
    }

private:
    Inventory* const _inventory;
};

}  // namespace HostAgent
