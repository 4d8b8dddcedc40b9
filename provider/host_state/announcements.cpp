/*
 * Pushes the host's configuration and member list to the agent as property values. Queued work is
 * a closure under a key in `_notices`; it reads the data when it runs, so it sends the state of
 * that moment. Configuration goes through PushConfig(), whether queued or direct, while the three
 * member events share one closure under the key "pexaRuntimeInfo".
 */
#include "provider/host_state/announcements.h"

#include "platform/object_framework/property_watch.h"
#include "platform/runtime/application.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Welmo::Ref;

namespace {

/// Returns true if the event may mean that data has changed. KELM_EOVERFLOW means that events were lost, so any data
/// may have changed.
bool MayMeanChange(KELM_ReturnStatus status) { return status == KELM_OK || status == KELM_EOVERFLOW; }

}  // namespace

void Announcements::NotifyConfigUpdate(const std::string& key) {
    _notices->Queue(key, [self = Ref<Announcements>(this), key] { self->PushConfig(key); });
}

void Announcements::PostConfigPropertyUpdate() {
    try {
        // Runs on the caller's thread. PushConfig() rethrows a failed read, and the handler below
        // then falls back to the queue.
        PushConfig("config");
    } catch (const std::exception&) {
        NotifyConfigUpdate("config");
    }
}

void Announcements::PushConfig(const std::string& key) {
    {
        const Welmo::System::ScopedLock guard(_sendLock);
        Ref<Kor::Pexa::Host::ConfigInfo> config;
        try {
            config = _state->ReadWholeConfig();
        } catch (const Welmo::Exception& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to get config: %1 ", e);
            throw;  // the notification is sent again later
        }
        UpdateQuaydProperty(key, config.Get());
    }
    // Watchers are notified after `_sendLock` is released, and only if the application has the
    // object.
    if (key != "syncConfig" && Welmo::Service::GetApp()->Find("pexaSystem")) {
        Ardel::NotifyAssigned("pexaSystem", "config");
    }
}

void Announcements::QueueRuntimeInfo() {
    _notices->Queue("pexaRuntimeInfo", [self = Ref<Announcements>(this)] {
        Ref<Kor::Pexa::Host::PexaRuntimeInfo> info;
        {
            // The query takes no lock itself, so it needs this one. The lock is released before
            // the value is sent.
            const ProviderGuard guard(self->_lock);
            self->_cluster->GetPexaRuntimeInfo(info);
        }
        UpdateQuaydProperty("runtime.pexaRuntimeInfo", info.Get());
    });
}

void Announcements::PostMembershipUpdate(KELM_ReturnStatus status) {
    _logger->Log(Welmo::LEVEL_INFO, "Membership update triggered (status: %1)", KelmStatusToString(status));
    // KELM_IS_ENABLED counts as a change here and for nodes, but not for hostnames.
    if (!MayMeanChange(status) && status != KELM_IS_ENABLED) return;
    QueueRuntimeInfo();
    _uponMembershipChange();
}

void Announcements::PostNodeUpdate(KELM_ReturnStatus status) {
    _logger->Log(Welmo::LEVEL_INFO, "Update triggered (status: %1)", KelmStatusToString(status));
    if (MayMeanChange(status) || status == KELM_IS_ENABLED) QueueRuntimeInfo();
}

void Announcements::PostHostnameUpdate(KELM_ReturnStatus status) {
    _logger->Log(Welmo::LEVEL_INFO, "Hostname update triggered (status: %1)", KelmStatusToString(status));
    if (MayMeanChange(status)) QueueRuntimeInfo();
}

}  // namespace Hostsvc
