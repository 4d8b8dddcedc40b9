#include "provider/directory/what_if.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using Hostsvc::BuildWhatIfEvacDetail;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

TEST(BuildWhatIfEvacDetail, ReportsTheConsequencesOrTheReasonsForFailure) {
    PEXAUUID objects[] = {{{2, 0}}, {{1, 0}}};
    PexaWhatIfSection section{};
    section.extraSpaceNeeded = 5;
    section.failedForObjects = 1;
    section.bytesToSync = 7;
    section.inaccessibleObjects = objects;
    section.inaccessibleCount = 2;
    const auto failure = BuildWhatIfEvacDetail(section);
    EXPECT_EQ(failure->success, false);
    EXPECT_EQ(failure->extraSpaceNeeded, 5);
    EXPECT_EQ(failure->failedDueToInaccessibleObjects, true);
    EXPECT_FALSE(failure->bytesToSync.IsSet() || failure->inaccessibleObjects || failure->incompliantObjects);

    for (const uint8_t outcome : {1, 2}) {  // only 1 means success, but 2 has the same results
        section.outcome = outcome;
        const auto detail = BuildWhatIfEvacDetail(section);
        EXPECT_EQ(detail->success, outcome == 1);
        EXPECT_EQ(detail->bytesToSync, 7);
        EXPECT_THAT(*detail->inaccessibleObjects,
                    ElementsAre("02000000-0000-0000-0000-000000000000", "01000000-0000-0000-0000-000000000000"));
        EXPECT_THAT(*detail->incompliantObjects, IsEmpty());
        EXPECT_FALSE(detail->extraSpaceNeeded.IsSet() || detail->failedDueToInaccessibleObjects.IsSet());
    }
}

}  // namespace
