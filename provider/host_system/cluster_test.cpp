// A host's way into clusters and out again, with everything that the provider does around it.
#include <algorithm>
#include <set>

#include "platform/directory/expression.h"
#include "platform/directory/payload_codec.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/entries.h"
#include "provider/testing/provider_host.h"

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
constexpr std::uint64_t kGb = 1'000'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kOther = "0c000000-0000-0000-0000-000000000002";

/// A host with the disk group s1: h1 h2, whose storage kernel asks for the daemon's services as scripts would see it.
class ClusterTest : public ProviderHost {
protected:
    ClusterTest() {
        SetHost({"s1", "h1", "h2", "s2", "h3"}, {{"s1", {"h1", "h2"}}});
        Start([this](HostCtl::Pexa::ServiceControlAction action) {
            services += action == HostCtl::Pexa::ServiceControlAction::Start ? "start " : "stop ";
            Refresh();
        });
    }

    void Join(const std::string& cluster, int32_t nodeType = 0) const {
        {
            const ProviderGuard guard(provider);
            Get<Membership>().JoinCluster(cluster, false, nodeType, "", 1);
        }
        SimulatedClock::Settle();
    }
    /// The fault that the operation ends with, under the provider lock.
    std::string Run(const std::function<void()>& operation) const {
        std::string fault;
        try {
            const ProviderGuard guard(provider);
            operation();
        } catch (const Ardel::MethodFault::Exception& e) {
            fault = Pexasvc::Describe(e.GetFault());
        }
        SimulatedClock::Settle();
        return fault;
    }
    std::string Leave(const std::string& cluster = "") const {
        return Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Membership>().LeaveCluster(cluster); });
    }

    /// "master 800/0": this host's part in its first cluster, and the datastore's capacity in GB.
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
            KelmCtl::Pexa::PexaUtil::GetCapacityFromQUILM({}, total, used, unused, unused, unused);
            text += " " + std::to_string(total / kGb) + "/" + std::to_string(used / kGb);
        } catch (const PexaCtlException&) {
            text += " -";
        }
        return text;
    }
    /// How many of one were accepted.
    int Select(const std::string& nic, const std::string& trafficType) const {
        Ref<PexaSystemProvider::Nics> nics;
        try {
            provider->SelectPexaKelmnic(nic, trafficType, nics);
            return 1;
        } catch (const Ardel::Fault::SystemError::Exception&) {
            return 0;
        }
    }
    /// As scripts do, without the provider.
    static void JoinByScript(const std::string& cluster) {
        KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()->JoinCluster(SimulatedHost::ToUuid(cluster), false, 0, "", 1,
                                                                   true, false, false);
    }
    static void LeaveByScript() { KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()->LeaveCluster(false); }

    /// An entry of a neighbor, or of this host without a name, in kCluster.
    static QUILMEntryHeader MakeHeader(std::uint8_t type, const std::string& node = "") {
        const Host state = *World::Get().Read();
        QUILMEntryHeader header{};
        PexaUuidFromText(node.empty() ? state.nodeUuid : SimulatedHost::MakeUuid("node " + node), header.uuid);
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

    static std::ptrdiff_t CountCalls(const std::string& start) {
        return std::ranges::count_if(CallGate::Calls(),
                                     [&](const std::string& call) { return call.starts_with(start); });
    }

    std::string services;
};

TEST_F(ClusterTest, LeavingTheLastClusterTellsTheHostAgentAndStopsTheServices) {
    Join(kCluster);
    EXPECT_EQ(Describe(), "master 800/0");
    EXPECT_EQ(services, "start ");
    const std::string datastore = SimulatedHost::ListDatastores(*World::Get().Read()).front().containerId;

    CallGate::Fail("PexaInfo.LeaveCluster", "", [] { throw PexaCtlException("busy"); });
    CallGate::Delay("HostAgent.NotifyUnmount", "PreUnmount", kSecond);
    EXPECT_EQ(Leave(), "SystemError");
    SimulatedClock::Advance(2 * kSecond);
    const std::vector<std::string> notices = agent->State().unmounts;
    ASSERT_EQ(notices.size(), 2U);
    EXPECT_TRUE(notices[0].starts_with("PreUnmount ") && notices[1].starts_with("FailedUnmount "));
    EXPECT_EQ(std::ranges::count(notices[0], ' '), 1) << "there are other datastores in " << notices[0];
    EXPECT_NE(notices[0].find(datastore), std::string::npos) << notices[0];
    EXPECT_EQ(services, "start stop start ");
    EXPECT_EQ(Describe(), "master 800/0");

    EXPECT_EQ(Leave(), "");
    SimulatedClock::Advance(2 * kSecond);
    EXPECT_EQ(agent->State().unmounts.size(), 3U);
    EXPECT_EQ(services, "start stop start stop ");
    EXPECT_EQ(Describe(), "disabled -");
    EXPECT_EQ(Leave(), "") << "there is nothing to leave";
}

TEST_F(ClusterTest, TheServicesRunWhileTheHostIsAMember) {
    const auto areRunning = [] { return World::Get().Read()->servicesRunning; };
    Join(kCluster);
    CallGate::Fail("PexaInfo.LeaveCluster", "", [] { throw std::runtime_error("busy"); });
    CallGate::Fail("PexaInfo.ControlServices", "", [] { throw PexaCtlException("busy"); }, 1);
    EXPECT_EQ(Leave(), "SystemError");
    EXPECT_FALSE(areRunning());
    SimulatedClock::Advance(30 * kSecond);
    EXPECT_TRUE(areRunning()) << "the kernel refused to start them once";

    CallGate::Fail("PexaInfo.ControlServices", "", [] { LeaveByScript(); });
    EXPECT_EQ(Leave(), "") << "a script was faster";
    EXPECT_FALSE(areRunning());
    JoinByScript(kCluster);
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 800/0");
}

TEST_F(ProviderHost, ADaemonStartsTheServicesThatTheLastOneStoppedToLeave) {
    ChangeHost([](Host& state) {
        SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
        state.servicesRunning = false;
    });
    CallGate::Fail("PexaInfo.ControlServices", "", [] { throw std::runtime_error("busy"); });
    Start();
    SimulatedClock::Advance(30 * kSecond);
    EXPECT_TRUE(World::Get().Read()->servicesRunning);
}

TEST_F(ClusterTest, AHostThatLeavesAndJoinsAtOnceIsFollowed) {
    Join(kCluster);
    LeaveByScript();
    {
        const ProviderGuard guard(provider);
        Get<Membership>().JoinCluster(kOther, false, 0, "", 1);
    }
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 800/0");
}

TEST_F(ClusterTest, AClusterIsKnownByItsUuidInCapitals) {
    Join(kCluster);
    const std::string inCapitals = "0C000000-0000-0000-0000-000000000001";
    provider->UpdateConfigGeneration("sald", 7, 0, inCapitals);
    Ref<Kor::Cluster::PexaConfigGeneration> generation;
    provider->GetConfigGeneration(generation, kCluster);
    EXPECT_EQ(generation->genNum, 7);
    Ref<Kor::Pexa::Host::ClusterStatus> status;
    const ProviderGuard guard(provider);
    provider->QueryHostStatus(status, inCapitals);
    ASSERT_TRUE(status);
    EXPECT_EQ(status->clusterUuid.GetValue(), kCluster);
}

TEST_F(ClusterTest, ASmallChangeIsPublishedAfterTheTimeout) {
    Join(kCluster);
    SimulatedClock::Advance(100 * kSecond);
    const auto use = [](std::uint64_t bytes) {
        CallGate::Reset();
        ChangeHost([&](Host& state) { state.disks[1].used = bytes; });
        SimulatedClock::Settle();
        return std::ranges::count(CallGate::Calls(), "PexaUtil.UpdateHostCapacity");
    };
    EXPECT_EQ(use(100 * kGb), 1);
    EXPECT_EQ(use(100 * kGb + 1000), 0);
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(use(100 * kGb + 2000), 1);
}

TEST_F(ClusterTest, WhoLeadsAgainPublishesAgain) {
    Join(kCluster);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    SimulatedClock::Advance(100 * kSecond);
    for (const bool isDeleted : {true, false}) {
        SCOPED_TRACE(isDeleted);
        // The neighbor's entry comes, and goes or stays behind; its capability stays.
        QUILMEntryHeader leader = MakeHeader(QUILM_TYPE_QUILM_MASTER, "b");
        Write(leader, QuilmHostCapacity{});
        QUILMEntryHeader capability = leader;
        capability.uuid = capability.owner = SimulatedHost::ToUuid(kCluster);
        capability.typeByte = QUILM_TYPE_DATASTORE_CAPABILITY;
        Write(capability, QuilmDatastoreCapability{77});
        ChangeHost([&](Host& state) {
            if (isDeleted) SimulatedHost::DeleteEntry(state, capability.uuid, leader);
            state.disks[1].used = isDeleted ? 100 * kGb : 300 * kGb;
        });
        CallGate::Reset();
        SimulatedClock::Advance(130 * kSecond);
        EXPECT_EQ(Describe(), isDeleted ? "master 800/100" : "master 800/300");
        EXPECT_EQ(CountCalls("PexaUtil.PublishQuilmDsCapEntry"), 1);
    }
}

TEST_F(ClusterTest, WhoNoLongerLeadsPublishesNoCapability) {
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kCluster, {.name = "b"});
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
    EXPECT_EQ(CountCalls("PexaUtil.PublishQuilmDsCapEntry"), 0);
}

TEST_F(ClusterTest, NewDisksWaitForTheirNumbersTogether) {
    Join(kCluster);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    SimulatedClock::Advance(200 * kSecond);
    CallGate::Reset();
    QUILMEntryHeader disk = MakeHeader(QUILM_TYPE_DISK, "b");
    constexpr int kDisks = 500;
    Quilm::Directory& directory = Quilm::Directory::Get();
    for (int i = 1; i <= kDisks; ++i) {
        disk.uuid.words[1] = static_cast<std::uint64_t>(i);
        directory.WriteEntry(SimulatedHost::ToUuid(kCluster), disk, MakePayload(QuilmDiskEntry{}));
    }
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_EQ(CountCalls("HostAgent.RefreshPexaDatastore"), 0);
    disk.typeByte = QUILM_TYPE_DISK_STATUS;
    directory.WriteEntry(SimulatedHost::ToUuid(kCluster), disk, MakePayload(QuilmDiskStatus{}));
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(CountCalls("HostAgent.RefreshPexaDatastore"), 1) << "the others hold it up";
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(CountCalls("HostAgent.RefreshPexaDatastore"), 2) << "those that never get theirs";
}

TEST_F(ClusterTest, LeavingOneOfTwoClustersChangesNothingElse) {
    Join(kCluster, SimulatedHost::WITNESS);
    Join(kOther, SimulatedHost::WITNESS);
    EXPECT_EQ(Leave(kOther), "");
    EXPECT_TRUE(agent->State().unmounts.empty());
    EXPECT_EQ(services, "start ");
    EXPECT_EQ(SimulatedHost::ListClusters(*World::Get().Read()).size(), 1U);
}

TEST_F(ClusterTest, AWriteForTheClusterThatWasLeftHoldsNothingBack) {
    Join(kCluster);
    CallGate::Hold("PexaUtil.UpdateHostCapacity");
    ChangeHost([](Host& state) { state.disks[1].used = 100 * kGb; });
    SimulatedClock::Settle();
    EXPECT_EQ(Leave(), "");
    Join(kOther);
    CallGate::Release("PexaUtil.UpdateHostCapacity");
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 800/100");
}

TEST_F(ClusterTest, TheDirectoryIsFollowedAgainAfterItWasAway) {
    Join(kCluster);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    for (const bool isReady : {false, true}) {
        Quilm::Directory::Get().SetClusterReady(cluster, isReady);
        SimulatedClock::Advance(60 * kSecond);
    }
    ChangeHost([](Host& state) { state.disks[1].used = 100 * kGb; });
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 800/100");
}

TEST_F(ClusterTest, AWrongCapacityIsPutRightWhateverOtherClustersPublish) {
    Join(kCluster);
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kOther, {.name = "b", .disks = 2, .gb = 1});
        SimulatedHost::JoinAsClient(state, kOther);
    });
    SimulatedClock::Advance(120 * kSecond);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    ChangeHost([](Host& state) {
        QUILMEntryHeader header{};
        PexaUuidFromText(kOther, header.uuid);
        header.owner = header.uuid;
        header.typeByte = QUILM_TYPE_PEXA_CLUSTER_CAPACITY;
        SimulatedHost::WriteEntry(state, header.uuid, header, MakePayload(QuilmClusterCapacity{}), false);
    });
    SimulatedClock::Advance(30 * kSecond);
    KelmCtl::Pexa::PexaUtil::UpdateClusterCapacity(cluster, {});
    SimulatedClock::Settle();
    EXPECT_EQ(Describe(), "master 0/0");
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(Describe(), "master 800/0");
}

TEST_F(ClusterTest, CapacityIsRightAfterEventsAmongThoseOfOtherHostsWereLost) {
    Join(kCluster);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    ChangeHost([](Host& state) { SimulatedHost::FormatGroup(state, "s2", {"h3"}); });
    QUILMEntryHeader others{};
    others.uuid = others.owner = cluster;
    others.typeByte = QUILM_TYPE_DISK;
    for (std::size_t i = 0; i < Quilm::Subscriptions::kMaxWaiting; ++i) {
        Quilm::Directory::Get().WriteEntry(cluster, others, MakePayload(QuilmDiskEntry{}));
    }
    SimulatedClock::Advance(60 * kSecond);
    EXPECT_EQ(Describe(), "master 1200/0");
}

TEST_F(ClusterTest, AHostWhoseNewCapacityCantBeReadCountsWithItsLastOne) {
    Join(kCluster);
    const auto publish = [](const std::vector<std::uint8_t>& payload) {
        ChangeHost([&](Host& state) {
            QUILMEntryHeader header{};
            PEXAUUID cluster{};
            PexaUuidFromText(kCluster, cluster);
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
    EXPECT_EQ(Describe(), "master 1100/0");
    publish({1, 2, 3});
    const auto written = CountCalls("PexaUtil.UpdateClusterCapacity");
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(Describe(), "master 1100/0");
    EXPECT_EQ(CountCalls("PexaUtil.UpdateClusterCapacity"), written) << "nothing has changed";
}

TEST_F(ClusterTest, TheHostAgentKnowsAllMembersAfterEventsWereLost) {
    Join(kCluster);
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    Quilm::Directory::Get().LoseEvents(cluster);
    SimulatedClock::Settle();
    const Ref<Ardel::Any> info = agent->State().updates.at("runtime.pexaRuntimeInfo");
    EXPECT_EQ(dynamic_cast<Kor::Pexa::Host::PexaRuntimeInfo&>(*info).membershipList->size(), 2U);
}

TEST_F(ClusterTest, TheConfigurationHasAllDiskGroupsAfterEventsWereLost) {
    Join(kCluster);
    const auto countGroups = [&] {
        Ref<Kor::Pexa::Host::ConfigInfo> config;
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

TEST_F(ClusterTest, TheHostAgentKnowsTheClusterOfEachDatastoreWhateverFailsOnTheWay) {
    const auto describe = [&] {
        const Ref<Ardel::Any> info = agent->State().updates.at("datastore.info");
        std::set<std::string> memberships;
        auto& datastores = dynamic_cast<Ardel::DataArray<Ardel::KeyAnyValue>&>(*info);
        for (const auto* datastore : datastores) {
            const auto& facts = dynamic_cast<Ardel::DataArray<Ardel::DynamicProperty>&>(*datastore->value);
            memberships.insert(facts.back()->value->ToString());
        }
        return std::to_string(datastores.size()) + " of " +
               (memberships.size() == 1 ? *memberships.begin() : "several");
    };
    Join(kCluster);
    const std::string first = describe();
    EXPECT_EQ(first.find("00000000-0000"), std::string::npos);

    // The notice of this change is delayed. Those of the next ones are urgent and don't wait for it.
    const PEXAUUID cluster = SimulatedHost::ToUuid(kCluster);
    Quilm::Directory::Get().WriteEntry(cluster, Quilm::Test::Header(QUILM_TYPE_ACCESS_GENERATION, cluster, cluster),
                                       {});
    SimulatedClock::Settle();
    CallGate::Fail("QUILM_FindFullEntryByQueryForCluster", "SUB_CLUSTER_MEMBERSHIP", KELM_FAILURE);
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b"}); });
    SimulatedClock::Advance(5 * kSecond);
    const std::string second = describe();
    EXPECT_EQ(second.find("00000000-0000"), std::string::npos) << "a failed answer was kept";
    EXPECT_NE(second, first);

    QUILMEntryHeader membership = Quilm::Test::Header(QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP,
                                                      SimulatedHost::ToUuid(kCluster), SimulatedHost::ToUuid(kCluster));
    membership.flags = 0;
    Quilm::Directory::Get().WriteEntry(
        SimulatedHost::ToUuid(kCluster), membership,
        ExpressionWriter().List(3).Uuid(SimulatedHost::ToUuid(kOther)).Integer(1).List(0).Bytes());
    SimulatedClock::Settle();
    EXPECT_EQ(describe(), "1 of " + kOther) << "whoever wrote it may have gone";

    // Another datastore is mounted while the agent is being told of the first, which fails.
    CallGate::Fail("HostAgent.UpdatePexaProperty", "datastore.info", [] {
        Welmo::Clock::Sleep(kSecond);
        throw Welmo::ConnectionException("gone");
    });
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "c"}); });
    SimulatedClock::Settle();
    ChangeHost([](Host& state) { SimulatedHost::AddDatastore(state, {.uuid = kOther, .name = "other"}); });
    SimulatedClock::Advance(40 * kSecond);
    EXPECT_TRUE(describe().starts_with("2 of ")) << describe();
}

TEST_F(ClusterTest, EntriesOfADepartedHostStayWhileAUnicastAgentNamesIt) {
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
        state.agents.push_back(
            {.node = neighbor, .type = 3, .address = "10.0.0.2", .port = 12321, .cluster = kCluster});
    });
    ChangeHost([](Host& state) { SimulatedHost::RemoveNode(state, "b"); });
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(countDisks(), 6);
    ChangeHost([](Host& state) { state.agents.clear(); });
    provider->StartCleanupStaleQuilmEntries();
    SimulatedClock::Advance(120 * kSecond);
    EXPECT_EQ(countDisks(), 3);
}

TEST_F(ClusterTest, WhatADepartedHostLeftIsDeletedWhateverFailsOnTheWay) {
    Join(kCluster);
    ChangeHost([](Host& state) { state.switches["IsStaleEntryCleanupEnabled"] = true; });
    const auto count = [] {
        return std::ranges::count_if(SimulatedHost::ListEntries(*World::Get().Read()), [](const auto& listed) {
            return listed.entry.header.owner == MakeHeader(0, "b").owner;
        });
    };
    const auto depart = [] {
        ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 2, .gb = 1}); });
        SimulatedClock::Advance(120 * kSecond);  // the pass that its coming asked for would make up for a failure
        ChangeHost([](Host& state) { SimulatedHost::RemoveNode(state, "b"); });
        SimulatedClock::Settle();
        CallGate::Reset();
    };
    depart();
    EXPECT_GT(count(), 3);
    SimulatedClock::Advance(120 * kSecond);
    EXPECT_EQ(count(), 0);
    const std::vector<std::string> calls = CallGate::Calls();

    Pexasvc::FailEachOf(calls, [&](const std::function<void()>& inject) {
        depart();
        inject();
        SimulatedClock::Advance(240 * kSecond);
        EXPECT_EQ(count(), 0);
    });

    depart();
    Write(MakeHeader(QUILM_TYPE_NODE_FAULT_DOMAIN, "b"), QuilmHostCapacity{});
    const auto left = count();
    SimulatedClock::Advance(240 * kSecond);
    EXPECT_GT(count(), 1) << "of " << left << ", whose owner is back";
}

TEST_F(ClusterTest, OneInterfaceServesExternalClients) {
    ChangeHost([](Host& state) { state.switches["IsPexaDedicatedNicVornelEnabled"] = true; });
    EXPECT_EQ(Select("kelm1", "pexa"), 1);
    EXPECT_EQ(Select("kelm1", "pexaExternal"), 0);
    int selected[2];
    {
        // Both have looked at the interfaces before the first is changed, unless one waits for the other.
        CallGate::Delay("PexaInfoNetwork.AddKelmNic", "", kSecond);
        const Welmo::System::Thread one("one", [&] { selected[0] = Select("kelm2", "pexaExternal"); });
        const Welmo::System::Thread other("other", [&] { selected[1] = Select("kelm3", "pexaExternal"); });
    }
    EXPECT_EQ(selected[0] + selected[1], 1);
    const std::string external = selected[0] != 0 ? "kelm2" : "kelm3";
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
    EXPECT_EQ(World::Get().Read()->nics, nics);  // also the one that isn't named

    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateAdvNetworkConfig({}); }), "");
    EXPECT_TRUE(World::Get().Read()->nics.empty());
}

TEST_F(ClusterTest, AnInterfaceLosesOnlyTheTrafficThatIsNamed) {
    EXPECT_EQ(Select("kelm1", "pexa"), 1);
    const std::vector<SimulatedHost::KelmNic> nics = World::Get().Read()->nics;
    Ref<PexaSystemProvider::Nics> answer;
    for (const char* unknown : {"witnes", "PEXA", ""}) {
        EXPECT_EQ(Select("kelm1", unknown), 0);
        EXPECT_THROW(provider->DeselectPexaKelmnic("kelm1", unknown, answer), Ardel::Fault::SystemError::Exception);
    }
    provider->DeselectPexaKelmnic("kelm1", "pexaExternal", answer);  // which this host doesn't have
    EXPECT_EQ(World::Get().Read()->nics, nics);
}

TEST_F(ClusterTest, AMalformedAddressChangesNoInterface) {
    EXPECT_EQ(Select("kelm1", "pexa"), 1);
    const Host before = *World::Get().Read();
    NicConfigs configs;
    for (const char* address : {"224.2.3.4", "224.2.3"}) {
        Pexasvc::PexaNicConfig config;
        config.kelmnicName = "kelm" + std::to_string(configs.size() + 2);
        config.upstreamIpV4Address = config.downstreamIpV4Address = address;
        config.pexaTraffic = true;
        configs.push_back(std::make_shared<Pexasvc::PexaNicConfig>(config));
    }
    EXPECT_EQ(Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateAdvNetworkConfig(configs); }), "SystemError");
    EXPECT_EQ(*World::Get().Read(), before);
}

TEST_F(ClusterTest, TheHostAgentKnowsTheInterfacesOfAChangeThatFailedHalfway) {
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
    const std::function<void()> updates[] = {
        [&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateAdvNetworkConfig(configs); },
        [&]() NO_THREAD_SAFETY_ANALYSIS { Get<Network>().UpdateNetwork(network); }};
    for (const auto& update : updates) {
        ChangeHost([](Host& state) { state.nics.clear(); });
        Refresh();
        SimulatedClock::Settle();
        CallGate::Fail("PexaInfoNetwork.AddKelmNic", "kelm2", [] { throw PexaCtlException("busy"); });
        EXPECT_EQ(Run(update), "SystemError");
        const Ref<Ardel::Any> announced = agent->State().updates.at("pexasystem.nics");
        EXPECT_NE(announced->ToString().find("kelm1"), std::string::npos);
    }
}

TEST_F(ClusterTest, UnicastAgentsFollowTheList) {
    Join(kCluster);
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kOther, {.name = "b"});
        SimulatedHost::JoinAsClient(state, kOther);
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
                                     .clusterUuid = kOther};
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(update({good, good}), "");
        EXPECT_EQ(CountCalls("PexaInfoNetwork.AddUnicastAgent"), 1);
        EXPECT_EQ(World::Get().Read()->agents.size(), 1U);
    }
    UnicastAgents::Record malformed = good;
    malformed.address = "10.0.0";
    UnicastAgents::Record withoutPort = good;
    withoutPort.port = 65536;
    UnicastAgents::Record own = good;
    own.clusterUuid = kCluster;
    UnicastAgents::Record ownInCapitals = good;
    ownInCapitals.clusterUuid = "0C000000-0000-0000-0000-000000000001";
    UnicastAgents::Record ofNobody = malformed;
    ofNobody.clusterUuid = "0c000000-0000-0000-0000-000000000009";
    UnicastAgents::Record next = good;
    next.address = "10.0.0.3";
    for (const UnicastAgents::Record& bad : {malformed, withoutPort, own, ownInCapitals}) {
        EXPECT_EQ(update({next, bad}), "SystemError");
        EXPECT_EQ(World::Get().Read()->agents.front().address, "10.0.0.2");
    }
    EXPECT_EQ(update({ofNobody}), "");  // it isn't to be added
    EXPECT_TRUE(World::Get().Read()->agents.empty());
}

TEST_F(ClusterTest, TheKernelLearnsWhatAnotherClustersDatastoreCanDo) {
    Join(kCluster);
    ChangeHost([](Host& state) {
        SimulatedHost::AddNode(state, kOther, {.name = "b"});
        SimulatedHost::JoinAsClient(state, kOther);
    });
    SimulatedClock::Settle();
    CallGate::Fail("PexaUtil.GetDsCapFromQUILM", "", KELM_FAILURE);
    CallGate::Fail("PexaInfoDatastore.SetDatastoreCapabilityForCluster", "", [] { throw PexaCtlException("busy"); });
    ChangeHost([](Host& state) {
        QUILMEntryHeader header{};
        PexaUuidFromText(kOther, header.uuid);
        header.owner = header.uuid;
        header.typeByte = QUILM_TYPE_DATASTORE_CAPABILITY;
        SimulatedHost::WriteEntry(state, header.uuid, header, MakePayload(QuilmDatastoreCapability{7}), false);
    });
    SimulatedClock::Advance(120 * kSecond);
    EXPECT_EQ(World::Get().Read()->capabilities.at(kOther), 7U);
}

TEST_F(ClusterTest, ADisableWaiterRunsOnceWhenTheHostIsNoClientAnyMore) {
    ChangeHost([](Host& state) { SimulatedHost::AddNode(state, kOther, {.name = "b"}); });
    const auto setMode = [&](const char* mode) {
        const Ref<ConfigInfoEx> config(new ConfigInfoEx);
        config->mode = std::string(mode);
        config->clusterInfo = new Kor::Pexa::Host::ConfigInfo::ClusterInfo;
        config->clusterInfo->uuid = kOther;
        return Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<ClientMode>().UpdateComputeClientMode(*config, {}); });
    };
    int runs = 0;
    const auto wait = [&] {
        return Run([&]() NO_THREAD_SAFETY_ANALYSIS { Get<ClientMode>().SetDisableWaiter([&] { ++runs; }); });
    };

    EXPECT_EQ(setMode("Mode_Compute"), "");
    EXPECT_EQ(World::Get().Read()->mode, "Mode_Compute");
    EXPECT_EQ(wait(), "");
    EXPECT_EQ(wait(), "InvalidState");
    EXPECT_EQ(setMode("Mode_None"), "");
    EXPECT_EQ(World::Get().Read()->mode, "Mode_None");
    SimulatedClock::Advance(300 * kSecond);
    EXPECT_EQ(runs, 1);

    EXPECT_EQ(wait(), "");
    SimulatedClock::Advance(179 * kSecond);
    EXPECT_EQ(runs, 1);
    SimulatedClock::Advance(kSecond);
    EXPECT_EQ(runs, 2);
}

/// Every platform call that an operation leads to fails once. Whatever it answers, the host is a member or not, and in
/// two minutes everybody knows.
class ClusterFailures : public ClusterTest {
protected:
    using Operation = std::function<void()>;

    /// What the host agent should know of the host, and what it knows.
    std::pair<std::string, std::string> CompareAgent() const {
        const Host state = *World::Get().Read();
        const SimulatedHost::Cluster* cluster = SimulatedHost::GetOwnCluster(state);
        std::string known;
        const Ref<Ardel::Any> info = agent->State().updates.at("runtime.pexaRuntimeInfo");
        if (const auto& members = dynamic_cast<Kor::Pexa::Host::PexaRuntimeInfo&>(*info).membershipList) {
            for (const auto* member : *members) known += member->nodeUuid + " ";
        }
        return {cluster == nullptr ? "" : state.nodeUuid + " ", known};
    }
    void FailEachCall(const Operation& prepare, const Operation& operation) {
        const Host fresh = *World::Get().Read();
        const auto run = [&](const Operation& beforehand) {
            CallGate::Reset();
            ChangeHost([&](Host& state) { state = fresh; });
            Refresh();
            prepare();
            SimulatedClock::Advance(200 * kSecond);
            CallGate::Reset();
            beforehand();
            try {
                operation();
            } catch (const std::exception&) {
                // What counts is what it leaves.
            }
            SimulatedClock::Settle();
        };
        std::string before;
        run([&] {
            before = Describe();
            CallGate::Reset();  // its calls are not the operation's
        });
        const std::vector<std::string> calls = CallGate::Calls();
        EXPECT_NE(Describe(), before);
        Check();
        Pexasvc::FailEachOf(calls, [&](const Operation& inject) {
            run(inject);
            SimulatedClock::Advance(120 * kSecond);
            Check();
        });
    }
    void Check() const {
        const Host state = *World::Get().Read();
        const std::size_t disks = state.groups.size() + 1;  // that hold data
        EXPECT_EQ(Describe(), SimulatedHost::GetOwnCluster(state) == nullptr
                                  ? "disabled -"
                                  : "master " + std::to_string(400 * disks) + "/0");
        const auto [expected, known] = CompareAgent();
        EXPECT_EQ(known, expected);
        EXPECT_EQ(state.servicesRunning, !expected.empty());
    }
};

TEST_F(ClusterFailures, Joining) {
    FailEachCall([] {}, [&] { Join(kCluster); });
}

TEST_F(ClusterFailures, Leaving) {
    FailEachCall([&] { Join(kCluster); }, [&] { Leave(); });
}

TEST_F(ClusterFailures, AddingADiskGroup) {
    FailEachCall([&] { Join(kCluster); },
                 [&] {
                     Ref<Ardel::Any> result;
                     provider->InitializeDisks(Pexasvc::Mappings({Pexasvc::Mapping("s2", {"h3"})}).Get(), {}, nullptr,
                                               result);
                 });
}

}  // namespace
}  // namespace Hostsvc
