// Implements the long-running disk operations. Each runs as a task of the host agent, and only one runs at a time.
#include "platform/interpreter_bridge/py_mo_manager.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_end.h"
#include "provider/managed_objects/disk_management.h"
#include "provider/util/main_log.h"
#include "types/kor/host/task_interfaces.h"

namespace Hostsvc {

using Ardel::SkipUnsetFormatter;
using Kor::Host::PexaTaskTracker;
using Kor::Pexa::Host::DecommissionMode;
using Welmo::LEVEL_VERBOSE;
using Welmo::Ref;
using TaskResult = PexaSystemProvider::Result;

namespace {

constexpr const char* kTaskTracker = "ha-pexa-task-tracker";
constexpr const char* kDefaultReason = "User";

Ref<PexaTaskTracker> GetTaskTracker() {
    using PyCppArdel::MoManager;
    const Ref<Ardel::ManagedObject> found = MoManager::Find(kTaskTracker);
    if (!found) throw Welmo::NotFoundException(std::string("id: ") + kTaskTracker);
    if (auto* const own = dynamic_cast<PexaTaskTracker*>(found.Get())) return Ref<PexaTaskTracker>(own);
    // A Python script serves the task tracker.
    const Ref<Ardel::ManagedObject> stub = MoManager::CreatePyMoStub(found->_GetRef());
    const Ardel::ManagedObject* const served = stub.Get();
    auto* const tracker = dynamic_cast<PexaTaskTracker*>(stub.Get());
    if (tracker == nullptr) Welmo::ThrowTypeMismatchException(typeid(PexaTaskTracker), typeid(*served));
    return Ref<PexaTaskTracker>(tracker);
}

/// Creates a task that is already running. The caller must ensure that the task ends.
Ref<Kor::Task> OpenTask(const char* typeId, bool allowCancel) {
    // This throws an exception if the host agent is unreachable. Without the host agent, the new task could never end.
    PexaMgmt::QuaydConnection::GetInstance();
    return GetTask(GetTaskTracker()->CreateAndMonitorTask(typeId, "PexaDiskManagementSystem", allowCancel, false));
}

[[noreturn]] void Refuse(const char* reason, const char* argument) {
    MainLog().Log(Welmo::LEVEL_ERROR, "%1", reason);
    Ardel::ThrowInvalidArgument(argument);
}

void CheckObjectAction(const std::string& action, const char* argument) {
    for (const char* known :
         {DecommissionMode::OBJECTACTION_NOACTION, DecommissionMode::OBJECTACTION_ENSUREOBJECTACCESSIBILITY,
          DecommissionMode::OBJECTACTION_EVACUATEALLDATA}) {
        if (action == known) return;
    }
    Refuse("ObjectAction of DecommissionMode is not legit.", argument);
}

}  // namespace

void PexaDiskManagementSystemImpl::TrimPexaDisks(Kor::Pexa::Host::TrimDiskSpec* spec, const OptionalText& trimOption,
                                                 Ref<Ardel::MoRef>& task) {
    const std::string option = trimOption.GetValueOr(Kor::Pexa::Host::PEXADISKTRIMOPTION_METADATAONLY);
    const Ref<Kor::Task> opened = OpenTask("TrimPexaDisks", false);
    task = opened->_GetRef();
    MainLog().Log(LEVEL_VERBOSE, "[%1] spec:%2\ntrim:%3\ntask:%4", "TrimPexaDisks", SkipUnsetFormatter(spec), option,
                  task->GetId());
    const auto trim = [provider = _provider, spec = Ref(spec), option](Kor::Task* running, TaskResult&) {
        provider->TrimPexaDisks(*spec, option, running);
    };
    PostTask(_provider, opened, {"TrimPexaDisks", trim, FinalRefresh::None}, _diskTasks.Get());
}

void PexaDiskManagementSystemImpl::UnmountStoragePoolDisks(DeletionSpec* spec, const OptionalFlag& force,
                                                           const OptionalText& evacuationReason,
                                                           Ref<Ardel::MoRef>& task) {
    const Kor::Host::MaintenanceSpec* maintenance = spec->maintenanceSpec.Get();
    const DecommissionMode* mode = maintenance != nullptr ? maintenance->pexaMode.Get() : nullptr;
    CheckObjectAction(mode != nullptr ? mode->objectAction : "", "maintenanceSpec.pexaMode.objectAction");
    const bool isForced = force.GetValueOr(false);
    const std::string reason = evacuationReason.GetValueOr(kDefaultReason);
    const Ref<Kor::Task> opened = OpenTask("PexaUnmountHostStoragePoolDisks", true);
    task = opened->_GetRef();
    MainLog().Log(LEVEL_VERBOSE, "[%1] spec:%2\nforce:%3\nevacuation reason:%4\ntask:%5", "UnmountStoragePoolDisks",
                  SkipUnsetFormatter(spec), isForced, reason, task->GetId());
    const auto unmount = [provider = _provider, spec = Ref(spec), cluster = RequestCluster(), isForced, reason](
                             Kor::Task* running, TaskResult& result) {
        provider->UnmountStoragePoolDisk(spec.Get(), cluster, isForced, reason, running, result);
    };
    PostTask(_provider, opened, {"UnmountStoragePoolDisks", unmount, FinalRefresh::WithoutConfig}, _diskTasks.Get());
}

void PexaDiskManagementSystemImpl::UnmountStoragePoolDisksByName(Names* disks, const OptionalText& evacuationMode,
                                                                 const OptionalFlag& force,
                                                                 const OptionalText& evacuationReason,
                                                                 Ref<Ardel::MoRef>& task) {
    constexpr const char* kNoAction = "NoAction";
    const std::string mode = evacuationMode.GetValueOr(kNoAction);
    const std::string reason = evacuationReason.GetValueOr(kDefaultReason);
    const bool isForced = force.GetValueOr(false);
    if (isForced && mode != kNoAction) {
        constexpr const char* kMessage = "Only 'NoAction' evacuation mode is supported with force=True option.";
        Refuse(kMessage, kMessage);
    }
    if (disks == nullptr) {
        constexpr const char* kMessage = "Disk array cannot be a null pointer.";
        Refuse(kMessage, kMessage);
    }
    const Ref<Kor::Task> opened = OpenTask("PexaUnmountHostStoragePoolDisksByName", true);
    task = opened->_GetRef();
    MainLog().Log(LEVEL_VERBOSE, "[%1] disks:%2\nevacuation mode:%3\nevacuation reason:%4\nforce:%5\ntask:%6",
                  "UnmountStoragePoolDisksByName", SkipUnsetFormatter(disks), mode, reason, isForced, task->GetId());
    if (disks->empty()) return Pexa::PyPexaMOProviderUtil::EndTask(MainLog(), opened.Get(), nullptr, nullptr);
    const auto unmount = [provider = _provider, disks = Ref(disks), cluster = RequestCluster(), isForced, mode, reason](
                             Kor::Task* running, TaskResult&) {
        provider->UnmountStoragePoolDisksByName(*disks, cluster, isForced, mode, reason, running);
    };
    PostTask(_provider, opened, {"UnmountStoragePoolDisksByName", unmount, FinalRefresh::WithoutConfig},
             _diskTasks.Get());
}

void PexaDiskManagementSystemImpl::RebuildDiskGroup(DecommissionMode* mode, const OptionalText& ssd,
                                                    const OptionalText& uuid, const OptionalText& trimOption,
                                                    const OptionalText& evacuationReason, Ref<Ardel::MoRef>& task) {
    const std::string action =
        mode != nullptr && !mode->objectAction.empty() ? mode->objectAction : DecommissionMode::OBJECTACTION_NOACTION;
    CheckObjectAction(action, "DecommissionMode");
    const std::string cacheDisk = ssd.GetValueOr("");
    const std::string group = uuid.GetValueOr("");
    const std::string trim = trimOption.GetValueOr("");
    const std::string reason = evacuationReason.GetValueOr("");
    if (cacheDisk.empty() == group.empty()) Refuse("Specify only one of ssd or uuid.", "ssd/uuid");
    if (!trim.empty() && trim != Kor::Pexa::Host::PEXADISKTRIMOPTION_METADATAONLY &&
        trim != Kor::Pexa::Host::PEXADISKTRIMOPTION_FULLDISK) {
        Refuse("Trim option is not legit.", "TrimOption");
    }
    const Ref<Kor::Task> opened = OpenTask("PexaRebuildDiskGroup", true);
    task = opened->_GetRef();
    MainLog().Log(LEVEL_VERBOSE,
                  "[%1] evacuation mode:%2\nssd:%3\nuuid:%4\ntrim option:%5\nevacuation reason:%6\ntask:%7",
                  "RebuildDiskGroup", action, cacheDisk, group, trim, reason, task->GetId());
    const auto rebuild = [=, provider = _provider, cluster = RequestCluster()](Kor::Task* running, TaskResult&) {
        provider->RebuildDiskGroup(action, cluster, cacheDisk, group, trim, running, reason);
    };
    PostTask(_provider, opened, {"RebuildDiskGroup", rebuild}, _diskTasks.Get());
}

}  // namespace Hostsvc
