#include "provider/scripting_api/idle_monitor.h"

#include <atomic>
#include <cstdint>

#include "platform/kernel_control/pexa_util.h"
#include "platform/runtime/locks.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/scripting_api/module_state.h"
#include "provider/util/deferred_work.h"

namespace PyPexa {

using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

constexpr std::chrono::seconds kPeriod = 300s;

struct Monitor {
    Welmo::System::MutexValue lock;
    std::atomic<bool> isStorageEnabled{false};
    std::atomic<int> callsWhileOff{0};
    /// The next scheduled check, or null. If a check was canceled too late and still runs, it sees that `itemNumber`
    /// has changed, and does nothing.
    Ref<Welmo::System::ScheduledItem> item GUARDED_BY(lock);
    std::uint64_t itemNumber GUARDED_BY(lock) = 0;
    bool hasEnded GUARDED_BY(lock) = false;
};

Monitor& GetMonitor() {
    static auto* const monitor = new Monitor;
    return *monitor;
}

const Welmo::Service::Logger& Log() { return *GetModule().logger; }

bool CheckPexaEnabled() {
    Hostsvc::PexaSystemProvider& provider = *GetModule().provider;
    return provider.IsPexaEnabled() || provider.IsModeEnabled();
}

/// Updates `isStorageEnabled`. If the storage kernel returns an error, returns false and leaves the flag unchanged.
bool ReadStorageEnabledLocked(Monitor& monitor, const char* product) REQUIRES(monitor.lock) {
    try {
        monitor.isStorageEnabled = CheckPexaEnabled();
        return true;
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_WARNING, "Got exception: %1 when checking %2 enable status.", e, product);
        return false;
    }
}

void CancelCheckLocked(Monitor& monitor) REQUIRES(monitor.lock) {
    if (monitor.item) monitor.item->Cancel();
    monitor.item = nullptr;
    monitor.itemNumber++;
}

void RunYorxMonitor(std::uint64_t itemNumber);

void ScheduleCheckLocked(Monitor& monitor) REQUIRES(monitor.lock) {
    monitor.callsWhileOff = 0;
    const std::uint64_t number = ++monitor.itemNumber;
    Pexa::PyPexaCommonUtil::ScheduleTimerWrapper([number] { RunYorxMonitor(number); }, kPeriod, monitor.item);
}

/// If the daemon is idle and must be stopped, refuses new calls from now on and returns true. Otherwise, returns false,
/// and schedules the next check unless storage is enabled.
bool CheckIdleLocked(Monitor& monitor) REQUIRES(monitor.lock) {
    const bool isKnown = ReadStorageEnabledLocked(monitor, "PEXA");
    if (isKnown && monitor.isStorageEnabled) {
        Log().Log(Welmo::LEVEL_INFO,
                  "PEXA cluster or mode is enabled on the host. Stop work item thread for YORX monitor");
        return false;
    }
    Hostsvc::ActiveWork& active = GetModule().active;
    const int calls = monitor.callsWhileOff;
    const int tasks = Pexa::PyPexaMOProviderUtil::GetRunningTaskCount();
    Log().Log(Welmo::LEVEL_INFO, "Inprogress ops %1, called APIs %2, running Tasks %3", active.GetCount(), calls,
              tasks);
    if (isKnown && calls == 0 && tasks == 0 && active.RefuseIfIdle()) return true;
    Log().Log(Welmo::LEVEL_INFO, "PEXA API called %1 times within %2 seconds. Rescheduling YORX monitor thread.", calls,
              kPeriod.count());
    ScheduleCheckLocked(monitor);
    return false;
}

void RunYorxMonitor(std::uint64_t itemNumber) {
    Monitor& monitor = GetMonitor();
    {
        const ScopedLock guard(monitor.lock);
        if (monitor.itemNumber != itemNumber) return;
        monitor.item = nullptr;
        if (!CheckIdleLocked(monitor)) return;
    }
    Log().Log(Welmo::LEVEL_INFO,
              "PEXA not enabled on the host and  no PEXA api called for %1 seconds. Shutting PEXA  management daemon "
              "down",
              kPeriod.count());
    try {
        KelmCtl::Pexa::PexaUtil::StopPexaMgmtDaemon();
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to stop the management daemon, which continues to run: %1", e);
        const ScopedLock guard(monitor.lock);
        if (monitor.hasEnded) return;
        GetModule().active.Accept();
        ScheduleCheckLocked(monitor);
    }
}

}  // namespace

void ScheduleYorxMonitor() {
    if (!GetModule().isInDaemon) return;
    Monitor& monitor = GetMonitor();
    const ScopedLock guard(monitor.lock);
    if (monitor.hasEnded) return;
    if (ReadStorageEnabledLocked(monitor, "Pexa") && monitor.isStorageEnabled) {
        CancelCheckLocked(monitor);
        monitor.callsWhileOff = 0;
    } else if (monitor.item) {
        Log().Log(Welmo::LEVEL_TRIVIA, "YORX monitor work item is already scheduled.");
    } else {
        Log().Log(Welmo::LEVEL_VERBOSE, "Scheduling YORX monitor.");
        ScheduleCheckLocked(monitor);
    }
}

void CountCallForYorxMonitor(const char* name) {
    Monitor& monitor = GetMonitor();
    if (monitor.isStorageEnabled) return;
    Log().Log(Welmo::LEVEL_VERBOSE, "%1 is called %2 times without PEXA enabled", name, monitor.callsWhileOff++);
}

void EndYorxMonitor() {
    Monitor& monitor = GetMonitor();
    const ScopedLock guard(monitor.lock);
    monitor.hasEnded = true;
    CancelCheckLocked(monitor);
    GetModule().active.Refuse();
}

}  // namespace PyPexa
