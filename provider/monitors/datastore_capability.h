// Publishes what the cluster's datastore can do, while this host leads the cluster.
#pragma once

#include <functional>

#include "platform/runtime/log.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"
#include "types/directory/entry.h"
#include "types/directory/kernel_status_codes.h"

namespace PexaDatastoreCapability {

/// Each time this host is told that it leads, it publishes 60 s after the last of several such events, if it still
/// leads then; and again after 60 s, until that has worked.
class DatastoreCapabilityHelper : public Hostsvc::Component {
public:
    /// `publish` throws when it fails.
    DatastoreCapabilityHelper(const Welmo::Ref<Welmo::Service::Logger>& logger,
                              std::function<void(const PEXAUUID& cluster)> publish)
        : _logger(logger), _publish(std::move(publish)) {}

    /// Each event of QUILM_MASTER, with this host's uuid. Called without a lock.
    void UponMasterUpdate(const PEXAUUID& cluster, const PEXAUUID& self, const QUILMEntryHeader* entry,
                          KELM_ReturnStatus status);
    void Stop() override { _republish.Stop(); }

private:
    void RePublishQuilmDsCapEntry(const PEXAUUID& cluster);
    void Publish(const PEXAUUID& cluster);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const std::function<void(const PEXAUUID&)> _publish;
    Hostsvc::DelayedWork _republish{60};
};

}  // namespace PexaDatastoreCapability
