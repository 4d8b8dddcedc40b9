// A test fixture with a simulated host, and functions that create arguments for API calls, describe results and
// simulate failures.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/directory/kernel_status_codes.h"
#include "platform/host_agent/agent.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/type.h"
#include "platform/object_framework/values.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"
#include "platform/task_service/task_service.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/backend/pexa_manager.h"

namespace Pexasvc {

/// Returns the name of the fault's type without its namespace.
inline std::string GetTypeName(const Ardel::MethodFault& fault) {
    const std::string name = fault._GetTypeInfo().name;
    return name.substr(name.rfind('.') + 1);
}

/// Returns a disk for the arguments of API calls. If its name begins with "h", it is a hard disk, otherwise a flash
/// disk.
inline Welmo::Ref<Kor::Host::ScsiDisk> Disk(const std::string& name) {
    Welmo::Ref<Kor::Host::ScsiDisk> disk(new Kor::Host::ScsiDisk);
    disk->canonicalName = name;
    disk->ssd = name[0] != 'h';
    disk->GetOperationalState()->push_back(Kor::Host::ScsiDisk::STATE_OK);
    return disk;
}

inline Welmo::Ref<HostDisks> Disks(const std::vector<std::string>& names) {
    Welmo::Ref<HostDisks> disks(new HostDisks);
    for (const std::string& name : names) disks->push_back(Disk(name));
    return disks;
}

inline Welmo::Ref<Kor::Pexa::Host::DiskMapping> Mapping(const std::string& cacheDisk,
                                                        const std::vector<std::string>& capacityDisks) {
    Welmo::Ref<Kor::Pexa::Host::DiskMapping> mapping(new Kor::Pexa::Host::DiskMapping);
    mapping->ssd = Disk(cacheDisk);
    mapping->nonSsd = Disks(capacityDisks);
    return mapping;
}

inline Welmo::Ref<DiskMappings> Mappings(const std::vector<Welmo::Ref<Kor::Pexa::Host::DiskMapping>>& given) {
    Welmo::Ref<DiskMappings> mappings(new DiskMappings);
    for (const Welmo::Ref<Kor::Pexa::Host::DiskMapping>& mapping : given) mappings->push_back(mapping);
    return mappings;
}

/// Returns a request to evacuate the data of disks or of the whole host. `action` is the evacuation mode.
inline Welmo::Ref<Kor::Host::MaintenanceSpec> Evacuation(const std::string& action = "evacuateAllData") {
    Welmo::Ref<Kor::Host::MaintenanceSpec> specification(new Kor::Host::MaintenanceSpec);
    specification->pexaMode = new Kor::Pexa::Host::DecommissionMode;
    specification->pexaMode->objectAction = action;
    return specification;
}

/// Returns the fault as text, or an empty string if `fault` is null. The text is the fault's type, followed by the name
/// of the disk if the fault has one: "DiskHasPartitions h1". For a PexaFault, the key of its first message follows.
inline std::string Describe(const Ardel::MethodFault* fault) {
    if (fault == nullptr) return "";
    std::string text = GetTypeName(*fault);
    const auto* diskFault = dynamic_cast<const Kor::Fault::PexaDiskFault*>(fault);
    if (diskFault != nullptr && diskFault->device.IsSet()) return text + " " + diskFault->device.GetValue();
    if (text == "PexaFault") text += ": " + fault->faultMessages->front()->key;
    return text;
}

/// Calls `run` several times, to test an operation with all possible failures of its platform calls. `calls` lists the
/// platform calls that the operation makes without failures, as returned by CallGate::Calls(). Each time, `run` must
/// prepare the host, call `inject`, and then run the operation. `inject` makes one of the platform calls fail once. If
/// a call can fail in several ways, `run` is called for each of them.
inline void FailEachOf(const std::vector<std::string>& calls,
                       const std::function<void(const std::function<void()>& inject)>& run) {
    using Welmo::CallGate;
    const auto failWith = [&](const char* how, const std::string& call, int skip, const CallGate::Failure& failure) {
        SCOPED_TRACE("call " + std::to_string(skip + 1) + " of " + call + " " + how);
        run([&] { CallGate::Fail(call, "", failure, skip); });
    };
    std::map<std::string, int> seen;
    for (const std::string& whole : calls) {
        const std::string call = whole.substr(0, whole.find(' '));
        const int skip = seen[call]++;
        if (call.starts_with("HostAgent.")) {
            failWith("throws ConnectionException", call, skip, [] { throw Welmo::ConnectionException("gone"); });
        } else if (call.find('_') != call.npos) {  // a C function, which returns a status
            failWith("returns KELM_TIMEOUT", call, skip, static_cast<std::int64_t>(KELM_TIMEOUT));
        } else {
            failWith("throws PexaCtlException", call, skip,
                     [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); });
            failWith("throws std::runtime_error", call, skip, [] { throw std::runtime_error("broken"); });
        }
    }
}

/// Tests an operation with all possible failures of its platform calls. First calls `prepare`, `run` and `check`
/// without a failure. Then repeats this for each possible failure of each platform call that `run` has made.
///
/// `prepare` sets the host's initial state, `run` runs the operation, and `check` tests the result. `hasFailure` is
/// false in the first round, and true in all others.
inline void FailEachCall(const std::function<void()>& prepare, const std::function<void()>& run,
                         const std::function<void(bool hasFailure)>& check) {
    using Welmo::CallGate;
    prepare();
    CallGate::Reset();
    run();
    const std::vector<std::string> calls = CallGate::Calls();
    check(false);
    ASSERT_FALSE(calls.empty());
    FailEachOf(calls, [&](const std::function<void()>& inject) {
        prepare();
        CallGate::Reset();
        inject();
        run();
        CallGate::Reset();
        check(true);
    });
}

/// Creates a task in the host agent, and returns it in the state "running".
inline Welmo::Ref<Kor::Task> NewTask(const std::string& name = "kor.host.PexaSystem.test") {
    Welmo::Ref<Ardel::MoRef> ref;
    PexaMgmt::QuaydConnection* agent = PexaMgmt::QuaydConnection::GetInstance();
    agent->GetTaskManager()->CreateTask(name, true, ref);
    Welmo::Ref<Kor::Task> task = agent->CreateStub<Kor::Task>(ref.Get());
    task->SetState(PexaTaskSvcLib::TASK_RUNNING, nullptr, nullptr);
    return task;
}

/// Returns the state of the task as text: "success", its fault, or "running 40" if its progress is 40 percent.
inline std::string Describe(const Welmo::Ref<Kor::Task>& task) {
    Welmo::Ref<Kor::TaskInfo> info;
    task->GetInfo(info);
    if (info->state == PexaTaskSvcLib::TASK_SUCCESS) return "success";
    if (info->error) return Describe(info->error.Get());
    return "running " + std::to_string(info->progress.GetValueOr(0));
}

/// If `isHidden` is true, the host agent returns no information about its tasks from now on, although they exist.
inline void HideTaskInfo(bool isHidden) {
    Ardel::GetAdapterServer()->SetRouter([=](auto*, const Ardel::ManagedMethod* method, auto&, auto&) {
        return isHidden && method->GetName() == std::string("info");
    });
}

/// A simulated host with its host agent and storage backend. The first letter of a disk's name tells its type: s1 is a
/// flash disk, f1 is a flash disk that is tagged for capacity, and h1 is a hard disk.
class BackendTest : public testing::Test {
protected:
    BackendTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        agent = std::make_unique<HostAgent::Agent>(&HostAgent::GetHostInventory());
        agent->Attach();
    }
    ~BackendTest() override { agent->Stop(); }

    /// Replaces all disks and disk groups of the host.
    static void SetHost(const std::vector<std::string>& disks,
                        const std::vector<SimulatedHost::DiskGroup>& groups = {}) {
        ChangeHost([&](SimulatedHost::Host& state) {
            state.disks.clear();
            state.groups.clear();
            for (const std::string& name : disks) {
                SimulatedHost::Disk& disk = state.disks.emplace_back();
                disk.name = name;
                disk.size = 400'000'000'000;
                disk.ssd = name[0] != 'h';
                disk.capacityFlash = name[0] == 'f';
            }
            for (const auto& group : groups) SimulatedHost::FormatGroup(state, group.cacheDisk, group.capacityDisks);
        });
    }
    static void ChangeHost(const SimulatedHost::World::Change& change) { SimulatedHost::World::Get().Apply(change); }
    static std::string Uuid(const std::string& disk) {
        return SimulatedHost::FindDisk(*SimulatedHost::World::Get().Read(), disk)->storageUuid;
    }

    /// Returns the disk groups of the host as text, for example "s1: h1 h2; s2: h3 (unmounted)". A disk that is missing
    /// has a question mark after its name.
    static std::string Groups() {
        const SimulatedHost::Host state = *SimulatedHost::World::Get().Read();
        auto describe = [&](const std::string& name) {
            return name + (SimulatedHost::FindDisk(state, name)->present ? "" : "?");
        };
        std::string text;
        for (const SimulatedHost::DiskGroup& group : state.groups) {
            text += (text.empty() ? "" : "; ") + describe(group.cacheDisk) + ":";
            for (const std::string& name : group.capacityDisks) text += " " + describe(name);
            if (!SimulatedHost::IsMounted(state, group.cacheDisk)) text += " (unmounted)";
        }
        return text;
    }

    const Welmo::Test::RootFolder root;
    Welmo::Test::SimulatedClock clock;
    std::unique_ptr<HostAgent::Agent> agent;
    Welmo::Ref<PexaManagerImpl> backend{new PexaManagerImpl(KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo())};
};

}  // namespace Pexasvc
