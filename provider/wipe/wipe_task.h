// The disks of one request that are being erased.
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

/// Each disk once, by its name, in the order given.
template <class Disks, class GetName = std::identity>
Disks GetDistinct(const Disks& disks, GetName getName) {
    Disks distinct;
    for (const auto& disk : disks) {
        if (std::ranges::find(distinct, getName(disk), getName) == distinct.end()) distinct.push_back(disk);
    }
    return distinct;
}

/// Keeps the idle daemon alive. The wipe lock guards it.
class DiskWipes::WipeDiskTask : public Welmo::ObjectImpl {
public:
    WipeDiskTask(Kor::Task* callersTask, size_t disks, const HostCtl::Pexa::TaskProgressCbData& data = {})
        : task(callersTask), progress("", disks, data) {
        Pexa::PyPexaMOProviderUtil::IncRunningTaskCount();
    }

    std::string GetKey() const { return task ? task->_GetRef()->GetId() : "dummy"; }

    const Welmo::Ref<Kor::Task> task;  // null: no caller follows it
    std::vector<Record> records{};
    HostCtl::Pexa::ParallelProgress progress;  // a child for each record
    bool isPreparing = false;                  // nothing has begun yet
    bool isTaskEnded = false;
    /// Set without the lock, which a cancel may have to wait for.
    const std::shared_ptr<std::atomic<bool>> isCanceled = std::make_shared<std::atomic<bool>>(false);
    bool isOver = false;
    std::map<std::size_t, std::int64_t> awaySince{};  // when disks were first missed, by their records
    /// Once the kernel has ended: which of its own disks it has erased.
    std::optional<std::set<std::string>> erasedByKernel{};

protected:
    ~WipeDiskTask() override { Pexa::PyPexaMOProviderUtil::DecRunningTaskCount(); }
};

}  // namespace Hostsvc
