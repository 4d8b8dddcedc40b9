#pragma once

#include <functional>

#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/task_progress.h"
#include "provider/host_state/host_state.h"

namespace Hostsvc {

/// Makes changes to this host's disks, and does the work that must follow each change.
struct DiskChanges {
    /// Runs the change, and returns its result. Afterward, even if the change failed, invalidates the cached storage
    /// information, and waits until the task's progress reports have been sent.
    template <class Change>
    auto Run(const Change& change) const {
        const Welmo::OnExit finish([this] {
            state->InvalidateStorageInfoCache();
            progress->Settle();
        });
        return change();
    }

    Welmo::Ref<HostState> state;
    Welmo::Ref<TaskProgress> progress;
    std::function<void()> onDisksAdded;  // called after disks were added
};

}  // namespace Hostsvc
