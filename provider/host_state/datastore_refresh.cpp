/*
 * Brings datastore refreshes to the host agent, either directly or through the throttled queue.
 * The queued variants end in the same two public functions, which differ in whether Refresh()
 * reads the configuration first. A refresh that throws schedules a delayed one. That one goes
 * through Queue(), so it sends the configuration even if the failed refresh did not.
 */
#include "provider/host_state/datastore_refresh.h"

#include "provider/agent_connection/quayd_connection.h"

namespace Hostsvc {

using Welmo::Ref;
using Welmo::System::ScopedLock;

void DatastoreRefresh::Refresh(const char* name, bool withConfig) {
    if (_disabling) {
        _logger->Log(Welmo::LEVEL_WARNING, "Drop %1 during Pexa disablement", name);
        return;
    }
    try {
        // The lock covers both the read and the call to the agent. Otherwise a refresh with older
        // data could overtake a newer one.
        const ScopedLock guard(_refreshLock);
        Ref<Kor::Pexa::Host::ConfigInfo> config;
        if (withConfig) config = _state->ReadWholeConfig();
        PexaMgmt::QuaydConnection::GetInstance()->GetHostsvcManager()->RefreshPexaDatastore(config.Get());
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Got exception in %1(): %2", name, e);
        QueueLater();
    }
}

void DatastoreRefresh::RefreshPexaDatastore() { Refresh("RefreshPexaDatastore", true); }
void DatastoreRefresh::RefreshPexaDatastoreNoConfig() { Refresh("RefreshPexaDatastoreNoConfig", false); }

void DatastoreRefresh::Enqueue(const char* tag, void (DatastoreRefresh::*refresh)()) {
    // The callback holds a reference, so this object stays alive while the queue keeps the
    // callback.
    _queue->Enqueue(tag, [self = Ref<DatastoreRefresh>(this), refresh] { (self.Get()->*refresh)(); }, _intervalSeconds);
}

void DatastoreRefresh::Queue() {
    // The new refresh makes the delayed one unnecessary. Cancel the delayed one first, because the new one may fail at
    // once and schedule another.
    _later.Cancel();
    Enqueue("RefreshPexaDatastore", &DatastoreRefresh::RefreshPexaDatastore);
}

void DatastoreRefresh::QueueNoConfig() {
    Enqueue("RefreshPexaDatastoreNoConfig", &DatastoreRefresh::RefreshPexaDatastoreNoConfig);
}

void DatastoreRefresh::QueueLater() {
    _later.Request([self = Ref<DatastoreRefresh>(this)] { self->Queue(); });
}

}  // namespace Hostsvc
