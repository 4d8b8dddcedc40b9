// Asks the host agent to look at the storage datastore again.
#pragma once

#include <atomic>

#include "provider/agent_connection/notifications.h"
#include "provider/host_state/host_state.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// A burst of changes costs one refresh at once and one in each interval after it. Refreshes run one at a time, so that
/// the agent keeps what was read last. It is sent nothing that was read incompletely; one that fails is repeated later.
class DatastoreRefresh : public Component {
public:
    DatastoreRefresh(const Welmo::Ref<HostState>& state, const Welmo::Ref<ThrottledNotifyQueue>& queue,
                     const Welmo::Ref<Welmo::Service::Logger>& logger, int intervalSeconds)
        : _state(state), _queue(queue), _logger(logger), _intervalSeconds(intervalSeconds) {}

    /// Refreshes now, with the host's present configuration. Failures are logged. Hold no lock.
    void RefreshPexaDatastore();
    /// The same without the configuration.
    void RefreshPexaDatastoreNoConfig();

    /// Queues a refresh with the configuration. May be called under any lock, as may the next two.
    void Queue();
    /// The same for a change of the capacity.
    void QueueNoConfig();
    /// Queues a refresh in 30 s, unless one waits already.
    void QueueLater();

    /// While the product is being disabled, refreshes are dropped.
    void SetDisabling(bool disabling) { _disabling = disabling; }

    void RefreshLocked() override { Queue(); }
    /// Drops the refresh of QueueLater, and lets none wait any more.
    void Stop() override { _later.Stop(); }

private:
    void Refresh(const char* name, bool withConfig);
    void Enqueue(const char* tag, void (DatastoreRefresh::*refresh)());

    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<ThrottledNotifyQueue> _queue;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const int _intervalSeconds;
    std::atomic<bool> _disabling{false};
    Welmo::System::MutexValue _turn;  // from the reading to the agent's answer
    DelayedWork _later{30s};
};

}  // namespace Hostsvc
