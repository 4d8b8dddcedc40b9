// Tests what this host does for the objects of its cluster. Most tests run an operation several times, and each time a
// different one of its platform calls fails.
#include <algorithm>

#include "platform/kernel_control/object_library.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/snapshot_transport.h"
#include "platform/simulated_host/storage_pool.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/directory/entries.h"
#include "provider/monitors/object_states.h"
#include "provider/objects/node_fitness.h"
#include "provider/objects/object_policy.h"
#include "provider/testing/provider_host.h"
#include "provider/vm_metadata/change.h"

namespace Hostsvc {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using Pexasvc::FailEachCall;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

// Advance() takes its time in this unit, so the simulated clock counts microseconds.
constexpr std::int64_t kSecond = 1'000'000;
const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kObject = "0e000000-0000-0000-0000-000000000001";

/// A stretched cluster: this host with the disk group s1: h1 h2 is in site-a, the neighbor hosts b and d are in site-b,
/// and there is a witness host.
class ObjectServices : public ProviderHost {
protected:
    // The state of the host and its cluster is set up before Start(), so the provider already
    // finds a complete cluster when it starts. A test that adds objects or nodes later changes the
    // state under a running provider.
    ObjectServices() {
        Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
        SetHost({"s1", "h1", "h2"}, {{"s1", {"h1", "h2"}}});
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            state.faultDomain = "site-a";
            state.resyncRate = 1;
            state.switches["IsPexaNSUnmapFssEnabled"] = true;
            for (const char* name : {"b", "d"}) {
                SimulatedHost::AddNode(state, kCluster,
                                       {.name = name, .faultDomain = "site-b", .disks = 1, .gb = 1000});
            }
            SimulatedHost::AddNode(state, kCluster, {.name = "w", .type = SimulatedHost::WITNESS});
        });
        Start();
        // Work that is due in the first ten seconds after the start is over before the body of a
        // test begins, so it doesn't mix with the calls that the test lets fail.
        SimulatedClock::Advance(10 * kSecond);
    }
    // `on` lists the places of the copies, separated by spaces: "b h1" means one copy on the
    // neighbor b and one on the local disk h1.
    static void AddObject(const std::string& uuid, const std::string& on, const std::string& name = "") {
        ChangeHost([&](Host& state) { SimulatedHost::AddObject(state, {.uuid = uuid, .name = name}, on); });
    }
    /// Sets how many bytes of kObject still have to be copied to the node or disk `on`.
    static void SetBytesToSync(const std::string& on, std::uint64_t bytes) {
        ChangeHost([&](Host& state) {
            SimulatedHost::GetCopy(state, SimulatedHost::GetObject(state, kObject), on).bytesToSync = bytes;
        });
    }
};

TEST_F(ObjectServices, ResyncSummaryIsCompleteOrThrowsAFault) {
    AddObject(kObject, "b h1");
    AddObject("0e000000-0000-0000-0000-000000000002", "b h2");
    ChangeHost([](Host& state) {
        // Only the last copy of each object gets bytes to copy, so the expected total is 2 *
        // 1'000'000 = 2'000'000 and not a multiple that depends on the number of copies.
        for (SimulatedHost::Object& object : state.objects) object.copies.back().bytesToSync = 1'000'000;
    });
    const Ref<Kor::Cluster::PexaSyncingObjectFilter> filter(new Kor::Cluster::PexaSyncingObjectFilter);
    // The limit is above the two existing objects, so it can't be the reason for a short list.
    filter->numberOfObjects = 10;
    Ref<Kor::Pexa::Host::PexaSyncingObjectQueryResult> result;
    // FailEachCall() takes three steps: one that restores the starting point, the operation
    // itself, and a check that is told whether a call has failed. Clearing the result first
    // matters because a result left from an earlier run would otherwise hide that this run
    // returned nothing.
    FailEachCall([&] { result = nullptr; },
                 [&] {
                     // A SystemError fault is an accepted way to report a failure and leaves
                     // `result` null. Other exceptions aren't caught here.
                     try {
                         result = provider->QuerySyncingPexaObjectsSummary(filter.Get());
                     } catch (const Ardel::Fault::SystemError::Exception&) {
                     }
                 },
                 [&](bool hasFailure) {
                     // A missing result is accepted only if a call has failed. If there is a
                     // result in spite of a failure, it has to be complete like any other, so a
                     // list with just one of the two objects fails the test.
                     if (!result && hasFailure) return;
                     ASSERT_TRUE(result);
                     EXPECT_EQ(result->GetObjects()->size(), 2U);
                     EXPECT_EQ(result->totalObjectsToSync, 2);
                     EXPECT_EQ(result->totalBytesToSync, 2'000'000);
                 });
}

TEST_F(ObjectServices, UpdatesThePoliciesOfMetadataObjectsDespiteFailures) {
    // This differs from both policies expected below, so count() can tell an object that was left
    // alone from an updated one.
    const std::string old = "((\"stripeWidth\" i2))";
    ASSERT_EQ(ObjLib_Init(), 0);
    AddObject(kObject, "b h1", "fcd");
    AddObject("0e000000-0000-0000-0000-000000000002", "b h2", "catalog");
    ChangeHost([](Host& state) { state.defaultPolicy = "((\"hostFailuresToTolerate\" i2))"; });
    // The trigger only starts the update. The six seconds give it time to run, and the checks
    // after run() rely on them.
    const auto run = [&] {
        provider->TriggerMetadataObjectReconfigure(false);
        SimulatedClock::Advance(6 * kSecond);
    };
    // Each call reads a new snapshot, so two calls before and after an Advance() can give
    // different numbers. Policies are compared as whole strings, including their spaces.
    const auto count = [](const std::string& policy) {
        const World::Snapshot state = World::Get().Read();
        return std::ranges::count(state->objects, policy, &SimulatedHost::Object::policy);
    };
    for (const auto& [isStretched, expected] : std::initializer_list<std::pair<bool, const char*>>{
             {true, "((\"hostFailuresToTolerate\" i1) (\"subFailuresToTolerate\" i0))"},
             {false, "((\"hostFailuresToTolerate\" i2))"}}) {
        // The witness is removed only for the second round, and it stays away for the rest of the
        // test. From then on the cluster isn't stretched any more, and the default policy set
        // above is the expected one.
        if (!isStretched) ChangeHost([](Host& state) { SimulatedHost::RemoveNode(state, "w"); });
        FailEachCall(
            [&] {
                ChangeHost([&](Host& state) {
                    for (SimulatedHost::Object& object : state.objects) object.policy = old;
                });
            },
            run,
            [&, expected = expected](bool hasFailure) {
                // After a failure an object may still have its old policy, but not a third one:
                // one updated and one old object give 1 + 1 = 2. Without a failure the old ones
                // don't count, so both objects must be updated.
                EXPECT_EQ(count(expected) + (hasFailure ? count(old) : 0), 2);
                // There is no second trigger here. The provider has to repeat the failed update by
                // itself within these five seconds.
                SimulatedClock::Advance(5 * kSecond);
                EXPECT_EQ(count(expected), 2) << "a failed update must be repeated";
            });
    }

    // While the directory is loading, the cluster seems to have fewer nodes than it really has. The policies must not
    // change then.
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    const auto restore = [&] {
        ChangeHost([&](Host& state) {
            for (SimulatedHost::Object& object : state.objects) object.policy = old;
        });
    };
    restore();
    // The directory becomes unready before run() triggers the update, so the update meets it in
    // this state. The trigger must not get lost either: once the directory is ready again, six
    // seconds without a new trigger have to be enough.
    Quilm::Directory::Get().SetClusterReady(cluster, false);
    run();
    EXPECT_EQ(count(old), 2);
    Quilm::Directory::Get().SetClusterReady(cluster, true);
    SimulatedClock::Advance(6 * kSecond);
    EXPECT_EQ(count(old), 0);

    restore();
    ChangeHost([](Host& state) {
        // Another node takes over the objects of a dead owner only after 20 seconds. run() lets
        // just 6 of them pass, so the first check still falls into the time without a living
        // owner, and the second one comes at 26 seconds.
        state.moveSeconds = 20;
        ChangeNode(state, "b", [](SimulatedHost::Node& node) { node.alive = false; });
    });
    run();
    EXPECT_EQ(count(old), 2) << "the owner has died, and no other node has taken over the objects yet";
    SimulatedClock::Advance(20 * kSecond);
    EXPECT_EQ(count(old), 0);

    restore();
    // Moves both objects to one owner. With kNoOwner they belong to nobody, which is a different
    // case from the dead owner above.
    const auto setOwner = [](const std::string& node) {
        ChangeHost([&](Host& state) {
            for (SimulatedHost::Object& object : state.objects) MoveObject(state, object, node);
        });
    };
    setOwner(SimulatedHost::kNoOwner);
    run();
    EXPECT_EQ(count(old), 2) << "the objects have no owner at the moment";
    // Now this host itself becomes the owner, and the update that was triggered while there was no
    // owner has to be made up for without another trigger.
    setOwner(World::Get().Read()->nodeUuid);
    SimulatedClock::Advance(26 * kSecond);
    EXPECT_EQ(count(old), 0);
}

TEST_F(ObjectServices, PoliciesTakeHostsInMaintenanceModeIntoAccount) {
    ASSERT_EQ(ObjLib_Init(), 0);
    AddObject(kObject, "b h1", "fcd");
    ChangeHost([](Host& state) {
        // Without the witness and with four more neighbors, the cluster is large enough for a
        // policy that tolerates two failures, and small enough that losing two hosts lowers this
        // to one.
        SimulatedHost::RemoveNode(state, "w");
        for (const char* name : {"e", "f", "g", "h"}) SimulatedHost::AddNode(state, kCluster, {.name = name});
    });
    // Writes the maintenance state of a node to the directory, where the provider sees the state
    // of other nodes. The record is zeroed first, so that only the phase is set.
    const auto setPhase = [](const std::string& node, DecommissionPhase phase) {
        QuilmDecomStateEntry record{};
        record.decomState = phase;
        const PEXAUUID uuid = SimulatedHost::ToUuid(node);
        Quilm::Directory::Get().WriteEntry(SimulatedHost::ToUuid(kCluster),
                                           Quilm::Test::Header(QUILM_TYPE_NODE_DECOM_STATE, uuid, uuid),
                                           MakePayload(record));
    };
    /// Updates the policy, and returns how many host failures the object tolerates now.
    const auto run = [&] {
        provider->TriggerMetadataObjectReconfigure(false);
        SimulatedClock::Advance(6 * kSecond);
        const std::string policy = World::Get().Read()->objects.front().policy;
        // Takes the single character after the first " i", so "((\"hostFailuresToTolerate\" i2))"
        // gives "2". This works only as long as the number of host failures is the first integer
        // in the policy and has one digit.
        return policy.substr(policy.find(" i") + 2, 1);
    };
    EXPECT_EQ(run(), "2");
    // `nodes` below refers to data inside this snapshot, so the snapshot must be kept for as long
    // as `nodes` is used.
    const World::Snapshot state = World::Get().Read();
    const std::vector<SimulatedHost::Node>& nodes = SimulatedHost::GetFirstCluster(*state)->nodes;
    const auto setNeighbors = [&](DecommissionPhase phase) {
        // Takes the last two nodes of the list. The index is unsigned, so the subtraction needs a
        // list of at least two nodes.
        for (std::size_t i = nodes.size() - 2; i < nodes.size(); ++i) setPhase(nodes[i].uuid, phase);
    };
    setNeighbors(DECOM_DONE);
    EXPECT_EQ(run(), "1");
    // No run follows here, so the object still has the policy for one failure when this host
    // enters maintenance mode. The "1" expected in the first round below therefore proves that
    // nothing was changed, as an update would give "2".
    setNeighbors(DECOM_NONE);
    const SimulatedHost::Decommission withoutAction = {.state = 1, .mode = 1};
    // While this host is in maintenance mode, it doesn't change any policies.
    for (const bool isIn : {true, false}) {
        // The state of the host itself and its directory entry are changed together, so that the
        // provider doesn't see two sources that contradict each other.
        ChangeHost([&](Host& host) { host.decommission = isIn ? withoutAction : SimulatedHost::Decommission{}; });
        setPhase(state->nodeUuid, isIn ? DECOM_DONE : DECOM_NONE);
        EXPECT_EQ(run(), isIn ? "1" : "2");
    }
}

TEST_F(ObjectServices, SetObjectPolicyReportsWhetherThePolicyWasChanged) {
    const std::string policy = "((\"hostFailuresToTolerate\" i1))";
    ASSERT_EQ(ObjLib_Init(), 0);
    AddObject(kObject, "b h1");
    bool isDone = false;
    std::string reason;
    // With the policy emptied before each run, the final value shows whether this very run has
    // written it.
    FailEachCall([] { ChangeHost([](Host& state) { state.objects.front().policy.clear(); }); },
                 [&] { isDone = SetObjectPolicy(kObject, policy, reason); },
                 [&](bool hasFailure) {
                     EXPECT_TRUE(isDone || hasFailure);
                     // The return value must match the real state in both directions: neither a
                     // change reported as failed nor a failure reported as a change is accepted.
                     EXPECT_EQ(World::Get().Read()->objects.front().policy, isDone ? policy : "");
                 });
}

TEST_F(ObjectServices, EnablesAutoUnmapForTheTopTenNamespacesDespiteFailures) {
    ChangeHost([](Host& state) {
        // The amounts are 100 to 111, so the ten largest are 102 to 111. This is why isRight()
        // compares with 101: n0 and n1 must be off and the other ten on.
        for (int i = 0; i < 12; ++i) {
            state.namespaces.push_back({.datastore = "0c00000000000000-0000000000000001",
                                        .name = "n" + std::to_string(i),
                                        .reclaimable = 100U + static_cast<unsigned>(i),
                                        .figure = 6});
        }
    });
    const auto isRight = [] {
        const World::Snapshot state = World::Get().Read();
        return std::ranges::all_of(state->namespaces, [](const SimulatedHost::Namespace& known) {
            return known.autoUnmap == (known.reclaimable > 101);
        });
    };
    // An earlier daemon may have left automatic unmapping on. The second poll turns it off if the first one can't.
    ChangeHost([](Host& state) { state.namespaces.front().autoUnmap = true; });
    CallGate::Fail("PexaUtil.DisableNamespaceAutoUnmap", "n0", [] { throw PexaCtlException("busy"); });
    // A poll comes every 300 seconds, so this covers the two polls mentioned above.
    SimulatedClock::Advance(600 * kSecond);
    EXPECT_TRUE(isRight());
    const auto change = [] {
        ChangeHost([](Host& state) {
            for (SimulatedHost::Namespace& known : state.namespaces) {
                // Rotates the amounts: 100 becomes 101, and 111 becomes 100. They remain the
                // numbers from 100 to 111, so the limit in isRight() stays valid. Each change
                // brings one namespace into the top ten (101 to 102) and drops another (111 to
                // 100), so each poll has something to turn on and something to turn off.
                known.reclaimable = 100 + (known.reclaimable - 100 + 1) % 12;
            }
        });
    };
    const auto poll = [] { SimulatedClock::Advance(300 * kSecond); };
    FailEachCall(change, poll, [&](bool hasFailure) {
        // One more poll is granted to make up for a failure. Without a failure the first poll has
        // to get everything right.
        if (hasFailure) poll();
        EXPECT_TRUE(isRight());
        change();
        poll();
        EXPECT_TRUE(isRight()) << "later polls must work, too";
    });
}

TEST_F(ObjectServices, PublishesTheNodeFitnessDespiteFailures) {
    AddObject(kObject, "h1 b d");
    ChangeHost([](Host& state) {  // suspended copies aren't resynchronized, so that only the test changes them
        SimulatedHost::Object& object = SimulatedHost::GetObject(state, kObject);
        for (SimulatedHost::Copy& copy : object.copies) copy.status = "suspended";
    });
    const auto fitness = [] {
        QuilmPayload<QuilmNodeFitness> record;
        EXPECT_EQ(ReadEntry(AllEntries(QUILM_TYPE_NODE_FITNESS), record), KELM_OK);
        return record->fitness;
    };
    // With bytes left to copy on both b and d, the copy on this host's disk h1 is the only current
    // one, and the fitness becomes 1. With 0 bytes all three copies are current, and it is 0.
    const auto setStale = [](std::uint64_t bytes) {
        for (const char* node : {"b", "d"}) SetBytesToSync(node, bytes);
    };
    for (const bool areEventsLost : {true, false}) {
        SCOPED_TRACE(areEventsLost);
        FailEachCall(
            [&] {
                setStale(0);
                SimulatedClock::Advance(5 * kSecond);
                // Checking for 0 before each run makes sure that the 1 expected later comes from
                // that run and isn't left from the previous one.
                EXPECT_EQ(fitness(), 0U);
            },
            [&] {
                setStale(1000);
                // An update with KELM_EOVERFLOW tells the monitor that it has missed events. In
                // the second round the monitor has to notice the change from the ordinary events
                // alone.
                if (areEventsLost) Get<NodeFitness>().PostLocalObjectUpdate({nullptr, {}, KELM_EOVERFLOW});
                SimulatedClock::Advance(3 * kSecond);
            },
            [&](bool hasFailure) {
                if (hasFailure) SimulatedClock::Advance(5 * kSecond);
                EXPECT_EQ(fitness(), 1U);
            });
    }

    const PEXAUUID self = SimulatedHost::ToUuid(World::Get().Read()->nodeUuid);
    // Replaces the object's entry with three bytes that can't be read as an object.
    Quilm::Directory::Get().WriteEntry(
        SimulatedHost::ToUuid(kCluster),
        Quilm::Test::Header(QUILM_TYPE_DOBM_OBJECT, SimulatedHost::ToUuid(kObject), self), {1, 2, 3});
    SimulatedClock::Advance(3 * kSecond);
    EXPECT_EQ(fitness(), 1U) << "a damaged object must keep its last result";
    Quilm::Directory::Get().LoseEvents(SimulatedHost::ToUuid(kCluster));
    SimulatedClock::Advance(3 * kSecond);
    ChangeHost([](Host& state) {
        // The copy keeps the outdated copies on b and d, so it counts just like the original.
        // Together with the kept result of the damaged object this gives 1 + 1 = 2, and removing
        // the damaged one leaves 1.
        SimulatedHost::Object other = SimulatedHost::GetObject(state, kObject);
        other.uuid = "0e000000-0000-0000-0000-000000000002";
        state.objects.push_back(other);
    });
    SimulatedClock::Advance(3 * kSecond);
    EXPECT_EQ(fitness(), 2U) << "other objects must still be evaluated";
    ChangeHost([](Host& state) { RemoveObject(state, kObject); });
    SimulatedClock::Advance(3 * kSecond);
    EXPECT_EQ(fitness(), 1U);
}

TEST_F(ObjectServices, PublishesNoNodeFitnessBeforeTheFirstScanHasSucceeded) {
    const auto countUpdates = [] { return std::ranges::count(CallGate::Calls(), "PexaUtil.UpdateNodeFitnessEntry"); };
    CallGate::Reset();
    // The failure stays in force until the Reset() below, so no scan can succeed during the ten
    // seconds. Publishing anything then would announce a fitness that isn't based on the objects.
    CallGate::Fail("QUILM_FindFullEntryByQuery", "DOBM_OBJECT", KELM_TIMEOUT, 0, 1000);
    const Ref<NodeFitness> fitness(
        new NodeFitness(KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo(), Welmo::Service::Logger::sDefaultLogger));
    fitness->PostLocalObjectUpdate({nullptr, SimulatedHost::ToUuid(kCluster), KELM_IS_ENABLED});
    SimulatedClock::Advance(10 * kSecond);
    EXPECT_EQ(countUpdates(), 0);
    // Removes the failure and also forgets the recorded calls, so the count below starts at zero.
    // The scan has to be repeated without a new notification.
    CallGate::Reset();
    SimulatedClock::Advance(3 * kSecond);
    EXPECT_EQ(countUpdates(), 1);
    fitness->Stop();
}

TEST_F(ObjectServices, UpdatesMachineMetadataOrReportsTheFailure) {
    using namespace Pexa::PyQuilmUtil;
    ASSERT_EQ(ObjLib_Init(), 0);
    const std::vector<std::string> objects = {kObject, "0e000000-0000-0000-0000-000000000002"};
    VmMetadataInputs inputs;
    for (const std::string& object : objects) {
        AddObject(object, "h1");
        const Ref<Kor::Vm::MetadataManager::VmMetadataInput> input(new Kor::Vm::MetadataManager::VmMetadataInput);
        input->operation = Kor::Vm::MetadataManager::VMMETADATAOP_UPDATE;
        input->vmMetadata = new Kor::Vm::MetadataManager::VmMetadata;
        input->vmMetadata->vmId = "[pexaDatastore] " + object + "/vm.zelt";
        input->vmMetadata->metadata = std::string("new");
        inputs.push_back(input);
    }
    const auto prepare = [&] {
        ChangeHost([&](Host& state) {
            for (std::size_t i = 0; i < objects.size(); ++i) {
                // The stored text consists of the machine's path, a semicolon and the metadata.
                // Each run starts with "old" for both objects.
                SimulatedHost::GetObject(state, objects[i]).haMetadata = inputs[i]->vmMetadata->vmId + ";old";
            }
        });
    };
    bool isDone = false;
    const auto change = [&](const std::function<void(Ref<VmMetadataResults> & results)>& operation) {
        Ref<VmMetadataResults> results;
        try {
            operation(results);
            // Success needs one result for each object and no error in any of them. A list that is
            // too short counts as a reported failure, too.
            isDone = results->size() == objects.size() &&
                     std::ranges::none_of(*results, [](const auto* one) { return bool(one->error); });
        } catch (const std::exception&) {  // an exception reports the failure, too
            isDone = false;
        }
    };
    // Builds the check for one operation. `expected` is copied because the returned function is
    // used after this call has ended.
    const auto check = [&](const std::string& expected) {
        return [&, expected](bool hasFailure) {
            EXPECT_TRUE(isDone || hasFailure);
            const World::Snapshot state = World::Get().Read();
            for (const SimulatedHost::Object& object : state->objects) {
                // Cleared metadata may have no semicolon. find() then returns npos, adding 1 wraps
                // around to 0, and substr() gives the whole string, which is empty for an empty
                // one and so matches check("").
                const std::string text = object.haMetadata.substr(object.haMetadata.find(';') + 1);
                // If the operation has reported a failure, each object may have the old or the new
                // text, even a different one for each object. Any other text is wrong, and so is
                // an old one after a reported success.
                EXPECT_TRUE(text == expected || (!isDone && text == "old")) << text;
            }
        };
    };
    FailEachCall(
        prepare, [&] { change([&](auto& results) { UpdateMetadata(GetLogger(), 1000, inputs, results); }); },
        check("new"));
    FailEachCall(prepare, [&] { change([](auto& results) { ClearMetadata(GetLogger(), 1000, results); }); }, check(""));
}

TEST_F(ObjectServices, ReportsTheStateOfWatchedObjectsDespiteFailures) {
    PEXAUUID cluster{};
    PEXAUUID object{};
    PexaUuidFromText(kCluster, cluster);
    PexaUuidFromText(kObject, object);
    const auto writeState = [&](std::uint32_t word) {
        PexaConfigurationPolicyState state{};
        state.state = word;
        state.statePresent = 1;
        Quilm::Directory::Get().WriteEntry(
            cluster, Quilm::Test::Header(QUILM_TYPE_CONFIG_STATUS, object, Quilm::Test::kOtherNode),
            MakePayload(state));
    };
    // Reads the newest entry of the last notice that the agent got. The casts to references throw
    // std::bad_cast if the notice has a different type, so a malformed notice can't pass as a
    // state.
    const auto isAccessible = [&] {
        const Ref<Ardel::Any> notice = agent->State().updates["vm.objectMonitor.objStatusChanged"];
        const auto& last = dynamic_cast<const Ardel::DataArray<Ardel::KeyAnyValue>&>(*notice);
        return dynamic_cast<const Ardel::Array<bool>&>(*last.back()->value).front();
    };
    // The state exists before the object is watched, so the monitor can find it from the
    // beginning.
    writeState(7);
    PexaObjectStateMonitor::GetInstance()->WatchObject({}, object);
    FailEachCall(
        [&] {
            writeState(7);
            SimulatedClock::Advance(5 * kSecond);
            // The object must be reported as accessible again before each run. Otherwise the false
            // from the previous run would satisfy the check even if the new change was never
            // reported.
            EXPECT_TRUE(isAccessible());
        },
        [&] {
            writeState(0x20);
            SimulatedClock::Advance(5 * kSecond);
        },
        [&](bool hasFailure) {
            if (hasFailure) SimulatedClock::Advance(5 * kSecond);
            EXPECT_FALSE(isAccessible());
        });
}

TEST_F(ObjectServices, ReplicatedFilesAreNeverIncomplete) {
    const std::string snapshot = "5a000000-0000-0000-0000-000000000001";
    const std::string target = "/bvfs/volumes/replicas";
    Get<PexaService::SnapSvcDltTransport>().Create();
    SimulatedClock::Settle();
    // The snapshot and the target are the same each time, so every sync replaces the files of the
    // one before it.
    const auto sync = [&](const std::string& text) {
        SimulatedHost::StartSync(
            {.snapshot = snapshot,
             .target = target,
             .machines = {{kObject, {{.path = "vm1.zelt", .bytes = text}, {DP_NVRAM, "vm1.nvram", text}}}}});
        SimulatedClock::Advance(kSecond);
    };
    // Counts the syncs of all rounds, because the list of finished ones keeps growing. Each round
    // adds two, one for "old" and one for "newer", so a sync that never reports its end is noticed
    // even when a call has failed.
    std::size_t count = 0;
    FailEachCall(
        [&] {
            sync("old");
            ASSERT_EQ(SimulatedHost::ListFinishedSyncs().size(), ++count);
            ASSERT_EQ(SimulatedHost::ListFinishedSyncs().back().status, 0U);
        },
        [&] { sync("newer"); },
        [&](bool hasFailure) {
            const std::vector<SimulatedHost::FinishedSync> ended = SimulatedHost::ListFinishedSyncs();
            ASSERT_EQ(ended.size(), ++count);
            const bool isDone = ended.back().status == 0;
            EXPECT_TRUE(isDone || hasFailure);
            for (const char* name : {"/vm1.zelt", "/vm1.nvram"}) {
                const std::string text =
                    Welmo::System::ReadFile(std::string(target).append("/").append(snapshot).append(name));
                // "newer" is longer than "old", so a file that was cut off, for example after
                // "new", matches neither text. After a reported failure one file may be new and
                // the other one old, but each must be complete.
                EXPECT_TRUE(text == "newer" || (!isDone && text == "old")) << text;
            }
        });
}

/// A host with a storage pool that consists of the disk h1. This disk has a copy of an object. The provider is already
/// waiting for copies that need to be resynchronized.
class ResyncStatistics : public ProviderHost {
protected:
    ResyncStatistics() {
        SetHost({"h1"});
        ChangeHost([](Host& state) {
            state.switches["IsPexa2ResyncEtaMonitorVornelEnabled"] = true;
            state.resyncRate = 1;
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 2);
            SimulatedHost::AddToPool(state, "h1");
        });
        ChangeHost([](Host& state) {
            SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 1, .gb = 1000});
            SimulatedHost::AddObject(state, {.uuid = kObject}, "b h1");
        });
        Start();
        SimulatedClock::Advance(130 * kSecond);
    }
    // Changes the last copy of the only object. Settle() lets the provider react to it before the
    // test goes on.
    static void SetBytesToSync(std::uint64_t bytes = 1'000'000) {
        ChangeHost([=](Host& state) { state.objects.front().copies.back().bytesToSync = bytes; });
        SimulatedClock::Settle();
    }
    static bool AreStatisticsWritten() { return !World::Get().Read()->resyncStats.disks.empty(); }
};

TEST_F(ResyncStatistics, AreWrittenAgainAfterTheDirectoryWasUnavailable) {
    PEXAUUID cluster{};
    ASSERT_TRUE(PexaUuidFromText(kCluster, cluster));
    Quilm::Directory::Get().SetClusterReady(cluster, false);
    SimulatedClock::Advance(60 * kSecond);
    Quilm::Directory::Get().SetClusterReady(cluster, true);
    SimulatedClock::Advance(5 * kSecond);
    // No Advance() follows this change, so the statistics have to be written in reaction to it and
    // not at some later time.
    SetBytesToSync();
    EXPECT_TRUE(AreStatisticsWritten());
}

TEST_F(ResyncStatistics, StopAfterThreeIdlePassesInARow) {
    // Starts the passes and takes the bytes away again, so that the rounds below begin with idle
    // passes.
    SetBytesToSync();
    SetBytesToSync(0);
    std::string passes;
    // Two idle passes are followed by a busy one in the third round, which starts the count again.
    // Rounds 4 to 6 are then three idle ones in a row, so rounds 7 and 8 have no pass, and the
    // result is "11111100".
    for (const std::uint64_t bytes : {0, 0, 1'000'000, 0, 0, 0, 0, 0}) {
        // Calls from earlier rounds are forgotten, so each round adds its own digit. A round lasts
        // 290 + 10 = 300 seconds, and the bytes exist only during its last ten.
        CallGate::Reset();
        SimulatedClock::Advance(290 * kSecond);
        SetBytesToSync(bytes);
        SimulatedClock::Advance(10 * kSecond);
        SetBytesToSync(0);
        passes += std::to_string(std::ranges::count(CallGate::Calls(), "PexaUtil.SetResyncEtaClusterStats"));
    }
    EXPECT_EQ(passes, "11111100");
}

TEST_F(ResyncStatistics, AreRetriedLaterIfTheObjectsCannotBeRead) {
    CallGate::Reset();
    CallGate::Fail("QUILM_FindFullEntryByQuery", "DOBM_OBJECT", KELM_TIMEOUT, 0, 1000);
    SetBytesToSync();
    SimulatedClock::Advance(60 * kSecond);
    const std::vector<std::string> calls = CallGate::Calls();
    // At most one attempt per second on average is allowed, so a provider that repeats the failing
    // query without a pause fails here.
    EXPECT_LE(std::ranges::count(calls, "QUILM_FindFullEntryByQuery DOBM_OBJECT"), 60);
    EXPECT_FALSE(AreStatisticsWritten());
    CallGate::Reset();
    // The bytes don't change again after the failure has ended, so the statistics can only come
    // from the provider's own retry.
    SimulatedClock::Advance(5 * kSecond);
    EXPECT_TRUE(AreStatisticsWritten());
}

}  // namespace
}  // namespace Hostsvc
