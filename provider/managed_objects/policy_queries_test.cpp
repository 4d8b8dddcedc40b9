#include "platform/runtime/on_exit.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/objects.h"
#include "provider/managed_objects/disk_management.h"
#include "provider/managed_objects/system_ex.h"
#include "provider/testing/provider_host.h"
#include "types/kor/host/object_health.h"

namespace Hostsvc {
namespace {

using SimulatedHost::Host;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kPolicy = R"((("stripeWidth" i2) ("gavroProfileId" "P")))";

std::string Object(int number) { return "0e000000-0000-0000-0000-00000000000" + std::to_string(number); }

/// A test fixture with two hosts: this host, which owns three objects with the profile P, and its neighbor b.
class PolicyQueries : public ProviderHost {
protected:
    PolicyQueries() {
        SetHost({"s1", "h1"}, {{"s1", {"h1"}}});
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            SimulatedHost::AddNode(state, kCluster, {.name = "b", .disks = 1, .gb = 1000});
            for (int number : {1, 2, 3}) {
                SimulatedHost::AddObject(state, {.uuid = Object(number), .policy = kPolicy}, "h1 b");
            }
        });
        provider = new PexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 30, false, {}, {});
        system = new PexaSystemExImpl("pexaSystemEx", provider);
        SimulatedClock::Settle();
    }

    static void SetPolicy(int number, const std::string& policy) {
        ChangeHost([&](Host& state) { SimulatedHost::GetObject(state, Object(number)).policy = policy; });
        SimulatedClock::Settle();
    }
    void EmptyCache() {
        Get<PexaObjProfCache>().PexaObjProfCleanup();
        SimulatedClock::Settle();
    }

    /// Returns the numbers of the objects with the profile P, for example "1 2 3". Returns "fault" if the query fails.
    std::string List() const {
        Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult> page;
        return Describe([&] {
            system->GetAssociatedObjects("P", {}, {}, {}, page);
            return (*page->data)[0]->pexaObjects;
        });
    }
    /// Returns the numbers of the objects that have the same stripe width as kPolicy. Returns "fault" if the query
    /// fails.
    std::string Search() const {
        const Ref<Kor::Host::PexaObjectPolicyFilterSpec> spec(new Kor::Host::PexaObjectPolicyFilterSpec);
        spec->policy = "stripeWidth";
        spec->type = "uint32";
        spec->value = new Ardel::Primitive<std::string>("2");
        Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterSpec> specs;
        specs.push_back(spec);
        Ref<Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterResult>> results;
        return Describe([&] {
            system->QueryObjectsWithPolicy(&specs, {}, results);
            return results->empty() ? nullptr : (*results)[0]->objects;
        });
    }

    /// Runs `prepare` and `run`, and checks that `run` returns `expected`. Then repeats this for each platform call
    /// that `run` makes, with this call failing: now `run` may also return "fault", but must return `expected` when it
    /// is called again.
    static void FailEachCall(const std::string& expected, const std::function<void()>& prepare,
                             const std::function<std::string()>& run) {
        std::string result;
        Pexasvc::FailEachCall(
            prepare, [&] { result = run(); },
            [&](bool hasFailure) {
                if (hasFailure) {
                    EXPECT_TRUE(result == expected || result == "fault") << result;
                    result = run();
                }
                EXPECT_EQ(result, expected);
            });
    }

    Ref<PexaSystemExImpl> system;

private:
    template <class Query>
    static std::string Describe(const Query& query) {
        try {
            const Ref<PexaSystemExImpl::Names> uuids = query();
            std::string text;
            if (!uuids) return text;
            for (const std::string& uuid : *uuids) text += (text.empty() ? "" : " ") + uuid.substr(uuid.size() - 1);
            return text;
        } catch (const Ardel::Fault::SystemError::Exception&) {
            return "fault";
        }
    }
};

TEST_F(PolicyQueries, ReturnCompleteListsOrFaults) {
    FailEachCall("1 2 3", [this] { EmptyCache(); }, [this] { return List(); });
    FailEachCall("1 2 3", [] {}, [this] { return Search(); });

    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    Quilm::Directory::Get().SetClusterReady(cluster, false);
    SimulatedClock::Settle();
    EXPECT_EQ(List(), "fault") << "the directory is still loading, so there may be more objects";
    EXPECT_EQ(Search(), "fault");
    Ref<PexaSystemExImpl::Names> old;
    EXPECT_THROW(system->QueryObjectsNeedUpgrade(99, {}, {}, old), Ardel::Fault::SystemError::Exception);
    Ref<Ardel::DataArray<Kor::KeyValue>> folders;
    EXPECT_THROW(system->GetTopLevelDirectories({}, folders), Ardel::Fault::SystemError::Exception);
    const Ref<PexaDiskManagementSystemImpl> disks(new PexaDiskManagementSystemImpl("disks", provider, nullptr));
    Ref<Ardel::Array<std::string>> named;
    EXPECT_THROW(disks->PexaQueryNamespaceUuids(named), Ardel::Fault::SystemError::Exception);
    Quilm::Directory::Get().SetClusterReady(cluster, true);
    EXPECT_EQ(List() + ", " + Search(), "1 2 3, 1 2 3");

    Quilm::Directory::Get().AllowEarlySubscriptions();
    Quilm::Directory::Get().SetClusterReady(cluster, false);
    SimulatedClock::Settle();
    EXPECT_EQ(List(), "fault") << "the directory accepts subscriptions, but is still loading";

    SetPolicy(3, "");
    const auto finishLoading = [&] {
        ChangeHost([](Host& state) { SimulatedHost::GetObject(state, Object(3)).policy = kPolicy; });
        Quilm::Directory::Get().SetClusterReady(cluster, true);
    };
    Welmo::CallGate::Fail("QUILM_GetStatusForCluster", "", finishLoading);
    EXPECT_EQ(List(), "1 2 3") << "the directory finishes loading during the query";
}

TEST_F(PolicyQueries, RereadAllObjectsAfterAMissedChange) {
    List();
    SimulatedClock::Settle();  // from now on, the cache follows changes instead of rereading everything
    const auto prepare = [this] {
        SetPolicy(1, "");
        EXPECT_EQ(List(), "2 3");
    };
    FailEachCall("1 2 3", prepare, [this] {
        SetPolicy(1, kPolicy);
        return List();
    });
    const auto move = [](const std::string& node) {
        ChangeHost(
            [&](Host& state) { SimulatedHost::MoveObject(state, SimulatedHost::GetObject(state, Object(3)), node); });
        SimulatedClock::Advance(3'000'000);
    };
    const std::string here = SimulatedHost::World::Get().Read()->nodeUuid;
    FailEachCall(
        "1 2",
        [&] {
            move(here);
            EXPECT_EQ(List(), "1 2 3");
        },
        [&] {
            move("b");
            return List();
        });
}

TEST_F(PolicyQueries, FollowChangesAfterTheFirstSubscriptionFailed) {
    EmptyCache();
    Welmo::CallGate::Fail("QUILM_SubscribeForCluster", "POLICY", KELM_NO_MEMORY);
    EXPECT_EQ(List(), "fault");
    EXPECT_EQ(List(), "1 2 3");
    SimulatedClock::Settle();
    SetPolicy(1, "");
    EXPECT_EQ(List(), "2 3");
}

TEST_F(PolicyQueries, DontDelayOtherEventsWhileTheKernelResponds) {
    List();
    SimulatedClock::Settle();  // the subscription has begun, so the next query reads everything again
    bool hasReceivedAll = false;
    const auto sendEvents = [&] {
        SetPolicy(3, "");
        Quilm::Directory::Get().Push([&] { hasReceivedAll = true; });
        SimulatedClock::Settle();
        EXPECT_TRUE(hasReceivedAll);
    };
    Welmo::CallGate::Fail("PexaInfoCluster.GetFirstClusterUuid", "", sendEvents);
    EXPECT_EQ(List(), "1 2");
    EXPECT_TRUE(hasReceivedAll);
}

TEST_F(PolicyQueries, ReturnNoPartialListIfTheHostMovesToAnotherCluster) {
    const auto move = [] {
        ChangeHost([](Host& state) {
            SimulatedHost::LeaveCluster(state, kCluster);
            SimulatedHost::JoinCluster(state, "0c000000-0000-0000-0000-000000000002", SimulatedHost::DATA_NODE, "", 1);
            SimulatedHost::JoinAsClient(state, kCluster);            // so the directory still knows the former cluster
            SimulatedHost::GetObject(state, Object(3)).policy = "";  // the new cluster doesn't contain it yet
        });
    };
    Welmo::CallGate::Fail("QUILM_FindFullEntryByQuery", "POLICY", move, 1);
    EXPECT_EQ(List(), "") << "the host has no objects in its former cluster";
    SetPolicy(3, kPolicy);
    EXPECT_EQ(List(), "1 2 3");
}

}  // namespace
}  // namespace Hostsvc
