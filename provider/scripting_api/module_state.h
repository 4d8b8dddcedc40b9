#pragma once

#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/host_system/active_work.h"
#include "provider/host_system/provider.h"
#include "provider/managed_objects/system_ex.h"

namespace PyPexa {

/// The data that all functions of the module share. It is set while the module is imported, and only read afterward, so
/// it needs no lock. All objects exist until the process ends.
struct Module {
    Welmo::Ref<Welmo::Service::Logger> logger;
    Welmo::Ref<Hostsvc::PexaSystemProvider> provider;
    /// True if the management daemon has imported the module, and false for any other script.
    bool isInDaemon = false;
    /// The managed object "pexaSystemEx". Null outside the daemon.
    Welmo::Ref<Hostsvc::PexaSystemExImpl> systemEx;
    /// The work queue for tasks that change disks. It runs one task at a time. Null outside the daemon.
    Welmo::Ref<Welmo::System::WorkQueue> diskTasks;
    Hostsvc::ActiveWork& active = Hostsvc::ActiveWork::OfProcess();
};

Module& GetModule();

}  // namespace PyPexa
