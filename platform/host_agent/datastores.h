// The host's datastores, as the agent serves them.
#pragma once

#include <vector>

#include "platform/base_types/hosts.h"
#include "platform/host_agent/inventory.h"
#include "platform/object_framework/managed_object_impl.h"

namespace HostAgent {

/// Serves each datastore there is, and itself as the host's datastore system.
class Datastores : public Kor::Host::DatastoreSystem, public Ardel::ManagedObjectImpl {
public:
    explicit Datastores(Inventory* inventory);

    /// Looks for datastores that came or went, and serves those there are. True: something has changed.
    bool Update();
    /// Serves none any more.
    void Clear();

    void GetDatastore(Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) override;
    void NotifyUnmount(const std::string& event, Ardel::DataArray<Ardel::MoRef>* datastores) override;

    /// "PreUnmount pexa:…": what it was told, in order.
    std::vector<std::string> GetNotices() const;

protected:
    ~Datastores() override;

private:
    class Datastore;

    bool Serve(const std::vector<DatastoreEntry>& entries);

    Inventory* const _inventory;      // null: there are no datastores
    Welmo::System::MutexValue _turn;  // one update at a time
    mutable Welmo::System::MutexValue _lock;
    std::vector<Welmo::Ref<Datastore>> _datastores GUARDED_BY(_lock);
    std::vector<std::string> _notices GUARDED_BY(_lock);
};

}  // namespace HostAgent
