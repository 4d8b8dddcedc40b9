#include <gmock/gmock.h>

#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"

namespace {

using SimulatedHost::Host;
using SimulatedHost::World;
using testing::ElementsAre;

const std::string kAlone = "0b000000-0000-0000-0000-000000000001";
const std::string kShared = "0b000000-0000-0000-0000-000000000002";
const std::string kElsewhere = "0b000000-0000-0000-0000-000000000003";

/// Returns the prediction for each of the three evacuation modes:
/// - "moves 2 loses 1 weakens 3": 2 GB would be moved, object 1 would become inaccessible, and object 3 would no longer
///   comply with its policy
/// - "lacks 500": the cluster has 500 GB too little free space
/// - "blocked": an object is already inaccessible
///
/// Returns only the status if the call fails.
std::vector<std::string> QueryWhatIf(const std::string& uuid) {
    const PEXAUUID asked = KelmCtl::Pexa::PexaUtil::StringToPexaUuid(uuid);
    PexaWhatIfResult result{};
    if (const KELM_ReturnStatus status = PexaWhatIf_Decom(0, &asked, &result)) return {std::to_string(status)};
    const auto list = [](const PEXAUUID* uuids, uint32_t count) {
        std::string text;
        for (uint32_t i = 0; i < count; ++i) text += PexaUuidToText(uuids[i]).back();
        return text;
    };
    std::vector<std::string> texts;
    for (const auto* section : {&result.noAction, &result.ensureAccessibility, &result.evacuateAllData}) {
        texts.push_back(section->outcome == 1
                            ? "moves " + std::to_string(section->bytesToSync >> 30) + " loses " +
                                  list(section->inaccessibleObjects, section->inaccessibleCount) + " weakens " +
                                  list(section->incompliantObjects, section->incompliantCount)
                        : section->failedForObjects == 1 ? "blocked"
                                                         : "lacks " + std::to_string(section->extraSpaceNeeded >> 30));
    }
    PexaWhatIf_DecomDestroy(&result);
    return texts;
}

TEST(WhatIf, PredictsTheEvacuationOfAHostADiskOrAnObject) {
    const Welmo::Test::RootFolder root;
    std::string disk;
    World::Get().Apply([&](Host& state) {
        const std::string cluster = "0c000000-0000-0000-0000-000000000001";
        JoinCluster(state, cluster, SimulatedHost::DATA_NODE, "", 1);
        AddNode(state, cluster, {.name = "b", .disks = 2, .gb = 1000});
        FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"});
        disk = FindDisk(state, "naa.cap0")->storageUuid;
        const std::string other = FindDisk(state, "naa.cap1")->storageUuid;
        const std::string b = ListDisks(SimulatedHost::GetNeighbor(state, "b"))[1].storageUuid;
        state.objects = {{.uuid = kAlone, .copies = {{other}}},
                         {.uuid = kShared, .copies = {{disk}, {b}}},
                         {.uuid = kElsewhere, .copies = {{b}}}};
        state.missingGb = 500;
    });
    const std::string node = World::Get().Read()->nodeUuid;
    EXPECT_THAT(QueryWhatIf(node), ElementsAre("moves 0 loses 1 weakens 2", "moves 1 loses  weakens 2", "lacks 500"));
    EXPECT_THAT(QueryWhatIf(disk), ElementsAre("moves 0 loses  weakens 2", "moves 0 loses  weakens 2", "lacks 500"));
    EXPECT_THAT(QueryWhatIf(kAlone), ElementsAre("moves 0 loses 1 weakens ", "moves 1 loses  weakens ", "lacks 500"));
    EXPECT_THAT(QueryWhatIf(kElsewhere), ElementsAre("moves 0 loses  weakens ", testing::_, "moves 0 loses  weakens "));
    EXPECT_THAT(QueryWhatIf("0b000000-0000-0000-0000-000000000009"), ElementsAre(std::to_string(KELM_NOT_FOUND)));

    World::Get().Apply([](Host& state) { state.missingGb = 0, state.objects[0].copies[0].bytesToSync = 1; });
    EXPECT_THAT(QueryWhatIf(node), ElementsAre("moves 0 loses 1 weakens 2", "blocked", "blocked"));
    EXPECT_THAT(QueryWhatIf(kShared)[2], "moves 1 loses  weakens ");
}

}  // namespace
