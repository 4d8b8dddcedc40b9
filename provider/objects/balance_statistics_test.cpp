/*
 * Checks how SplitMembersByIndex() divides a list at the first "1", for positions on both sides of
 * it and for lists without a usable marker.
 */
#include "provider/objects/balance_statistics.h"

#include <gtest/gtest.h>

namespace Hostsvc {
namespace {

TEST(BalanceStatistics, DeterminesMemberSitesForClientsOfAStretchedCluster) {
    const std::vector<std::string> marked = {"a", "b", "1", "d", "1"};
    const MemberSites first = {OWN_SITE, OWN_SITE, OTHER_SITE, OTHER_SITE, OTHER_SITE};
    const MemberSites second = {OTHER_SITE, OTHER_SITE, OWN_SITE, OWN_SITE, OWN_SITE};
    EXPECT_EQ(SplitMembersByIndex(marked, -1), first);
    EXPECT_EQ(SplitMembersByIndex(marked, 1), first);
    EXPECT_EQ(SplitMembersByIndex(marked, 2), second);
    // A leading marker and a missing one both leave a single site of 2 members, so index 2 lies
    // outside it.
    for (const char* start : {"1", "a"}) {
        EXPECT_EQ(SplitMembersByIndex({start, "b"}, 1), MemberSites(2, OWN_SITE));
        EXPECT_EQ(SplitMembersByIndex({start, "b"}, 2), MemberSites(2, OTHER_SITE));
    }
    EXPECT_TRUE(SplitMembersByIndex({}, 0).empty());
}

}  // namespace
}  // namespace Hostsvc
