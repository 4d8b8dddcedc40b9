#pragma once

namespace SimulatedHost {

/// Registers the controls, which scenario scripts call with `ardelbridge.control(name, **arguments)`. A control with
/// invalid arguments throws an exception and changes nothing.
///
///     addDisk(name, gb, ssd, and any other field of Disk)
///         Adds a disk to the host.
///     setDisk(name, field, value)
///         Changes a field of a disk.
///     pullDisk(name)
///         Simulates that a disk is pulled out of the host.
///     returnDisk(name)
///         Puts a pulled disk back, with its data.
///     addNode(cluster, name, and any other field of Node)
///         Adds a neighbor host to a cluster. This host doesn't have to be in the cluster yet.
///     setNode(name, field, value)
///         Changes a field of a neighbor host. If "alive" is set to false, the neighbor dies.
///     removeNode(name)
///         Removes a neighbor host from its cluster.
///     addObject(uuid, on = "", and any other field of Object)
///         Adds a storage object. `on` lists the disks or nodes for its copies, separated by spaces. If it is empty,
///         the copies are placed on two nodes, if possible.
///     setObject(uuid, field, value)
///         Changes a field of an object. If "owner" is set to the name or uuid of a node, the object starts to move
///         to that node. If it is set to the zero uuid, the object has no owner.
///     removeObject(uuid)
///         Deletes an object.
///     setCopy(uuid, on, field, value)
///         Changes a field of the copy that an object has on a disk or node.
///     setNamespace(datastore, name, and any other field of Namespace)
///         Adds or changes a namespace of a datastore.
///     startSync(snapshot, target, machine, path, text)
///         Starts to replicate a snapshot of a virtual machine from another location to this host. The snapshot has
///         one metadata file, with this path and text.
///     cancelSync(snapshot)
///         Cancels the replication of a snapshot.
///     syncs()
///         Returns the finished replications as JSON texts with snapshot, status and result.
///     setStats(object, and any I/O counters)
///         Replaces all I/O counters of an object. Missing ones become 0. An empty `object` means this host's counters
///         as a client.
///     entries(type)
///         Returns the directory entries of a type as JSON texts with uuid, owner, cluster, healthy, revision, and
///         the fields of the payload.
///     putEntry(type, uuid, owner, cluster = "", healthy = True, and any field of the payload)
///         Writes a directory entry on behalf of any node. Other fields of the payload are unchanged. An empty
///         `cluster` means the host's first cluster.
///     deleteEntry(type, uuid, owner, cluster = "")
///         Deletes a directory entry.
///     loseEvents()
///         Discards the directory events that the subscribers haven't received yet, and notifies the subscribers that
///         events were lost.
///     set(name, value)
///         Changes a feature switch, an option of the kernel, or a field of Host or Settings that is a number, a string
///         or a boolean.
///     reboot()
///         Simulates a reboot the next time the management daemon starts.
///     setSecret(name, value)
///         Sets the "sharedSecret", or one of the cloud credentials "accessKeyId", "secretAccessKey", "sessionToken"
///         and "region".
///     keyServer(cluster, reachable)
///         Makes a cluster of key servers reachable or unreachable.
///     fail(call, disk = "", what, skip = 0, times = 1)
///         Makes a call fail `times` times, after `skip` calls that work normally. `what` is the name of an exception,
///         the type of a fault, or a status number to return. `disk` is the call's subject, which is a disk for most
///         calls. An empty `call` or `disk` matches all calls or subjects.
///     hold(call, disk = "")
///         Makes a call wait until release() is called with the same arguments.
///     release(call, disk = "")
///         Lets held calls continue.
///     calls()
///         Returns all calls so far in order, each as "call" or "call subject".
///     reset()
///         Clears the list of calls, and removes all injected failures, delays and holds.
void RegisterControls();

}  // namespace SimulatedHost
