/*
 * Formats and removes a disk group on one thread while another lists disks and the main thread
 * replaces the progress hook, to show that none of them sees a half-made change.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "platform/kernel_control/pexa_info.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"

namespace KelmCtl::Pexa {
namespace {

using HostCtl::Pexa::EqualSequentialProgress;
using HostCtl::Pexa::SequentialProgressStep;

TEST(KernelControlRace, ChangesDisksWhileOthersReadThemAndReplaceHooks) {
    const Welmo::Test::RootFolder root;
    const Welmo::Ref<PexaInfo> info = PexaPluginImpl().GetPexaInfo();
    std::atomic<int> reports = 0;
    {
        const Welmo::System::Thread changing("changing", [&] {
            const EqualSequentialProgress progress{"task", 1};
            const SequentialProgressStep step(0, progress);
            for (int i = 0; i < 50; i++) {
                info->FormatDiskGroup("naa.ssd0", {"naa.cap0"}, step, 2);
                info->GetInfoDisk().RemoveDiskGroup("naa.ssd0", "NoAction", "", step);
            }
        });
        const Welmo::System::Thread reading("reading", [] {
            // The group has one cache and one capacity disk, so a reader may see 0 or 2 disks, but
            // never 1.
            for (int i = 0; i < 200; i++) EXPECT_EQ(PexaUtil::GetPexaDisks(1, false).size() % 2, 0U);
        });
        for (int i = 0; i < 1000; i++) {
            PexaInfoDisk::diskOpProgFun = [&](const std::string&, int, int, int) { reports++; };
            PexaInfoDisk::diskOpProgFun = nullptr;
        }
    }
    // A round reports at most three times, for two formatted disks and one removal, and 50 rounds
    // make 150. Reports are lost while the hook is null.
    EXPECT_LE(reports, 150);
    EXPECT_TRUE(PexaUtil::GetPexaDisks(1, false).empty());
}

}  // namespace
}  // namespace KelmCtl::Pexa
