/*
 * Carries out a client's maintenance mode tasks by running a decommission or recommission
 * operation on the calling thread and ending the task with the resulting fault or with success. A
 * cancel arrives through a callback and reaches the running operation through the
 * DecommissionRequest that both share. After a successful entry, a check that can repeat on a
 * timer looks at how the task really ended, and recommissions the host if the task shows an error.
 */
#include "provider/decommission/maintenance_mode.h"

#include "platform/kernel_control/decommission.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/task_end.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/backend/decommission_fault.h"
#include "provider/decommission/progress.h"

namespace Hostsvc {

using Ardel::MethodFault;
using Pexa::PyPexaMOProviderUtil::EndTask;
using Pexa::PyPexaMOProviderUtil::FollowTaskCancel;
using Welmo::Ref;
using Welmo::System::RunGuarded;

// Returns null if `operation` succeeds. A MethodFault is passed on unchanged, so its specific
// cause is kept; other standard exceptions are logged and replaced by a general KELM_FAILURE
// fault.
Ref<MethodFault> MaintenanceMode::CatchFault(const char* name, const std::function<void()>& operation) const {
    Ref<MethodFault> fault;
    try {
        operation();
    } catch (const MethodFault::Exception& e) {
        fault = e.GetFault();
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Exception happened while running %1: %2", name, e);
        MakeDecommissionFault(KELM_FAILURE, fault);
    }
    return fault;
}

void MaintenanceMode::EnterMaintenanceMode(const Kor::Host::MaintenanceSpec* specification,
                                           const RequestCluster& cluster, Kor::Task* task) {
    const auto begin = static_cast<std::uint64_t>(Welmo::Clock::UtcMicros() / 1000);
    // Declared before the work starts, so it runs on return after a failure as well as after
    // success, when the first pass of ReconcilePexaEMMStatus() is over.
    const Welmo::OnExit phoneHome([&] {
        if (const PhonehomeCallback callback = _findPhonehomeCallback("EMMCompleted")) {
            callback(PyCppArdel::OpIdOnStack::GetOpId(), begin);
        }
    });
    _progress->PostDescription(task, MakeDecommissionMessage("enteringMM"));
    const Ref<DecommissionRequest> request(new DecommissionRequest(task, cluster));
    // Declared outside the lambda because the code below needs it. If ChooseMode() throws, it is
    // still zero-initialized, and the error message shows mode 0.
    HostDecommission::Choice choice{};
    const Ref<MethodFault> fault = CatchFault("EnterMaintenanceMode", [&] {
        // Must come before SetHostDecommissionState(), which blocks this thread until the
        // operation ends, so that a cancel can arrive in the meantime.
        FollowTaskCancel(task, [self = Ref<MaintenanceMode>(this), request](Kor::Task*, const std::string& name) {
            self->CancelOrFailEMMTask(name, request);
        });
        choice = _host->ChooseMode(specification, *request);
        _host->SetHostDecommissionState(HostDecommissionState::Decommissioned, choice.mode, request);
    });
    if (fault) {
        const bool isRequestWrong = dynamic_cast<const Ardel::Fault::InvalidArgument*>(fault.Get()) != nullptr;
        _logger->Log(
            Welmo::LEVEL_ERROR,
            isRequestWrong ? "Failed to marshal decommission mode %1: %2" : "Failed to enter maintenance mode %1: %2",
            static_cast<int>(choice.mode), fault->ToString());
        _progress->Settle();
        return EndTask(*_logger, task, nullptr, fault.Get());
    }
    // The host has already been decommissioned, so the task succeeds even if one of the following notifications fails.
    RunGuarded("OnPexaHostEnterMaintenanceMode",
               [&] { KelmCtl::Pexa::PexaUtil::OnPexaHostEnterMaintenanceMode(choice.members); });
    _announcements->PostConfigPropertyUpdate();
    EndTask(*_logger, task, nullptr, nullptr);
    // Must follow EndTask(), because it reads the state in which the task ended. The first pass
    // runs on this thread.
    ReconcilePexaEMMStatus(request, 0);
}

void MaintenanceMode::ExitMaintenanceMode(Kor::Task* task) {
    const Ref<DecommissionRequest> request(new DecommissionRequest(task));
    const Ref<MethodFault> fault = CatchFault("ExitMaintenanceMode", [&] {
        FollowTaskCancel(task, [self = Ref<MaintenanceMode>(this), request](Kor::Task*, const std::string& name) {
            self->CancelOrFailEMMTask(name, request);
        });
        _host->SetHostDecommissionState(HostDecommissionState::NotDecommissioned, HostDecommissionMode::None, request);
    });
    if (!fault) _announcements->PostConfigPropertyUpdate();
    EndTask(*_logger, task, nullptr, fault.Get());
}

void MaintenanceMode::CancelOrFailEMMTask(const std::string& name, const Ref<DecommissionRequest>& request) const {
    if (name.find("EnterMaintenanceMode") != std::string::npos) {
        _logger->Log(Welmo::LEVEL_WARNING, "Cancel or fail PEXA EnterMaintenanceMode task.");
        // Makes the SetHostDecommissionState() call in EnterMaintenanceMode() throw, so the
        // waiting thread ends the task, not this callback.
        _host->CancelDecomOp(request);
    } else if (name.find("ExitMaintenanceMode") != std::string::npos) {
        // Only logged, because a recommission can't be stopped. The task ends with the operation's
        // own result.
        _logger->Log(Welmo::LEVEL_WARNING, "Cancel or fail PEXA ExitMaintenanceMode task.");
    } else if (name.empty()) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to retrieve TaskInfo for %1", request->task->_GetRef()->GetId());
    } else {
        _logger->Log(Welmo::LEVEL_ERROR, "The task being cancelled isn't an EMM task: %1", name);
    }
}

void MaintenanceMode::ReconcilePexaEMMStatus(const Ref<DecommissionRequest>& request, int retry) const {
    constexpr std::chrono::seconds kRetryInterval = 5s;
    // Passes are 5 s apart: retry 5 gives 25 s and allows another pass, but retry 6 gives 30 s and
    // is the last, so there are at most seven.
    const bool isLast = retry * kRetryInterval > 29s;
    bool mustRetry = false;
    RunGuarded("ReconcilePexaEMMStatus", [&] {
        Ref<Kor::TaskInfo> info;
        request->task->GetInfo(info);
        if (!info) return;
        mustRetry = info->state == PexaTaskSvcLib::TASK_RUNNING;
        if (mustRetry) _logger->Log(Welmo::LEVEL_INFO, "EMM task still ongoing");
        if (mustRetry && isLast) _logger->Log(Welmo::LEVEL_WARNING, "Quayd EMM task still running");
        // If a newer operation has started, the host's state belongs to that operation, and a
        // revert would overwrite it. If the task ended without an error, `mustRetry` is false
        // here, which ends the checks.
        if (info->state != PexaTaskSvcLib::TASK_ERROR || !request->wasInService || !_host->IsLatest(*request)) return;
        _logger->Log(Welmo::LEVEL_INFO, "EMM task failed but Pexa decommission completed, revert Pexa EMM status");
        const Ref<DecommissionRequest> revert(new DecommissionRequest(nullptr));
        // Set before the call, so that it stays true if the call throws. Only a completed revert
        // clears it.
        mustRetry = true;
        // SetHostDecommissionState() starts a new operation. If it fails, IsLatest(*request) must still return true for
        // the next attempt, so `request` gets the number of the new operation.
        const Welmo::OnExit follow(
            [&] { request->operationNumber = std::max(request->operationNumber, revert->operationNumber); });
        _host->SetHostDecommissionState(HostDecommissionState::NotDecommissioned, HostDecommissionMode::None, revert);
        mustRetry = false;
    });
    if (!mustRetry || isLast) return;
    RunGuarded("ReconcilePexaEMMStatus", [&] {
        Ref<Welmo::System::ScheduledItem> item;
        Pexa::PyPexaCommonUtil::ScheduleTimerWrapper([self = Ref<const MaintenanceMode>(this), request,
                                                      retry] { self->ReconcilePexaEMMStatus(request, retry + 1); },
                                                     kRetryInterval, item);
    });
}

}  // namespace Hostsvc
