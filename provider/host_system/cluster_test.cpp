// Tests how this host joins and leaves clusters, and what it does as a member: it publishes its capacity in the
// cluster's directory, follows the changes of other hosts, and notifies the host agent.
#include <algorithm>
#include <set>

#include "platform/directory/expression.h"
#include "platform/directory/payload_codec.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/storage_pool.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/testing/provider_host.h"
#include "types/kor/pexa/remote_clusters.h"

namespace Hostsvc {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Pexa::Host::ConfigInfoEx;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;
using NicConfigs = std::vector<std::shared_ptr<Pexasvc::PexaNicConfig>>;

constexpr std::int64_t kSecond = 1'000'000;
// Capacities are decimal, so 1 GB is 10^9 bytes and not 2^30.
constexpr std::uint64_t kGb = 1'000'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kOtherCluster = "0c000000-0000-0000-0000-000000000002";

/// A host with the disk group s1: h1 h2. When the storage kernel requests to start or stop the daemon's services, this
/// class records the request in `services` and refreshes the provider, like the daemon's scripts do.
class ClusterTest : public ProviderHost {
protected:
    ClusterTest() {
        SetHost({"s1", "h1", "h2", "s2", "h3"}, {{"s1", {"h1", "h2"}}});
        Start([this](HostCtl::Pexa::ServiceControlAction action) {
            const bool isStart = action == HostCtl::Pexa::ServiceControlAction::Start;
            // The request is recorded before the refresh, so it appears in `services` even if the
            // refresh throws.
            services += isStart ? "start " : "stop ";
            try {
                Refresh();
            } catch (const std::exception&) {
                // The kernel never gets the errors of the daemon's scripts.
            }
            // The delay comes after the refresh and applies to stopping alone. It gives a second
            // request time to arrive while the first one is still busy with the services.
            if (!isStart && stopMicros > 0) Welmo::Clock::Sleep(stopMicros);
        });
    }

    void Join(const std::string& cluster, int32_t nodeType = 0) const {
        {
            const ProviderGuard guard(provider);
            Get<Membership>().JoinCluster(cluster, false, nodeType, "", 1);
        }
        // The provider lock is released before this call, so that background work that the join
        // has started can acquire it.
        SimulatedClock::Settle();
    }
    /// Runs the operation while holding the provider lock. Returns its fault as text, or an empty string if it
    /// succeeds.
    std::string Run(const std::function<void()>& operation) const {
        // Faults of the provider become text. Exceptions of other types aren't caught and make the
        // test fail, so this also checks that the provider converts the kernel's exceptions to
        // faults.
        std::string fault;
        try {
            const ProviderGuard guard(provider);
            operation();
        } catch (const Ardel::MethodFault::Exception& e) {
            fault = Pexasvc::Describe(e.GetFault());
        }
        // The background work is finished after a fault, too, so the caller can check the
        // resulting state at once.
        SimulatedClock::Settle();
        return fault;
    }
    std::string Leave(const std::string& cluster = "") const {
        // Clang's thread safety analysis can't see that Run() holds the lock when it calls this
        // function object, so the analysis is switched off for the lambda.
        return Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Membership>().LeaveCluster(cluster); });
    }

    /// Returns this host's role in its first cluster, and the datastore's total and used capacity in GB. For example,
    /// "master 800/0" means that the host is the directory's master, and that 0 of 800 GB are in use.
    std::string Describe() const {
        Ref<Kor::Pexa::Host::ClusterStatus> status;
        {
            const ProviderGuard guard(provider);
            provider->QueryHostStatus(status, "");
        }
        std::string text = status->nodeState->state;
        std::uint64_t total = 0;
        std::uint64_t used = 0;
        std::uint64_t unused = 0;
        try {
            // The capacity is read separately from the provider's status, so the text shows what
            // has been published and not what the provider believes. The results that no test
            // needs share one variable.
            KelmCtl::Pexa::PexaUtil::GetCapacityFromQUILM({}, total, used, unused, unused, unused);
            // The division drops the remainder: 100 GB plus 1000 bytes in use still gives "100".
            text += " " + std::to_string(total / kGb) + "/" + std::to_string(used / kGb);
        } catch (const PexaCtlException&) {
            // Without a cluster there is no capacity to read, so the text is "disabled -" after
            // the host has left its last cluster.
            text += " -";
        }
        return text;
    }
    /// Selects a network interface for this type of traffic. Returns 1 if the provider accepts this, otherwise 0.
    int Select(const std::string& nic, const std::string& trafficType) const {
        // The result is a number, so that a test can add up the results of two competing threads.
        // SystemError is the one fault that counts as a refusal.
        Ref<PexaSystemProvider::Nics> nics;
        try {
            provider->SelectPexaKelmnic(nic, trafficType, nics);
            return 1;
        } catch (const Ardel::Fault::SystemError::Exception&) {
            return 0;
        }
    }
    /// These two functions change the membership without the provider, as scripts can do.
    static void JoinByScript(const std::string& cluster) {
        KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()->JoinCluster(SimulatedHost::ToUuid(cluster), false, 0, "", 1,
                                                                   true, false, false);
    }
    static void LeaveByScript() { KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()->LeaveCluster(false); }

    /// Returns the header of a directory entry that belongs to the neighbor host `node`, or to this host if `node` is
    /// empty.
    static QUILMEntryHeader MakeHeader(std::uint8_t type, const std::string& node = "") {
        const Host state = *World::Get().Read();
        QUILMEntryHeader header{};
        PexaUuidFromText(node.empty() ? state.nodeUuid : SimulatedHost::MakeUuid("node " + node), header.uuid);
        // The entry's uuid and its owner are the same here. Callers that write entries for disks
        // or for the cluster replace the uuid, or both, in the returned header.
        header.owner = header.uuid;
        header.typeByte = type;
        header.flags = QUILMEntryHeader::kHealthy;
        return header;
    }
    template <class Record>
    static void Write(const QUILMEntryHeader& header, const Record& record) {
        ChangeHost([&](Host& state) {
            SimulatedHost::WriteEntry(state, SimulatedHost::ToUuid(kCluster), header, MakePayload(record), false);
        });
        SimulatedClock::Settle();
    }

    /// Writes the capability of a cluster's datastore to the cluster's directory, as its master does.
    static void WriteCapability(const std::string& cluster, std::uint64_t capability) {
        ChangeHost([&](Host& state) {
            QUILMEntryHeader header{};
            // The capability belongs to the cluster itself and not to a host, so the cluster's
            // uuid serves as both the entry's uuid and its owner.
            header.uuid = header.owner = SimulatedHost::ToUuid(cluster);
            header.typeByte = QUILM_TYPE_DATASTORE_CAPABILITY;
            SimulatedHost::WriteEntry(state, header.uuid, header, MakePayload(QuilmDatastoreCapability{capability}),
                                      false);
        });
        SimulatedClock::Settle();
    }

    static std::ptrdiff_t CountCalls(const std::string& start) {
        // Calls are recorded by name, followed by their argument if there is one. A prefix can
        // therefore select one property, as in "HostAgent.UpdatePexaProperty datastore.info", or a
        // whole family of calls, as in "QUILM_". The count starts at the last CallGate::Reset().
        return std::ranges::count_if(CallGate::Calls(),
                                     [&](const std::string& call) { return call.starts_with(start); });
    }

    std::string services;
    std::int64_t stopMicros = 0;  // how long the services take to stop
};

TEST_F(ClusterTest, LeavingTheLastClusterNotifiesTheHostAgentAndStopsTheServices) {
    Join(kCluster);
    EXPECT_EQ(Describe(), "master 800/0");
    EXPECT_EQ(services, "start ");
    const std::string datastore = SimulatedHost::ListDatastores(*World::Get().Read()).front().containerId;

    // The kernel refuses the first attempt to leave. By then the provider has announced the
    // unmount and stopped the services, so it has to take back both.
    CallGate::Fail("PexaInfo.LeaveCluster", "", [] { throw PexaCtlException("busy"); });
    // The first notice takes a second to arrive. If the provider didn't send the notices in order,
    // FailedUnmount would overtake PreUnmount, and the agent would end up with the wrong state.
    CallGate::Delay("HostAgent.NotifyUnmount", "PreUnmount", kSecond);
    EXPECT_EQ(Leave(), "SystemError");
    SimulatedClock::Advance(2 * kSecond);
    const std::vector<std::string> notices = agent->State().unmounts;
    ASSERT_EQ(notices.size(), 2U);
    EXPECT_TRUE(notices[0].starts_with("PreUnmount ") && notices[1].starts_with("FailedUnmount "));
    EXPECT_EQ(std::ranges::count(notices[0], ' '), 1) << "contains other datastores, too: " << notices[0];
    EXPECT_NE(notices[0].find(datastore), std::string::npos) << notices[0];
    EXPECT_EQ(services, "start stop start ");
    EXPECT_EQ(Describe(), "master 800/0");

    EXPECT_EQ(Leave(), "");
    SimulatedClock::Advance(2 * kSecond);
    // Two notices come from the failed attempt and one from the successful one. Success isn't
    // announced separately.
    EXPECT_EQ(agent->State().unmounts.size(), 3U);
    EXPECT_EQ(services, "start stop start stop ");
    EXPECT_EQ(Describe(), "disabled -");
    EXPECT_EQ(Leave(), "") << "leaving must succeed if the host isn't in a cluster";
}

TEST_F(ClusterTest, ServicesRunWhileTheHostIsAMember) {
    const auto areRunning = [] { return World::Get().Read()->servicesRunning; };
    Join(kCluster);
    // This isn't one of the kernel's own exceptions, but the caller must get a SystemError all the
    // same.
    CallGate::Fail("PexaInfo.LeaveCluster", "", [] { throw std::runtime_error("busy"); });
    // The 1 lets the first request pass, which stops the services. The second one, which should
    // start them again after the failed attempt to leave, is refused.
    CallGate::Fail("PexaInfo.ControlServices", "", [] { throw PexaCtlException("busy"); }, 1);
    EXPECT_EQ(Leave(), "SystemError");
    EXPECT_FALSE(areRunning());
    SimulatedClock::Advance(30 * kSecond);
    EXPECT_TRUE(areRunning()) << "starting the services must be repeated after the kernel has refused it";

    // The script leaves the cluster while the provider is stopping the services. The provider's
    // own attempt then finds no cluster, which must count as success.
    CallGate::Fail("PexaInfo.ControlServices", "", [] { LeaveByScript(); });
    EXPECT_EQ(Leave(), "") << "a script has already left the cluster";
    EXPECT_FALSE(areRunning());
    JoinByScript(kCluster);
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 800/0");
}

TEST_F(ClusterTest, AFailedRequestDoesNotStartTheServicesWhileAnotherOneLeavesTheCluster) {
    const auto areRunning = [] { return World::Get().Read()->servicesRunning; };
    Join(kCluster);
    stopMicros = kSecond;
    // The kernel refuses the first attempt to leave. The second one comes from the other thread,
    // and records whether the services are running at that moment.
    CallGate::Fail("PexaInfo.LeaveCluster", "", [] { throw PexaCtlException("busy"); });
    // The initial value makes the test fail if the second attempt never reaches the kernel.
    bool wereRunning = true;
    CallGate::Fail("PexaInfo.LeaveCluster", "", [&] { wereRunning = areRunning(); }, 1);
    std::optional<Welmo::System::Thread> other;
    const auto leaveAgain = [&] {
        other.emplace("other", [&] {
            const ProviderGuard guard(provider);
            Get<Membership>().LeaveCluster("");
        });
        SimulatedClock::Settle();
    };
    CallGate::Fail("PexaInfo.ControlServices", "", leaveAgain, 1);  // when the services are started again
    // The first request stops the services, fails to leave, and begins to start the services
    // again. At that point the second request arrives and stops them. The first request must not
    // start them after that, or they would run while the second one leaves the cluster.
    EXPECT_EQ(Leave(), "SystemError");
    // Wait for the second request to end before its results are checked.
    other.reset();
    EXPECT_FALSE(wereRunning);
    EXPECT_FALSE(areRunning());
    EXPECT_EQ(Describe(), "disabled -");
}

// No script refreshes the provider after the host has joined its cluster.
TEST_F(ProviderHost, FollowsANewClusterWithoutARefresh) {
    SetHost({"h1"});
    ChangeHost([](Host& state) {
        state.switches["IsPexa2ResyncEtaMonitorVornelEnabled"] = true;
        state.resyncRate = 1;
    });
    // No function for service requests is passed here, so nothing refreshes the provider when the
    // services should start.
    Start();
    {
        const ProviderGuard guard(provider);
        Get<Membership>().JoinCluster(kCluster, true, 0, "", 2);
    }
    SimulatedClock::Advance(130 * kSecond);
    EXPECT_TRUE(agent->State().updates.contains("datastore.info"));
    ChangeHost([](Host& state) {
        SimulatedHost::AddToPool(state, "h1");
        SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 1, .gb = 1000});
        SimulatedHost::AddObject(state, {.uuid = SimulatedHost::MakeUuid("object")}, "b h1");
        // The copy on h1 lacks 1'000'000 bytes. This gives the statistics about resyncing
        // something to report.
        state.objects.back().copies.back().bytesToSync = 1'000'000;
    });
    // The statistics appear only if the provider noticed by itself that the host is in a cluster
    // now.
    SimulatedClock::Settle();
    EXPECT_FALSE(World::Get().Read()->resyncStats.disks.empty());
}

TEST_F(ClusterTest, JoiningSucceedsIfTheResyncMonitorCannotStart) {
    ChangeHost([](Host& state) { state.switches["IsPexa2ResyncEtaMonitorVornelEnabled"] = true; });
    // This call is needed by the monitor. Its failure must stay in the monitor's part of the work,
    // and must not turn a successful join into a fault.
    CallGate::Fail("PexaInfoCluster.IsPexaKrennEnabled", "", [] { throw PexaCtlException("busy"); });
    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Membership>().JoinCluster(kCluster, false, 0, "", 1); }), "");
    EXPECT_EQ(Describe(), "master 800/0");
}

TEST_F(ClusterTest, HandlesLeavingAndJoiningInQuickSuccession) {
    Join(kCluster);
    // There is no Settle() between leaving and joining. The provider may still have to handle the
    // events of the first cluster when it joins the second one, and must not apply them to the new
    // membership.
    LeaveByScript();
    {
        const ProviderGuard guard(provider);
        Get<Membership>().JoinCluster(kOtherCluster, false, 0, "", 1);
    }
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 800/0");
}

TEST_F(ClusterTest, AcceptsClusterUuidsInCapitals) {
    Join(kCluster);
    const std::string inCapitals = "0C000000-0000-0000-0000-000000000001";
    // The version is written with the uuid in capitals and read with the uuid in small letters.
    // Both must reach the same cluster.
    provider->UpdateConfigGeneration("sald", 7, 0, inCapitals);
    Ref<Kor::Cluster::PexaConfigGeneration> generation;
    provider->GetConfigGeneration(generation, kCluster);
    EXPECT_EQ(generation->genNum, 7);
    Ref<Kor::Pexa::Host::ClusterStatus> status;
    // The lock is taken here and not earlier, because the two calls above must be made without it,
    // while QueryHostStatus() requires it.
    const ProviderGuard guard(provider);
    provider->QueryHostStatus(status, inCapitals);
    ASSERT_TRUE(status);
    // The result has the usual small letters, whatever spelling the caller used.
    EXPECT_EQ(status->clusterUuid.GetValue(), kCluster);
}

TEST_F(ClusterTest, DelaysThePublicationOfSmallCapacityChanges) {
    Join(kCluster);
    // Wait until the publications that follow the join are over, so that they neither count nor
    // delay the next one.
    SimulatedClock::Advance(100 * kSecond);
    const auto use = [](std::uint64_t bytes) {
        // Resetting the record first means that each result covers this one change. Publications
        // from the time between two calls don't count.
        CallGate::Reset();
        ChangeHost([&](Host& state) { state.disks[1].used = bytes; });
        SimulatedClock::Settle();
        return std::ranges::count(CallGate::Calls(), "PexaUtil.UpdateHostCapacity");
    };
    // A change of 100 GB is large, so it is published at once. The next change is only 1000 bytes
    // and has to wait.
    EXPECT_EQ(use(100 * kGb), 1);
    EXPECT_EQ(use(100 * kGb + 1000), 0);
    SimulatedClock::Advance(300 * kSecond);
    // This change is as small as the previous one. But 300 s have passed since then, so it is
    // published without a delay.
    EXPECT_EQ(use(100 * kGb + 2000), 1);
}

TEST_F(ClusterTest, PublishesTheCapacityAfterBecomingMasterAgain) {
    Join(kCluster);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    SimulatedClock::Advance(100 * kSecond);
    for (const bool isDeleted : {true, false}) {
        SCOPED_TRACE(isDeleted);
        // The neighbor host becomes the directory's master for a short time and publishes a datastore capability. Then
        // its entry as master is either deleted or left behind. The capability entry is never deleted.
        QUILMEntryHeader leader = MakeHeader(QUILM_TYPE_QUILM_MASTER, "b");
        Write(leader, QuilmHostCapacity{});
        QUILMEntryHeader capability = leader;
        capability.uuid = capability.owner = SimulatedHost::ToUuid(kCluster);
        capability.typeByte = QUILM_TYPE_DATASTORE_CAPABILITY;
        // The value 77 isn't what this host would publish. It stays in the directory after the
        // neighbor has lost its role, so the provider can't conclude from the existence of the
        // entry that its own value is published.
        Write(capability, QuilmDatastoreCapability{77});
        ChangeHost([&](Host& state) {
            if (isDeleted) SimulatedHost::DeleteEntry(state, capability.uuid, leader);
            // The usage differs in the two rounds, so that a result left over from the first round
            // can't satisfy the second one.
            state.disks[1].used = isDeleted ? 100 * kGb : 300 * kGb;
        });
        CallGate::Reset();
        SimulatedClock::Advance(130 * kSecond);
        EXPECT_EQ(Describe(), isDeleted ? "master 800/100" : "master 800/300");
        // One publication must replace the neighbor's value. More than one would mean that the
        // provider keeps repeating it without need.
        EXPECT_EQ(CountCalls("PexaUtil.PublishQuilmDsCapEntry"), 1);
    }
}

TEST_F(ClusterTest, PublishesNoCapabilityAfterLosingTheMasterRole) {
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kCluster, {.name = "b"});
        // The neighbor is down at first, so this host becomes master when it joins.
        SimulatedHost::ChangeNode(state, "b", [](SimulatedHost::Node& node) { node.alive = false; });
    });
    Join(kCluster);
    EXPECT_TRUE(Describe().starts_with("master"));
    SimulatedClock::Advance(30 * kSecond);
    ChangeHost([](Host& state) {
        SimulatedHost::ChangeNode(state, "b", [](SimulatedHost::Node& node) { node.alive = true; });
    });
    SimulatedClock::Advance(200 * kSecond);
    EXPECT_FALSE(Describe().starts_with("master"));
    // The record wasn't reset in this test. So the host published nothing in its 30 s as master,
    // and nothing afterwards, when a delayed publication would have overwritten the value of the
    // new master.
    EXPECT_EQ(CountCalls("PexaUtil.PublishQuilmDsCapEntry"), 0);
}

TEST_F(ClusterTest, RefreshesTheDatastoreWhenTheFirstNewDiskHasItsCapacity) {
    Join(kCluster);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    SimulatedClock::Advance(200 * kSecond);
    // From here on, the refreshes are caused by the new disks alone.
    CallGate::Reset();
    QUILMEntryHeader disk = MakeHeader(QUILM_TYPE_DISK, "b");
    constexpr int kDisks = 500;
    Quilm::Directory& directory = Quilm::Directory::Get();
    for (int i = 1; i <= kDisks; ++i) {
        // Each disk needs a uuid of its own. One word is enough to tell them apart, and the owner
        // remains the neighbor.
        disk.uuid.words[1] = static_cast<std::uint64_t>(i);
        directory.WriteEntry(SimulatedHost::ToUuid(kCluster), disk, MakePayload(QuilmDiskEntry{}));
    }
    SimulatedClock::Advance(5 * kSecond);
    // No disk has a capacity yet, so a refresh would show the agent nothing new.
    EXPECT_EQ(CountCalls("HostAgent.RefreshPexaDatastore"), 0);
    disk.typeByte = QUILM_TYPE_DISK_STATUS;
    // The header still contains the uuid of the last disk, so exactly one of the 500 disks gets
    // its status.
    directory.WriteEntry(SimulatedHost::ToUuid(kCluster), disk, MakePayload(QuilmDiskStatus{}));
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(CountCalls("HostAgent.RefreshPexaDatastore"), 1)
        << "the refresh must not wait until all disks have their capacity";
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(CountCalls("HostAgent.RefreshPexaDatastore"), 2) << "disks that never get a capacity need a refresh, too";
}

TEST_F(ClusterTest, LeavingOneOfTwoClustersKeepsTheServicesRunning) {
    // As a witness, the host can be a member of two clusters at the same time.
    Join(kCluster, SimulatedHost::WITNESS);
    Join(kOtherCluster, SimulatedHost::WITNESS);
    EXPECT_EQ(Leave(kOtherCluster), "");
    EXPECT_TRUE(agent->State().unmounts.empty());
    // The second join doesn't start the services again, and leaving one cluster doesn't stop them,
    // because the host is still a member of the other one.
    EXPECT_EQ(services, "start ");
    EXPECT_EQ(SimulatedHost::ListClusters(*World::Get().Read()).size(), 1U);
}

TEST_F(ClusterTest, PublishesTheCapacityAfterAWriteForTheFormerClusterHung) {
    Join(kCluster);
    // The write of the new capacity hangs until Release(). In the meantime the host moves to the
    // other cluster.
    CallGate::Hold("PexaUtil.UpdateHostCapacity");
    ChangeHost([](Host& state) { state.disks[1].used = 100 * kGb; });
    SimulatedClock::Settle();
    // Leaving must not wait for the write that hangs, or this call would never return.
    EXPECT_EQ(Leave(), "");
    Join(kOtherCluster);
    CallGate::Release("PexaUtil.UpdateHostCapacity");
    SimulatedClock::Settle();
    // When the old write ends, its success must not be taken as proof that the 100 GB are
    // published in the new cluster, too.
    EXPECT_EQ(Describe(), "master 800/100");
}

TEST_F(ClusterTest, PublishesTheCapacityAfterALateResponseAboutTheFormerCluster) {
    Join(kCluster);
    // Each tracker asks the kernel who leads the cluster. The responses arrive long after the host has moved.
    SimulatedClock::Advance(50 * kSecond);
    // This name isn't a platform call. It is a gate of the test's own, at which the next four
    // questions about the master wait.
    CallGate::Hold("late response");
    CallGate::Fail("PexaUtil.IsLocalHostQuilmMaster", "", [] { CallGate::Enter("late response"); }, 0, 4);
    SimulatedClock::Advance(20 * kSecond);
    EXPECT_EQ(Leave(), "");
    Join(kOtherCluster);
    SimulatedClock::Advance(200 * kSecond);
    // All four questions are still waiting, so each of the responses does arrive after the host
    // has moved. Without this check, the test could pass without testing that case.
    EXPECT_EQ(CountCalls("late response"), 4);
    CallGate::Release("late response");
    SimulatedClock::Advance(200 * kSecond);
    // A provider that believed the late responses would keep a wrong idea of its role in the new
    // cluster, and wouldn't publish this change.
    ChangeHost([](Host& state) { state.disks[1].used = 100 * kGb; });
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 800/100");
}

TEST_F(ClusterTest, SubscribesAgainAfterTheDirectoryWasUnavailable) {
    Join(kCluster);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    Quilm::Directory& directory = Quilm::Directory::Get();
    for (const int used : {100, 200}) {
        for (const bool isReady : {false, true}) {
            // The record is reset in both phases, so the count after the loop covers the 60 s in
            // which the directory is available again.
            CallGate::Reset();
            directory.SetClusterReady(cluster, isReady);
            SimulatedClock::Advance(60 * kSecond);
        }
        // One notification is expected after the directory has returned, since the agent may have
        // missed changes. Repeated attempts to subscribe must not each cause another one.
        EXPECT_EQ(CountCalls("HostAgent.UpdatePexaProperty datastore.info"), 1);
        ChangeHost([&](Host& state) { state.disks[1].used = used * kGb; });
        SimulatedClock::Settle();
        // The new usage shows that the provider follows changes again, and doesn't just believe
        // that it is subscribed.
        EXPECT_EQ(Describe(), "master 800/" + std::to_string(used));
        directory.AllowEarlySubscriptions();  // the second time, they aren't refused while the directory is unavailable
    }
}

TEST_F(ClusterTest, CorrectsTheClusterCapacityDespiteEventsOfOtherClusters) {
    Join(kCluster);
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kOtherCluster, {.name = "b", .disks = 2, .gb = 1});
        SimulatedHost::JoinAsClient(state, kOtherCluster);
    });
    SimulatedClock::Advance(120 * kSecond);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    // An event about the capacity of the other cluster arrives shortly before the host's own
    // cluster gets a wrong value. The provider must not mistake it for news about its own cluster.
    ChangeHost([](Host& state) {
        QUILMEntryHeader header{};
        PexaUuidFromText(kOtherCluster, header.uuid);
        header.owner = header.uuid;
        header.typeByte = QUILM_TYPE_PEXA_CLUSTER_CAPACITY;
        SimulatedHost::WriteEntry(state, header.uuid, header, MakePayload(QuilmClusterCapacity{}), false);
    });
    SimulatedClock::Advance(30 * kSecond);
    // Replaces the correct capacity with zeros, as another host with outdated data could do. The
    // provider must notice this and publish the 800 GB again within a minute.
    KelmCtl::Pexa::PexaUtil::UpdateClusterCapacity(cluster, {});
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 0/0");
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(Describe(), "master 800/0");
}

TEST_F(ClusterTest, UpdatesTheCapacityAfterTooManyEventsOfOtherHosts) {
    Join(kCluster);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s2", {"h3"}); });
    QUILMEntryHeader others{};
    others.uuid = others.owner = cluster;
    others.typeByte = QUILM_TYPE_DISK;
    // This many events fill the queue of the subscription, so the provider can't rely on getting
    // an event of its own for the new disk group.
    for (std::size_t i = 0; i < Quilm::Subscriptions::kMaxPendingEvents; ++i) {
        Quilm::Directory::Get().WriteEntry(cluster, others, MakePayload(QuilmDiskEntry{}));
    }
    SimulatedClock::Advance(60 * kSecond);
    // The first group has 800 GB, and h3 adds 400 GB. A provider that had missed the change would
    // still report 800.
    EXPECT_EQ(Describe(), "master 1200/0");
}

TEST_F(ClusterTest, UsesTheLastCapacityOfAHostIfItsNewOneIsMalformed) {
    Join(kCluster);
    const auto publish = [](const std::vector<std::uint8_t>& payload) {
        ChangeHost([&](Host& state) {
            QUILMEntryHeader header{};
            PEXAUUID cluster{};
            PexaUuidFromText(kCluster, cluster);
            // The entry belongs to a host that exists nowhere else in the simulation, so this
            // entry is the only source of its capacity.
            header.uuid = header.owner = PEXAUUID{{0xb, 0xb}};
            header.typeByte = QUILM_TYPE_PEXA_HOST_CAPACITY;
            header.flags = QUILMEntryHeader::kHealthy;
            SimulatedHost::WriteEntry(state, cluster, header, payload, false);
        });
        SimulatedClock::Settle();
    };
    QuilmHostCapacity capacity{};
    capacity.totalRawCapacity = 300 * kGb;
    publish(MakePayload(capacity));
    SimulatedClock::Advance(120 * kSecond);
    // The 300 GB of the other host are added to the 800 GB of this one.
    EXPECT_EQ(Describe(), "master 1100/0");
    // Three bytes are too few for a capacity record. The provider must go on with the 300 GB that
    // it read before. If it ignored the host instead, the total would fall to 800.
    publish({1, 2, 3});
    // The count is taken after the malformed entry has been handled, so the comparison below
    // covers just the following 300 s.
    const auto written = CountCalls("PexaUtil.UpdateClusterCapacity");
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(Describe(), "master 1100/0");
    EXPECT_EQ(CountCalls("PexaUtil.UpdateClusterCapacity"), written)
        << "the capacity was published again without a change";
}

TEST_F(ClusterTest, HostAgentGetsAllMembersAfterEventsWereLost) {
    Join(kCluster);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    // The events are lost directly after the change. There is no Settle() in between, in which the
    // provider could have handled them.
    Quilm::Directory::Get().LoseEvents(cluster);
    SimulatedClock::Settle();
    const Ref<Ardel::Any> info = agent->State().updates.at("runtime.pexaRuntimeInfo");
    // This host and its neighbor. The provider has to read the whole list again after a loss,
    // because it can't know what it has missed.
    EXPECT_EQ(dynamic_cast<Kor::Pexa::Host::PexaRuntimeInfo&>(*info).membershipList->size(), 2U);
}

TEST_F(ClusterTest, ConfigurationContainsAllDiskGroupsAfterEventsWereLost) {
    Join(kCluster);
    const auto countGroups = [&] {
        Ref<Kor::Pexa::Host::ConfigInfo> config;
        // The call doesn't ask for a refresh, so cached data is good enough for it. The result can
        // only become 2 if the loss of events has invalidated the cache.
        provider->GetConfig(config, false, false);
        return config->storageInfo->diskMapping->size();
    };
    EXPECT_EQ(countGroups(), 1U);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s2", {"h3"}); });
    Quilm::Directory::Get().LoseEvents(cluster);
    SimulatedClock::Settle();
    EXPECT_EQ(countGroups(), 2U);
}

TEST_F(ClusterTest, HostAgentGetsTheClusterOfEachDatastoreDespiteFailures) {
    // Returns the number of datastores that the host agent knows, and the cluster to which they belong.
    const auto describe = [&] {
        const Ref<Ardel::Any> info = agent->State().updates.at("datastore.info");
        std::set<std::string> memberships;
        auto& datastores = dynamic_cast<Ardel::DataArray<Ardel::KeyAnyValue>&>(*info);
        for (const auto* datastore : datastores) {
            const auto& facts = dynamic_cast<Ardel::DataArray<Ardel::DynamicProperty>&>(*datastore->value);
            // The cluster is the last fact in each datastore's list. The set removes duplicates,
            // so one element means that all datastores belong to the same cluster.
            memberships.insert(facts.back()->value->ToString());
        }
        return std::to_string(datastores.size()) + " of " +
               (memberships.size() == 1 ? *memberships.begin() : "several");
    };
    Join(kCluster);
    const std::string first = describe();
    EXPECT_EQ(first.find("00000000-0000"), std::string::npos);

    // The notification of this change is delayed. The notifications of the next changes are urgent, and must not wait
    // for the first one.
    const PEXAUUID cluster = SimulatedHost::ToUuid(kCluster);
    Quilm::Directory::Get().WriteEntry(cluster, Quilm::Test::Header(QUILM_TYPE_ACCESS_GENERATION, cluster, cluster),
                                       {});
    SimulatedClock::Settle();
    // The first read of the membership fails. The provider must try again instead of sending what
    // it has, and 5 s must be enough for that.
    CallGate::Fail("QUILM_FindFullEntryByQueryForCluster", "SUB_CLUSTER_MEMBERSHIP", KELM_FAILURE);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    SimulatedClock::Advance(5 * kSecond);
    const std::string second = describe();
    EXPECT_EQ(second.find("00000000-0000"), std::string::npos) << "the result of a failed read was sent";
    // The new node changes the cluster's membership, so an unchanged text would mean that the
    // agent still has the old state.
    EXPECT_NE(second, first);

    QUILMEntryHeader membership = Quilm::Test::Header(QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP,
                                                      SimulatedHost::ToUuid(kCluster), SimulatedHost::ToUuid(kCluster));
    // Without flags, the entry doesn't count as healthy. This is the state of an entry whose
    // writer is gone.
    membership.flags = 0;
    Quilm::Directory::Get().WriteEntry(
        SimulatedHost::ToUuid(kCluster), membership,
        ExpressionWriter().List(3).Uuid(SimulatedHost::ToUuid(kOtherCluster)).Integer(1).List(0).Bytes());
    SimulatedClock::Settle();
    EXPECT_EQ(describe(), "1 of " + kOtherCluster) << "the entry must be used even if the host that wrote it is gone";

    // A second datastore is mounted while the host agent is being notified of the first one. This notification fails.
    CallGate::Fail("HostAgent.UpdatePexaProperty", "datastore.info", [] {
        // The call sleeps before it fails, so that the second datastore can be mounted while the
        // first notification is still on its way.
        Welmo::Clock::Sleep(kSecond);
        throw Welmo::ConnectionException("gone");
    });
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "c"}); });
    SimulatedClock::Settle();
    ChangeHost([](Host& state) { SimulatedHost::AddDatastore(state, {.uuid = kOtherCluster, .name = "other"}); });
    // The time includes the second that the failing call takes and the pause before the retry. The
    // repeated notification must contain both datastores, not just the one that was known when the
    // first attempt began.
    SimulatedClock::Advance(40 * kSecond);
    EXPECT_TRUE(describe().starts_with("2 of ")) << describe();
}

TEST_F(ClusterTest, LogsRepeatedFailuresToFollowADatastoreOnlyOnce) {
    Join(kCluster);
    Quilm::Directory& directory = Quilm::Directory::Get();
    const PEXAUUID cluster = SimulatedHost::ToUuid(kCluster);
    Welmo::Test::LogCapture log;
    // Returns how often the message is logged within a minute. The provider tries again every 5 s.
    const auto count = [&](const char* message) {
        log.Clear();
        // At one attempt every 5 s, a minute has about 12 failures. They must give one message and
        // not 12.
        SimulatedClock::Advance(60 * kSecond);
        return log.Count(message);
    };
    const char* message = "Failed to subscribe to ACCESS_GENERATION entries of cluster";
    directory.SetClusterReady(cluster, false);
    EXPECT_EQ(count(message), 1);
    EXPECT_EQ(count(message), 0);
    // The next three attempts fail with another status, and then the former one returns. Each
    // change of the status is worth a message, but the repetitions aren't.
    CallGate::Fail("QUILM_SubscribeForCluster", "ACCESS_GENERATION", KELM_SHUTTING_DOWN, 0, 3);
    EXPECT_EQ(count(message), 2) << "first the new failure, and then the old one again";
    directory.SetClusterReady(cluster, true);
    EXPECT_EQ(count(message), 0);
    directory.SetClusterReady(cluster, false);
    // A success in between makes the provider forget the last failure, so the same status is
    // logged again.
    EXPECT_EQ(count(message), 1) << "the same failure after a success";

    // The lookup of the cluster fails three times in a row. The rule of one message per kind of
    // failure holds for this step, too.
    CallGate::Fail("PEXA_GetClusterIdForContainerId", "", KELM_SHUTTING_DOWN, 0, 3);
    ChangeHost([](Host& state) { SimulatedHost::AddDatastore(state, {.uuid = kOtherCluster, .name = "other"}); });
    EXPECT_EQ(count("Failed to get cluster id for container"), 1);
}

TEST_F(ClusterTest, LogsANewFailureToFollowADatastoreAfterItWasUnmounted) {
    Join(kCluster);
    const auto mount = [] {
        // The count of 100 is higher than the number of attempts in the following minute, so the
        // subscription fails during the whole time.
        CallGate::Fail("QUILM_SubscribeForCluster", "ACCESS_GENERATION", KELM_NOT_READY, 0, 100);
        ChangeHost([](Host& state) {
            SimulatedHost::AddDatastore(state, {.uuid = kOtherCluster, .name = "other", .cluster = kOtherCluster});
        });
        SimulatedClock::Advance(60 * kSecond);
    };
    mount();
    ChangeHost([](Host& state) { SimulatedHost::RemoveDatastore(state, kOtherCluster); });
    // Removes the failures that haven't been used up.
    CallGate::Reset();
    // The provider gets a day to forget the datastore that is gone. If it kept the last failure,
    // the message for the new mount would be suppressed as a repetition.
    SimulatedClock::Advance(86400 * kSecond);
    // The capture starts after the first mount, so its messages don't count.
    Welmo::Test::LogCapture log;
    mount();
    EXPECT_GE(log.Count("Failed to subscribe to ACCESS_GENERATION entries of cluster"), 1);
}

TEST_F(ClusterTest, KeepsEntriesOfAFormerMemberThatIsStillAUnicastAgent) {
    const auto countDisks = [] {
        int disks = 0;
        for (const SimulatedHost::ListedEntry& listed : SimulatedHost::ListEntries(*World::Get().Read())) {
            if (listed.entry.header.Type() == QUILM_TYPE_DISK) ++disks;
        }
        return disks;
    };
    Join(kCluster);
    std::string neighbor;
    ChangeHost([&](Host& state) {
        state.switches["IsStaleEntryCleanupEnabled"] = true;
        SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 2, .gb = 1});
        neighbor = SimulatedHost::GetNeighbor(state, "b").uuid;
        // The neighbor is still in the list of unicast agents when it is removed from the cluster
        // below. This means that it is expected to return, so its entries must be kept.
        state.agents.push_back(
            {.node = neighbor, .type = 3, .address = "10.0.0.2", .port = 12321, .cluster = kCluster});
    });
    ChangeHost([](Host& state) { SimulatedHost::RemoveNode(state, "b"); });
    SimulatedClock::Advance(300 * kSecond);
    // Three disks belong to this host (s1, h1 and h2), and three to the former member. All of them
    // are still there after 300 s.
    EXPECT_EQ(countDisks(), 6);
    ChangeHost([](Host& state) { state.agents.clear(); });
    // No member leaves at this point, so the test starts the cleanup itself. The entries may go
    // now, because the agent is no longer listed.
    provider->StartCleanupStaleQuilmEntries();
    SimulatedClock::Advance(120 * kSecond);
    EXPECT_EQ(countDisks(), 3);
}

TEST_F(ClusterTest, DeletesEntriesOfAFormerMemberDespiteFailures) {
    Join(kCluster);
    ChangeHost([](Host& state) { state.switches["IsStaleEntryCleanupEnabled"] = true; });
    const auto count = [] {
        // An entry belongs to the neighbor if it is the owner. The entry's own uuid can be that of
        // a disk.
        return std::ranges::count_if(SimulatedHost::ListEntries(*World::Get().Read()), [](const auto& listed) {
            return listed.entry.header.owner == MakeHeader(0, "b").owner;
        });
    };
    const auto depart = [] {
        ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 2, .gb = 1}); });
        // Wait for the cleanup that the new host has triggered. Otherwise it could also do the work of the next
        // cleanup, and hide that the next one failed.
        SimulatedClock::Advance(120 * kSecond);
        ChangeHost([](Host& state) { SimulatedHost::RemoveNode(state, "b"); });
        SimulatedClock::Settle();
        // The record starts empty after the departure, so the list of calls below contains what
        // the cleanup does, and nothing from joining.
        CallGate::Reset();
    };
    depart();
    // Makes sure that there is something to delete. Otherwise the check for 0 would prove nothing.
    EXPECT_GT(count(), 3);
    SimulatedClock::Advance(120 * kSecond);
    EXPECT_EQ(count(), 0);
    const std::vector<std::string> calls = CallGate::Calls();

    // Repeats the departure once for each call that the successful cleanup made, with that call
    // failing. The time is doubled to 240 s, because a failed cleanup has to be started a second
    // time.
    Pexasvc::FailEachOf(calls, [&](const std::function<void()>& inject) {
        depart();
        inject();
        SimulatedClock::Advance(240 * kSecond);
        EXPECT_EQ(count(), 0);
    });

    depart();
    // The neighbor writes an entry after its departure, which shows that it is back. The cleanup
    // that is already planned must then be given up.
    Write(MakeHeader(QUILM_TYPE_NODE_FAULT_DOMAIN, "b"), QuilmHostCapacity{});
    const auto left = count();
    SimulatedClock::Advance(240 * kSecond);
    // A count of 1 would mean that just the new entry is left, and that the older ones were
    // deleted although their owner had returned.
    EXPECT_GT(count(), 1) << "of " << left << " entries are left, although their owner has returned";
}

TEST_F(ClusterTest, AllowsOnlyOneInterfaceForExternalClients) {
    ChangeHost([](Host& state) { state.switches["IsPexaDedicatedNicVornelEnabled"] = true; });
    // The interface kelm1 carries the host's own traffic now, so it can't serve external clients
    // as well.
    EXPECT_EQ(Select("kelm1", "pexa"), 1);
    EXPECT_EQ(Select("kelm1", "pexaExternal"), 0);
    int selected[2];
    {
        // The delay makes this test fail if the threads don't wait for each other. In that case, both of them would
        // check the existing interfaces before either of them adds one.
        CallGate::Delay("PexaInfoNetwork.AddKelmNic", "", kSecond);
        const Welmo::System::Thread one("one", [&] { selected[0] = Select("kelm2", "pexaExternal"); });
        const Welmo::System::Thread other("other", [&] { selected[1] = Select("kelm3", "pexaExternal"); });
    }
    // Exactly one of the threads may succeed. A sum of 2 would mean two external interfaces, and 0
    // that the threads blocked each other.
    EXPECT_EQ(selected[0] + selected[1], 1);
    const std::string external = selected[0] != 0 ? "kelm2" : "kelm3";
    // The rule holds in the other direction, too: an external interface can't take over the host's
    // own traffic.
    for (const char* own : {"pexa", "witness"}) EXPECT_EQ(Select(external, own), 0);
    SimulatedClock::Advance(kSecond);
    for (const char* property : {"pexasystem.nics", "config.pexaHostConfig"}) {
        EXPECT_NE(agent->State().updates.at(property)->ToString().find(external), std::string::npos) << property;
    }

    const std::vector<SimulatedHost::KelmNic> nics = World::Get().Read()->nics;
    Kor::Pexa::Host::ConfigInfo::NetworkInfo network;
    const Ref<Kor::Pexa::Host::ConfigInfo::NetworkInfo::PortConfig> port(
        new Kor::Pexa::Host::ConfigInfo::NetworkInfo::PortConfig);
    port->device = "kelm1";
    network.GetPort()->push_back(port);
    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateNetwork(network); }), "");
    // The external interface must not change, although `network` doesn't list it.
    EXPECT_EQ(World::Get().Read()->nics, nics);

    // In contrast to UpdateNetwork(), this function takes the list as complete. An empty list
    // removes all interfaces, including the external one.
    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateAdvNetworkConfig({}); }), "");
    EXPECT_TRUE(World::Get().Read()->nics.empty());
}

TEST_F(ClusterTest, MovesExternalTrafficToTheInterfaceThatAnUpdateNames) {
    const auto makeNic = [](const std::string& name) {
        return SimulatedHost::KelmNic{.name = name, .agentGroup = "224.2.3.4", .primaryGroup = "224.1.2.3"};
    };
    ChangeHost([&](Host& state) {
        state.switches["IsPexaDedicatedNicVornelEnabled"] = true;
        state.nics = {makeNic("kelm1"), makeNic("kelm2")};
        state.nics.front().pexa = true;
        // This interface has two types of traffic, so the test can see that moving one of them
        // leaves the other in place.
        state.nics.back().witness = state.nics.back().external = true;
    });
    Kor::Pexa::Host::ConfigInfo::NetworkInfo network;
    const auto addPort = [&](const std::string& name, const std::vector<std::string>& traffic) {
        const Ref<Kor::Pexa::Host::PortConfigEx> port(new Kor::Pexa::Host::PortConfigEx);
        port->device = name;
        for (const std::string& type : traffic) port->GetTrafficTypes()->push_back(type);
        network.GetPort()->push_back(port);
    };
    const auto update = [&] {
        EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateNetwork(network); }), "");
        std::string found;
        for (const SimulatedHost::KelmNic& nic : World::Get().Read()->nics) {
            found += nic.name + (nic.pexa ? " pexa" : "") + (nic.witness ? " witness" : "") +
                     (nic.external ? " external" : "") + "; ";
        }
        return found;
    };
    // A port without traffic types asks for nothing special, so kelm1 keeps the traffic that it
    // has.
    addPort("kelm1", {});
    addPort("kelm3", {"pexaExternal"});
    // The external traffic moves from kelm2 to kelm3, because there can be just one external
    // interface. The witness traffic stays on kelm2.
    EXPECT_EQ(update(), "kelm1 pexa; kelm2 witness; kelm3 external; ") << "kelm2 isn't listed";
    network.GetPort()->clear();
    addPort("kelm1", {});
    // This time kelm3 is listed without a type. It loses the external traffic to kelm4 and gets
    // the ordinary traffic instead, so that it doesn't end up with none.
    addPort("kelm3", {});
    addPort("kelm4", {"pexaExternal"});
    for (int i = 0; i < 2; ++i) {  // repeating the update changes nothing
        EXPECT_EQ(update(), "kelm1 pexa; kelm2 witness; kelm3 pexa; kelm4 external; ")
            << "kelm3 is listed without its traffic";
    }
}

TEST_F(ClusterTest, OnlyNewInterfacesGetTheDefaultPortAndTimeToLive) {
    const auto describe = [] {
        std::string text;
        for (const SimulatedHost::KelmNic& nic : World::Get().Read()->nics) {
            text += nic.name + " " + std::to_string(nic.unicastPort) + " " + std::to_string(nic.multicastTtl) + "; ";
        }
        return text;
    };
    EXPECT_EQ(Select("kelm1", "pexa"), 1);
    EXPECT_EQ(describe(), "kelm1 12321 5; ");
    ChangeHost([](Host& state) {
        // These values differ from the defaults 12321 and 5, so the test can tell whether an
        // update has overwritten them.
        state.nics.front().unicastPort = 100;
        state.nics.front().multicastTtl = 200;
    });
    NicConfigs configs;
    for (const char* name : {"kelm1", "kelm2"}) {
        Pexasvc::PexaNicConfig config;
        config.kelmnicName = name;
        // This is another port than the one that describe() prints, so the 1 must not appear in
        // the result.
        config.upstreamPort = 1;
        configs.push_back(std::make_shared<Pexasvc::PexaNicConfig>(config));
    }
    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateAdvNetworkConfig(configs); }), "");
    // The existing interface keeps 100 and 200, although the request doesn't mention them. The new
    // one gets the defaults.
    EXPECT_EQ(describe(), "kelm1 100 200; kelm2 12321 5; ");
}

TEST_F(ClusterTest, RejectsUnknownTrafficTypesWithoutChangingInterfaces) {
    EXPECT_EQ(Select("kelm1", "pexa"), 1);
    const std::vector<SimulatedHost::KelmNic> nics = World::Get().Read()->nics;
    Ref<PexaSystemProvider::Nics> answer;
    // The names are compared exactly. "PEXA" isn't accepted for "pexa", and a misspelled name
    // isn't replaced by a default.
    for (const char* unknown : {"witnes", "PEXA", ""}) {
        EXPECT_EQ(Select("kelm1", unknown), 0);
        // Deselecting must reject the name as well. If it ignored it, the caller would believe
        // that the traffic had been removed.
        EXPECT_THROW(provider->DeselectPexaKelmnic("kelm1", unknown, answer), Ardel::Fault::SystemError::Exception);
    }
    // This has no effect, because the interface doesn't carry external traffic.
    provider->DeselectPexaKelmnic("kelm1", "pexaExternal", answer);
    EXPECT_EQ(World::Get().Read()->nics, nics);
}

TEST_F(ClusterTest, RejectsAMalformedAddressBeforeChangingAnyInterface) {
    EXPECT_EQ(Select("kelm1", "pexa"), 1);
    const Host before = *World::Get().Read();
    NicConfigs configs;
    // The valid address comes first. A provider that checked and added one interface after the
    // other would already have added kelm2 when it found the malformed address of kelm3.
    for (const char* address : {"224.2.3.4", "224.2.3"}) {
        Pexasvc::PexaNicConfig config;
        config.kelmnicName = "kelm" + std::to_string(configs.size() + 2);
        config.upstreamIpV4Address = config.downstreamIpV4Address = address;
        config.pexaTraffic = true;
        configs.push_back(std::make_shared<Pexasvc::PexaNicConfig>(config));
    }
    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateAdvNetworkConfig(configs); }), "SystemError");
    // The comparison covers the whole state of the host, so it finds changes to other things than
    // interfaces, too.
    EXPECT_EQ(*World::Get().Read(), before);
}

TEST_F(ClusterTest, HostAgentGetsTheInterfacesAfterAPartlyFailedChange) {
    NicConfigs configs;
    Kor::Pexa::Host::ConfigInfo::NetworkInfo network;
    for (const char* name : {"kelm1", "kelm2"}) {
        Pexasvc::PexaNicConfig config;
        config.kelmnicName = name;
        config.upstreamIpV4Address = config.downstreamIpV4Address = "224.2.3.4";
        config.pexaTraffic = true;
        configs.push_back(std::make_shared<Pexasvc::PexaNicConfig>(config));
        const Ref<Kor::Pexa::Host::ConfigInfo::NetworkInfo::PortConfig> port(
            new Kor::Pexa::Host::ConfigInfo::NetworkInfo::PortConfig);
        port->device = std::string(name);
        network.GetPort()->push_back(port);
    }
    // Both ways to change the network must announce the interfaces that were added before the
    // failure.
    const std::function<void()> updates[] = {
        [&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateAdvNetworkConfig(configs); },
        [&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateNetwork(network); }};
    for (const auto& update : updates) {
        // Start each round without interfaces, and let the agent know. Otherwise the second round
        // could find kelm1 in the notification that the first round has caused.
        ChangeHost([](Host& state) { state.nics.clear(); });
        Refresh();
        SimulatedClock::Settle();
        // The interface kelm1 has already been added when the kernel refuses kelm2. The caller
        // gets a fault, but the agent must still learn of kelm1.
        CallGate::Fail("PexaInfoNetwork.AddKelmNic", "kelm2", [] { throw PexaCtlException("busy"); });
        EXPECT_EQ(Run(update), "SystemError");
        const Ref<Ardel::Any> announced = agent->State().updates.at("pexasystem.nics");
        EXPECT_NE(announced->ToString().find("kelm1"), std::string::npos);
    }
}

TEST_F(ClusterTest, UpdatesUnicastAgentsToMatchTheList) {
    Join(kCluster);
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kOtherCluster, {.name = "b"});
        // The host uses this cluster as a client. That makes it one of the server clusters whose
        // agents the update below may change.
        SimulatedHost::JoinAsClient(state, kOtherCluster);
    });
    const auto update = [&](const std::vector<UnicastAgents::Record>& agents) {
        return Run([&]() NO_THREAD_SAFETY_ANALYSIS {
            Get<UnicastAgents>().UpdateUnicastAgents(agents, false, UnicastAgents::SERVER_CLUSTERS);
        });
    };
    const UnicastAgents::Record good{.hostUuid = "0b000000-0000-0000-0000-000000000001",
                                     .nodeType = 3,
                                     .address = "10.0.0.2",
                                     .port = 12321,
                                     .clusterUuid = kOtherCluster};
    for (int i = 0; i < 2; ++i) {
        // The list contains the same agent twice, and the loop sends it twice. The number of
        // additions stays at 1 throughout, because an agent that exists already is left alone.
        EXPECT_EQ(update({good, good}), "");
        EXPECT_EQ(CountCalls("PexaInfoNetwork.AddUnicastAgent"), 1);
        EXPECT_EQ(World::Get().Read()->agents.size(), 1U);
    }
    UnicastAgents::Record inCapitals = good;
    inCapitals.clusterUuid = "0C000000-0000-0000-0000-000000000002";
    for (const UnicastAgents::Record& agent : {inCapitals, good}) {
        EXPECT_EQ(update({agent}), "");
        ASSERT_EQ(World::Get().Read()->agents.size(), 1U);
        // A different spelling of the cluster's uuid replaces the stored agent and doesn't add a
        // second one. The kernel's list has the spelling of the last request.
        EXPECT_EQ(World::Get().Read()->agents.front().cluster, agent.clusterUuid);
    }
    const struct {
        bool hasNicTypes;
        const char* requested;
        const char* stored;
    } nicTypes[] = {
        {true, "pexa", ""},  // the agent was added without a type, which means the same
        {true, "pexaExternal", "pexaExternal"},
        {false, "", "pexaExternal"},  // requests contain no type while the kernel's feature switch is off
    };
    for (const auto& c : nicTypes) {
        ChangeHost([&](Host& state) { state.switches["IsPexaDedicatedNicVornelEnabled"] = c.hasNicTypes; });
        UnicastAgents::Record agent = good;
        agent.nicType = c.requested;
        EXPECT_EQ(update({agent}), "");
        ASSERT_EQ(World::Get().Read()->agents.size(), 1U);
        // In the last case the agent keeps its type. The missing type says nothing as long as the
        // switch is off, so it isn't taken as a change.
        EXPECT_EQ(World::Get().Read()->agents.front().nicType, c.stored);
    }
    UnicastAgents::Record malformed = good;
    malformed.address = "10.0.0";
    UnicastAgents::Record withInvalidPort = good;
    // One more than the highest valid port, 65535.
    withInvalidPort.port = 65536;
    UnicastAgents::Record own = good;
    // The update is meant for server clusters, so an agent of the host's own cluster is an error,
    // in either spelling.
    own.clusterUuid = kCluster;
    UnicastAgents::Record ownInCapitals = good;
    ownInCapitals.clusterUuid = "0C000000-0000-0000-0000-000000000001";
    UnicastAgents::Record ofUnknownCluster = malformed;
    ofUnknownCluster.clusterUuid = "0c000000-0000-0000-0000-000000000009";
    UnicastAgents::Record next = good;
    next.address = "10.0.0.3";
    for (const UnicastAgents::Record& bad : {malformed, withInvalidPort, own, ownInCapitals}) {
        EXPECT_EQ(update({next, bad}), "SystemError");
        EXPECT_EQ(World::Get().Read()->agents.front().address, "10.0.0.2");
    }
    // This agent is ignored in spite of its malformed address, because the host doesn't use that cluster.
    EXPECT_EQ(update({ofUnknownCluster}), "");
    // The ignored record leaves an empty list, so the agent that was stored before is removed.
    EXPECT_TRUE(World::Get().Read()->agents.empty());

    ChangeHost([](Host& state) {
        state.agents = {
            {.node = "b", .type = 3, .address = "10.0.0.2", .cluster = "00000000-0000-0000-0000-000000000000"}};
    });
    EXPECT_EQ(update({}), "");
    EXPECT_TRUE(World::Get().Read()->agents.empty()) << "a zero uuid means the host's first cluster";
}

TEST_F(ClusterTest, DoesntCallTheDirectoryOutsideAnyCluster) {
    // The calls that were made while the provider started don't count.
    CallGate::Reset();
    const UnicastAgents::Record agent{
        .hostUuid = "b", .nodeType = 3, .address = "10.0.0.2", .port = 12321, .clusterUuid = kOtherCluster};
    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS {
                  Get<UnicastAgents>().UpdateUnicastAgents({agent}, false, UnicastAgents::SERVER_CLUSTERS);
              }),
              "");
    // The request has no object to work on without a cluster. It must end quietly and not cause
    // retries in the following minute.
    provider->TriggerMetadataObjectReconfigure(false);
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(CountCalls("PexaInfoNetwork.AddUnicastAgent"), 0);
    EXPECT_EQ(CountCalls("QUILM_"), 0);
}

TEST_F(ClusterTest, PassesDatastoreCapabilitiesOfOtherClustersToTheKernel) {
    Join(kCluster);
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kOtherCluster, {.name = "b"});
        SimulatedHost::JoinAsClient(state, kOtherCluster);
    });
    SimulatedClock::Settle();
    // Reading the new value and passing it to the kernel each fail once. The provider has to
    // repeat both steps, since no further event will remind it.
    CallGate::Fail("PexaUtil.GetDsCapFromQUILM", "", KELM_FAILURE);
    CallGate::Fail("PexaInfoDatastore.SetDatastoreCapabilityForCluster", "", [] { throw PexaCtlException("busy"); });
    WriteCapability(kOtherCluster, 7);
    SimulatedClock::Advance(120 * kSecond);
    // The value reaches the kernel under the uuid of the other cluster, not under that of the
    // host's own one.
    EXPECT_EQ(World::Get().Read()->capabilities.at(kOtherCluster), 7U);
}

TEST_F(ClusterTest, TreatsTheServerClusterOfAClientAsAnotherCluster) {
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kOtherCluster, {.name = "b"});
        // The host is a client here and has no cluster of its own. So the provider must not treat
        // the one cluster that it sees as its own.
        SimulatedHost::JoinAsClient(state, kOtherCluster);
    });
    Refresh();
    SimulatedClock::Settle();
    WriteCapability(kOtherCluster, 7);
    // The comparison covers the whole map. An additional entry for a cluster of the host's own
    // would be an error.
    EXPECT_EQ(World::Get().Read()->capabilities, (std::map<std::string, std::uint64_t>{{kOtherCluster, 7}}));

    Ref<Kor::Pexa::Host::ConfigInfo> config;
    provider->GetConfig(config, true, true);
    const auto& datastores = *dynamic_cast<ConfigInfoEx&>(*config).datastoreInfo->datastores;
    ASSERT_EQ(datastores.size(), 1U);
    const auto* remote = dynamic_cast<const Kor::Pexa::RemoteDatastoreConfig*>(datastores.front());
    // The datastore has to be described as a remote one, which names the cluster that provides it.
    ASSERT_NE(remote, nullptr);
    EXPECT_EQ(remote->clusterUuid, kOtherCluster);

    Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
    // The conversion works on the host's own cluster, so it must be refused on a client.
    EXPECT_THROW(provider->ConvertObjectsForEncryption(0, Pexasvc::NewTask().Get()),
                 Ardel::Fault::SystemError::Exception);
}

TEST_F(ClusterTest, CallsTheDisableWaiterOnceWhenTheHostLeavesClientMode) {
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kOtherCluster, {.name = "b"}); });
    const auto setMode = [&](const char* mode) {
        const Ref<ConfigInfoEx> config(new ConfigInfoEx);
        config->mode = std::string(mode);
        config->clusterInfo = new Kor::Pexa::Host::ConfigInfo::ClusterInfo;
        config->clusterInfo->uuid = kOtherCluster;
        return Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<ClientMode>().UpdateComputeClientMode(*config, {}); });
    };
    int runs = 0;
    const auto wait = [&] {
        return Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<ClientMode>().SetDisableWaiter([&] { ++runs; }); });
    };

    EXPECT_EQ(setMode("Mode_Compute"), "");
    EXPECT_EQ(World::Get().Read()->mode, "Mode_Compute");
    EXPECT_EQ(wait(), "");
    // One waiter is already registered, and a second one isn't accepted in its place.
    EXPECT_EQ(wait(), "InvalidState");
    EXPECT_EQ(setMode("Mode_None"), "");
    EXPECT_EQ(World::Get().Read()->mode, "Mode_None");
    SimulatedClock::Advance(300 * kSecond);
    // The change to Mode_None triggers the waiter. The 300 s show that it isn't called a second
    // time by a timeout.
    EXPECT_EQ(runs, 1);

    // The host has already left client mode, so no change of the mode can trigger this waiter. It
    // runs after 180 s instead: not yet after 179 s, but one second later.
    EXPECT_EQ(wait(), "");
    SimulatedClock::Advance(179 * kSecond);
    EXPECT_EQ(runs, 1);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(runs, 2);
}

/// Runs an operation several times, and each time a different one of its platform calls fails. The operation itself may
/// fail, too. But two minutes later, the directory, the host agent and the daemon's services must match the host's
/// actual membership.
class ClusterFailures : public ClusterTest {
protected:
    using Operation = std::function<void()>;

    /// Returns two lists of the cluster's members: the one that the host agent should know, and the one that it knows.
    std::pair<std::string, std::string> CompareAgent() const {
        const Host state = *World::Get().Read();
        const SimulatedHost::Cluster* cluster = SimulatedHost::GetOwnCluster(state);
        std::string known;
        const Ref<Ardel::Any> info = agent->State().updates.at("runtime.pexaRuntimeInfo");
        if (const auto& members = dynamic_cast<Kor::Pexa::Host::PexaRuntimeInfo&>(*info).membershipList) {
            for (const auto* member : *members) known += member->nodeUuid + " ";
        }
        // The tests of this class have no neighbors, so the expected list contains this host
        // alone, or nothing if it is in no cluster. A missing list in the agent's data counts as
        // empty.
        return {cluster == nullptr ? "" : state.nodeUuid + " ", known};
    }
    // Runs `operation` once without failures to learn which calls it makes. Then it repeats the
    // operation for these calls, each time with a different one failing. `prepare` brings the host
    // to the state in which the operation starts.
    void FailEachCall(const Operation& prepare, const Operation& operation) {
        const Host fresh = *World::Get().Read();
        const auto run = [&](const Operation& beforehand) {
            CallGate::Reset();
            // Each run starts from the same host, so a failure in one run can't affect the next.
            // The provider isn't created anew, and needs the refresh to notice the change.
            ChangeHost([&](Host& state) { state = fresh; });
            Refresh();
            prepare();
            // Delayed work of the preparation must be over, or its calls would be mixed with those
            // of the operation.
            SimulatedClock::Advance(200 * kSecond);
            CallGate::Reset();
            // The failure is set up after the last reset, which would remove it, and directly
            // before the operation, so that it can't hit the preparation.
            beforehand();
            try {
                operation();
            } catch (const std::exception&) {
                // The operation may fail. Check() tests the resulting state.
            }
            SimulatedClock::Settle();
        };
        std::string before;
        run([&] {
            before = Describe();
            CallGate::Reset();  // forget the calls that Describe() has made
        });
        // The calls are copied before Describe() and Check() add their own to the record.
        const std::vector<std::string> calls = CallGate::Calls();
        // An operation without any effect would make the runs below meaningless.
        EXPECT_NE(Describe(), before);
        Check();
        // Checks each run two minutes after the failure, and not at once, because the provider is
        // allowed to need its retries.
        Pexasvc::FailEachOf(calls, [&](const Operation& inject) {
            run(inject);
            SimulatedClock::Advance(120 * kSecond);
            Check();
        });
    }
    void Check() const {
        const Host state = *World::Get().Read();
        // Capacity disks: the first group has two, and the second has one.
        const std::size_t disks = state.groups.size() + 1;
        // The expected text follows from the host's actual state and not from the operation. If
        // adding a group fails completely, 800 GB are correct, and if it succeeds, 1200 GB are.
        EXPECT_EQ(Describe(), SimulatedHost::GetOwnCluster(state) == nullptr
                                  ? "disabled -"
                                  : "master " + std::to_string(400 * disks) + "/0");
        const auto [expected, known] = CompareAgent();
        EXPECT_EQ(known, expected);
        // The services must run exactly while the host is a member. A leftover service after
        // leaving is as wrong as a missing one after joining.
        EXPECT_EQ(state.servicesRunning, !expected.empty());
    }
};

TEST_F(ClusterFailures, RecoversFromEachFailureWhileJoining) {
    FailEachCall([] {}, [&] { Join(kCluster); });
}

TEST_F(ClusterFailures, RecoversFromEachFailureWhileLeaving) {
    // A fault is just as acceptable as success here. If the host is still a member afterwards, its
    // services must be running again and its capacity must be published.
    FailEachCall([&] { Join(kCluster); }, [&] { Leave(); });
}

TEST_F(ClusterFailures, RecoversFromEachFailureWhileAddingADiskGroup) {
    FailEachCall([&] { Join(kCluster); },
                 [&] {
                     Ref<Ardel::Any> result;
                     // This request goes to the provider without the lock, unlike joining and
                     // leaving, which take it in their helpers.
                     provider->InitializeDisks(Pexasvc::Mappings({Pexasvc::Mapping("s2", {"h3"})}).Get(), {}, nullptr,
                                               result);
                 });
}

}  // namespace
}  // namespace Hostsvc
