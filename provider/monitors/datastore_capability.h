// Publishes what the cluster's datastore can do, while this host leads the cluster.
#pragma once

#include <functional>

#include "platform/runtime/log.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace PexaDatastoreCapability {

/// 60 s after the last of several changes of the leader it publishes, if this host leads then; and again after 60 s,
/// until that has worked.
class DatastoreCapabilityHelper : public Hostsvc::Component {
public:
    /// `publish` throws when it fails.
    DatastoreCapabilityHelper(const Welmo::Ref<Welmo::Service::Logger>& logger,
                              std::function<void(const PEXAUUID& cluster)> publish)
        : _logger(logger), _publish(std::move(publish)) {}

    /// Each event of QUILM_MASTER. Called without a lock.
    void UponMasterUpdate(const EntryEvent& event);
    void Stop() override { _republish.Stop(); }

private:
    void RePublishQuilmDsCapEntry(const PEXAUUID& cluster);
    void Publish(const PEXAUUID& cluster);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const std::function<void(const PEXAUUID&)> _publish;
    Hostsvc::DelayedWork _republish{60s};
};

}  // namespace PexaDatastoreCapability
