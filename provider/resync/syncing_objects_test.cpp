/*
 * Checks how a component's flags, node type, state and byte counts decide the reasons, size and
 * status that are reported for it. The nodes are plain structs that the test fills in itself.
 */
#include "provider/resync/syncing_objects.h"

#include <gtest/gtest.h>

namespace PexaResync {
namespace {

using Reasons = std::vector<std::string>;

TEST(SyncReasons, MatchTheFlagsOfTheComponent) {
    // Bits 16 and 19 each add their own "repair", so duplicates stay in the list.
    EXPECT_EQ(GetSyncReasonsFromComponentFlags(0x00090000), (Reasons{"repair", "repair"}));
    EXPECT_EQ(GetSyncReasonsFromComponentFlags(0x40010000), (Reasons{"repair", "object_format_change"}));
    EXPECT_EQ(GetSyncReasonsFromComponentFlags(0x02000000), Reasons{"stale"});
    EXPECT_EQ(GetSyncReasonsFromComponentFlags(0), Reasons{"stale"});
}

TEST(SyncingComponents, AreSkippedUnlessTheyHaveDataToSync) {
    PexaDobmNode syncing{};
    syncing.type = DOBM_NODE_COMPONENT;
    syncing.state = DOBM_COMPONENT_SYNCING;
    syncing.bytesToSync = 512;
    EXPECT_FALSE(SkippableComponent(syncing));
    EXPECT_EQ(GetBytesToSync(syncing), 512U);
    syncing.alternativeSize = 7000;
    EXPECT_EQ(GetBytesToSync(syncing), 512U);
    // Neither the flag nor a `bytesToSync` of 512 is enough alone: with both, the result is 7000,
    // but 512 without the flag and 513 with it are returned unchanged.
    syncing.componentFlags = 0x8000;
    EXPECT_EQ(GetBytesToSync(syncing), 7000U);
    syncing.bytesToSync = 513;
    EXPECT_EQ(GetBytesToSync(syncing), 513U);
    EXPECT_STREQ(GetComponentSyncStatus(syncing), "active");
    // One nonzero half of the pair is enough to suspend the component.
    for (const QuilmUint32Pair& suspended : {QuilmUint32Pair{{1, 0}}, QuilmUint32Pair{{0, 1}}}) {
        syncing.suspended = suspended;
        EXPECT_STREQ(GetComponentSyncStatus(syncing), "suspended");
    }
    // Each change is applied to a fresh copy, so each must cause the skip by itself.
    for (const auto& change : std::vector<void (*)(PexaDobmNode&)>{
             [](PexaDobmNode& node) { node.type = DOBM_NODE_COPIES; },
             [](PexaDobmNode& node) { node.state = DOBM_COMPONENT_ABSENT; },
             [](PexaDobmNode& node) { node.bytesToSync = 0; },
         }) {
        PexaDobmNode other = syncing;
        change(other);
        EXPECT_TRUE(SkippableComponent(other));
    }
}

}  // namespace
}  // namespace PexaResync
