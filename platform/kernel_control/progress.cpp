#include "platform/kernel_control/progress.h"

#include "platform/kernel_control/info_disk.h"
#include "platform/runtime/thread.h"

namespace HostCtl::Pexa {

void SequentialProgressStep::Report(int percent) const {
    if (_progress.task.empty()) return;
    Welmo::System::RunGuarded("disk operation progress", [&] {
        KelmCtl::Pexa::PexaInfoDisk::diskOpProgFun(_progress.task, static_cast<int>(_progress.count),
                                                   static_cast<int>(_index), percent);
    });
}

}  // namespace HostCtl::Pexa
