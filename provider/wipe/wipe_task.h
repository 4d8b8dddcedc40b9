#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "platform/kernel_control/progress.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/wipe/wipe.h"

namespace Hostsvc {

/// Returns the list without repeated disks. `getName` returns the name of a disk.
template <class Disks, class GetName = std::identity>
Disks GetDistinct(const Disks& disks, GetName getName) {
    Disks distinct;
    for (const auto& disk : disks) {
        if (std::ranges::find(distinct, getName(disk), getName) == distinct.end()) distinct.push_back(disk);
    }
    return distinct;
}

/// A request to erase disks, with the record of each disk. The wipe lock guards this object. As long as the object
/// exists, the daemon doesn't exit, even if it is idle.
class DiskWipes::WipeDiskTask : public Welmo::ObjectImpl {
public:
    WipeDiskTask(Kor::Task* callersTask, size_t disks, const HostCtl::Pexa::TaskProgressCbData& data = {})
        : task(callersTask), progress("", disks, data) {
        Pexa::PyPexaMOProviderUtil::IncRunningTaskCount();
    }

    std::string GetKey() const { return task ? task->_GetRef()->GetId() : "dummy"; }

    const Welmo::Ref<Kor::Task> task;  // null if the wipe belongs to no task
    std::vector<Record> records{};
    HostCtl::Pexa::ParallelProgress progress;  // contains one child for each record
    bool isPreparing = false;                  // some disks haven't been started yet
    /// True if the task has ended, and gets no more updates.
    bool isTaskEnded = false;
    /// True as soon as the task is canceled. Can be set without the wipe lock, which another thread may hold for a long
    /// time.
    const std::shared_ptr<std::atomic<bool>> isCanceled = std::make_shared<std::atomic<bool>>(false);
    /// True if all disks have finished.
    bool isOver = false;
    /// When each missing disk was first found missing. The keys are indices of `records`.
    std::map<std::size_t, std::int64_t> missingSince{};
    /// The disks that are known to have begun to erase themselves, as indices of `records`. Their wipes can succeed
    /// even if the store fails to confirm the records.
    std::set<std::size_t> begun{};
    /// The names of the disks that the kernel has erased. Has no value until the kernel has finished. The kernel only
    /// erases disks that can't erase themselves.
    std::optional<std::set<std::string>> erasedByKernel{};

protected:
    ~WipeDiskTask() override { Pexa::PyPexaMOProviderUtil::DecRunningTaskCount(); }
};

}  // namespace Hostsvc
