// Stops the management daemon if storage is disabled on the host and the daemon has nothing to do.
#pragma once

namespace PyPexa {

/// Starts or stops the idle checks, depending on whether storage is enabled on the host. While it is disabled, a check
/// runs every 300 s. The check stops the daemon if no call was counted since the last check, and no call or task is in
/// progress.
///
/// Does nothing outside the management daemon. The caller must not hold any lock of the provider.
void ScheduleYorxMonitor();

/// Counts a call, so that the next idle check doesn't stop the daemon. `name` is the function's name in the log. Never
/// waits.
void CountCallForYorxMonitor(const char* name);

/// Ends the idle checks. All new calls are refused from now on.
void EndYorxMonitor();

}  // namespace PyPexa
