#pragma once

#include <functional>

#include "platform/runtime/log.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace PexaDatastoreCapability {

/// Writes the capabilities of the cluster's datastore to the cluster directory 60 s after the last change of the
/// cluster's leader, if this host is the leader at that time. After a failure, tries again every 60 s.
class DatastoreCapabilityHelper : public Hostsvc::Component {
public:
    /// `publish` writes the capabilities of a cluster's datastore, and throws an exception on failure.
    DatastoreCapabilityHelper(const Welmo::Ref<Welmo::Service::Logger>& logger,
                              std::function<void(const PEXAUUID& cluster)> publish)
        : _logger(logger), _publish(std::move(publish)) {}

    /// Handles an event of the QUILM_MASTER entry, which names the cluster's leader. The caller must hold no lock.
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
