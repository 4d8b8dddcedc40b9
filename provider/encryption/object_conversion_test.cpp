// Tests the conversion of all objects of a cluster to another data key, including hosts that fail, stop reporting
// progress or take over the conversion.
#include "provider/encryption/object_conversion.h"

#include <algorithm>

#include "platform/kernel_control/cluster_entries.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/log_sinks.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/storage_pool.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/encryption/object_check.h"
#include "provider/testing/host.h"

namespace Hostsvc {
namespace {

using Pexasvc::NewTask;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
constexpr const char* kActor = "QUILM_HOST_ENCR_STATE";
// The quiet period in seconds, which must match the kQuiescePeriod used by the passes.
constexpr int kQuiet = 300;

// The simulated clock counts microseconds: 75 s are 75,000,000.
void AdvanceSeconds(std::int64_t seconds) { SimulatedClock::Advance(seconds * 1'000'000); }

/// A cluster of three hosts. This host and its neighbor "b" have four objects of 1 GiB each, and converting an object
/// takes 20 s. The neighbor "d" has no objects. The data key is "d1".
class ObjectConversionTest : public Pexasvc::BackendTest {
protected:
    ObjectConversionTest() {
        Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 2);
            for (const char* name : {"b", "d"}) {
                SimulatedHost::AddNode(state, kCluster, {.name = name, .disks = 1, .gb = 1000});
            }
            SimulatedHost::AddToPool(state, "naa.cap0");
            const std::string here = SimulatedHost::FindDisk(state, "naa.cap0")->storageUuid;
            const std::string there = SimulatedHost::ListDisks(SimulatedHost::GetNeighbor(state, "b"))[1].storageUuid;
            // Objects 0 to 3 are on this host and 4 to 7 on "b". The index is the last digit of
            // the uuid, so 8 and 9 remain free for objects that a test adds.
            for (int i = 0; i < 8; ++i) {
                state.objects.push_back({.uuid = "0e000000-0000-0000-0000-00000000000" + std::to_string(i),
                                         .copies = {{.disk = i < 4 ? here : there}}});
            }
            // The hosts work in parallel, so each needs 4 x 20 = 80 s. With a quiet period of 300
            // s, a conversion ends about 380 s after its start. The waits in the tests are chosen
            // around these two times.
            state.convertSeconds = 20;
        });
        SetKey("d1", 1);
        SimulatedClock::Settle();
        StartDaemon();
    }
    ~ObjectConversionTest() override {
        // Lifts the holds and failures that a test has left behind, so they don't get in the way
        // of stopping.
        CallGate::Reset();
        conversions->Stop();
        SimulatedClock::Settle();
    }

    // Also replaces a stopped component, as a restart of the daemon does. The simulated directory
    // keeps its entries.
    void StartDaemon() {
        conversions = new ObjectConversions(Welmo::System::SystemFactory::CreateLockable(),
                                            KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo(),
                                            Welmo::Service::Logger::sDefaultLogger);
    }

    /// Sets a new data key, and keeps the previous one as the old key. An empty id turns encryption off.
    static void SetKey(const std::string& id, std::uint32_t generation) {
        ChangeHost([&](Host& state) {
            SimulatedHost::Encryption encryption = state.encryption;
            // The old fields are filled before the current ones are overwritten. Going from "d1"
            // to "d2" leaves "d1" as the old key, and a mere change of generation leaves "d2" as
            // both.
            encryption.oldDekId = encryption.dekId;
            encryption.oldWrappedDek = encryption.wrappedDek;
            encryption.oldDekVerifier = encryption.dekVerifier;
            encryption.dekId = id;
            encryption.wrappedDek = id.empty() ? "" : SimulatedHost::WrapKey("", "key of " + id);
            encryption.dekVerifier = id.empty() ? "" : SimulatedHost::MakeVerifier("key of " + id);
            encryption.dekGenerationId = generation;
            SimulatedHost::Configure(state, encryption);
        });
    }

    Ref<Kor::Task> Convert(int timeout = 0) const {
        const Ref<Kor::Task> task = NewTask("kor.host.PexaSystemEx.convertObjectsForEncryption");
        conversions->ConvertObjectsForEncryption(timeout, task.Get());
        SimulatedClock::Settle();
        return task;
    }
    /// Tries to start a conversion. Returns the fault as text, or an empty string if the conversion has started.
    std::string TryToConvert() const {
        // Only method faults become text. Any other exception escapes and fails the test.
        try {
            Convert();
            return "";
        } catch (const Ardel::MethodFault::Exception& e) {
            return Pexasvc::Describe(e.GetFault());
        }
    }
    /// Returns "running 40" (with the progress in percent), "success", or the last word of the fault's message key.
    static std::string Describe(const Ref<Kor::Task>& task) {
        Ref<Kor::TaskInfo> info;
        task->GetInfo(info);
        if (info->state == PexaTaskSvcLib::TASK_SUCCESS) return "success";
        if (!info->error) return "running " + std::to_string(info->progress.GetValueOr(0));
        const std::string fault = Pexasvc::Describe(info->error.Get());
        // "orvanta.pexa.objConversionForEnc.abort" becomes "abort". Without a dot, `rfind` returns
        // npos, and npos + 1 is 0, so the whole text is kept.
        return fault.substr(fault.rfind('.') + 1);
    }
    static std::size_t CountConverted() {
        const Host state = *World::Get().Read();
        return static_cast<std::size_t>(std::ranges::count_if(
            state.objects, [&](const auto& object) { return SimulatedHost::UsesCurrentKey(state, object); }));
    }

    ConversionEntries Entries() const { return {kCluster, Welmo::Service::Logger::sDefaultLogger}; }
    /// Writes the directory entry with which a cluster starts to encrypt its existing objects, as the daemon on host
    /// `arbitrator` would. An empty `arbitrator` means this host.
    static void WriteClusterEntry(const std::string& arbitrator, std::string dekId, std::uint32_t generation) {
        ChangeHost([&](Host& state) {
            PEXAUUID uuid{};
            PexaUuidFromText(kCluster, uuid);
            QUILMEntryHeader header{};
            header.uuid = header.owner = uuid;
            header.typeByte = QUILM_TYPE_QUILM_CLUSTER_ENCR_STATE;
            header.flags = QUILMEntryHeader::kHealthy;
            // State 1 is read back as ConversionState::InProgress. `dekId` is a parameter by
            // value, so the record can point to its characters while the payload is made.
            QuilmClusterEncrStateEntry record{.genNum = generation, .dekId = dekId.data(), .state = 1, .arbiHost = {}};
            PexaUuidFromText(arbitrator.empty() ? state.nodeUuid : SimulatedHost::GetNeighbor(state, arbitrator).uuid,
                             record.arbiHost);
            SimulatedHost::WriteEntry(state, uuid, header, MakePayload(record), false);
        });
        // Lets this host react to the event, so a test can look at its task right after this call.
        SimulatedClock::Settle();
    }

    /// Writes how many objects a neighbor has converted, has to convert and failed to convert, as its kernel would.
    static void WriteProgress(const char* neighbor, std::uint32_t done, std::uint32_t left, std::uint32_t failed) {
        // The fields that aren't given stay 0. For example, (0, 0, 1) is a host that has nothing
        // left but failed to convert one object.
        const QuilmHostEncrStateEntry counts{done, left, 0, 0, failed, 0};
        ChangeHost([&](Host& state) {
            SimulatedHost::WriteNodeEntry(state, QUILM_TYPE_QUILM_HOST_ENCR_STATE,
                                          SimulatedHost::GetNeighbor(state, neighbor).uuid, MakePayload(counts), false);
        });
    }

    Ref<ObjectConversions> conversions;
};

TEST_F(ObjectConversionTest, ConvertsAllObjectsToEachNewKey) {
    struct Case {
        const char* dekId;
        std::uint32_t generation;
    };
    // The constructor has already set the first key, so SetKey is skipped for it. The third case
    // changes only the generation, and the last one decrypts the objects.
    for (const Case& c : {Case{"d1", 1}, {"d2", 2}, {"d2", 3}, {"", 4}}) {
        SCOPED_TRACE(c.generation);
        if (c.generation > 1) SetKey(c.dekId, c.generation);
        const Ref<Kor::Task> task = Convert();
        EXPECT_EQ(Describe(task), "running 0");
        // Each host has finished two of its four objects after 40 s, and the pass at 50 s has
        // shown 4 of 8 GiB.
        AdvanceSeconds(55);
        EXPECT_EQ(Describe(task), "running 50");
        // Now at 370 s: everything has been converted since 80 s, but the quiet period lasts until
        // about 380 s. Until then, progress stays at 99.
        AdvanceSeconds(kQuiet + 15);
        EXPECT_EQ(Describe(task), "running 99");
        EXPECT_EQ(CountConverted(), 8);
        AdvanceSeconds(20);
        EXPECT_EQ(Describe(task), "success");
        EXPECT_EQ(Entries().QueryQuilmClusterEncrStateEntry()->state, ConversionState::Succeeded);
        EXPECT_FALSE(conversions->HasCurrentTask());
    }
}

TEST_F(ObjectConversionTest, LogsWhenTheQuiescencePeriodBeginsOrIsInterrupted) {
    const Welmo::Test::LogCapture log;
    // Gives three counts: periods begun, periods interrupted by an unfinished or new host, and
    // periods interrupted by more data.
    const auto count = [&] {
        return std::to_string(log.Count("Schedule workitem to wait for conversion quiesce after 300")) + " " +
               std::to_string(log.Count("Some hosts not finished or started yet, cancel conversion quiesce")) + " " +
               std::to_string(log.Count("ScheduleProgressUpdate Cancel conversion quiesce scheduler"));
    };
    const Ref<Kor::Task> task = Convert();
    // Each host is still working on its last object, so no quiet period has begun.
    AdvanceSeconds(75);
    EXPECT_EQ(count(), "0 0 0");
    AdvanceSeconds(100);
    EXPECT_EQ(count(), "1 0 0");
    // Keeps the new host from reporting, while the old hosts have no bytes left. That combination
    // selects the first of the two cancel messages.
    CallGate::Hold("Actor", kActor);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "e", .disks = 1, .gb = 1000}); });
    AdvanceSeconds(20);
    EXPECT_EQ(count(), "1 1 0") << "the new host hasn't started";
    CallGate::Release("Actor", kActor);
    AdvanceSeconds(20);
    EXPECT_EQ(count(), "2 1 0");
    // The copies have no key, so they need converting, and they are on the same disk as the first
    // object.
    ChangeHost([](Host& state) {
        SimulatedHost::Object object = state.objects.front();
        object.dekId.clear();
        for (const char* uuid : {"0e000000-0000-0000-0000-000000000008", "0e000000-0000-0000-0000-000000000009"}) {
            object.uuid = uuid;
            state.objects.push_back(object);
        }
    });
    // Two objects take 40 s, so after 30 s one is still left and the other cancel message is
    // logged.
    AdvanceSeconds(30);
    EXPECT_EQ(count(), "2 1 1") << "a host has more data to convert";
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(task), "success");
    EXPECT_EQ(count(), "3 1 1");
}

TEST_F(ObjectConversionTest, RestartsTheQuiescencePeriodOnlyIfThereMayBeMoreObjectsToConvert) {
    struct Case {
        const char* name;
        std::function<void()> disturb;
        const char* expected;  // the task's state when the period would have ended without a restart
    };
    for (const Case& c : {
             Case{"a finished host updates its counts", [] { WriteProgress("d", 7, 0, 0); }, "success"},
             Case{"a finished host reports a failure", [] { WriteProgress("d", 0, 0, 1); }, "failureOnHosts"},
             Case{"a host has another object", [] { WriteProgress("d", 0, 1, 0); }, "running 99"},
             Case{"a host joins",
                  [] {
                      ChangeHost([](Host& state) {
                          SimulatedHost::AddNode(state, kCluster, {.name = "e", .disks = 1, .gb = 1000});
                      });
                  },
                  "running 99"},
             Case{"events were lost",
                  [] {
                      PEXAUUID cluster{};
                      PexaUuidFromText(kCluster, cluster);
                      Quilm::Directory::Get().LoseEvents(cluster);
                  },
                  "running 99"},
         }) {
        SCOPED_TRACE(c.name);
        const Ref<Kor::Task> task = Convert();
        // The hosts have finished by now, and the quiet period is running. Undisturbed, it would
        // end before the next check at 400 s.
        AdvanceSeconds(200);
        c.disturb();
        AdvanceSeconds(200);
        EXPECT_EQ(Describe(task), c.expected);
        // A period restarted at about 200 s ends at about 500 s, so the task is still running at
        // 400 s and finished at 600 s. Tasks that had already ended must keep their result.
        AdvanceSeconds(200);
        // The string_view makes this a comparison of the text instead of the pointers.
        EXPECT_EQ(Describe(task), std::string_view(c.expected) == "running 99" ? "success" : c.expected);
    }
}

TEST_F(ObjectConversionTest, FailsIfAHostReportsAFailureDuringTheFinalCheck) {
    // Another callback of the directory may delay the event about the failure.
    const PexaQuilmUtil::QuilmUtil directory;
    // Atomic, because the callback reads it on another thread while the test changes it.
    std::atomic<std::int64_t> delay{0};
    EntrySubscription slow;
    ASSERT_EQ(slow.Subscribe(AllEntries(QUILM_TYPE_QUILM_HOST_ENCR_STATE),
                             [&](const EntryEvent&) { Welmo::Clock::Sleep(delay); }),
              KELM_OK);
    constexpr const char* kRead = "QUILM_FindFullEntryByQueryForCluster";
    // Stops the check of the objects in the middle. CheckObjects doesn't hold the lock there, so
    // other events can still be handled.
    CallGate::Hold(kRead, "CONFIG_STATUS");
    const Ref<Kor::Task> task = Convert();
    // The quiet period ended at about 380 s, so the pass is now waiting inside the check.
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(task), "running 99");
    delay = 1'000'000;
    // The failure is in the directory before the check goes on, but its event is delayed. Only the
    // second read of the host counts in CheckObjects can notice it in time.
    WriteProgress("d", 0, 0, 1);
    CallGate::Release(kRead, "CONFIG_STATUS");
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(task), "failureOnHosts");
    // Let the last call of the callback return before its variables are destroyed.
    delay = 0;
    slow.Unsubscribe();
    AdvanceSeconds(5);
}

TEST_F(ObjectConversionTest, FailsEvenIfTheDirectoryRefusesReadsWhenAHostReportsAFailure) {
    struct Case {
        const char* call;
        const char* type;
    };
    constexpr const char* kRead = "QUILM_FindFullEntryByQueryForCluster";
    // The first case refuses the host counts themselves. The second refuses the cluster's entry,
    // which ReadDirectoryLocked reads before the counts, so an update fails before it gets to
    // them.
    for (const Case& c : {Case{kRead, "QUILM_HOST_ENCR_STATE"}, Case{"PexaUtil.QueryQuilmClusterEncrStateEntry", ""}}) {
        SCOPED_TRACE(c.call);
        CallGate::Hold(kRead, "CONFIG_STATUS");
        const Ref<Kor::Task> task = Convert();
        AdvanceSeconds(400);
        EXPECT_EQ(Describe(task), "running 99");
        CallGate::Fail(c.call, c.type, KELM_TIMEOUT, 0, 2);
        WriteProgress("d", 0, 0, 1);
        CallGate::Release(kRead, "CONFIG_STATUS");
        // Leaves time for further passes, which must not turn the unread failure into a success.
        AdvanceSeconds(400);
        EXPECT_EQ(Describe(task), "failureOnHosts");
    }
}

TEST_F(ObjectConversionTest, ConvertsFailedObjectsWithTheNextRequest) {
    CallGate::Fail("Actor", kActor, KELM_NO_MEMORY, 4);
    const Ref<Kor::Task> task = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(task), "failureOnHosts");
    EXPECT_EQ(Entries().QueryQuilmClusterEncrStateEntry()->state, ConversionState::Failed);
    // One object failed, and the other seven use the new key.
    EXPECT_EQ(CountConverted(), 7);
    // The entry now says Failed instead of InProgress, so the same key can be requested again.
    // Only the one remaining object has to be converted.
    const Ref<Kor::Task> next = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(next), "success");
    EXPECT_EQ(CountConverted(), 8);
}

TEST_F(ObjectConversionTest, DeletesTheOldProgressEvenOfFormerMembersIfPossible) {
    const Ref<Kor::Task> first = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(first), "success");
    // The host is gone, but the progress entry it wrote is still in the directory, so three
    // remain.
    ChangeHost([](Host& state) { SimulatedHost::RemoveNode(state, "d"); });
    const auto countEntries = [] {
        return std::ranges::count(World::Get().Read()->entries, QUILM_TYPE_QUILM_HOST_ENCR_STATE,
                                  &SimulatedHost::WrittenEntry::type);
    };
    EXPECT_EQ(countEntries(), 3);
    SetKey("d2", 2);
    // Failed deletions must not prevent the conversion. The two remaining hosts write their
    // entries again, and that of "d" stays.
    CallGate::Fail("QUILM_DeleteEntryForCluster", "", KELM_TIMEOUT, 0, 3);
    const Ref<Kor::Task> second = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(second), "success");
    EXPECT_EQ(countEntries(), 3);
    const Ref<Kor::Task> third = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(third), "success");
    // This time the deletions work, so only the two members have an entry.
    EXPECT_EQ(countEntries(), 2);
}

TEST_F(ObjectConversionTest, IsAbortedOnlyByCancelingItsCurrentTask) {
    const Ref<Kor::Task> first = Convert();
    AdvanceSeconds(25);
    const Ref<Kor::Task> second = Convert();
    // The new task shows 0 until the next pass, although the conversion behind it goes on.
    EXPECT_EQ(Describe(first) + ", " + Describe(second), "taskOutOfDate, running 0");
    // The first task is no longer the current one, so canceling it must leave the conversion
    // alone.
    first->Cancel();
    AdvanceSeconds(30);
    // 55 s after the first request, the progress is the same as without the renewal, so the second
    // request hasn't restarted anything.
    EXPECT_EQ(Describe(second), "running 50");
    second->Cancel();
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(second), "abort");
    EXPECT_EQ(Entries().QueryQuilmClusterEncrStateEntry()->state, ConversionState::Aborted);
    AdvanceSeconds(1000);
    // Each host had converted two objects and was working on its third, which it didn't finish.
    EXPECT_EQ(CountConverted(), 4) << "the conversion has stopped";

    // The request doesn't throw for a task that is already canceled. It returns normally, and the
    // fault appears in the task.
    const Ref<Kor::Task> canceled = NewTask();
    canceled->Cancel();
    conversions->ConvertObjectsForEncryption(0, canceled.Get());
    EXPECT_EQ(Describe(canceled), "abort") << "the task was canceled before the conversion started";
    const Ref<Kor::Task> third = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(third), "success");
}

TEST_F(ObjectConversionTest, IsAbortedAtItsTimeoutOrIfAHostMakesNoProgress) {
    // No host can convert or report anything, so only the limits can end the tasks below.
    CallGate::Hold("Actor", kActor);
    const Ref<Kor::Task> limited = Convert(60);
    AdvanceSeconds(65);
    EXPECT_EQ(Describe(limited), "running 0");
    // Timeouts are noticed only by a pass, and these are 10 s apart. The limit of 60 s therefore
    // takes effect at about 70 s.
    AdvanceSeconds(10);
    EXPECT_EQ(Describe(limited), "abort");
    const Ref<Kor::Task> task = Convert(-1);  // a negative timeout means none
    // Reaches the limit for silent hosts, which lies between 3595 and 3605 s here. The total limit
    // made from -1 is far beyond that.
    AdvanceSeconds(3595);
    EXPECT_EQ(Describe(task), "running 0");
    AdvanceSeconds(10);
    EXPECT_EQ(Describe(task), "abort");
    CallGate::Release("Actor", kActor);
    const Ref<Kor::Task> next = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(next), "success");
}

TEST_F(ObjectConversionTest, CanBeTakenOverByAnotherHost) {
    const Ref<Kor::Task> task = Convert();
    AdvanceSeconds(25);
    // The key is the same but the arbitrator is "b". The event alone ends this host's task,
    // without waiting for a pass.
    WriteClusterEntry("b", "d1", 1);
    EXPECT_EQ(Describe(task), "arbitratorHostChanged");
    // Longer than a whole conversion and all retries of a final state, so a wrong write by this
    // host would show up.
    AdvanceSeconds(1000);
    EXPECT_EQ(Entries().QueryQuilmClusterEncrStateEntry()->state, ConversionState::InProgress)
        << "the conversion belongs to b";
    // Slow the directory down, so that the hosts publish new progress while the old entries are being deleted.
    CallGate::Delay("QUILM_FindEntryForCluster", "", 1'000'000);
    // The keys match, so this host takes the conversion back even though "b" is alive.
    const Ref<Kor::Task> back = Convert();
    CallGate::Reset();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(back), "success");
}

// A conversion to another key is rejected only while a host is still running the first one.
TEST_F(ObjectConversionTest, RejectsAnotherKeyWhileAConversionIsRunning) {
    const std::string kOngoing = "PexaFault: orvanta.pexa.objConversionForEnc.ongoing";
    // "b" is alive and its key "d0" isn't the current "d1", so CheckNoOther rejects the request.
    WriteClusterEntry("b", "d0", 1);
    EXPECT_EQ(TryToConvert(), kOngoing);
    ChangeHost([](Host& state) {
        SimulatedHost::ChangeNode(state, "b", [](SimulatedHost::Node& node) { node.alive = false; });
    });
    EXPECT_EQ(TryToConvert(), "") << "b has died";
    // The conversion just started still uses "d1". This time the request is rejected because of
    // `_current`, not because of the directory's entry.
    SetKey("d2", 2);
    EXPECT_EQ(TryToConvert(), kOngoing) << "this host runs a conversion";
    conversions->AbortCurrentTask();
    // After the abort there is no current conversion, yet the entry names this host as running
    // one, as after a crash.
    WriteClusterEntry("", "d1", 1);
    EXPECT_EQ(TryToConvert(), "") << "a killed daemon had started it";
}

// The kernel can report with any status that the cluster has no conversion yet.
TEST_F(ObjectConversionTest, StartsIfNoEarlierConversionCanBeRead) {
    CallGate::Fail("PexaUtil.QueryQuilmClusterEncrStateEntry", "", KELM_FAILURE);
    EXPECT_EQ(TryToConvert(), "");
    EXPECT_TRUE(conversions->HasCurrentTask());
}

TEST_F(ObjectConversionTest, ContinuesAfterDirectoryFailuresUntilTheHostLeavesTheCluster) {
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    const Ref<Kor::Task> task = Convert();
    AdvanceSeconds(25);
    // Simulates another client that deletes the entry. The arbitrator must write it again as soon
    // as it gets the event.
    KelmCtl::Pexa::PexaUtil::DeleteQuilmClusterEncrStateEntry(kCluster);
    SimulatedClock::Settle();
    ASSERT_TRUE(Entries().QueryQuilmClusterEncrStateEntry());
    Quilm::Directory::Get().LoseEvents(cluster);
    // Reads fail for the next 25 s, which covers at least two passes. Both must leave the
    // conversion running.
    Quilm::Directory::Get().SetClusterReady(cluster, false);
    AdvanceSeconds(25);
    Quilm::Directory::Get().SetClusterReady(cluster, true);
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(task), "success");

    SetKey("d2", 2);
    const Ref<Kor::Task> left = Convert();
    ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, kCluster); });
    // No time passes here, so the abort doesn't depend on a timeout.
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(left), "abort") << "the host has left the cluster";
}

TEST_F(ObjectConversionTest, StopAbortsTheTask) {
    const Ref<Kor::Task> task = Convert();
    conversions->Stop();
    // Stop completes the task itself, so the result is visible without settling the clock.
    EXPECT_EQ(Describe(task), "abort");
    // A stopped component refuses all further requests, so a new one is needed below.
    EXPECT_EQ(TryToConvert(), "SystemError");
    StartDaemon();
    const Ref<Kor::Task> next = Convert();
    AdvanceSeconds(400);
    EXPECT_EQ(Describe(next), "success");
}

// A task must never report a wrong result. If it fails, a new request must complete the conversion.
TEST_F(ObjectConversionTest, ReportsTheRightResultIfAPlatformCallFails) {
    // Each run starts from this copy, with key "d1" and no object converted yet.
    const Host fresh = *World::Get().Read();
    std::vector<std::string> calls;
    // With 0, calls fail during the request and the first 25 s. With 375, they fail between 375
    // and 400 s, when the quiet period ends, the objects are checked and the final state is
    // written.
    for (const int undisturbed : {0, 375}) {
        SCOPED_TRACE(undisturbed);
        const auto run = [&](const std::function<void()>& inject) -> std::string {
            CallGate::Reset();
            ChangeHost([&](Host& state) { state = fresh; });
            const Ref<Kor::Task> task = NewTask();
            SimulatedClock::Settle();
            // Forgets the calls made while the state was restored, so the list contains only those
            // of the conversion.
            CallGate::Reset();
            if (undisturbed == 0) inject();
            try {
                conversions->ConvertObjectsForEncryption(0, task.Get());
            } catch (const std::exception&) {
                // A request that throws is an acceptable outcome, as long as it leaves no
                // conversion behind.
                return "refused";
            }
            if (undisturbed != 0) {
                AdvanceSeconds(undisturbed);
                CallGate::Reset();
                inject();
            }
            AdvanceSeconds(25);
            // Records the calls of the disturbed window. The clean run below thereby yields the
            // list of calls to fail.
            calls = CallGate::Calls();
            AdvanceSeconds(400);
            return Describe(task);
        };
        EXPECT_EQ(run([] {}), "success");
        // Passes a copy, because each run assigns `calls` anew while the list is being worked
        // through.
        Pexasvc::FailEachOf(std::vector(calls), [&](const std::function<void()>& inject) {
            const std::string outcome = run(inject);
            CallGate::Reset();
            EXPECT_EQ(outcome.find("running"), std::string::npos) << outcome;
            // Success is allowed only if all eight objects use the current key. The reverse isn't
            // required: a task may fail although everything was converted.
            EXPECT_TRUE(CountConverted() == 8 || outcome != "success");
            EXPECT_FALSE(conversions->HasCurrentTask());
            // Whatever the failure has left in the directory, a plain request must be accepted and
            // finish in the usual time.
            const Ref<Kor::Task> next = Convert();
            AdvanceSeconds(400);
            EXPECT_EQ(Describe(next), "success");
            EXPECT_EQ(Entries().QueryQuilmClusterEncrStateEntry()->state, ConversionState::Succeeded);
        });
    }
}

}  // namespace
}  // namespace Hostsvc
