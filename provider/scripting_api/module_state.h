// What all functions of the module share.
#pragma once

#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/host_system/active_work.h"
#include "provider/host_system/provider.h"
#include "provider/managed_objects/system_ex.h"

namespace PyPexa {

/// Filled by the import, under the interpreter lock, and only read afterwards. What it refers to stays until the
/// process ends.
struct Module {
    Welmo::Ref<Welmo::Service::Logger> logger;
    Welmo::Ref<Hostsvc::PexaSystemProvider> provider;
    /// The module was imported by the management daemon's service, and not by some other script.
    bool isInDaemon = false;
    /// What clients call as "pexaSystemEx". Null outside the daemon.
    Welmo::Ref<Hostsvc::PexaSystemExImpl> systemEx;
    /// Runs the tasks that change disks, one at a time. Null outside the daemon.
    Welmo::Ref<Welmo::System::WorkQueue> diskTasks;
    Hostsvc::ActiveWork& active = Hostsvc::ActiveWork::OfProcess();
};

Module& GetModule();

}  // namespace PyPexa
