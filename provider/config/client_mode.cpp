#include "provider/config/client_mode.h"

#include "platform/config_store/transaction.h"
#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "types/kor/pexa/cluster_settings.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Pexa::MODE_MODE_COMPUTE;
using Kor::Pexa::MODE_MODE_NONE;
using Kor::Pexa::MODE_MODE_STORAGE;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using TekuSettingStore::SettingStore;
using Welmo::Ref;

namespace {

/// Returns the id of a record in the configuration store. The record exists from the moment when the host begins to
/// leave client mode until the kernel refuses this or all settings of the client are deleted. It is ignored while the
/// host is a client. If the host joins a cluster before all settings are deleted, the next update deletes the record.
TekuSettingStore::SettingStoreObjectId GetLeavingId() { return {"leave_client_mode", "host", "pexa"}; }

/// Returns false if the configuration store can't be read, so that its failure doesn't prevent all updates.
bool IsLeavingRecorded(const Welmo::Service::Logger& logger) {
    try {
        return SettingStore::GetStore(TekuSettingStore::sGlobalNamespace)->GetObject(GetLeavingId()) != nullptr;
    } catch (const std::exception& e) {
        logger.Log(Welmo::LEVEL_WARNING, "Failed to read whether this host was leaving client mode: %1", e);
        return false;
    }
}

void WriteLeavingRecord() {
    TekuSettingStore::RunTransaction([](SettingStore& store) {
        store.SetObject(std::make_shared<TekuSettingStore::SettingStoreObject>(GetLeavingId()), 0);
    });
}

void DeleteLeavingRecord() {
    TekuSettingStore::RunTransaction(
        [](SettingStore& store) { store.DeleteObjects(TekuSettingStore::FilterSpecObject(GetLeavingId())); });
}

}  // namespace

void ClientMode::Stop() {
    _waiterTimeout.Stop();
    std::function<void()> waiter;
    {
        const ProviderGuard guard(_lock);
        waiter.swap(_disableWaiter);
    }
    if (waiter) waiter();
}

void ClientMode::UpdateComputeClientMode(const ConfigInfo& requested, const NicConfigs& nics) {
    try {
        Update(requested, nics);
    } catch (const PexaCtlException& e) {
        const std::string text = "Error occurs when updating Pexa compute client with fault: ";
        _logger->Log(Welmo::LEVEL_ERROR, "%1%2", text, e);
        throw PexaCtlException(text + e.GetMessage());
    }
}

void ClientMode::Update(const ConfigInfo& requested, const NicConfigs& nics) {
    const std::string present = _kernel->GetInfoCluster().GetModeConfig();
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested);
    const std::string mode = extended != nullptr ? extended->mode.GetValueOr(present) : present;
    const bool needJoin = mode == MODE_MODE_COMPUTE && present != MODE_MODE_COMPUTE;
    const bool needLeave = mode == MODE_MODE_NONE && present == MODE_MODE_COMPUTE;
    _logger->Log(Welmo::LEVEL_INFO, "currentMode - %1, specMode-%2, needJoin-%3, needLeave-%4", present, mode, needJoin,
                 needLeave);
    if (mode != present && !needJoin && !needLeave) {
        Ardel::ThrowInvalidArgument("config.mode",
                                    "A client must leave client mode before its mode can be changed to " + mode);
    }

    if (requested.networkInfo) _network->UpdateNetwork(*requested.networkInfo);
    if (nics) _network->UpdateAdvNetworkConfig(*nics);
    if (needJoin && present == MODE_MODE_STORAGE) _kernel->SetMode(MODE_MODE_NONE);
    if (needJoin) Join(requested);
    if (needLeave) Leave();
    if (extended == nullptr) return;
    _settings.UpdateFeatures(*extended, true);
    if (mode != MODE_MODE_COMPUTE) return;
    _membership->FollowClusters();
    _settings.UpdateServerClusters(*extended, true);
    _settings.UpdateRemoteTransitEncryption(*extended);
    const auto& internal = extended->internalExtendedConfig;
    if (internal && internal->stretchedClient.IsSet() && KelmCtl::Pexa::PexaUtil::IsPexaScClientEnabled()) {
        _kernel->SetStretchedClient(internal->stretchedClient.GetValue());
        _readLocality->RefreshLocked();
    }
}

void ClientMode::Join(const ConfigInfo& requested) const {
    if (!requested.clusterInfo || requested.clusterInfo->uuid.GetValueOr("").empty()) {
        Ardel::ThrowInvalidArgument("clusterInfo.uuid");
    }
    _kernel->JoinAsComputeClient(requested.clusterInfo->uuid.GetValue(), false);
}

void ClientMode::Leave() {
    try {
        WriteLeavingRecord();
    } catch (const std::exception& e) {
        // Continue, because the record is only needed if this update is interrupted.
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to record that this host is leaving client mode: %1", e);
    }
    // If the host remains a client, delete the record. Otherwise, a later update could delete settings that belong to
    // the host's next role.
    const Welmo::OnExit deleteRecord([this] {
        if (_kernel->GetInfoCluster().IsComputeMode()) DeleteLeavingRecord();
    });
    _settings.datastores->UnmountAndLeave([this] { _kernel->ClearComputeMode(); });
    _settings.ForgetOtherClusters(true);
    ForgetServerCluster();
}

void ClientMode::ForgetServerCluster() {
    if (KelmCtl::Pexa::PexaUtil::IsPexaScClientEnabled()) {
        _kernel->SetStretchedClient(false);
        _readLocality->RefreshLocked();
    }
    if (IsLeavingRecorded(*_logger)) DeleteLeavingRecord();
    _logger->Log(Welmo::LEVEL_INFO, "Notify disable waiter after clearing Pexa mode");
    NotifyDisableWaiter();
}

void ClientMode::CompleteLeaving() {
    if (!IsLeavingRecorded(*_logger)) return;
    // If a script has let the host join a cluster since then, the host needs its settings for other clusters.
    if (!_kernel->GetInfoCluster().GetClusterInfo(true)->enabled) {
        _logger->Log(Welmo::LEVEL_INFO, "Deleting the settings that an interrupted update has left behind");
        _settings.ForgetOtherClusters(true);
    }
    ForgetServerCluster();
}

void ClientMode::SetDisableWaiter(const std::function<void()>& waiter) {
    const auto notify = [self = Ref<ClientMode>(this)] {
        const ProviderGuard guard(self->_lock);
        self->NotifyDisableWaiter();
    };
    if (_disableWaiter || !_waiterTimeout.Request(notify)) {
        _logger->Log(Welmo::LEVEL_ERROR, "Disable waiter exists");
        Ardel::ThrowFaultWithMsg<Kor::Fault::InvalidState>(
            "Another update is already waiting for this host to leave its current mode. Try again when that "
            "update has ended.");
    }
    _disableWaiter = waiter;
}

void ClientMode::NotifyDisableWaiter() {
    if (!_disableWaiter) {
        _logger->Log(Welmo::LEVEL_INFO, "No disable waiter");
        return;
    }
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(_disableWaiter);
    _disableWaiter = nullptr;
    _waiterTimeout.Cancel();
}

}  // namespace Hostsvc
