// Tests how this host removes disks after evacuating their data, even if platform calls fail, the task is canceled, or
// the host leaves its cluster.
#include "platform/kernel_control/decommission.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/storage_pool.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/testing/provider_host.h"

namespace Hostsvc {
namespace {

using Pexasvc::NewTask;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";

/// A host in a cluster, with the capacity disks h1, h2 and h3. They belong to the disk group of s1 or to a storage
/// pool. Evacuating the data of one disk takes 10 s.
class RemovalTest : public ProviderHost {
protected:
    void Start(std::uint32_t personality) {
        hasGroups = personality == 1;
        Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
        SetHost({"s1", "h1", "h2", "h3"});
        ChangeHost([&](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", personality);
            state.evacuationSeconds = 10;
        });
        ClaimDisks();
        ProviderHost::Start();
    }
    /// Ensures that h1, h2 and h3 belong to the disk group or to the storage pool, even if they were removed before.
    static void ClaimDisks() {
        ChangeHost([](Host& state) {
            if (state.personality == 1) {
                if (!state.groups.empty()) SimulatedHost::RemoveGroup(state, "s1");
                return SimulatedHost::FormatGroup(state, "s1", {"h1", "h2", "h3"});
            }
            for (const char* name : {"h1", "h2", "h3"}) {
                if (!SimulatedHost::FindDisk(state, name)->pool) SimulatedHost::AddToPool(state, name);
            }
        });
    }
    static std::string ListDisks() {
        std::string text;
        for (const auto state = World::Get().Read(); const SimulatedHost::Disk& disk : state->disks) {
            if (disk.IsClaimed() && !disk.ssd) text += disk.name + " ";
        }
        return text;
    }

    /// Lets the kernel clean up after a canceled evacuation of h3, until EndCleanup() is called.
    static void BeginCleanup() {
        QuilmDecomStateEntry record{};
        record.decomState = DECOM_CLEANING_UP;
        PublishDecomStateEntry(QUILM_TYPE_DISK_DECOM_STATE, SimulatedHost::ToUuid(Uuid("h3")), record,
                               Ref<QUILMContext>(new QUILMContext), Welmo::Service::Logger::sDefaultLogger);
    }
    static void EndCleanup() { KelmCtl::Pexa::PexaUtil::DeleteDiskDecomEntry(Uuid("h3")); }

    /// Evacuates and removes h1, and then h2. Returns "success", or the fault as text. If `cancelAfter` isn't 0,
    /// cancels the task after this number of seconds. `cluster` is the cluster to which the host belonged when the
    /// request arrived.
    std::string Remove(int cancelAfter = 0, const RequestCluster& cluster = {}) {
        const Ref<Kor::Task> task = NewTask();
        Ref<Welmo::System::ScheduledItem> cancel;
        if (cancelAfter != 0) {
            Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
                [task](Welmo::System::ScheduledItem*) { task->Cancel(); }, cancelAfter * kSecond, cancel);
        }
        const Ref<Kor::Host::MaintenanceSpec> specification = Pexasvc::Evacuation();
        try {
            Ref<Ardel::Any> result;
            if (hasGroups) {
                provider->RemoveDisk(Pexasvc::Disks({"h1", "h2"}).Get(), specification.Get(), cluster, 0, task.Get(),
                                     result);
                return "success";
            }
            const Ref<Kor::Pexa::Host::DeleteStoragePoolDiskSpec> deletion(
                new Kor::Pexa::Host::DeleteStoragePoolDiskSpec);
            for (const char* name : {"h1", "h2"}) deletion->GetDiskUuids()->push_back(Uuid(name));
            deletion->maintenanceSpec = specification;
            provider->DeleteStoragePoolDisk(deletion.Get(), cluster, 0, task.Get(), result);
            return "success";
        } catch (const Ardel::MethodFault::Exception& e) {
            return Pexasvc::Describe(e.GetFault());
        } catch (const std::exception& e) {  // in the daemon, the task fails with this exception
            return e.what();
        }
    }

    bool hasGroups = false;  // false if the host has a storage pool
};

/// Removes two disks several times, and each time a different one of the platform calls fails. The removal may report
/// success only if both disks were removed, and the next removal must succeed. The parameters are the host's
/// architecture, and the number of seconds after which the task is canceled (0: never).
class RemovalFailures : public RemovalTest, public testing::WithParamInterface<std::tuple<std::uint32_t, int>> {};

TEST_P(RemovalFailures, RecoversFromEachFailure) {
    const auto [personality, cancelAfter] = GetParam();
    Start(personality);
    CallGate::Reset();
    EXPECT_EQ(Remove(cancelAfter), cancelAfter == 0 ? "success" : "RequestCanceled");
    const std::vector<std::string> calls = CallGate::Calls();
    const std::string after = ListDisks();
    EXPECT_EQ(after, cancelAfter == 0 ? "h3 " : cancelAfter < 10 ? "h1 h2 h3 " : "h2 h3 ");
    Pexasvc::FailEachOf(calls, [&](const std::function<void()>& inject) {
        const auto prepare = [] {
            ClaimDisks();
            SimulatedClock::Advance(60 * kSecond);
            CallGate::Reset();
        };
        prepare();
        inject();
        const std::int64_t start = Welmo::Clock::MonotonicMicros();
        const std::string outcome = Remove(cancelAfter);
        std::int64_t seconds = (Welmo::Clock::MonotonicMicros() - start) / kSecond;
        if (seconds >= 60) seconds -= 60;  // an unresponsive directory delays the task by 60 s
        EXPECT_LE(seconds, cancelAfter == 0 ? 20 : cancelAfter + 4);
        EXPECT_TRUE(cancelAfter == 0 || outcome != "success");
        EXPECT_EQ(outcome == "success", ListDisks() == "h3 ") << outcome << " " << ListDisks();
        prepare();
        EXPECT_EQ(Remove(), "success");
    });
}
INSTANTIATE_TEST_SUITE_P(Disks, RemovalFailures, testing::Combine(testing::Values(1U, 2U), testing::Values(0, 5, 15)),
                         [](const auto& info) {
                             const int cancelAfter = std::get<1>(info.param);
                             return NameArchitecture(std::get<0>(info.param)) +
                                    (cancelAfter > 0 ? "CanceledAfter" + std::to_string(cancelAfter) + "s" : "");
                         });

class LeavingHost : public RemovalTest, public testing::WithParamInterface<std::uint32_t> {};

TEST_P(LeavingHost, KeepsDisksWhoseDataWasNotEvacuated) {
    Start(GetParam());
    const RequestCluster earlier;
    Ref<Welmo::System::ScheduledItem> leave;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [](Welmo::System::ScheduledItem*) { ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, ""); }); },
        5 * kSecond, leave);
    EXPECT_NE(Remove(), "success");  // the host leaves its cluster while h1 is being evacuated
    EXPECT_EQ(ListDisks(), "h1 h2 h3 ");
    for (const bool isClient : {true, false}) {  // a client uses the cluster's storage, but isn't one of its nodes
        SCOPED_TRACE(isClient);
        ChangeHost([&](Host& state) {
            isClient ? SimulatedHost::JoinAsClient(state, kCluster) : SimulatedHost::LeaveAsClient(state);
        });
        EXPECT_NE(Remove(0, earlier), "success");  // this request arrived before the host left its cluster
        EXPECT_EQ(ListDisks(), "h1 h2 h3 ");
    }
    EXPECT_EQ(Remove(), "success") << "outside any cluster, disks are removed without moving their data to other hosts";
    EXPECT_EQ(ListDisks(), "h3 ");
}
INSTANTIATE_TEST_SUITE_P(Architectures, LeavingHost, testing::Values(1U, 2U),
                         [](const auto& info) { return NameArchitecture(info.param); });

TEST_F(RemovalTest, KeepsTheGroupIfTheHostLeavesItsClusterMeanwhile) {
    Start(1);
    const auto mappings = Pexasvc::Mappings({Pexasvc::Mapping("s1", {"h1", "h2", "h3"})});
    const Ref<Kor::Host::MaintenanceSpec> specification = Pexasvc::Evacuation();
    Ref<Ardel::Any> result;
    const auto leaveMeanwhile = [](const std::function<void()>& operation) {
        const Host member = *World::Get().Read();
        CallGate::Fail("PexaInfoDisk.ListDiskGroups", "",
                       [] { ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, ""); }); });
        EXPECT_THROW(operation(), Kor::Fault::PexaDiskFault::Exception);
        EXPECT_EQ(Groups(), "s1: h1 h2 h3");
        ChangeHost([&](Host& state) { state = member; });
    };
    leaveMeanwhile([&] {
        provider->RemoveDiskMapping(mappings.Get(), specification.Get(), {}, "User", 0, NewTask().Get(), result);
    });
    leaveMeanwhile([&] {
        provider->UnmountDiskMappingEx(mappings.Get(), specification.Get(), {}, 0, "User", NewTask().Get(), result);
    });
}

TEST_F(RemovalTest, RemovesAllLostPoolDisksEvenIfTheHostAgentIsUnreachable) {
    Start(2);
    ChangeHost([](Host& state) {
        for (const char* name : {"h1", "h2"}) SimulatedHost::PullDisk(state, name);
    });
    Get<HostState>().GetAgentDisks().Set(nullptr);  // as after a restart of the daemon
    CallGate::Fail("HostAgent.GetStorageDeviceInfo", "", [] { throw Welmo::ConnectionException("gone"); }, 0, 100);
    EXPECT_EQ(Remove(), "success");
    EXPECT_EQ(ListDisks(), "h3 ");
}

TEST_F(RemovalTest, FaultContainsTheDiskNameFromTheRequest) {
    Start(1);
    CallGate::Fail("Actor", "DISK_DECOM_STATE", 5);
    const Ref<Kor::Host::MaintenanceSpec> specification = Pexasvc::Evacuation();
    try {
        Ref<Ardel::Any> result;
        provider->RemoveDisk(Pexasvc::Disks({"h1"}).Get(), specification.Get(), {}, 0, NewTask().Get(), result);
        FAIL();
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        const std::string& reason = dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason;
        EXPECT_NE(reason.find("disk h1 "), reason.npos) << reason;
    }
}

TEST_F(RemovalTest, WaitsUntilAnEarlierCancelIsFinished) {
    Start(1);
    BeginCleanup();
    const std::int64_t start = Welmo::Clock::MonotonicMicros();
    EXPECT_EQ(Remove(5), "RequestCanceled");
    EXPECT_EQ(Welmo::Clock::MonotonicMicros() - start, 5 * kSecond);
    EndCleanup();
    EXPECT_EQ(Remove(), "success");
}

TEST_F(RemovalTest, ContinuesIfAnotherClientHasEndedItsTask) {
    Start(1);
    BeginCleanup();
    CallGate::Fail("PexaUtil.FindDiskDecommEntryWithoutUuid", "", EndCleanup, 1);
    const Ref<Kor::Task> task = NewTask();
    task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, nullptr);
    Ref<Ardel::Any> result;
    provider->RemoveDisk(Pexasvc::Disks({"h1"}).Get(), Pexasvc::Evacuation().Get(), {}, 0, task.Get(), result);
    EXPECT_EQ(ListDisks(), "h2 h3 ");
}

TEST_F(RemovalTest, OperationsRunWithoutInformationAboutTheirTasks) {
    Start(1);
    const Ref<Kor::Task> wiping = NewTask();
    const Ref<Kor::Task> entering = NewTask("kor.host.PexaSystemEx.pexaEnterMaintenanceMode");
    Pexasvc::HideTaskInfo(true);
    BeginCleanup();
    CallGate::Fail("PexaUtil.FindDiskDecommEntryWithoutUuid", "", EndCleanup, 1);
    EXPECT_EQ(Remove(), "success");
    provider->IssueWipeDisk({"h1"}, wiping.Get());
    provider->EnterMaintenanceMode(Pexasvc::Evacuation("noAction").Get(), {}, entering.Get());
    SimulatedClock::Advance(100 * kSecond);
    Pexasvc::HideTaskInfo(false);
    EXPECT_EQ(Pexasvc::Describe(wiping), "success");
    EXPECT_EQ(Pexasvc::Describe(entering), "success");
}

}  // namespace
}  // namespace Hostsvc
