#include "provider/decommission/host_decommission.h"

#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/decommission_fault.h"
#include "provider/decommission/progress.h"
#include "provider/directory/object_state.h"

namespace Hostsvc {

using Ardel::MethodFault;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr std::int64_t kSecond = 1'000'000;
constexpr std::int64_t kPollInterval = 10 * kSecond;
constexpr std::int64_t kKernelTimeout = 1800 * kSecond;

[[noreturn]] void Fail(KELM_ReturnStatus status) {
    Ref<MethodFault> fault;
    MakeDecommissionFault(status, fault);
    fault->Raise();
}

/// Returns the state in this host's directory entry, or NotDecommissioned if there is no entry. `status` is the result
/// of reading the entry. Throws a fault if it couldn't be read.
HostDecommissionInfo GetState(KELM_ReturnStatus status, const DecommissionRecord& record,
                              const Welmo::Service::Logger& logger) {
    HostDecommissionInfo info;
    const KELM_ReturnStatus result = status == KELM_OK ? ToHostDecommissionState(*record, info) : status;
    if (result == KELM_OK || result == KELM_NOT_FOUND) {
        logger.Log(Welmo::LEVEL_INFO, "curState: %1 curMode: %2 curVersion: %3",
                   HostDecommissionStateToString(info.state), HostDecommissionModeToString(info.mode), info.version);
        return info;
    }
    logger.Log(Welmo::LEVEL_ERROR, "Failed to get decommission state: %1", KelmStatusToString(result));
    if (status != KELM_OK) Fail(status);
    return info;  // the entry could be read, but contains an unknown phase or job type
}

/// Returns a message with this key and text. Clients have a general text for each key, so `message` should contain the
/// details.
Ref<Ardel::LocalizableMessage> Explain(const char* key, const std::string& message) {
    Ref<Ardel::LocalizableMessage> explained = MakeDecommissionMessage(key);
    explained->message = message;
    return explained;
}

std::string DescribeStall(std::int64_t seconds) {
    return "The storage kernel has shown no progress for " + std::to_string(seconds) + " seconds";
}

/// Throws Timedout with this message. Called if the kernel has made no progress for 30 minutes.
[[noreturn]] void TimeOut(const char* key, const std::string& reason) {
    const Ref<MethodFault> fault(new Kor::Fault::Timedout);
    fault->GetFaultMessages()->push_back(Explain(key, reason));
    fault->Raise();
}

/// Throws the fault for a decommissioning that the kernel could not complete, or that another client has canceled. If
/// the cluster had too little capacity, the fault says how much is missing.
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

/// Returns the host agent's option for the default decommission mode. Returns an empty string if the option can't be
/// read.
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

/// Marks an operation as running until this object is destroyed. The constructor throws a fault if another operation is
/// running. If the host's entry is currently being restored, the constructor waits until that is done.
class HostDecommission::OperationScope {
public:
    OperationScope(HostDecommission& owner, DecommissionRequest& request) : _owner(owner) {
        {
            const ScopedLock guard(owner._lock);
            if (owner._isOperationRunning) {
                owner._logger->Log(Welmo::LEVEL_ERROR, "Another decommission operation already in progress");
                Fail(KELM_ALREADY_IN_PROGRESS);
            }
            owner._isOperationRunning = true;
            request.operationNumber = ++owner._operationCount;
        }
        const ScopedLock wait(owner._restoreLock);
    }
    ~OperationScope() {
        bool isRestorePostponed = false;
        {
            const ScopedLock guard(_owner._lock);
            _owner._isOperationRunning = false;
            isRestorePostponed = std::exchange(_owner._isRestorePostponed, false);
        }
        const Welmo::OnExit restore([&] {
            if (isRestorePostponed) _owner.RestoreDecommissionState();
        });
    }
    OperationScope(const OperationScope&) = delete;
    OperationScope& operator=(const OperationScope&) = delete;

private:
    HostDecommission& _owner;
};

void HostDecommission::StallDetector::Observe(const QUILMEntryHeader& entry) {
    if (lastChange != 0 && entry.revision == revision) return;
    revision = entry.revision;
    lastChange = Welmo::Clock::MonotonicMicros();
}

std::int64_t HostDecommission::StallDetector::GetUnchangedSeconds() const {
    return lastChange != 0 ? (Welmo::Clock::MonotonicMicros() - lastChange) / kSecond : 0;
}

bool HostDecommission::StallDetector::IsStalled() const {
    return lastChange != 0 && Welmo::Clock::MonotonicMicros() - lastChange > kKernelTimeout;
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
    // Use the default mode if the host has left the cluster to which it belonged when the request arrived. The size of
    // that cluster is unknown, and it may have had several hosts.
    if (!named && !isWitness && (members > 1 || !request.cluster.FindObstacle().empty())) {
        mode = ToDefaultMode(ReadDefaultHostDecommissionModeOption(*_logger));
    }
    if (!named) {
        _logger->Log(Welmo::LEVEL_INFO, "Decommission mode derived: %1", HostDecommissionModeToString(mode));
    }
    _logger->Log(Welmo::LEVEL_INFO, "Number of nodes in cluster: %1. Decommission mode: %2", members,
                 HostDecommissionModeToString(mode));
    return {mode, members};
}

void HostDecommission::SetHostDecommissionState(HostDecommissionState newState, HostDecommissionMode mode,
                                                const Ref<DecommissionRequest>& request) {
    const bool isDecommissioning = newState == HostDecommissionState::Decommissioned;
    const Welmo::OnExit complete([&] { _progress->Complete(request->task.Get()); });
    if (!_state->IsPexaEnabled()) {
        _logger->Log(Welmo::LEVEL_INFO, "PEXA not enabled");
        if (isDecommissioning) return CheckCluster(mode, *request);
        _logger->Log(Welmo::LEVEL_INFO, "Turning off persisted decommissioning state in teku.conf");
        return SetHostDecommissionConfig({});
    }
    const OperationScope operation(*this, *request);
    _logger->Log(Welmo::LEVEL_INFO, "newState: %1 newMode: %2", HostDecommissionStateToString(newState),
                 HostDecommissionModeToString(mode));
    const Welmo::OnExit describe(
        [&] { _progress->PostDescription(request->task, MakeDecommissionMessage("emptyDescription")); });
    try {
        if (isDecommissioning) {
            Decommission(mode, *request);
        } else {
            Welmo::OnExit cleanUp([&] { CleanUp({}); });
            Recommission();
            cleanUp.Dismiss();
        }
    } catch (const MethodFault::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to set decommission state: %1", e);
        throw;
    } catch (const Welmo::Exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to set decommission state: %1", e);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(e.GetMessage());
    }
    _logger->Log(Welmo::LEVEL_INFO, "Complete. Status: %1", KelmStatusToString(KELM_OK));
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
    HostDecommissionInfo current = WaitForCancels(request);
    CheckCluster(mode, request);
    StallDetector stallDetector;
    Welmo::OnExit cleanUp([&] { CleanUp(stallDetector); });
    if (!Begin(mode, current, request)) current = AwaitEnd(mode, request, stallDetector);
    // If the mode differs, another client has requested a different mode during this operation. Leave that request
    // alone, unless the host was already in maintenance mode before this operation. In that case, the clean-up restores
    // the old state.
    if (current.mode != mode) {
        if (request.wasInService) cleanUp.Dismiss();
        Fail(KELM_ALREADY_IN_PROGRESS);
    }
    // Check the cluster again: if the host has joined another cluster during this operation, `current` may come from an
    // old entry in that cluster's directory.
    CheckCluster(mode, request);
    request.Finish();
    SetHostDecommissionConfig(current);
    cleanUp.Dismiss();
    ScheduleEntryCheck();  // another client may have changed the entry before the configuration was saved
}

void HostDecommission::Recommission() {
    if (_entry->IsWitness()) {  // a witness can belong to several clusters, and its entries there may differ
        if (!RestoreInAllClusters({})) Fail(KELM_FAILURE);
        return SetHostDecommissionConfig({});
    }
    QuilmFullEntry entry;
    DecommissionRecord record;
    HostDecommissionInfo current;
    // While the directory is loading, an older entry may replace the present one. Check this before reading the entry,
    // because the directory may finish loading at any time.
    const bool isReady = CheckClusterReady({}) == KELM_OK;
    KELM_ReturnStatus status = NodeEntry::Read(entry, record);
    // The directory returns KELM_SHUTTING_DOWN if it doesn't know any cluster yet.
    const bool mayExist = status == KELM_NOT_READY || status == KELM_SHUTTING_DOWN;
    if (status == KELM_OK) status = ToHostDecommissionState(*record, current);
    if (status == KELM_OK && IsKernelCanceling(*entry, *record)) {
        // The kernel is still canceling an earlier decommissioning, and resets the entry itself when it has finished.
        // If the host is in maintenance mode, recommissioning it must fail until then. Otherwise, nothing is left to
        // do.
        if (GetHostDecommissionConfig().state == HostDecommissionState::Decommissioned) status = KELM_BAD_PARAM;
    } else if (status == KELM_OK && current.state != HostDecommissionState::NotDecommissioned) {
        status = _entry->Publish({}, "");
    }
    if (status != KELM_OK && status != KELM_NOT_FOUND && !mayExist) Fail(status);
    SetHostDecommissionConfig({});
    // The older entry may say that the host is decommissioned.
    if (!isReady || mayExist) RestoreLater();
}

void HostDecommission::CancelDecomOp(const Ref<DecommissionRequest>& request) {
    request->Stop(new Ardel::Fault::RequestCanceled);
    Wake();
}

bool HostDecommission::IsLatest(const DecommissionRequest& request) const {
    const ScopedLock guard(_lock);
    return request.operationNumber == _operationCount;
}

void HostDecommission::CheckStopped(DecommissionRequest& request) const {
    if (request.GetTimeLeft(1) == 0) {
        _logger->Log(Welmo::LEVEL_WARNING, "Node decommission operation timed-out");
        request.Stop(new Kor::Fault::Timedout);
    }
    request.CheckStopped();
}

void HostDecommission::EvacuateNode(const Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                                    int timeoutSeconds, Kor::Task* task) {
    HostDecommissionMode mode = HostDecommissionMode::None;
    try {
        const Ref<DecommissionRequest> request(new DecommissionRequest(task, cluster, timeoutSeconds));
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
    const ScopedLock wait(_restoreLock);  // the entry must not be restored between the reads below
    const HostDecommissionState current = GetHostDecommissionState();
    if (current == expected) return;
    // If the entry may be outdated, it is enough that the persisted configuration has the expected state.
    if (!IsEntryReliable() && GetHostDecommissionConfig().state == expected) return;
    Ref<MethodFault> fault;
    MakeDecommissionFault(KELM_BAD_PARAM, fault);
    fault->GetFaultMessages()->push_back(
        MakeBadParamMessage(HostDecommissionStateToString(expected), HostDecommissionStateToString(current)));
    PromoteFaultCause(fault)->Raise();
}

HostDecommissionState HostDecommission::GetHostDecommissionState() const {
    HostDecommissionInfo current;
    if (_state->IsPexaEnabled()) {
        QuilmFullEntry entry;
        DecommissionRecord record;
        const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
        // While the directory doesn't know any cluster yet, it returns KELM_SHUTTING_DOWN, and only the persisted
        // configuration is available.
        if (status != KELM_SHUTTING_DOWN) current = GetState(status, record, *_logger);
    }
    return current.state != HostDecommissionState::NotDecommissioned ? current.state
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
        const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
        const HostDecommissionInfo current = GetState(status, record, *_logger);
        const bool isThisHost =
            current.state == HostDecommissionState::Cancelling && IsKernelCanceling(*entry, *record);
        const std::string host = isThisHost ? "" : _entry->FindCancelingHost();
        if (!isThisHost && host.empty()) return current;
        const std::string reason =
            isThisHost ? "The storage kernel is still cleaning up after a canceled evacuation of this host"
                       : "Host " + host + " is still cleaning up after its own canceled evacuation";
        if (Welmo::Clock::MonotonicMicros() - begin > kKernelTimeout) {
            TimeOut(host.empty() ? "generalError" : "concurrentDecom", reason);
        }
        _logger->Log(Welmo::LEVEL_INFO, "Decommission cancel is ongoing, retry after %1 seconds",
                     kPollInterval / kSecond);
        _progress->PostDescription(request.task, Explain("enteringMM", reason));
        WaitForEvent(events, request.GetTimeLeft(kPollInterval));
    }
}

bool HostDecommission::Begin(HostDecommissionMode mode, const HostDecommissionInfo& current,
                             DecommissionRequest& request) {
    if (current.mode == mode) {
        bool isDone = current.state == HostDecommissionState::Decommissioned;
        if (isDone && !IsEntryReliable()) {
            // The entry may be outdated, so it doesn't prove that the host's current data was evacuated. Trust it only
            // if the persisted configuration contains the same state and mode.
            const HostDecommissionInfo persisted = GetHostDecommissionConfig();
            isDone = persisted.state == current.state && persisted.mode == mode;
        }
        if (isDone && (!_entry->IsWitness() || RestoreInAllClusters(current))) return true;
        // Another client has already requested this mode, so it is enough to wait. On a witness, the request must be
        // written again, because the kernel doesn't process the entries of witnesses.
        if (current.state == HostDecommissionState::InProgress && !_entry->IsWitness()) return false;
    }
    QuilmDecomStateEntry wanted{};
    wanted.decomState = DECOM_REQUESTED;
    wanted.decomJobType = ToJobType(mode);
    const KELM_ReturnStatus status = _entry->Publish(wanted, "");
    if (status == KELM_OK) return false;
    CheckStopped(request);  // the request may have been stopped while the directory didn't respond
    Fail(status);
}

HostDecommissionInfo HostDecommission::AwaitEnd(HostDecommissionMode mode, DecommissionRequest& request,
                                                StallDetector& stallDetector) {
    stallDetector.lastChange = Welmo::Clock::MonotonicMicros();
    while (true) {
        const std::uint64_t events = CountEvents();
        CheckStopped(request);
        QuilmFullEntry entry;
        DecommissionRecord record;
        const KELM_ReturnStatus status = _entry->ReadProgress(entry, record);
        if (status == KELM_NOT_FOUND || status == KELM_SHUTTING_DOWN) Fail(status);
        // On a witness, ReadProgress() carries out the request itself. If it fails, there is no progress to wait for,
        // unless the directory is only restarting.
        if (status != KELM_OK && status != KELM_NOT_READY && _entry->IsWitness()) Fail(status);
        if (status == KELM_OK) {
            stallDetector.Observe(*entry);
            // During an upgrade, a host with a newer release may report a phase that is unknown here. Such a phase
            // leaves `current` unchanged, so the evacuation counts as in progress. An unknown job type sets the mode to
            // None.
            HostDecommissionInfo current{.state = HostDecommissionState::InProgress, .mode = mode};
            const KELM_ReturnStatus unknown = ToHostDecommissionState(*record, current);
            if (unknown != KELM_OK && current.mode != mode) Fail(unknown);
            const bool isDone = current.state == HostDecommissionState::Decommissioned;
            if (!isDone && current.state != HostDecommissionState::InProgress) Fail(*record, *_logger);
            if (isDone || current.mode != mode) return current;
            UpdateDecomTaskProgress(request, *record, stallDetector);
        }
        if (stallDetector.IsStalled()) {
            _logger->Log(Welmo::LEVEL_ERROR,
                         "PLAX did not report decommissioning progress for %1 seconds Stopping operation",
                         kKernelTimeout / kSecond);
            TimeOut("generalError", DescribeStall(stallDetector.GetUnchangedSeconds()));
        }
        WaitForEvent(events, request.GetTimeLeft(kPollInterval));
    }
}

void HostDecommission::UpdateDecomTaskProgress(const DecommissionRequest& request, const QuilmDecomStateEntry& record,
                                               const StallDetector& stallDetector) const {
    constexpr std::int64_t kReportAfterSeconds = 60;
    const EvacuationProgress progress = GetEvacuationProgress(record);
    _logger->Log(Welmo::LEVEL_INFO, "Objects Evacuated: %1 of %2, Data Evacuated: %3 MB of %4 MB", progress.objects,
                 progress.totalObjects, progress.megabytes, progress.totalMegabytes);
    const Ref<Ardel::LocalizableMessage> description = MakeProgressMessage(progress);
    const std::int64_t unchangedSeconds = stallDetector.GetUnchangedSeconds();
    if (unchangedSeconds >= kReportAfterSeconds) {
        _logger->Log(Welmo::LEVEL_INFO, "Didn't get decom heartbeat for %1 seconds", unchangedSeconds);
        description->message = DescribeStall(unchangedSeconds);
    }
    _progress->PostDescription(request.task, description);
    _progress->Post(request.task, 1, 0, progress.percent);
}

void HostDecommission::CleanUp(const StallDetector& stallDetector) {
    {
        const ScopedLock guard(_lock);
        if (_isStopped) return;  // the entry is restored when the daemon starts again
    }
    Welmo::OnExit later([&] { RestoreLater(); });
    const HostDecommissionInfo info = GetHostDecommissionConfig();
    if (info.state == HostDecommissionState::Decommissioned) {
        RestoreInAllClusters(info);
        return;
    }
    QuilmFullEntry entry;
    DecommissionRecord record;
    const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
    if (status == KELM_NOT_FOUND || status == KELM_SHUTTING_DOWN) return;
    if (status == KELM_OK) _logger->Log(Welmo::LEVEL_INFO, "Current decom state: %1", record->decomState);
    HostDecommissionInfo current;
    if (status == KELM_OK && ToHostDecommissionState(*record, current) == KELM_OK) {
        const bool isActive = current.state == HostDecommissionState::InProgress && !stallDetector.IsStalled();
        if (isActive) {
            _logger->Log(Welmo::LEVEL_WARNING, "Canceling in-progress node decommissioning operation");
            if (_entry->PublishCancel(*record) != KELM_OK) return;
        }
        if (isActive || current.state == HostDecommissionState::Cancelling) {
            if (!isActive) {
                _logger->Log(Welmo::LEVEL_INFO, "Decom state: %1, waiting for cleanup state change to failed",
                             record->decomState);
            }
            later.Dismiss();
            return ScheduleCancelCheck();
        }
        // The kernel has already ended this operation. Don't restore the entry later, because it may contain another
        // client's request by then.
        if (current.state == HostDecommissionState::NotDecommissioned && stallDetector.lastChange != 0) later.Dismiss();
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

void HostDecommission::ScheduleEntryCheck() {
    _entryCheck.Request([self = Ref<HostDecommission>(this)] {
        Welmo::OnExit again([&] { self->ScheduleEntryCheck(); });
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
    _restoreLater.Request([self = Ref<HostDecommission>(this)] { self->Restore(); });
}

void HostDecommission::ScheduleCancelCheck() {
    _cancelCheck.Request([self = Ref<HostDecommission>(this)] {
        QuilmFullEntry entry;
        DecommissionRecord record;
        const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
        if (status != KELM_OK || IsCanceling(record->decomState)) self->Restore();
    });
}

void HostDecommission::Restore() {
    const ScopedLock restoreGuard(_restoreLock);
    {
        const ScopedLock guard(_lock);
        // Log this only once for each operation. On a host that is already in maintenance mode, each change of its
        // entry leads to a call of this function.
        if (_isOperationRunning && !_isRestorePostponed) {
            _logger->Log(Welmo::LEVEL_WARNING, "Decommissioning in progress. Not restoring state");
        }
        _isRestorePostponed = _isOperationRunning;
        if (_isOperationRunning || _isStopped) return;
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
    // Mark the entry as reliable before the update, not after it. If the host joins a cluster during the update, the
    // entry becomes unreliable, and must stay unreliable.
    SetEntryReliable(true);
    const HostDecommissionInfo info = GetHostDecommissionConfig();
    _logger->Log(Welmo::LEVEL_INFO, "Update host decommission state");
    isDone = RestoreInAllClusters(info);
    // If the restore will be repeated because a directory is loading, the entries may not be written yet.
    if (!isDone || _restoreLater.IsWaiting()) return;
    _logger->Log(Welmo::LEVEL_INFO, "Restored host decommission state: %1, mode: %2",
                 HostDecommissionStateToString(info.state), HostDecommissionModeToString(info.mode));
}

bool HostDecommission::RestoreInAllClusters(const HostDecommissionInfo& info) {
    bool isUpToDate = true;
    for (const std::string& cluster : _kernel->GetInfoCluster().GetPexaClusterUuidList()) {
        isUpToDate = RestoreInCluster(cluster, info) && isUpToDate;
    }
    return isUpToDate;
}

bool HostDecommission::RestoreInCluster(const std::string& cluster, const HostDecommissionInfo& info) {
    PEXAUUID uuid{};
    PexaUuidFromText(cluster, uuid);
    // While the directory is loading, an older entry may replace the present one, so check the entry again later.
    const bool isLoading = CheckClusterReady(uuid) != KELM_OK;
    if (isLoading) RestoreLater();
    QuilmFullEntry entry;
    DecommissionRecord record;
    HostDecommissionInfo current;
    KELM_ReturnStatus status = GetDecomStateEntryForCluster(uuid, entry, record);
    if (status == KELM_OK && IsKernelCanceling(*entry, *record)) {
        _logger->Log(Welmo::LEVEL_INFO, "Decom entry is cancelling in cluster %1, skipping restore", cluster);
        ScheduleCancelCheck();
        return true;
    }
    if (status == KELM_OK) status = ToHostDecommissionState(*record, current);
    if (status == KELM_OK) {
        const bool isUpToDate = current == info;
        _logger->Log(Welmo::LEVEL_INFO, "Decom entry in cluster %1%2 change", cluster, isUpToDate ? " doesn't" : "");
        if (isUpToDate) return true;
    } else {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to get decommission state in cluster %1: %2", cluster,
                     KelmStatusToString(status));
    }
    status = _entry->Publish(MakeDecommissionRecord(info), cluster);
    if (status == KELM_OK) return true;
    _logger->Log(Welmo::LEVEL_ERROR, "Failed to update decommission state in cluster %1, state: %2", cluster,
                 KelmStatusToString(status));
    return isLoading;  // if the directory is loading, the entry will be written later
}

bool HostDecommission::IsKernelCanceling(const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record) {
    const bool isCanceling = IsCanceling(record.decomState) && !_entry->IsWitness();
    const ScopedLock guard(_lock);
    if (!isCanceling) {
        _cancelStallDetector = {};
        return false;
    }
    _cancelStallDetector.Observe(entry);
    return !_cancelStallDetector.IsStalled();
}

void HostDecommission::PostNodeDecommEntryUpdate(const EntryEvent& event) {
    if (event.entry != nullptr) {
        _logger->Log(Welmo::LEVEL_INFO, "Decommentry update triggered (status: %1)", KelmStatusToString(event.status));
        _datastoreRefresh->Queue();
    }
    // This status means that the subscription has ended, for example because the host has left its cluster. If a script
    // then makes the host join again, RestoreDecommissionState() isn't always called, so mark the entry as unreliable
    // now.
    if (event.status == KELM_IS_DISABLED) SetEntryReliable(false);
    Wake();
    // Ignore the entries of other hosts, which change with each step of an evacuation.
    PEXAUUID self{};
    const bool isNeighbor = event.entry != nullptr && QUILM_GetSelfUUID(&self) == KELM_OK && event.entry->uuid != self;
    if (!isNeighbor && event.status != KELM_IS_DISABLED) ScheduleEntryCheck();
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
    // If the host agent is slow, progress reports would otherwise be queued faster than they can be sent.
    _progress->Settle();
    const ScopedLock guard(_lock);
    bool isEnding = _isStopped;
    while (_events == known && !isEnding) {
        const std::int64_t left = end - Welmo::Clock::MonotonicMicros();
        if (left <= 0) return;
        const bool isWoken = _woken->SleepFor(_lock, left);
        // If SleepFor() returns false although the time hasn't passed, the process is shutting down.
        isEnding = _isStopped || (!isWoken && Welmo::Clock::MonotonicMicros() < end);
    }
    if (isEnding) Ref<MethodFault>(new Ardel::Fault::RequestCanceled)->Raise();
}

void HostDecommission::Stop() {
    _entryCheck.Stop();
    _restoreSoon.Stop();
    _restoreLater.Stop();
    _cancelCheck.Stop();
    {
        const ScopedLock guard(_lock);
        _isStopped = true;
        _woken->Broadcast();
    }
    _entry->Stop();
}

}  // namespace Hostsvc
