#pragma once

#include <functional>

#include "platform/runtime/on_exit.h"
#include "provider/agent_connection/task_progress.h"
#include "provider/host_state/host_state.h"

namespace Hostsvc {

/// What must follow each change of the host's disks.
struct DiskChanges {
    /// Runs a change of the storage backend. Whatever comes of it, the storage information is stale afterwards and the
    /// task's progress reports are done.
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
    std::function<void()> uponAdded;  // called when disks were added
};

}  // namespace Hostsvc
