// What scenario scripts can do to the simulated host.
#pragma once

namespace SimulatedHost {

/// Enters these controls in the interpreter bridge's table:
///
///     addDisk     name, gb, ssd, and any other field of Disk
///     setDisk     name, field, value
///     pullDisk    name
///     returnDisk  name
///     set         name, value: "evacuationSeconds", "formatSeconds", "mode", or one of the kernel's switches
///     joinCluster cluster: a uuid; the host becomes its only member, with an empty directory
///     fail        call, disk, what, skip = 0: the call throws the exception of this name, or the fault of this type
///     hold        call, disk = "": the call waits
///     release     call, disk = ""
///     calls       answers the calls so far, in order
///
/// They throw for what makes no sense, and have then changed nothing.
void RegisterControls();

}  // namespace SimulatedHost
