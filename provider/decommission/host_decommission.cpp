#include "provider/decommission/host_decommission.h"

#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/decommission_fault.h"
#include "provider/decommission/progress.h"

namespace Hostsvc {

using Ardel::MethodFault;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr std::int64_t kSecond = 1'000'000;
constexpr std::int64_t kStep = 10 * kSecond;
constexpr std::int64_t kTimeout = 1800 * kSecond;

[[noreturn]] void Fail(KELM_ReturnStatus status) {
    Ref<MethodFault> fault;
    MakeDecommissionFault(status, fault);
    fault->Raise();
}

/// What this host's entry says; without one it is in service. Throws when the entry can't be read.
HostDecommissionInfo ReadState(QuilmFullEntry& entry, DecommissionRecord& record) {
    HostDecommissionInfo info;
    const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
    if (status != KELM_OK && status != KELM_NOT_FOUND) Fail(status);
    if (status == KELM_OK) ToHostDecommissionState(*record, info);
    return info;
}

/// Clients have a text for the key; the message says more.
Ref<Ardel::LocalizableMessage> Explain(const char* key, const std::string& message) {
    Ref<Ardel::LocalizableMessage> explained = MakeDecommissionMessage(key);
    explained->message = message;
    return explained;
}

std::string DescribeSilence(std::int64_t seconds) {
    return "The storage kernel has shown no progress for " + std::to_string(seconds) + " seconds";
}

/// Nobody has moved for half an hour.
[[noreturn]] void TimeOut(const char* key, const std::string& reason) {
    const Ref<MethodFault> fault(new Kor::Fault::Timedout);
    fault->GetFaultMessages()->push_back(Explain(key, reason));
    fault->Raise();
}

/// The kernel has given up, or somebody else has stopped it.
[[noreturn]] void Fail(const QuilmDecomStateEntry& record, const Welmo::Service::Logger& logger) {
    const bool isFailure = record.decomState == DECOM_FAILED || record.decomState == DECOM_CLEANING_UP;
    KELM_ReturnStatus status = record.decomState == DECOM_FAILED ? KELM_FAILURE : KELM_ABORTED;
    if (isFailure && record.errorCode != 0) status = static_cast<KELM_ReturnStatus>(record.errorCode);
    logger.Log(Welmo::LEVEL_ERROR, "Decommissioning was started, but did not complete: %1. Cleaning up",
               KelmStatusToString(status));
    Ref<MethodFault> fault;
    MakeDecommissionFault(status, fault);
    const std::string report = record.auditReport != nullptr ? record.auditReport : "";
    if (status == KELM_NO_RESOURCES && !report.empty()) {
        logger.Log(Welmo::LEVEL_INFO, "Audit report: %1", report);
        std::uint32_t newHosts = 0;
        std::uint32_t newHostsGb = 0;
        std::uint32_t existingHostsGb = 0;
        std::string detail;
        if (PexaUtil::ParseAuditReport(report, newHosts, newHostsGb, existingHostsGb, detail)) {
            fault->faultMessages = nullptr;
            fault->GetFaultMessages()->push_back(
                MakePrecheckFaultMessage(newHosts, newHostsGb, existingHostsGb, detail));
        }
    }
    fault->Raise();
}

/// For requests that name no mode. Empty when the host agent doesn't say.
std::string ReadDefaultHostDecommissionModeOption(const Welmo::Service::Logger& logger) {
    try {
        Ref<Ardel::DataArray<Kor::Option::OptionValue>> values;
        PexaMgmt::QuaydConnection::GetInstance()->GetOptionManager()->QueryOptions(
            std::string("PEXA.DefaultHostDecommissionMode"), values);
        if (!values || values->empty()) return "";
        const auto* text = dynamic_cast<Ardel::Primitive<std::string>*>(values->front()->value.Get());
        return text != nullptr ? text->GetValue() : "";
    } catch (const Welmo::Exception&) {
        logger.Log(Welmo::LEVEL_ERROR, "Failed to read advanced config option for default decommission mode");
        return "";
    }
}

}  // namespace

/// The one operation under way. What had begun to bring the entry in line ends first.
class HostDecommission::Turn {
public:
    Turn(HostDecommission& owner, DecommissionRequest& request) : _owner(owner) {
        {
            const ScopedLock guard(owner._lock);
            if (owner._isBusy) {
                owner._logger->Log(Welmo::LEVEL_ERROR, "Another decommission operation already in progress");
                Fail(KELM_ALREADY_IN_PROGRESS);
            }
            owner._isBusy = true;
            request.turn = ++owner._turns;
        }
        const ScopedLock wait(owner._restoring);
    }
    ~Turn() {
        bool isRestoreMissed = false;
        {
            const ScopedLock guard(_owner._lock);
            _owner._isBusy = false;
            isRestoreMissed = std::exchange(_owner._isRestoreMissed, false);
        }
        const Welmo::OnExit restore([&] {
            if (isRestoreMissed) _owner.RestoreDecommissionState();
        });
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

private:
    HostDecommission& _owner;
};

void HostDecommission::Silence::Follow(const QUILMEntryHeader& entry) {
    if (since != 0 && entry.revision == revision) return;
    revision = entry.revision;
    since = Welmo::Clock::MonotonicMicros();
}

std::int64_t HostDecommission::Silence::GetSeconds() const {
    return since != 0 ? (Welmo::Clock::MonotonicMicros() - since) / kSecond : 0;
}

bool HostDecommission::Silence::IsTooLong() const {
    return since != 0 && Welmo::Clock::MonotonicMicros() - since > kTimeout;
}

HostDecommission::Choice HostDecommission::ChooseMode(const Kor::Host::MaintenanceSpec* specification,
                                                      const DecommissionRequest& request) {
    const bool isWitness = _entry->IsWitness();
    const std::optional<HostDecommissionMode> named = ToHostDecommissionMode(specification, isWitness);
    Ref<Kor::Pexa::Host::ClusterStatus> status;
    {
        const ProviderGuard guard(_providerLock);
        _cluster->QueryHostStatus(status, "");
    }
    const std::size_t members = status && status->memberUuids ? status->memberUuids->size() : 0;
    HostDecommissionMode mode = named.value_or(HostDecommissionMode::NoAction);
    // How many members a cluster had that the host has left meanwhile, nobody knows.
    if (!named && !isWitness && (members > 1 || !request.cluster.FindObstacle().empty())) {
        mode = ToDefaultMode(ReadDefaultHostDecommissionModeOption(*_logger));
    }
    _logger->Log(Welmo::LEVEL_INFO, "Number of nodes in cluster: %1. Decommission mode: %2", members,
                 HostDecommissionModeToString(mode));
    return {mode, members};
}

void HostDecommission::SetHostDecommissionState(HostDecommissionState newState, HostDecommissionMode mode,
                                                const Ref<DecommissionRequest>& request) {
    const bool isLeaving = newState == HostDecommissionState::Decommissioned;
    const Welmo::OnExit complete([&] { _progress->Complete(request->task.Get()); });
    if (!_state->IsPexaEnabled()) {
        _logger->Log(Welmo::LEVEL_INFO, "PEXA not enabled");
        if (isLeaving) return CheckCluster(mode, *request);
        _logger->Log(Welmo::LEVEL_INFO, "Turning off persisted decommissioning state in teku.conf");
        return SetHostDecommissionConfig({});
    }
    const Turn turn(*this, *request);
    _logger->Log(Welmo::LEVEL_INFO, "newState: %1 newMode: %2", HostDecommissionStateToString(newState),
                 HostDecommissionModeToString(mode));
    const Welmo::OnExit describe(
        [&] { _progress->PostDescription(request->task, MakeDecommissionMessage("emptyDescription")); });
    try {
        if (isLeaving) return Decommission(mode, *request);
        Welmo::OnExit cleanUp([&] { CleanUp({}); });
        Recommission();
        cleanUp.Dismiss();
    } catch (const MethodFault::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to set decommission state: %1", e);
        throw;
    } catch (const Welmo::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to set decommission state: %1", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
}

void HostDecommission::CheckCluster(HostDecommissionMode mode, const DecommissionRequest& request) {
    const std::string obstacle = mode == HostDecommissionMode::NoAction ? "" : request.cluster.FindObstacle();
    if (obstacle.empty()) return;
    Ref<MethodFault> fault;
    MakeDecommissionFault(KELM_FAILURE, fault);
    fault->faultMessages->front()->message = obstacle;
    fault->Raise();
}

void HostDecommission::Decommission(HostDecommissionMode mode, DecommissionRequest& request) {
    request.wasInService = GetHostDecommissionConfig().state == HostDecommissionState::NotDecommissioned;
    HostDecommissionInfo present = WaitForCancels(request);
    CheckCluster(mode, request);
    Silence silence;
    Welmo::OnExit cleanUp([&] { CleanUp(silence); });
    if (!Begin(mode, present, request)) present = AwaitEnd(mode, request, silence);
    if (present.mode != mode) {
        if (request.wasInService) cleanUp.Dismiss();  // what somebody else wants of it goes on
        Fail(KELM_ALREADY_IN_PROGRESS);
    }
    CheckCluster(mode, request);  // the host may have moved on to one where it was out of service before
    request.Finish();
    SetHostDecommissionConfig(present);
    cleanUp.Dismiss();
    FollowOwnEntry();  // until then, others could still put the host back
}

void HostDecommission::Recommission() {
    if (_entry->IsWitness()) {  // of several clusters, perhaps, whose entries others have changed one by one
        if (!RestoreInAll({})) Fail(KELM_FAILURE);
        return SetHostDecommissionConfig({});
    }
    QuilmFullEntry entry;
    DecommissionRecord record;
    HostDecommissionInfo present;
    KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
    if (status == KELM_OK) status = ToHostDecommissionState(*record, present);
    if (status == KELM_OK && IsKernelCanceling(*entry, *record)) {
        // It sees to the entry. A host in service has nothing to leave.
        if (GetHostDecommissionConfig().state == HostDecommissionState::Decommissioned) status = KELM_BAD_PARAM;
    } else if (status == KELM_OK && present.state != HostDecommissionState::NotDecommissioned) {
        status = _entry->Publish({}, "");
    }
    if (status != KELM_OK && status != KELM_NOT_FOUND) Fail(status);
    SetHostDecommissionConfig({});
}

void HostDecommission::CancelDecomOp(const Ref<DecommissionRequest>& request) {
    request->Stop(new Ardel::Fault::RequestCanceled);
    Wake();
}

bool HostDecommission::WasLast(const DecommissionRequest& request) const {
    const ScopedLock guard(_lock);
    return request.turn == _turns;
}

void HostDecommission::CheckStopped(DecommissionRequest& request) const {
    if (request.GetTimeLeft(1) == 0) {
        _logger->Log(Welmo::LEVEL_WARNING, "Node decommission operation timed-out");
        request.Stop(new Kor::Fault::Timedout);
    }
    request.CheckStopped();
}

void HostDecommission::EvacuateNode(const Kor::Host::MaintenanceSpec* specification, int timeoutSeconds,
                                    Kor::Task* task) {
    HostDecommissionMode mode = HostDecommissionMode::None;
    try {
        const Ref<DecommissionRequest> request(new DecommissionRequest(task, timeoutSeconds));
        mode = ChooseMode(specification, *request).mode;
        CheckHostDecommissionState(HostDecommissionState::NotDecommissioned);
        if (task != nullptr) {
            Pexa::PyPexaMOProviderUtil::FollowTaskCancel(
                task, [self = Ref<HostDecommission>(this), request](Kor::Task*, const std::string&) {
                    self->CancelDecomOp(request);
                });
        }
        SetAndPromote(HostDecommissionState::Decommissioned, mode, request);
    } catch (const Ardel::Fault::InvalidArgument::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to marshal decommission mode %1: %2", static_cast<int>(mode), e);
        throw;
    } catch (const MethodFault::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to EvacuateNode: %1", e);
        throw;
    }
}

void HostDecommission::RecommissionNode(Kor::Task* task) {
    CheckHostDecommissionState(HostDecommissionState::Decommissioned);
    SetAndPromote(HostDecommissionState::NotDecommissioned, HostDecommissionMode::None,
                  Ref<DecommissionRequest>(new DecommissionRequest(task)));
}

void HostDecommission::SetAndPromote(HostDecommissionState newState, HostDecommissionMode mode,
                                     const Ref<DecommissionRequest>& request) {
    try {
        SetHostDecommissionState(newState, mode, request);
    } catch (const MethodFault::Exception& e) {
        PromoteFaultCause(e.GetFault())->Raise();
    }
}

void HostDecommission::CheckHostDecommissionState(HostDecommissionState expected) const {
    const ScopedLock wait(_restoring);  // otherwise, the entry could be brought in line between the reads below
    const HostDecommissionState present = GetHostDecommissionState();
    if (present == expected) return;
    // The persisted configuration is right where the entry may be old.
    if (!IsEntryReliable() && GetHostDecommissionConfig().state == expected) return;
    Ref<MethodFault> fault;
    MakeDecommissionFault(KELM_BAD_PARAM, fault);
    fault->GetFaultMessages()->push_back(
        MakeBadParamMessage(HostDecommissionStateToString(expected), HostDecommissionStateToString(present)));
    PromoteFaultCause(fault)->Raise();
}

HostDecommissionState HostDecommission::GetHostDecommissionState() const {
    HostDecommissionInfo present;
    if (_state->IsPexaEnabled()) {
        QuilmFullEntry entry;
        DecommissionRecord record;
        present = ReadState(entry, record);
    }
    return present.state != HostDecommissionState::NotDecommissioned ? present.state
                                                                     : GetHostDecommissionConfig().state;
}

bool HostDecommission::IsEntryReliable() const {
    const ScopedLock guard(_lock);
    return _isEntryReliable;
}

void HostDecommission::SetEntryReliable(bool isReliable) {
    const ScopedLock guard(_lock);
    _isEntryReliable = isReliable;
}

HostDecommissionInfo HostDecommission::GetHostDecommissionConfig() const {
    using HostCtl::Pexa::DecommissionState;
    HostDecommissionInfo info;
    DecommissionState state{};
    _kernel->GetInfoCluster().GetHostDecommissionConfig(state, info.mode, info.version);
    if (state == DecommissionState::Decommissioned) info.state = HostDecommissionState::Decommissioned;
    ToHostDecommissionState(MakeDecommissionRecord(info), info);
    return info;
}

void HostDecommission::SetHostDecommissionConfig(const HostDecommissionInfo& info) const {
    using HostCtl::Pexa::DecommissionState;
    const bool isInService = info.state == HostDecommissionState::NotDecommissioned;
    _kernel->GetInfoCluster().SetHostDecommissionConfig(
        isInService ? DecommissionState::NotDecommissioned : DecommissionState::Decommissioned, info.mode,
        info.version);
}

HostDecommissionInfo HostDecommission::WaitForCancels(DecommissionRequest& request) {
    const std::int64_t begin = Welmo::Clock::MonotonicMicros();
    while (true) {
        const std::uint64_t events = CountEvents();
        CheckStopped(request);
        QuilmFullEntry entry;
        DecommissionRecord record;
        const HostDecommissionInfo present = ReadState(entry, record);
        const bool isOwn = present.state == HostDecommissionState::Cancelling && IsKernelCanceling(*entry, *record);
        const std::string host = isOwn ? "" : _entry->FindForeignCancel();
        if (!isOwn && host.empty()) return present;
        const std::string reason =
            isOwn ? "The storage kernel still cleans up after an earlier request, which was cancelled"
                  : "Host " + host + " still cleans up after a request to evacuate it, which was cancelled";
        if (Welmo::Clock::MonotonicMicros() - begin > kTimeout) {
            TimeOut(host.empty() ? "generalError" : "concurrentDecom", reason);
        }
        _logger->Log(Welmo::LEVEL_INFO, "Decommission cancel is ongoing, retry after %1 seconds", kStep / kSecond);
        _progress->PostDescription(request.task, Explain("enteringMM", reason));
        WaitForEvent(events, request.GetTimeLeft(kStep));
    }
}

bool HostDecommission::Begin(HostDecommissionMode mode, const HostDecommissionInfo& present,
                             DecommissionRequest& request) {
    if (present.mode == mode) {
        bool isDone = present.state == HostDecommissionState::Decommissioned;
        if (isDone && !IsEntryReliable()) {
            // An old entry doesn't prove that the host's present data was moved, unless the host is still in
            // maintenance.
            const HostDecommissionInfo persisted = GetHostDecommissionConfig();
            isDone = persisted.state == present.state && persisted.mode == mode;
        }
        if (isDone && (!_entry->IsWitness() || RestoreInAll(present))) return true;
        // What somebody else has begun goes on; on a witness nobody would see to it.
        if (present.state == HostDecommissionState::InProgress && !_entry->IsWitness()) return false;
    }
    QuilmDecomStateEntry wanted{};
    wanted.decomState = DECOM_REQUESTED;
    wanted.decomJobType = ToJobType(mode);
    const KELM_ReturnStatus status = _entry->Publish(wanted, "");
    if (status == KELM_OK) return false;
    CheckStopped(request);  // the directory may have been silent for long
    Fail(status);
}

HostDecommissionInfo HostDecommission::AwaitEnd(HostDecommissionMode mode, DecommissionRequest& request,
                                                Silence& silence) {
    silence.since = Welmo::Clock::MonotonicMicros();
    while (true) {
        const std::uint64_t events = CountEvents();
        CheckStopped(request);
        QuilmFullEntry entry;
        DecommissionRecord record;
        const KELM_ReturnStatus status = _entry->Follow(entry, record);
        if (status == KELM_NOT_FOUND || status == KELM_SHUTTING_DOWN) Fail(status);
        // Nobody else moves a witness on: it would only fail again.
        if (status != KELM_OK && _entry->IsWitness()) Fail(status);
        if (status == KELM_OK) {
            silence.Follow(*entry);
            HostDecommissionInfo present;
            if (const KELM_ReturnStatus unknown = ToHostDecommissionState(*record, present)) Fail(unknown);
            const bool isDone = present.state == HostDecommissionState::Decommissioned;
            if (!isDone && present.state != HostDecommissionState::InProgress) Fail(*record, *_logger);
            if (isDone || present.mode != mode) return present;
            UpdateDecomTaskProgress(request, *record, silence);
        }
        if (silence.IsTooLong()) {
            _logger->Log(Welmo::LEVEL_ERROR,
                         "PLAX did not report decommissioning progress for %1 seconds Stopping operation",
                         kTimeout / kSecond);
            TimeOut("generalError", DescribeSilence(silence.GetSeconds()));
        }
        WaitForEvent(events, request.GetTimeLeft(kStep));
    }
}

void HostDecommission::UpdateDecomTaskProgress(const DecommissionRequest& request, const QuilmDecomStateEntry& record,
                                               const Silence& silence) const {
    constexpr std::int64_t kReportAfterSeconds = 60;
    const EvacuationProgress progress = GetEvacuationProgress(record);
    _logger->Log(Welmo::LEVEL_INFO, "Objects Evacuated: %1 of %2, Data Evacuated: %3 MB of %4 MB", progress.objects,
                 progress.totalObjects, progress.megabytes, progress.totalMegabytes);
    const Ref<Ardel::LocalizableMessage> description = MakeProgressMessage(progress);
    if (silence.GetSeconds() >= kReportAfterSeconds) description->message = DescribeSilence(silence.GetSeconds());
    _progress->PostDescription(request.task, description);
    _progress->Post(request.task, 1, 0, progress.percent);
}

void HostDecommission::CleanUp(const Silence& silence) {
    {
        const ScopedLock guard(_lock);
        if (_isStopped) return;  // the next start sees to it
    }
    Welmo::OnExit later([&] { RestoreLater(); });
    const HostDecommissionInfo info = GetHostDecommissionConfig();
    if (info.state == HostDecommissionState::Decommissioned) {
        RestoreInAll(info);
        return;
    }
    QuilmFullEntry entry;
    DecommissionRecord record;
    const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
    if (status == KELM_NOT_FOUND || status == KELM_SHUTTING_DOWN) return;
    HostDecommissionInfo present;
    if (status == KELM_OK && ToHostDecommissionState(*record, present) == KELM_OK) {
        const bool isActive = present.state == HostDecommissionState::InProgress && !silence.IsTooLong();
        if (isActive) {
            _logger->Log(Welmo::LEVEL_WARNING, "Canceling in-progress node decommissioning operation");
            if (_entry->PublishCancel(*record) != KELM_OK) return;
        }
        if (isActive || present.state == HostDecommissionState::Cancelling) {
            later.Dismiss();
            return FollowCancel();
        }
        // It had begun and has ended: what comes next is somebody else's.
        if (present.state == HostDecommissionState::NotDecommissioned && silence.since != 0) later.Dismiss();
        if (record->decomState == DECOM_NONE) return;
    }
    _entry->Publish({}, "");
}

void HostDecommission::RefreshLocked() { RestoreUnlessDisabled(); }

void HostDecommission::RestoreUnlessDisabled() {
    if (PexaUtil::IsAutoRestoreDecomStateDisabled()) {
        _logger->Log(Welmo::LEVEL_WARNING, "Skip decommission state restore");
        return;
    }
    RestoreDecommissionState();
}

void HostDecommission::FollowOwnEntry() {
    _followOwnEntry.Request([self = Ref<HostDecommission>(this)] {
        Welmo::OnExit again([&] { self->FollowOwnEntry(); });
        if (self->GetHostDecommissionConfig().state == HostDecommissionState::Decommissioned) {
            self->RestoreUnlessDisabled();
        }
        again.Dismiss();
    });
}

void HostDecommission::RestoreDecommissionState() {
    SetEntryReliable(false);
    _restoreSoon.Request([self = Ref<HostDecommission>(this)] { self->Restore(); });
}

void HostDecommission::RestoreLater() {
    SetEntryReliable(false);
    _restoreAgain.Request([self = Ref<HostDecommission>(this)] { self->Restore(); });
}

void HostDecommission::FollowCancel() {
    _followCancel.Request([self = Ref<HostDecommission>(this)] {
        QuilmFullEntry entry;
        DecommissionRecord record;
        const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
        if (status != KELM_OK || IsCanceling(record->decomState)) self->Restore();
    });
}

void HostDecommission::Restore() {
    const ScopedLock restoring(_restoring);
    {
        const ScopedLock guard(_lock);
        _isRestoreMissed = _isBusy;
        if (_isBusy || _isStopped) return;
    }
    bool isDone = false;
    const Welmo::OnExit later([&] {
        if (!isDone) RestoreLater();
    });
    if (!_state->IsPexaEnabled()) {
        _logger->Log(Welmo::LEVEL_INFO, "PEXA not enabled. Nothing to restore");
        isDone = true;
        return;
    }
    SetEntryReliable(true);  // before the work, because a join in the meantime makes the entry unreliable again
    const HostDecommissionInfo info = GetHostDecommissionConfig();
    _logger->Log(Welmo::LEVEL_INFO, "Update host decommission state");
    isDone = RestoreInAll(info);
    if (!isDone) return;
    _logger->Log(Welmo::LEVEL_INFO, "Restored host decommission state: %1, mode: %2",
                 HostDecommissionStateToString(info.state), HostDecommissionModeToString(info.mode));
}

bool HostDecommission::RestoreInAll(const HostDecommissionInfo& info) {
    bool isInLine = true;
    for (const std::string& cluster : _kernel->GetInfoCluster().GetPexaClusterUuidList()) {
        isInLine = RestoreIn(cluster, info) && isInLine;
    }
    return isInLine;
}

bool HostDecommission::RestoreIn(const std::string& cluster, const HostDecommissionInfo& info) {
    PEXAUUID uuid{};
    PexaUuidFromText(cluster, uuid);
    QuilmFullEntry entry;
    DecommissionRecord record;
    HostDecommissionInfo present;
    KELM_ReturnStatus status = GetDecomStateEntryForCluster(uuid, entry, record);
    if (status == KELM_OK && IsKernelCanceling(*entry, *record)) {
        _logger->Log(Welmo::LEVEL_INFO, "Decom entry is cancelling in cluster %1, skipping restore", cluster);
        FollowCancel();
        return true;
    }
    if (status == KELM_OK) status = ToHostDecommissionState(*record, present);
    if (status == KELM_OK) {
        const bool isInLine = present == info;
        _logger->Log(Welmo::LEVEL_INFO, "Decom entry in cluster %1%2 change", cluster, isInLine ? " doesn't" : "");
        if (isInLine) return true;
    } else {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to get decommission state in cluster %1: %2", cluster,
                     KelmStatusToString(status));
    }
    status = _entry->Publish(MakeDecommissionRecord(info), cluster);
    if (status == KELM_OK) return true;
    _logger->Log(Welmo::LEVEL_ERROR, "Failed to update decommission state in cluster %1, state: %2", cluster,
                 KelmStatusToString(status));
    return false;
}

bool HostDecommission::IsKernelCanceling(const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record) {
    const bool isCanceling = IsCanceling(record.decomState) && !_entry->IsWitness();  // for whom nobody does it
    const ScopedLock guard(_lock);
    if (!isCanceling) {
        _cancel = {};
        return false;
    }
    _cancel.Follow(entry);
    return !_cancel.IsTooLong();
}

void HostDecommission::PostNodeDecommEntryUpdate(const EntryEvent& event) {
    if (event.entry != nullptr) {
        _logger->Log(Welmo::LEVEL_INFO, "Decommentry update triggered (status: %1)", KelmStatusToString(event.status));
        _datastoreRefresh->Queue();
    }
    // The host may have left its cluster. If a script makes it join again, nobody calls RestoreDecommissionState().
    if (event.status == KELM_IS_DISABLED) SetEntryReliable(false);
    Wake();
    // A neighbor's entry changes with each step of its evacuation.
    PEXAUUID self{};
    const bool isForeign = event.entry != nullptr && QUILM_GetSelfUUID(&self) == KELM_OK && event.entry->uuid != self;
    if (!isForeign && event.status != KELM_IS_DISABLED) FollowOwnEntry();
}

void HostDecommission::Wake() {
    const ScopedLock guard(_lock);
    ++_events;
    _woken->Broadcast();
}

std::uint64_t HostDecommission::CountEvents() const {
    const ScopedLock guard(_lock);
    return _events;
}

void HostDecommission::WaitForEvent(std::uint64_t known, std::int64_t micros) {
    const std::int64_t end = Welmo::Clock::MonotonicMicros() + micros;
    const ScopedLock guard(_lock);
    bool isEnding = _isStopped;
    while (_events == known && !isEnding) {
        const std::int64_t left = end - Welmo::Clock::MonotonicMicros();
        if (left <= 0) return;
        const bool isWoken = _woken->SleepFor(_lock, left);
        // A sleep that ends early does so because the process does.
        isEnding = _isStopped || (!isWoken && Welmo::Clock::MonotonicMicros() < end);
    }
    if (isEnding) Ref<MethodFault>(new Ardel::Fault::RequestCanceled)->Raise();
}

void HostDecommission::Stop() {
    _followOwnEntry.Stop();
    _restoreSoon.Stop();
    _restoreAgain.Stop();
    _followCancel.Stop();
    {
        const ScopedLock guard(_lock);
        _isStopped = true;
        _woken->Broadcast();
    }
    _entry->Stop();
}

}  // namespace Hostsvc
