// What scenario scripts can do to the simulated host.
#pragma once

namespace SimulatedHost {

/// Enters these controls in the interpreter bridge's table:
///
///     addDisk     name, gb, ssd, and any other field of Disk
///     setDisk     name, field, value
///     pullDisk    name
///     returnDisk  name
///     addNode     cluster, name, and any other field of Node: a neighbor, also before this host joins the cluster
///     setNode     name, field, value: with "alive" false it dies
///     removeNode  name
///     addObject   uuid, on = "", and any other field of Object: `on` names disks or nodes, with blanks; without it the
///                 copies lie on two nodes, if possible
///     setObject   uuid, field, value: with another "owner", a node's name or uuid, it moves there; nobody owns it for
///                 the zero uuid
///     removeObject uuid
///     setCopy     uuid, on, field, value: of the copy on this disk or node
///     startSync   snapshot, target, machine, path, text: another place replicates a machine's snapshot to this
///                 host, and with it one metadata file
///     cancelSync  snapshot
///     syncs       answers those that have ended, as JSON texts: snapshot, status, result
///     setStats    object, and its I/O counters by name; for the object "" this host's as a client
///     entries     type: the directory's entries as JSON texts: uuid, owner, cluster, healthy, revision, and the
///                 payload's fields
///     putEntry    type, uuid, owner, cluster = this host's first, healthy, any field of the payload: as any node
///                 would; other fields stay
///     deleteEntry type, uuid, owner, cluster = this host's first
///     loseEvents  what the directory's subscribers have not yet been told is lost
///     set         name, value: one of the kernel's switches or options, or a simple field of Host or Settings
///     reboot      takes place at the next start
///     setSecret   name, value: a "sharedSecret", or one of the cloud's credentials: "accessKeyId", "secretAccessKey",
///                 "sessionToken", "region"
///     keyServer   cluster, reachable: whether the host reaches these key servers
///     fail        call, disk = "", what, skip = 0, times = 1: the call throws the exception of this name or the fault
///                 of this type, or answers the status of this number
///     hold        call, disk = "": the call waits
///     release     call, disk = ""
///     calls       answers the calls so far, in order
///     reset       forgets these calls, and what should fail, be held or be late
///
/// They throw for what makes no sense, and have then changed nothing.
void RegisterControls();

}  // namespace SimulatedHost
