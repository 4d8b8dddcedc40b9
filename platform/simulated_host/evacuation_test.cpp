/*
 * Checks which copies an evacuation moves, which objects it leaves unreadable or short of their
 * policies, and when it is refused. The fixture builds one simulated host with two neighbors and
 * maps short disk names to storage uuids. The tests add objects by these names, change the state,
 * plan again and compare the result, often as text. A plan reflects the state at the time of the
 * call, so it must be computed again after each change.
 */
#include "platform/simulated_host/evacuation.h"

#include <gmock/gmock.h>

#include "platform/directory/entry.h"
#include "platform/directory/payload_json.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/entries.h"

namespace SimulatedHost {
namespace {

using testing::ElementsAre;
using Mode = EvacuationMode;

// The size with which an object from AddObject() counts: moving two single copies gives 2 GiB in
// `bytes`.
constexpr uint64_t kGigabyte = 1ULL << 30;

/// Tests with a host called a. Its disks a1 and a2 are in one disk group, and a3 is in another one. Its neighbors are
/// b, with the disks b1 and b2, and d, with the disk d1.
class EvacuationTest : public testing::Test {
protected:
    // The names are looked up last because the lookups need the neighbors and the disk groups.
    // Entry 0 of a neighbor's disk list gets no name: b1 and b2 are the entries 1 and 2.
    EvacuationTest() {
        const std::string cluster = "0c000000-0000-0000-0000-000000000001";
        JoinCluster(state, cluster, DATA_NODE, "", 1);
        AddNode(state, cluster, {.name = "b", .disks = 2, .gb = 1000});
        AddNode(state, cluster, {.name = "d", .disks = 1, .gb = 1000});
        FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"});
        FormatGroup(state, "naa.ssd1", {"naa.cap2"});
        disks = {{"a1", FindDisk(state, "naa.cap0")->storageUuid},
                 {"a2", FindDisk(state, "naa.cap1")->storageUuid},
                 {"a3", FindDisk(state, "naa.cap2")->storageUuid},
                 {"b1", ListDisks(GetNeighbor(state, "b"))[1].storageUuid},
                 {"b2", ListDisks(GetNeighbor(state, "b"))[2].storageUuid},
                 {"d1", ListDisks(GetNeighbor(state, "d"))[1].storageUuid}};
    }

    // Gives all copies the same number of missing bytes, where 0 means that they are complete. A
    // disk name that isn't in `disks` throws, so a typing error can't create a copy on an empty
    // uuid.
    void AddObject(const std::string& uuid, const std::vector<std::string>& on, uint64_t bytesToSync = 0) {
        Object& object = state.objects.emplace_back(Object{.uuid = uuid});
        for (const std::string& name : on) object.copies.push_back({disks.at(name), bytesToSync});
    }
    // Writes the entry with the node as both uuid and owner. The tests rely on phase 6 counting as
    // maintenance mode, and on 0 and 3 not counting.
    void SetDecomState(const std::string& node, int phase) {
        QUILMEntryHeader header{};
        PEXAUUID cluster{};
        PexaUuidFromText(state.clusters[0].uuid, cluster);
        PexaUuidFromText(node, header.uuid);
        header.owner = header.uuid;
        header.typeByte = QUILM_TYPE_NODE_DECOM_STATE;
        header.flags = QUILMEntryHeader::kHealthy;
        WriteEntry(state, cluster, header, ChangePayload("QuilmDecomStateEntry", {}, {{"decomState", phase}}), false);
    }
    /// Returns the objects that the plan moves, and the disks of their copies after the move, for example "o1: b1 d1".
    std::vector<std::string> Moved(const EvacuationPlan& plan) const {
        // Keeps the order of the copies, so the text also shows which copy was replaced. A copy on
        // a disk without a name adds nothing.
        std::vector<std::string> moved;
        for (const Object& object : plan.moved) {
            moved.push_back(object.uuid + ":");
            for (const Copy& copy : object.copies) {
                for (const auto& [name, uuid] : disks) {
                    if (uuid == copy.disk) moved.back() += " " + name;
                }
            }
        }
        return moved;
    }
    EvacuationPlan Plan(Mode mode) const { return PlanEvacuation(state, ListOwnDisks(state), mode); }

    Host state = MakeDefaultHost();
    std::map<std::string, std::string> disks;
};

TEST_F(EvacuationTest, PlansWhatEachModeMoves) {
    AddObject("alone", {"a1"});
    AddObject("shared", {"a1", "b1"});
    AddObject("elsewhere", {"b1", "d1"});
    AddObject("behind", {"a3"});
    state.objects.back().copies.push_back({disks["b2"], 5});  // this copy is incomplete
    // These shortages are set before the first plan to show that they refuse EvacuateAllData but
    // not the two weaker modes.
    state.missingGb = 500;
    state.missingHosts = 1;

    // Without any move, "alone" loses its one copy, and "behind" keeps just the copy that lacks 5
    // bytes. "shared" can still be read from b1 but has one copy too few. "elsewhere" has nothing
    // on this host and isn't reported.
    const EvacuationPlan none = Plan(Mode::NoAction);
    EXPECT_FALSE(none.IsRefused());
    EXPECT_THAT(Moved(none), ElementsAre());
    EXPECT_THAT(none.inaccessible, ElementsAre("alone", "behind"));
    EXPECT_THAT(none.incompliant, ElementsAre("shared"));

    // Moves "alone" and "behind", with one copy of 1 GiB each. "shared" stays because b1 is enough
    // to read it.
    const EvacuationPlan ensure = Plan(Mode::EnsureAccessibility);
    EXPECT_FALSE(ensure.IsRefused());
    EXPECT_EQ(ensure.moved.size(), 2U);
    EXPECT_EQ(ensure.bytes, 2 * kGigabyte);
    EXPECT_THAT(ensure.inaccessible, ElementsAre());
    EXPECT_THAT(ensure.incompliant, ElementsAre("shared"));

    // A refused plan still lists the moves that it would need.
    const EvacuationPlan all = Plan(Mode::EvacuateAllData);
    EXPECT_TRUE(all.IsRefused());
    EXPECT_EQ(all.moved.size(), 3U);
    state.missingGb = state.missingHosts = 0;
    // The new disk takes the place of a1 in the list. It is d1 and not b2, because node b already
    // has a copy.
    EXPECT_EQ(Moved(Plan(Mode::EvacuateAllData))[1], "shared: d1 b1");
    EXPECT_EQ(Moved(Plan(Mode::EvacuateAllData))[2], "behind: d1 b2");
    // Afterwards no copy is left on this host, so a second plan has nothing to move and doing
    // nothing loses no object.
    Evacuate(state, Plan(Mode::EvacuateAllData));
    EXPECT_THAT(Plan(Mode::EvacuateAllData).moved, ElementsAre());
    EXPECT_THAT(Plan(Mode::NoAction).inaccessible, ElementsAre());
}

TEST_F(EvacuationTest, RefusesDataThatCannotBeMoved) {
    // Compares the reasons with a text of the form object/hosts/gigabytes, and also sends them
    // through the audit report and back. The numbers are compared only if no object blocks the
    // plan, because the report then names just that object.
    const auto isRefused = [&](const char* why, Mode mode) {
        const EvacuationPlan plan = Plan(mode);
        EvacuationPlan read;
        EXPECT_EQ(ReadAuditReport(WriteAuditReport(plan), read), plan.IsRefused());
        EXPECT_EQ(read.blockedBy, plan.blockedBy);
        if (plan.blockedBy.empty()) {
            EXPECT_EQ(read.missingGb, plan.missingGb);
            EXPECT_EQ(read.missingHosts, plan.missingHosts);
        }
        return plan.blockedBy + "/" + std::to_string(plan.missingHosts) + "/" + std::to_string(plan.missingGb) == why;
    };
    AddObject("shared", {"a1", "b1"});
    EXPECT_TRUE(isRefused("/0/0", Mode::EvacuateAllData));
    state.missingGb = 500;
    EXPECT_TRUE(isRefused("/0/500", Mode::EvacuateAllData));
    EXPECT_TRUE(isRefused("/0/0", Mode::EnsureAccessibility));
    state.missingGb = 0;

    // Every disk has a copy of this object, so there is no disk to which a copy could move.
    AddObject("everywhere", {"a1", "a2", "b1", "b2", "d1"});
    // a3 has no copy but is evacuated too, so it can't be a target. The copies on a1 and a2 stay
    // without a place, which is reported as 1 host and 2 GB.
    EXPECT_TRUE(isRefused("/1/2", Mode::EvacuateAllData));
    EXPECT_TRUE(isRefused("/0/0", Mode::EnsureAccessibility));
    state.objects.pop_back();

    // The only copy lacks 7 bytes, so the object is unreadable even before the evacuation. This
    // blocks the modes that promise access, but not NoAction.
    AddObject("lost", {"a1"}, 7);
    EXPECT_TRUE(isRefused("/0/0", Mode::NoAction));
    EXPECT_TRUE(isRefused("lost/0/0", Mode::EnsureAccessibility));
    EXPECT_TRUE(isRefused("lost/0/0", Mode::EvacuateAllData));

    EvacuationPlan untouched;
    // The last text is the right prefix without a uuid. It must be rejected, because an empty
    // `blockedBy` means that no object blocks the plan.
    for (const char* text : {"", "something else", "Decommission is not allowed with object "}) {
        EXPECT_FALSE(ReadAuditReport(text, untouched));
    }
}

TEST_F(EvacuationTest, IgnoresNodesThatAreDeadOrInMaintenanceMode) {
    AddObject("shared", {"a1", "b1"});
    const auto isServed = [&] { return IsAccessible(state, state.objects[0], ListDataDisks(state)); };
    const auto movesTo = [&] { return Moved(Plan(Mode::EvacuateAllData)).at(0); };
    EXPECT_EQ(movesTo(), "shared: d1 b1");

    const std::string b = GetNeighbor(state, "b").uuid;
    SetDecomState(b, 6);
    EXPECT_THAT(Plan(Mode::NoAction).inaccessible, ElementsAre("shared"));
    SetDecomState(state.nodeUuid, 6);
    EXPECT_FALSE(isServed());
    // A host that is already in maintenance mode can still be asked to evacuate its data.
    EXPECT_EQ(movesTo(), "shared: d1 b1");
    // In phase 3, node b serves data again, so b1 makes the object readable although this host is
    // still in phase 6.
    SetDecomState(b, 3);
    EXPECT_TRUE(isServed());
    SetDecomState(state.nodeUuid, 0);

    // With d dead, b2 is the one target left. A second copy on the same node is accepted if no
    // other node is available.
    ChangeNode(state, "d", [](Node& node) { node.alive = false; });
    EXPECT_EQ(movesTo(), "shared: b2 b1");
    RemoveNode(state, "b");
    EXPECT_EQ(Plan(Mode::EvacuateAllData).missingHosts, 1U);
    EXPECT_THAT(Plan(Mode::NoAction).inaccessible, ElementsAre("shared"));
}

TEST_F(EvacuationTest, EvacuatesTheWholeGroupOfACacheDisk) {
    AddObject("first", {"a1"});
    AddObject("second", {"a2"});
    AddObject("both", {"a1", "a3"});
    const auto plan = [&](const std::string& disk) {
        return PlanEvacuation(state, {FindDisk(state, disk)->storageUuid}, Mode::EnsureAccessibility);
    };
    // cap0 is a1, so "first" must move, while "both" stays readable from a3. The cache disk ssd0
    // also covers a2, which adds "second".
    EXPECT_THAT(Moved(plan("naa.cap0")), testing::SizeIs(1));
    EXPECT_THAT(plan("naa.cap0").incompliant, ElementsAre("both"));
    EXPECT_THAT(Moved(plan("naa.ssd0")), testing::SizeIs(2));

    // Copies on unmounted disks can't be read, so the first object is inaccessible and blocks the evacuation.
    UnmountGroup(state, "naa.ssd0");
    EXPECT_EQ(plan("naa.cap0").blockedBy, "first");
}

}  // namespace
}  // namespace SimulatedHost
