#pragma once

#include <vector>

#include "platform/base_types/hosts.h"
#include "platform/host_agent/inventory.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

/// Serves a managed object for each of the host's datastores. This class is itself the managed object that lists them.
class Datastores : public Kor::Host::DatastoreSystem, public Ardel::ManagedObjectImpl {
public:
    explicit Datastores(Inventory* inventory);

    /// Checks which datastores the host has now, and serves them. Returns true if anything has changed.
    bool Update();
    /// Stops serving all datastores.
    void Clear();

    void GetDatastore(Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) override;
    void NotifyUnmount(const std::string& event, Ardel::DataArray<Ardel::MoRef>* datastores) override;

    /// Returns all unmount notices, from the oldest to the newest. Each consists of the event and the ids of the
    /// datastores, such as "PreUnmount pexa:…".
    std::vector<std::string> GetNotices() const;

protected:
    ~Datastores() override;

private:
    class Datastore;

    bool Serve(const std::vector<DatastoreEntry>& entries);

    Inventory* const _inventory;            // if null, there are no datastores
    Welmo::System::MutexValue _updateLock;  // held during each update, so that updates run one at a time
    mutable Welmo::System::MutexValue _lock;
    std::vector<Welmo::Ref<Datastore>> _datastores GUARDED_BY(_lock);
    std::vector<std::string> _notices GUARDED_BY(_lock);
};

}  // namespace HostAgent
