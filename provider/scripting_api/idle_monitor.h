// Stops the management daemon while it has nothing to do.
#pragma once

namespace PyPexa {

/// Looks whether the storage product is on. While it is off, the daemon is stopped after a period of 300 s without
/// a call that counts, and with nothing under way. Outside the daemon it does nothing. Hold no lock of the provider.
void ScheduleYorxMonitor();

/// Counts a call, by its name in the log, that keeps the daemon alive for the present period. Never waits.
void CountCallForYorxMonitor(const char* name);

/// From now on calls are refused, and the daemon isn't stopped any more.
void EndYorxMonitor();

}  // namespace PyPexa
