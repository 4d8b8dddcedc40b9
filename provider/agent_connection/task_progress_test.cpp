#include "provider/agent_connection/task_progress.h"

#include <gtest/gtest.h>

#include <vector>

namespace Hostsvc {
namespace {

TEST(TaskProgress, CapsProgressAndEstimatesTimeLeft) {
    struct Case {
        int count, index, percent, progress;
    };
    for (const Case& c : {Case{4, 2, 50, 62}, {1, 0, 100, 99}, {1, 0, 0, 1}, {0, 0, 50, 50}, {3, 2, 100, 99}}) {
        EXPECT_EQ(GetCappedProgress(c.count, c.index, c.percent), c.progress) << c.count << " " << c.index;
    }
    const TimeLeft left = EstimateTimeLeft(3000, 0);
    EXPECT_EQ(std::vector<long>({left.days, left.hours, left.minutes, left.seconds}),
              std::vector<long>({3, 11, 20, 0}));
    EXPECT_EQ(EstimateTimeLeft(500, 100).seconds, 0);
}

}  // namespace
}  // namespace Hostsvc
