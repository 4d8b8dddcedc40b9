// One datastore of the host.
#pragma once

#include "platform/base_types/hosts.h"
#include "platform/host_agent/inventory.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

class Datastore : public Kor::Datastore, public Ardel::ManagedObjectImpl {
public:
    explicit Datastore(const DatastoreEntry& entry) : ManagedObjectImpl(entry.id), _entry(entry) {}

    void GetSummary(Welmo::Ref<Summary>& result) override {
        result = new Summary;
        result->type = _entry.type;
        result->name = _entry.name;
    }
    void GetInfo(Welmo::Ref<Info>& result) override {
        result = new Info;
        result->containerId = _entry.containerId;
    }

private:
    const DatastoreEntry _entry;
};

}  // namespace HostAgent
