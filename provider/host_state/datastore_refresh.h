#pragma once

#include <atomic>

#include "provider/agent_connection/notifications.h"
#include "provider/host_state/host_state.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Makes the host agent refresh its information about the storage datastore.
///
/// The first change is reported at once. Changes that follow are combined into one refresh per interval. Refreshes run
/// one at a time, so that the agent gets the newest data last. The agent never gets data that could not be read
/// completely. A failed refresh is repeated after 30 s.
class DatastoreRefresh : public Component {
public:
    DatastoreRefresh(const Welmo::Ref<HostState>& state, const Welmo::Ref<ThrottledNotifyQueue>& queue,
                     const Welmo::Ref<Welmo::Service::Logger>& logger, int intervalSeconds)
        : _state(state), _queue(queue), _logger(logger), _intervalSeconds(intervalSeconds) {}

    /// Refreshes at once, and sends the host's current configuration to the agent. Failures are logged. Don't hold a
    /// lock during this call.
    void RefreshPexaDatastore();
    /// Does the same as RefreshPexaDatastore(), but without sending the configuration.
    void RefreshPexaDatastoreNoConfig();

    /// Queues a refresh that sends the configuration. This function and the next two can be called while holding any
    /// lock.
    void Queue();
    /// Queues a refresh that doesn't send the configuration. This is sufficient if only the capacity has changed.
    void QueueNoConfig();
    /// Queues a refresh that starts after 30 s, unless one is already waiting.
    void QueueLater();

    /// Drops all refreshes while `disabling` is true, which means that the product is being disabled on this host.
    void SetDisabling(bool disabling) { _disabling = disabling; }

    void RefreshLocked() override { Queue(); }
    /// Cancels the refresh that QueueLater() has scheduled, and prevents new ones.
    void Stop() override { _later.Stop(); }

private:
    void Refresh(const char* name, bool withConfig);
    void Enqueue(const char* tag, void (DatastoreRefresh::*refresh)());

    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<ThrottledNotifyQueue> _queue;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const int _intervalSeconds;
    std::atomic<bool> _disabling{false};
    Welmo::System::MutexValue _refreshLock;  // held while the data is read and sent
    DelayedWork _later{30s};
};

}  // namespace Hostsvc
