// Tests how this host enters and leaves maintenance mode, and what happens if the storage kernel, other hosts or the
// cluster's directory fail meanwhile.
#include <gmock/gmock.h>

#include <utility>

#include "platform/kernel_control/cluster_entries.h"
#include "platform/runtime/log_sinks.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/testing.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/host_system/kelm_provider.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using Pexasvc::NewTask;
using SimulatedHost::Host;
using SimulatedHost::World;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

// The simulated clock counts microseconds, so Advance(40 * kSecond) moves it by 40,000,000 units,
// which are 40 s.
constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kOtherCluster = "0c000000-0000-0000-0000-000000000002";

/// This host has the disk group s1: h1, and is in a cluster with the data nodes b and d. Ten objects of 1 GiB each have
/// a copy on h1, and two of them have no other copy. Evacuating this host takes 100 s.
class MaintenanceHost : public Pexasvc::BackendTest {
protected:
    using Operation = std::function<void(Kor::Task* task)>;

    // Prepares the state without creating the provider, so that a test can still change what the
    // provider finds when it starts. The two neighbors have 3 disks of 1000 GB each, which is
    // plenty for the 10 GiB that must leave h1.
    MaintenanceHost() {
        Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
        SetHost({"s1", "h1"}, {{"s1", {"h1"}}});
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            for (const char* name : {"b", "d"}) {
                SimulatedHost::AddNode(state, kCluster, {.name = name, .disks = 3, .gb = 1000});
            }
            state.evacuationSeconds = 100;
            // All second copies are on the same disk of b, so d holds none of the objects at
            // first.
            const std::string other = SimulatedHost::ListDisks(SimulatedHost::GetNeighbor(state, "b"))[1].storageUuid;
            for (int i = 0; i < 10; ++i) {
                SimulatedHost::Object& object = state.objects.emplace_back();
                object.uuid = "0e000000-0000-0000-0000-00000000000" + std::to_string(i);
                object.copies = {{.disk = SimulatedHost::FindDisk(state, "h1")->storageUuid}};
                // Objects 0 and 1 keep their only copy on h1. The other eight also exist on b.
                if (i > 1) object.copies.push_back({.disk = other});
            }
        });
    }
    // The order matters. Reset() comes first, because a call that a test still holds or lets fail
    // could otherwise block or disturb Stop(). Settle() then lets the remaining threads finish
    // before the fixture is destroyed. The provider is null until Start() has run, so each test of
    // this fixture must call Start().
    ~MaintenanceHost() override {
        CallGate::Reset();
        provider->Stop();
        SimulatedClock::Settle();
    }

    /// Makes this host a witness of two clusters, instead of a data node of one.
    static void BecomeWitness() {
        // The host leaves its cluster first, because it must no longer be a data node there when
        // it joins as a witness. Nothing changes it back, so a test that needs both roles has to
        // use the data node first.
        ChangeHost([](Host& state) {
            SimulatedHost::LeaveCluster(state, kCluster);
            for (const std::string& cluster : {kCluster, kOtherCluster}) {
                SimulatedHost::JoinCluster(state, cluster, SimulatedHost::WITNESS, "", 1);
            }
        });
    }
    // Separate from the constructor, so that tests can prepare a restart, a witness or leftover
    // entries first. The callback for each phone-home event appends the event's name and a space,
    // so one event gives, for example, "EMMCompleted ". The last line gives the work that starts
    // in Initialize() a second of simulated time.
    void Start() {
        CreatePexaSystemKelmProvider(
            Welmo::Service::Logger::sDefaultLogger, 60, 30, true, {},
            [this](const std::string& event) {
                return [this, event](const std::string&, std::uint64_t) { phonehomeEvents += event + " "; };
            },
            provider);
        provider->Initialize();
        SimulatedClock::Advance(kSecond);
    }

    /// Starts the operation on another thread, and returns its task.
    Ref<Kor::Task> Begin(const Operation& operation, const std::string& taskName = "pexaEnterMaintenanceMode") const {
        // The task must outlive this function, because the operation may still run on the other
        // thread, so the lambda holds its own reference. Settle() returns when that thread has
        // ended or waits for the clock. An operation that needs no simulated time is therefore
        // already finished when its task is returned, and tests that check for "success" at once
        // rely on this.
        const Ref<Kor::Task> task = NewTask("kor.host.PexaSystemEx." + taskName);
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([operation, task] { operation(task.Get()); });
        SimulatedClock::Settle();
        return task;
    }
    // An empty action stands for a request without a specification. The provider then has to
    // choose the mode itself.
    static Ref<Kor::Host::MaintenanceSpec> Specify(const std::string& action) {
        return action.empty() ? nullptr : Pexasvc::Evacuation(action);
    }
    // The provider receives a raw pointer to the specification, so the lambda captures the
    // reference and keeps the object alive until the operation ends.
    Ref<Kor::Task> Enter(const std::string& action = "evacuateAllData") const {
        return Begin([this, specification = Specify(action), cluster = RequestCluster()](Kor::Task* task) {
            provider->EnterMaintenanceMode(specification.Get(), cluster, task);
        });
    }
    // EvacuateNode() doesn't end the task, so this helper plays the part of the caller: it sets
    // the task to success after a normal return, and to an error if a method fault was thrown.
    // Without this, the task would stay in the state "running".
    Ref<Kor::Task> Evacuate(int timeoutSeconds = 0) const {
        return Begin([this, timeoutSeconds, specification = Specify("evacuateAllData"),
                      cluster = RequestCluster()](Kor::Task* task) {
            try {
                provider->EvacuateNode(specification.Get(), cluster, timeoutSeconds, task);
                task->SetState(PexaTaskSvcLib::TASK_SUCCESS, nullptr, nullptr);
            } catch (const Ardel::MethodFault::Exception& e) {
                task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, e.GetFault());
            }
        });
    }
    Ref<Kor::Task> Exit() const {
        return Begin([this](Kor::Task* task) { provider->ExitMaintenanceMode(task); }, "pexaExitMaintenanceMode");
    }

    static Ref<Kor::TaskInfo> GetInfo(const Ref<Kor::Task>& task) {
        Ref<Kor::TaskInfo> info;
        task->GetInfo(info);
        return info;
    }
    /// Returns the text of the message, without its key.
    static std::string GetMessage(const Ref<Ardel::LocalizableMessage>& message) {
        return message->message.GetValueOr("");
    }
    // The namespace is needed. Without it, the name would find this method itself, which would
    // then call itself without end.
    static std::string Describe(const Ref<Kor::Task>& task) { return Pexasvc::Describe(task); }
    /// Returns the state of this host as text: "in service", or for example "in maintenance 3", where 3 is the
    /// evacuation mode. The state is stored in the host's configuration and in its directory entry. If the two
    /// disagree, the text describes both.
    static std::string Describe() {
        // Reads both places independently of the provider: the configuration from the simulated
        // host, and the entry through the kernel's query. A provider that updates just one of the
        // two can't pass the checks for "in service" or "in maintenance".
        const SimulatedHost::Decommission persisted = World::Get().Read()->decommission;
        QuilmFullEntry entry;
        DecommissionRecord record;
        KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
        HostDecommissionInfo info;
        if (status == KELM_OK) status = ToHostDecommissionState(*record, info);
        // A host that hasn't requested maintenance yet may have no entry. In this case `info`
        // keeps its initial value, which counts as not in maintenance.
        EXPECT_TRUE(status == KELM_OK || status == KELM_NOT_FOUND) << status;
        if (persisted.state == 0 && info.state == HostDecommissionState::NotDecommissioned) return "in service";
        const std::string mode = std::to_string(persisted.mode);
        if (persisted.state == 1 && info.state == HostDecommissionState::Decommissioned &&
            static_cast<std::uint32_t>(info.mode) == persisted.mode) {
            return "in maintenance " + mode;
        }
        // The entry stores a job type, not the mode, and the numbers differ. For example,
        // "persisted 0 0, entry 6 2" means that the configuration knows nothing of maintenance,
        // while the entry has phase 6, DECOM_DONE, and job type 2, which belongs to mode 3,
        // evacuateAllData.
        return "persisted " + std::to_string(persisted.state) + " " + mode + ", entry " +
               std::to_string(record->decomState) + " " + std::to_string(record->decomJobType);
    }
    /// Writes the directory entry with the maintenance state of the neighbor host `node`, or of this host if `node` is
    /// empty. In a real cluster, the daemon and the kernel of that host write this entry.
    static void SetEntry(const std::string& node, std::uint32_t phase, const std::string& clusterUuid = kCluster,
                         HostDecommissionMode mode = HostDecommissionMode::NoAction) {
        // Changes the simulated state directly instead of calling the kernel's update function.
        // Such a write therefore isn't affected by failures of QUILM_UpdateEntry, and doesn't
        // appear in CallGate::Calls(), so tests can count the provider's own writes.
        ChangeHost([&](Host& state) {
            QUILMEntryHeader header{};
            PEXAUUID cluster{};
            PexaUuidFromText(clusterUuid, cluster);
            PexaUuidFromText(node.empty() ? state.nodeUuid : SimulatedHost::GetNeighbor(state, node).uuid, header.uuid);
            // A host's entry is identified by the host's uuid and is also owned by it, as in the
            // header that a later test uses to delete this host's entry.
            header.owner = header.uuid;
            header.typeByte = QUILM_TYPE_NODE_DECOM_STATE;
            header.flags = QUILMEntryHeader::kHealthy;
            QuilmDecomStateEntry record{};
            record.decomState = phase;
            record.decomJobType = ToJobType(mode);
            SimulatedHost::WriteEntry(state, cluster, header, MakePayload(record), false);
        });
        // The provider gets time to react to the change before the test continues, so the results
        // can be checked right after the call.
        SimulatedClock::Settle();
    }

    /// Restarts the cluster's directory. Until FinishLoading() is called, it finds no entry of a host in maintenance,
    /// and returns `status` instead.
    static void RestartDirectory(KELM_ReturnStatus status = KELM_NOT_FOUND) {
        SetDirectoryReady(false);
        CallGate::Fail("QUILM_FindFullEntryByQuery", "NODE_DECOM_STATE", status, 0, 1000);
        SimulatedClock::Settle();
    }
    static void FinishLoading() {
        // The failures end before the directory is reported as ready. In the other order, the
        // provider could react to the report and still find no entry. Reset() also ends failures
        // that the test itself has added, such as those of QUILM_GetStatusForCluster.
        CallGate::Reset();
        SetDirectoryReady(true);
        SimulatedClock::Settle();
    }
    // Concerns only the first cluster. The directory of the second one keeps its state, which the
    // witness tests use.
    static void SetDirectoryReady(bool isReady) {
        PEXAUUID cluster{};
        PexaUuidFromText(kCluster, cluster);
        Quilm::Directory::Get().SetClusterReady(cluster, isReady);
    }

    Ref<PexaSystemProvider> provider;
    std::string phonehomeEvents;
};

// For tests that need no special state before the provider starts. The others use MaintenanceHost
// directly and call Start() themselves.
class MaintenanceTest : public MaintenanceHost {
protected:
    MaintenanceTest() { Start(); }
};

// The ten objects are equal in size and the evacuation takes 100 s, so one object is finished
// every 10 s. After 99 s, nine have been moved, and the task shows 90, not 99. The last second
// completes the tenth object and the request.
TEST_F(MaintenanceTest, EntersAndLeavesMaintenanceMode) {
    EXPECT_EQ(Describe(), "in service");
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(40 * kSecond);
    EXPECT_EQ(Describe(entering), "running 40");
    SimulatedClock::Advance(59 * kSecond);
    EXPECT_EQ(Describe(entering), "running 90");
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(Describe(entering), "success");
    EXPECT_EQ(Describe(), "in maintenance 3");
    EXPECT_EQ(phonehomeEvents, "EMMCompleted ");
    EXPECT_TRUE(agent->State().updates.contains("config"));

    // No time passes between the request and the check, so the data can't have been moved a second
    // time.
    EXPECT_EQ(Describe(Enter()), "success") << "the host is already in maintenance mode";
    EXPECT_EQ(Describe(Exit()), "success");
    EXPECT_EQ(Describe(), "in service");
    // Leaving twice is no error: the second request finds the host in service and has nothing to
    // do.
    EXPECT_EQ(Describe(Exit()), "success");
}

// The capacity must shrink only for a finished request of this host itself. The first two entries
// test the opposite cases: phase DECOM_DONE, but of another host, and an entry of this host whose
// phase isn't DECOM_DONE.
TEST_F(MaintenanceTest, CapacityExcludesThisHostOnlyInMaintenanceMode) {
    const auto getCapacity = [] {
        std::uint64_t total = 0;
        std::uint64_t unused[4];
        KelmCtl::Pexa::PexaUtil::GetCapacityFromQUILM({}, total, unused[0], unused[1], unused[2], unused[3]);
        return total;
    };
    SimulatedClock::Advance(100 * kSecond);
    const std::uint64_t whole = getCapacity();
    EXPECT_GT(whole, 0U);
    SetEntry("b", DECOM_DONE);
    EXPECT_EQ(getCapacity(), whole) << "another host's maintenance must not change the capacity";
    SetEntry("", DECOM_FAILED);
    EXPECT_EQ(getCapacity(), whole) << "a canceled request of this host must not change the capacity";
    const Ref<Kor::Task> entering = Enter("noAction");
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(Describe(entering), "success");
    // The difference of 400 GB is this host's share, and h1 is its only capacity disk. The mode
    // "noAction" moves no data, so the change comes from the maintenance state alone.
    EXPECT_EQ(getCapacity(), whole - 400'000'000'000);
    EXPECT_EQ(Describe(Exit()), "success");
    EXPECT_EQ(getCapacity(), whole);
}

// The precheck finds that one host and 500 GB are missing, and refuses to evacuate all data. The
// weaker mode "ensureObjectAccessibility" is accepted under the same conditions. The host is then
// in maintenance mode 2, which is the state that the loop tries to raise to mode 3.
TEST_F(MaintenanceTest, RejectedRequestsReportTheReasonAndChangeNothing) {
    ChangeHost([](Host& state) { state.missingHosts = 1, state.missingGb = 500; });
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(Describe(entering), "PexaFault: kor.quayd.pexaDecommissioning.precheck.newHosts");
    EXPECT_EQ(Describe(), "in service");
    const Ref<Kor::Task> modest = Enter("ensureObjectAccessibility");
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(Describe(modest), "success");
    EXPECT_EQ(Describe(), "in maintenance 2");

    for (const char* disturbance : {"missing", "cancel", "unreadable"}) {
        SCOPED_TRACE(disturbance);
        // Only the first round lacks resources. The other two have enough, so that their requests
        // get past this check and fail for the reason under test: a cancel after one second, or
        // cluster information that can't be read.
        ChangeHost(
            [&](Host& state) { state.missingHosts = state.missingGb = std::string(disturbance) == "missing" ? 1 : 0; });
        if (std::string(disturbance) == "unreadable") {
            CallGate::Fail("PexaInfoCluster.GetClusterInfoDetailed", "",
                           [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); });
        }
        const Ref<Kor::Task> more = Enter();
        SimulatedClock::Advance(kSecond);
        if (std::string(disturbance) == "cancel") more->Cancel();
        SimulatedClock::Advance(kSecond);
        EXPECT_EQ(Describe(more).find("running"), std::string::npos) << Describe(more);
        EXPECT_EQ(Describe(), "in maintenance 2") << "a failed request must not change the state";
    }
}

// The second request is refused at once, and the first one must not notice: it goes on from 40 to
// 50. After the cancel, the next request has to wait for the kernel's clean-up before its own 100
// s begin, so the test allows 111 s in total.
TEST_F(MaintenanceTest, CancelStopsOnlyItsOwnRequest) {
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(40 * kSecond);
    const Ref<Kor::Task> second = Enter();
    EXPECT_EQ(Describe(second), "PexaFault: kor.quayd.pexaDecommissioning.concurrentDecom");
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(Describe(entering), "running 50");
    entering->Cancel();
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(entering), "RequestCanceled");
    const Ref<Kor::Task> next = Enter();
    EXPECT_EQ(Describe(next), "running 0") << "the kernel is still cleaning up after the cancel";
    SimulatedClock::Advance(111 * kSecond);
    EXPECT_EQ(Describe(next), "success");
    EXPECT_EQ(Describe(), "in maintenance 3");
}

TEST_F(MaintenanceTest, UndoesOnlyItsOwnChangeIfAnotherClientFailsTheTask) {
    for (const char* before : {"in service", "in maintenance 2"}) {
        SCOPED_TRACE(before);
        const Ref<Kor::Task> entering = Enter();
        SimulatedClock::Advance(50 * kSecond);
        // The request is still running when its task is set to an error from outside. The provider
        // has to notice this by itself, since nobody called Cancel(). The first attempt to write
        // the entry afterwards fails as well.
        entering->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, nullptr);
        CallGate::Fail("QUILM_UpdateEntry", "NODE_DECOM_STATE", KELM_TIMEOUT);
        SimulatedClock::Advance(60 * kSecond);
        // In the first round, the host was in service, so the request is undone. In the second
        // round, it was already in maintenance mode before the request, and the evacuation goes
        // on: 50 s and 60 s are more than the 100 s it needs, so it ends in mode 3.
        EXPECT_EQ(Describe(), std::string(before) == "in service" ? "in service" : "in maintenance 3");
        CallGate::Reset();
        // Both rounds end in mode 2, which is the starting state that the second round expects.
        Enter("ensureObjectAccessibility");
        SimulatedClock::Advance(100 * kSecond);
        EXPECT_EQ(Describe(), "in maintenance 2");
    }
}

// Normally, a cancel is requested through the entry, and the kernel cleans up. If the phase or the
// disk version rules this out, the provider must reset the entry itself. The host is therefore in
// service right after Settle(), without any simulated time for a clean-up.
TEST_F(MaintenanceTest, ResetsTheEntryIfTheClusterDoesNotSupportCanceling) {
    for (const char* reason : {"the phase", "the cluster's version"}) {
        SCOPED_TRACE(reason);
        const Ref<Kor::Task> entering = Enter();
        SimulatedClock::Advance(10 * kSecond);
        if (std::string(reason) == "the phase") {
            SetEntry("", 7, kCluster, HostDecommissionMode::EvacuateAllData);
        } else {
            ChangeHost([](Host& state) { state.maxDiskVersion = 6; });
        }
        entering->Cancel();
        SimulatedClock::Settle();
        EXPECT_EQ(Describe(entering), "RequestCanceled");
        EXPECT_EQ(Describe(), "in service");
    }
}

// The clean-up would take 100,000 s, so here the provider has to give up waiting. The new request
// is still waiting after 1,780 s and has succeeded 30 s later, so the limit lies between 1,780 and
// 1,810 s after its start.
TEST_F(MaintenanceTest, StopsWaitingIfTheKernelNeverFinishesACancel) {
    ChangeHost([](Host& state) { state.cleanupSeconds = 100'000; });
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(10 * kSecond);
    entering->Cancel();
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(Describe(Exit()), "success") << "leaving must succeed if the host isn't in maintenance mode";
    const Ref<Kor::Task> next = Enter("noAction");
    SimulatedClock::Advance(1780 * kSecond);
    EXPECT_EQ(Describe(next), "running 0");
    EXPECT_THAT(GetMessage(GetInfo(next)->description), HasSubstr("The storage kernel is still cleaning up"));
    SimulatedClock::Advance(30 * kSecond);
    EXPECT_EQ(Describe(next), "success");

    EXPECT_EQ(Describe(Exit()), "success");
    const Ref<Kor::Task> last = Enter();
    // This request is canceled while it may still be waiting for the clean-up of an earlier one.
    // After the time limit, its entry must be reset as well.
    last->Cancel();
    SimulatedClock::Advance(1830 * kSecond);
    EXPECT_EQ(Describe(), "in service") << "an unfinished cancel in the entry would block other hosts";
}

TEST_F(MaintenanceTest, RestoresItsEntryAfterAnotherClientChangedIt) {
    // Stops the request at the moment when it saves the configuration. The entry is reset by
    // another client in this gap, so the provider has to compare the two again after saving, or
    // they would disagree from then on.
    CallGate::Hold("PexaInfoCluster.SetHostDecommissionConfig");
    const Ref<Kor::Task> entering = Enter("noAction");
    SetEntry("", DECOM_NONE);
    SimulatedClock::Advance(2 * kSecond);
    CallGate::Release("PexaInfoCluster.SetHostDecommissionConfig");
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(Describe(entering), "success");
    EXPECT_EQ(Describe(), "in maintenance 1") << "the entry was reset before the configuration was saved";

    SimulatedClock::Advance(10 * kSecond);
    SetEntry("", DECOM_NONE);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(Describe(), "in maintenance 1");
    const QUILMEntryHeader own = Quilm::Test::Header(QUILM_TYPE_NODE_DECOM_STATE, kThisHostUuid, kThisHostUuid);
    // The entry is now deleted instead of reset, and the provider's first attempt to write it
    // again fails. After 12 s, a later attempt must have succeeded.
    CallGate::Fail("QUILM_UpdateEntry", "", KELM_TIMEOUT);
    ASSERT_EQ(QUILM_DeleteEntry(&own, 0, 0), KELM_OK);
    SimulatedClock::Advance(12 * kSecond);
    EXPECT_EQ(Describe(), "in maintenance 1");

    // Also clears the list of recorded calls. Otherwise, the check below would find the calls that
    // the provider made for its own entry.
    CallGate::Reset();
    SetEntry("b", DECOM_MOVING_DATA);
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_THAT(CallGate::Calls(), Not(Contains("PexaInfoCluster.GetHostDecommissionConfig")))
        << "changes of another host's entry must be ignored";
    // With this switch, the provider leaves the changed entry alone. The configuration still says
    // state 1 with mode 1, while the entry has phase 0 and job type 0, even after a minute.
    ChangeHost([](Host& state) { state.switches["IsAutoRestoreDecomStateDisabled"] = true; });
    SetEntry("", DECOM_NONE);
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(Describe(), "persisted 1 1, entry 0 0");
}

// The request is still running after 59 s and ends at 60 s. In the second round, the cancel comes
// one second before the limit. It changes the result that is reported, and the host has to be in
// service again in both rounds.
TEST_F(MaintenanceTest, FailsIfTheDirectoryDoesNotRespondForAMinute) {
    for (const char* outcome : {"PexaFault: kor.quayd.pexaDecommissioning.generalError", "RequestCanceled"}) {
        CallGate::Fail("QUILM_UpdateEntry.answer", "", KELM_FAILURE);
        const Ref<Kor::Task> entering = Enter();
        SimulatedClock::Advance(59 * kSecond);
        EXPECT_EQ(Describe(entering), "running 0");
        if (std::string(outcome) == "RequestCanceled") entering->Cancel();
        SimulatedClock::Advance(kSecond);
        EXPECT_EQ(Describe(entering), outcome);
        SimulatedClock::Advance(10 * kSecond);
        EXPECT_EQ(Describe(), "in service");
    }
}

// Each request in this test is checked without advancing the clock. If the provider waited for the
// kernel of a witness at any point, the task would still be "running" here. The three entries that
// are set by hand are phases in which a data node would have to wait.
TEST_F(MaintenanceHost, WitnessDoesNotWaitForTheKernel) {
    BecomeWitness();
    Start();
    CallGate::Fail("PexaUtil.WitnessUpdateDecomState", "", KELM_TIMEOUT);
    const Ref<Kor::Task> refused = Enter("noAction");
    EXPECT_EQ(Describe(refused), "PexaFault: kor.quayd.pexaDecommissioning.generalError");
    Ref<Kor::TaskInfo> info;
    refused->GetInfo(info);
    EXPECT_EQ(info->error->faultMessages->front()->message.GetValueOr(""), "Timeout");
    EXPECT_EQ(Describe(), "in service") << "the kernel of a witness never finishes a cancel";
    SetEntry("", DECOM_CANCEL_REQUESTED);  // as if another host had requested a cancel
    EXPECT_EQ(Describe(Enter("noAction")), "success");
    EXPECT_EQ(Describe(), "in maintenance 1");
    SetEntry("", DECOM_CANCEL_REQUESTED);
    EXPECT_EQ(Describe(Exit()), "success");
    EXPECT_EQ(Describe(), "in service");
    SetEntry("", DECOM_MOVING_DATA);
    EXPECT_EQ(Describe(Enter("noAction")), "success")
        << "the kernel of a witness never finishes the evacuation in the entry";
}

// A witness has one entry in each of its clusters. In each round, another one of the two is reset
// behind the provider's back. Entering again must repair it, and leaving must clear the other one,
// too. "6 6 " means DECOM_DONE in both clusters, and "0 0 " means DECOM_NONE in both.
TEST_F(MaintenanceHost, WitnessEntersAndLeavesMaintenanceModeInAllItsClusters) {
    BecomeWitness();
    Start();
    const auto listPhases = [] {
        std::string phases;
        for (const std::string& cluster : {kCluster, kOtherCluster}) {
            PEXAUUID uuid{};
            PexaUuidFromText(cluster, uuid);
            QuilmFullEntry entry;
            DecommissionRecord record;
            EXPECT_EQ(GetDecomStateEntryForCluster(uuid, entry, record), KELM_OK);
            phases += std::to_string(record->decomState) + " ";
        }
        return phases;
    };
    for (const std::string& changed : {kCluster, kOtherCluster}) {
        SCOPED_TRACE(changed);
        EXPECT_EQ(Describe(Enter("noAction")), "success");
        SetEntry("", DECOM_NONE, changed);
        EXPECT_EQ(Describe(Enter("noAction")), "success");
        EXPECT_EQ(listPhases(), "6 6 ");
        SetEntry("", DECOM_NONE, changed);
        EXPECT_EQ(Describe(Exit()), "success");
        EXPECT_EQ(listPhases(), "0 0 ");
    }
}

// The write fails for the second cluster only, so the first entry may already have been changed
// when the request fails. The provider has to bring it back, or the host would be in maintenance
// mode in one cluster and in service in the other.
TEST_F(MaintenanceHost, WitnessStaysInMaintenanceModeIfTheKernelRefusesToWriteAnEntry) {
    BecomeWitness();
    Start();
    EXPECT_EQ(Describe(Enter("noAction")), "success");
    for (const bool isLoading : {false, true}) {
        SCOPED_TRACE(isLoading ? "while the other cluster's directory is loading" : "while all directories are ready");
        // Affects the directory of the first cluster, while the failing writes concern the second.
        // In the second round, neither cluster can be updated normally.
        SetDirectoryReady(!isLoading);
        CallGate::Fail("PexaUtil.UpdateDecomEntryForClusters", kOtherCluster, KELM_TIMEOUT, 0, 1000);
        // The second request arrives while the clean-up after the first one is waiting to be repeated.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(Describe(Exit()), "PexaFault: kor.quayd.pexaDecommissioning.generalError");
        }
        CallGate::Reset();
        SetDirectoryReady(true);
        // Gives the provider time to repeat its clean-up now that the calls work again and both
        // directories are ready.
        SimulatedClock::Advance(10 * kSecond);
        EXPECT_EQ(Describe(), "in maintenance 1");
    }
    EXPECT_EQ(Describe(Exit()), "success");
}

TEST_F(MaintenanceTest, CancelWorksEvenBeforeTheEvacuationStarts) {
    // Clears the recorded calls, because the loop at the end checks the calls of this whole test.
    // SetEntry() doesn't count there, since it writes without the kernel's update function.
    CallGate::Reset();
    // The request stops at this call, before it has written anything. It is canceled there, and
    // must notice this as soon as the call returns. The second request is canceled a little later,
    // while it waits for host b.
    CallGate::Hold("PexaInfo.GetNodeType");
    const Ref<Kor::Task> entering = Enter();
    entering->Cancel();
    SimulatedClock::Settle();
    CallGate::Release("PexaInfo.GetNodeType");
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(entering), "RequestCanceled");
    SetEntry("b", DECOM_CLEANING_UP);
    const Ref<Kor::Task> waiting = Enter();
    SimulatedClock::Advance(5 * kSecond);
    waiting->Cancel();
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(waiting), "RequestCanceled");
    for (const std::string& call : CallGate::Calls()) {
        EXPECT_FALSE(call.starts_with("QUILM_UpdateEntry")) << "a request was written to the directory";
    }
    EXPECT_EQ(Describe(), "in service");
}

// With 30,000 s for ten objects, the first one would need 3,000 s. The provider gives up after
// 1,810 s without progress, so the task is still running at 1,809 s and has timed out one second
// later.
TEST_F(MaintenanceTest, TimesOutIfTheKernelMakesNoProgress) {
    ChangeHost([](Host& state) { state.evacuationSeconds = 30'000; });
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(1809 * kSecond);
    EXPECT_EQ(Describe(entering), "running 1");
    EXPECT_THAT(GetMessage(GetInfo(entering)->description), HasSubstr("no progress for 1800 seconds"));
    // The first write after the timeout fails, so the provider must repeat it to get the host back
    // into service. The 10 s below leave time for this.
    CallGate::Fail("QUILM_UpdateEntry", "", KELM_TIMEOUT);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(Describe(entering), "Timedout");
    EXPECT_THAT(GetMessage(GetInfo(entering)->error->faultMessages->front()), HasSubstr("no progress for 1810"));
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(Describe(), "in service");

    // 17,900 s for ten objects are 1,790 s for each, just below the limit of 1,810 s. The request
    // as a whole takes almost ten times the limit and must still succeed, because each moved
    // object counts as progress and starts the time again.
    ChangeHost([](Host& state) { state.evacuationSeconds = 17'900; });
    const Ref<Kor::Task> slow = Enter();
    SimulatedClock::Advance(17'900 * kSecond);
    EXPECT_EQ(Describe(slow), "success");
}

TEST_F(MaintenanceTest, KeepsWaitingWhileTheKernelReportsAnUnknownPhase) {
    // The kernel may report a phase that the provider doesn't know. The request must neither fail
    // nor lose its progress then: it stays at 20, the value before the change, until a known phase
    // follows.
    constexpr std::uint32_t kUnknownPhase = 11;
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(20 * kSecond);
    SetEntry("", kUnknownPhase, kCluster, HostDecommissionMode::EvacuateAllData);
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(Describe(entering), "running 20");
    SetEntry("", DECOM_DONE, kCluster, HostDecommissionMode::EvacuateAllData);
    EXPECT_EQ(Describe(entering), "success");
    EXPECT_EQ(Describe(), "in maintenance 3");
    EXPECT_EQ(Describe(Exit()), "success");

    // The unknown phase isn't an excuse to wait forever. Without progress, the usual limit of
    // 1,810 s ends the request.
    const Ref<Kor::Task> stalled = Enter();
    SetEntry("", kUnknownPhase, kCluster, HostDecommissionMode::EvacuateAllData);
    SimulatedClock::Advance(1810 * kSecond);
    EXPECT_EQ(Describe(stalled), "Timedout");
    EXPECT_EQ(Describe(), "in service");
}

/// The host agent needs a second for each report, and each step of another host's evacuation causes new reports.
TEST_F(MaintenanceTest, ShowsCurrentProgressEvenIfTheHostAgentIsSlow) {
    // Each of the two report methods now takes a second of simulated time. Since the loop below
    // causes new reports every second, a provider that sent them one after the other would fall
    // further and further behind.
    Ardel::GetAdapterServer()->SetRouter([](auto*, const Ardel::ManagedMethod* method, auto&, auto&) {
        const std::string name = method->GetName();
        if (name == "setDescription" || name == "setProgress") Welmo::Clock::Sleep(kSecond);
        return false;
    });
    const Ref<Kor::Task> entering = Enter();
    for (int i = 0; i < 55; ++i) {
        SetEntry("b", DECOM_MOVING_DATA);
        SimulatedClock::Advance(kSecond);
    }
    // 55 s have passed, so five of the ten objects are finished, and the task must show 50. A
    // smaller number would mean that outdated reports are still being delivered.
    EXPECT_EQ(Describe(entering), "running 50");
    entering->Cancel();
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(Describe(entering), "RequestCanceled");
}

TEST_F(MaintenanceTest, LogsEachDecisionOnlyWhenItIsMade) {
    Welmo::Test::LogCapture log;
    /// Returns which of these messages were logged since the last call.
    const auto takeMessages = [&] {
        std::string found;
        for (const Welmo::LogLine& line : log.Lines()) {
            for (const std::string message :
                 {"mode derived: Ensure Accessibility", "heartbeat for 60 seconds", "Not restoring state",
                  "waiting for cleanup state change", "Complete. Status: Success"}) {
                if (line.text.find(message) != std::string::npos) found += message + "; ";
            }
        }
        log.Clear();
        return found;
    };
    ChangeHost([](Host& state) { state.evacuationSeconds = 30'000; });
    // The request names no mode, so the provider derives one and says so in the log. It must do
    // this once, not each time it looks at the request again.
    const Ref<Kor::Task> entering = Enter("");
    EXPECT_EQ(takeMessages(), "mode derived: Ensure Accessibility; ");
    SimulatedClock::Advance(59 * kSecond);
    EXPECT_EQ(takeMessages(), "");
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(takeMessages(), "heartbeat for 60 seconds; ");
    // Both rounds refresh the provider in the same situation. The first one logs the decision not
    // to restore the state, and the second one must stay silent because nothing has changed.
    for (const char* expected : {"Not restoring state; ", ""}) {
        {
            const ProviderGuard guard(provider);
            provider->Refresh();
        }
        SimulatedClock::Settle();
        EXPECT_EQ(takeMessages(), expected);
    }
    SetEntry("", DECOM_CANCEL_REQUESTED);  // as if another client had requested a cancel
    EXPECT_EQ(Describe(entering), "RequestCanceled");
    EXPECT_EQ(takeMessages(), "waiting for cleanup state change; ");

    // DECOM_FAILED marks the earlier cancel as finished, so that the next request doesn't have to
    // wait for it. The request is then canceled before it decides anything, and logs none of the
    // messages.
    SetEntry("", DECOM_FAILED);
    const Ref<Kor::Task> canceled = Enter("ensureObjectAccessibility");
    canceled->Cancel();
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(canceled), "RequestCanceled");
    EXPECT_EQ(takeMessages(), "");
    SetEntry("", DECOM_FAILED);
    EXPECT_EQ(Describe(Enter("noAction")), "success");
    EXPECT_EQ(takeMessages(), "Complete. Status: Success; ");
}

// Here the request has nothing to move, so the time it takes is spent waiting for b. It ends as
// soon as b's entry shows DECOM_FAILED, the phase of a finished cancel.
TEST_F(MaintenanceTest, WaitsUntilTheCancelOfAnotherHostIsFinished) {
    SetEntry("b", DECOM_CANCEL_REQUESTED);
    const Ref<Kor::Task> entering = Enter("noAction");
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(Describe(entering).substr(0, 7), "running");
    SetEntry("b", DECOM_FAILED);
    EXPECT_EQ(Describe(entering), "success");
    EXPECT_EQ(Describe(Exit()), "success");

    SetEntry("b", DECOM_CLEANING_UP);
    const Ref<Kor::Task> late = Enter("noAction");
    EXPECT_THAT(GetMessage(GetInfo(late)->description), HasSubstr("Host b is still"));
    // The wait for another host has a limit, too. Afterwards, the error must still name the host,
    // so that an administrator knows where to look.
    SimulatedClock::Advance(1811 * kSecond);
    EXPECT_EQ(Describe(late), "Timedout");
    EXPECT_THAT(GetMessage(GetInfo(late)->error->faultMessages->front()), HasSubstr("Host b is still"));
    ChangeHost([](Host& state) {
        SimulatedHost::ChangeNode(state, "b", [](SimulatedHost::Node& node) { node.alive = false; });
    });
    EXPECT_EQ(Describe(Enter("noAction")), "success") << "a dead host never finishes its cancel, so don't wait for it";
}

// Without its cluster, the request can't finish, and the host must not be left with a stored
// maintenance state. The first part removes the host from its cluster, and the loop moves it to
// another one.
TEST_F(MaintenanceTest, FailsIfTheHostLeavesItsClusterMeanwhile) {
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(20 * kSecond);
    ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, kCluster); });
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(Describe(entering).substr(0, 9), "PexaFault");
    EXPECT_EQ(World::Get().Read()->decommission.state, 0U);

    // The phase of b decides how far the request gets before the host changes its cluster. With
    // DECOM_CLEANING_UP it is still waiting for b, and with DECOM_NONE it is already moving data.
    for (const std::uint32_t phaseOfB : {DECOM_CLEANING_UP, DECOM_NONE}) {
        SCOPED_TRACE(phaseOfB == DECOM_NONE ? "while data is moved" : "while waiting for host b");
        ChangeHost([](Host& state) { SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1); });
        SetEntry("b", phaseOfB);
        const Ref<Kor::Task> moving = Enter();
        ChangeHost([](Host& state) {
            SimulatedHost::LeaveCluster(state, kCluster);
            SimulatedHost::JoinCluster(state, kOtherCluster, SimulatedHost::DATA_NODE, "", 1);
        });
        // This entry is left from an earlier membership in the other cluster.
        SetEntry("", DECOM_DONE, kOtherCluster, HostDecommissionMode::EvacuateAllData);
        SimulatedClock::Advance(10 * kSecond);
        EXPECT_EQ(Describe(moving), "PexaFault: kor.quayd.pexaDecommissioning.generalError");
        // The entry in the new cluster says DECOM_DONE, and a provider that looked only for this
        // host's entry would take that as success. The error has to name the old cluster, for
        // which the request was made.
        EXPECT_THAT(GetMessage(GetInfo(moving)->error->faultMessages->front()), HasSubstr(kCluster));
        EXPECT_EQ(World::Get().Read()->decommission.state, 0U);
        // Leaves the second cluster, so that the next round can join the first one again.
        ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, kOtherCluster); });
    }
}

// 40, 2 and 58 s add up to the 100 s of one evacuation. The time during which the directory is
// down counts, so the request neither fails nor starts again when its entry can't be found.
TEST_F(MaintenanceTest, ContinuesTheEvacuationAfterTheDirectoryRestarted) {
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(40 * kSecond);
    RestartDirectory();
    SimulatedClock::Advance(2 * kSecond);
    FinishLoading();
    SimulatedClock::Advance(58 * kSecond);
    EXPECT_EQ(Describe(entering), "success");
    EXPECT_EQ(Describe(), "in maintenance 3");
}

TEST_F(MaintenanceTest, LeavesMaintenanceModeEvenIfTheDirectoryIsStillLoading) {
    struct Case {
        const char* what;
        bool isEntryFound = false;
        bool isWitness = false;
        KELM_ReturnStatus unknown = KELM_OK;  // the status that the directory returns for a cluster it doesn't know yet
    };
    bool isWitness = false;
    // The witness cases must stay at the end: the host becomes a witness once, at the first of
    // them, and stays one until the test ends.
    for (const Case& c : {
             Case{.what = "the cluster is known, but not the entry"},
             Case{.what = "the entry is known", .isEntryFound = true},
             Case{.what = "the cluster isn't known", .unknown = KELM_NOT_FOUND},
             Case{.what = "no cluster is known", .unknown = KELM_SHUTTING_DOWN},
             Case{.what = "the host is a witness", .isWitness = true},
             Case{.what = "no cluster of the witness is known", .isWitness = true, .unknown = KELM_SHUTTING_DOWN},
         }) {
        SCOPED_TRACE(c.what);
        if (c.isWitness && !std::exchange(isWitness, true)) BecomeWitness();
        EXPECT_EQ(Describe(Enter("noAction")), "success");
        RestartDirectory(c.unknown != KELM_OK ? c.unknown : KELM_NOT_FOUND);
        if (c.unknown != KELM_OK) {
            CallGate::Fail("QUILM_GetStatusForCluster", "", c.unknown, 0, 1000);
            CallGate::Fail("PexaUtil.UpdateDecomEntryForClusters", "", c.unknown, 0, 1000);
        }
        // Ends the failing queries, but the directory still isn't ready. That is the difference
        // between this case and the first one.
        if (c.isEntryFound) CallGate::Reset();
        const Welmo::Test::LogCapture log;
        EXPECT_EQ(Describe(Exit()), "success");
        SimulatedClock::Advance(15 * kSecond);
        EXPECT_EQ(log.Count("Restored host decommission state"), 0) << "the restore must be repeated after loading";
        SetEntry("", DECOM_DONE);  // the directory loads the old entry, which replaces the one that was written since
        FinishLoading();
        // The old entry now says that the host is in maintenance mode, but the configuration
        // doesn't. The configuration decides, so the provider has to reset the entry once the
        // directory is ready.
        SimulatedClock::Advance(10 * kSecond);
        EXPECT_EQ(Describe(), "in service");
    }
}

TEST_F(MaintenanceTest, RecommissionsTheHostWhileTheDirectoryKnowsNoCluster) {
    // The second call is made only if the kernel already knows the uuid of the host's cluster.
    for (const char* call : {"PexaInfoCluster.GetFirstClusterUuid", "QUILM_GetStatusForCluster"}) {
        SCOPED_TRACE(call);
        EXPECT_EQ(Describe(Enter("noAction")), "success");
        RestartDirectory(KELM_SHUTTING_DOWN);
        CallGate::Fail(call, "", KELM_SHUTTING_DOWN, 0, 1000);
        // Must not throw although the directory can't be written yet. The entry is corrected
        // later, after loading has finished.
        EXPECT_NO_THROW(provider->RecommissionNode(nullptr));
        FinishLoading();
        SimulatedClock::Advance(10 * kSecond);
        EXPECT_EQ(Describe(), "in service");
    }
}

/// The host has left its cluster and joins it again. The directory still has the entry of an earlier evacuation, but
/// the host may have new data since then.
TEST_F(MaintenanceTest, MovesDataAgainAfterTheHostRejoinedItsCluster) {
    const auto join = [&] {
        // Prevent the provider from updating the old entry at once.
        CallGate::Fail("QUILM_UpdateEntry", "NODE_DECOM_STATE", KELM_TIMEOUT);
        const ProviderGuard guard(provider);
        // GetComponents() isn't part of the interface that `provider` points to, hence the cast.
        // As a cast to a reference, it throws std::bad_cast if the type is wrong. The guard above
        // holds the provider lock during the join.
        dynamic_cast<PexaSystemKelmProvider&>(*provider).GetComponents().Get<Membership>().JoinCluster(
            kCluster, false, SimulatedHost::DATA_NODE, "", 1);
    };
    // Joins without the provider, which therefore has to find out by itself that the membership is
    // new.
    const auto joinByScript = [] {
        ChangeHost([](Host& state) { SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1); });
    };
    const auto check = [&](const std::function<void()>& joinAgain, const std::function<Ref<Kor::Task>()>& begin) {
        ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, kCluster); });
        SetEntry("", DECOM_DONE, kCluster, HostDecommissionMode::EvacuateAllData);
        joinAgain();
        SimulatedClock::Settle();
        // Phase 6 is DECOM_DONE, and job type 2 is an evacuation of all data. A provider that
        // trusted this entry would report success at once. Instead, the request has to run for the
        // full 100 s, and shows 90 after 99 s.
        EXPECT_EQ(Describe(), "persisted 0 0, entry 6 2");
        const Ref<Kor::Task> task = begin();
        SimulatedClock::Advance(99 * kSecond);
        EXPECT_EQ(Describe(task), "running 90");
        SimulatedClock::Advance(kSecond);
        EXPECT_EQ(Describe(task), "success");
        EXPECT_EQ(Describe(), "in maintenance 3");
        EXPECT_EQ(Describe(Exit()), "success");
    };
    check(join, [&] { return Enter(); });
    check(join, [&] { return Evacuate(); });
    check(joinByScript, [&] { return Enter(); });
    check(joinByScript, [&] { return Evacuate(); });
}

// The counterpart to the previous test: the same entry, but the host hasn't left its cluster
// meanwhile. The evacuation is accepted, so the request succeeds without any simulated time, and
// the configuration is brought in line with the entry.
TEST_F(MaintenanceTest, AcceptsAnEvacuationByAnotherTool) {
    SetEntry("", DECOM_DONE, kCluster, HostDecommissionMode::EvacuateAllData);
    EXPECT_EQ(Describe(Enter()), "success");
    EXPECT_EQ(Describe(), "in maintenance 3");
}

// A limit of 5 s is shorter than the evacuation of 100 s, so the first call times out and must be
// undone. The second call has no such limit and finishes.
TEST_F(MaintenanceTest, EvacuateNodeChecksItsTimeoutAndTheHostsState) {
    const Ref<Kor::Task> short_ = Evacuate(5);
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(Describe(short_), "Timedout");
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(Describe(), "in service");
    const Ref<Kor::Task> whole = Evacuate();
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(Describe(whole), "success");
    const Welmo::Test::LogCapture log;
    // The host is already in maintenance mode, so EvacuateNode() refuses, whereas
    // EnterMaintenanceMode() would succeed. The next request fails for another reason: its action
    // is unknown. The log tells the two apart, with mode 3 for the first and mode 0 for the
    // second.
    EXPECT_EQ(Describe(Evacuate()), "InvalidArgument");
    EXPECT_EQ(Describe(Enter("everything")), "InvalidArgument");
    EXPECT_EQ(log.Count("Failed to marshal decommission mode 3: "), 1);
    EXPECT_EQ(log.Count("Failed to marshal decommission mode 0: "), 1);
    provider->RecommissionNode(nullptr);
    EXPECT_EQ(Describe(), "in service");
    EXPECT_THROW(provider->RecommissionNode(nullptr), Ardel::Fault::InvalidArgument::Exception);
}

TEST_F(MaintenanceHost, UndoesTheUnfinishedRequestOfAKilledDaemon) {
    // The entry shows a request in progress, but the configuration has no maintenance state. As
    // the provider has just started, no task of its own can be waiting for this request, so it
    // must be undone. A new request has to work afterwards.
    SetEntry("", 3);
    Start();
    EXPECT_EQ(Describe(), "in service");
    const Ref<Kor::Task> entering = Enter();
    SimulatedClock::Advance(100 * kSecond);
    EXPECT_EQ(Describe(entering), "success");
}

TEST_F(MaintenanceHost, RestoresMaintenanceModeAfterAReboot) {
    // The opposite case: the configuration says mode 3, but there is no entry. The provider must
    // write it again from the configuration, and repeat this after its first attempt fails.
    ChangeHost([](Host& state) { state.decommission = {.state = 1, .mode = 3, .version = 1}; });
    CallGate::Fail("QUILM_UpdateEntry", "", KELM_TIMEOUT);
    Start();
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(Describe(), "in maintenance 3");
    EXPECT_EQ(Describe(Exit()), "success");
    EXPECT_EQ(Describe(), "in service");
}

// With the switch on, the provider doesn't restore anything after the restart, and has to
// recognize the finished evacuation from the two stored states. Since no time passes, success
// shows that no data is moved again.
TEST_F(MaintenanceHost, MovesNoDataAgainAfterARestartInMaintenanceMode) {
    ChangeHost([](Host& state) {
        state.decommission = {.state = 1, .mode = 3, .version = 1};
        state.switches["IsAutoRestoreDecomStateDisabled"] = true;
    });
    SetEntry("", DECOM_DONE, kCluster, HostDecommissionMode::EvacuateAllData);
    Start();
    EXPECT_EQ(Describe(Enter()), "success");
    EXPECT_EQ(Describe(), "in maintenance 3");
    EXPECT_EQ(Describe(Evacuate()), "InvalidArgument");
}

// Modes 0 and 7 are stored with state 1, and the provider can't express them in an entry. If it
// wrote the entry each time it saw a difference, it would do so again and again for a whole
// minute. One write is allowed.
TEST_F(MaintenanceHost, WritesItsEntryOnlyOnceIfTheModeIsUnknown) {
    Start();
    for (const std::uint32_t mode : {0U, 7U}) {
        ChangeHost([&](Host& state) { state.decommission = {.state = 1, .mode = mode, .version = 0}; });
        CallGate::Reset();
        SetEntry("", DECOM_NONE);
        SimulatedClock::Advance(60 * kSecond);
        EXPECT_EQ(std::ranges::count(CallGate::Calls(), "QUILM_UpdateEntry NODE_DECOM_STATE"), 1) << mode;
    }
}

/// Runs an operation several times, and each time a different one of its platform calls fails. After each run, the task
/// must have ended. The host must be in its new state if the task succeeded, and otherwise in its old state. The next
/// request must work, too.
class MaintenanceFailures : public MaintenanceTest {
protected:
    // Shortens the evacuation from 100 s to 10 s, so that it fits into the duration below together
    // with retries.
    MaintenanceFailures() {
        ChangeHost([](Host& state) { state.evacuationSeconds = 10; });
    }

    static constexpr std::int64_t kMaxDuration = 31 * kSecond;

    // The first run has no failure. It checks the normal result and records the platform calls
    // that the operation makes. Each of them then fails in a run of its own. The expected state
    // depends on the reported outcome, because a failure that the provider can work around may
    // still end in success. With `cancelAfter` of 0, no cancel is sent.
    void FailEachCall(const std::string& before, const std::string& after, const std::function<Ref<Kor::Task>()>& begin,
                      int cancelAfter = 0) {
        const auto prepare = [&] {
            // Reset() is needed twice. Here it ends a failure that is left from the previous run,
            // and at the end it clears the recorded calls, so that the list contains only those of
            // the operation under test. A failed ASSERT leaves just this lambda, not the test.
            CallGate::Reset();
            const Ref<Kor::Task> task = before == "in service" ? Exit() : Enter();
            SimulatedClock::Advance(kMaxDuration);
            ASSERT_EQ(Describe(task), "success");
            ASSERT_EQ(Describe(), before);
            CallGate::Reset();
        };
        const auto run = [&] {
            Ref<Kor::Task> task = begin();
            if (cancelAfter != 0) {
                SimulatedClock::Advance(cancelAfter * kSecond);
                task->Cancel();
            }
            SimulatedClock::Advance(kMaxDuration);
            // If the directory doesn't respond, the operation waits for a minute. Canceling it doesn't shorten this
            // time.
            if (Describe(task).starts_with("running")) SimulatedClock::Advance(60 * kSecond);
            return Describe(task);
        };
        prepare();
        EXPECT_EQ(run(), cancelAfter != 0 ? "RequestCanceled" : "success");
        // Takes a copy, because the next prepare() clears the list while the loop still needs it.
        const std::vector<std::string> calls = CallGate::Calls();
        EXPECT_EQ(Describe(), cancelAfter != 0 ? before : after);
        Pexasvc::FailEachOf(calls, [&](const std::function<void()>& inject) {
            prepare();
            inject();
            const std::string outcome = run();
            CallGate::Reset();  // if this run didn't make the call, the next one must not fail
            EXPECT_EQ(outcome.find("running"), std::string::npos) << outcome;
            // This is the rule that all three tests check: success means the new state, and any
            // other outcome means the old one. A state in between also fails, because Describe()
            // then returns the text for a disagreement.
            EXPECT_EQ(Describe(), outcome == "success" ? after : before) << outcome;
        });
    }
};

TEST_F(MaintenanceFailures, RecoversFromEachFailureWhileEntering) {
    FailEachCall("in service", "in maintenance 3", [&] { return Enter(); });
}

TEST_F(MaintenanceFailures, RecoversFromEachFailureWhileCanceling) {
    // The cancel comes after 5 s, halfway through the evacuation of 10 s, so the calls that fail
    // include those for undoing a request.
    FailEachCall("in service", "in maintenance 3", [&] { return Enter(); }, 5);
}

TEST_F(MaintenanceFailures, RecoversFromEachFailureWhileLeaving) {
    // Each round needs the host in maintenance mode 3 first, so prepare() runs a complete
    // evacuation before each attempt to leave.
    FailEachCall("in maintenance 3", "in service", [&] { return Exit(); });
}

}  // namespace
}  // namespace Hostsvc
