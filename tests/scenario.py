"""Helpers for scenarios: tests that run as the main script of a daemon, on a simulated host with a simulated clock.

Importing this module starts the daemon's service and adds free disks to the host: s1 to s3 are flash disks, f1 and f2
are flash disks that are tagged for capacity, and h1 to h4 are hard disks."""
import json
import unittest

import ardelbridge
from ardelbridge import control, types


def kernel_state():
    """Returns the complete state of the simulated host, which is saved in a file."""
    with open(ardelbridge.real_path("/etc/orvanta/simulated_host.json")) as file:
        return json.load(file)


control("set", name="mode", value="Mode_Storage")  # otherwise, the daemon would exit while it is idle
known = {disk["name"] for disk in kernel_state()["disks"]}  # an earlier daemon may have added disks
for name in ("s1", "s2", "s3", "f1", "f2", "h1", "h2", "h3", "h4"):
    if name not in known:
        control("addDisk", name=name, gb=400, ssd=name[0] != "h", capacityFlash=name[0] == "f")

import pexaperfsvc  # noqa: E402, F401 (serves the objects that API clients call)
import PyPexaMOProvider as provider  # noqa: E402

RUNNING, SUCCESS, ERROR = 1, 2, 3


def disks(names):
    """Returns the API objects for some disks. `names` separates them by blanks, as in "s1 h1"."""
    return [types.Kor.Host.ScsiDisk(canonicalName=name, ssd=name[0] != "h") for name in names.split()]


def mapping(names):
    """Returns the API object for a disk group. The first name is its cache disk."""
    ssd, *non_ssd = disks(names)
    return types.Kor.Pexa.Host.DiskMapping(ssd=ssd, nonSsd=non_ssd)


def evacuation(action="evacuateAllData"):
    return types.Kor.Host.MaintenanceSpec(pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction=action))


def entries(type):
    """Returns all directory entries of this type that the host can see."""
    return [json.loads(text) for text in control("entries", type=type)]


def groups():
    """Returns the capacity disks of each disk group by its cache disk, such as {"s1": "h1 h2"}."""
    return {group["cacheDisk"]: " ".join(group["capacityDisks"]) for group in kernel_state()["groups"]}


def disk_states():
    """Returns (group, is mounted) for each disk. The group is the name of its cache disk, "pool" for a disk of the
    storage pool, or None for a free disk."""
    state = kernel_state()
    group_of = {name: group["cacheDisk"] for group in state["groups"]
                for name in [group["cacheDisk"], *group["capacityDisks"]]}
    return {disk["name"]: ("pool" if disk["pool"] else group_of.get(disk["name"]), disk["mounted"])
            for disk in state["disks"]}


def uuid(name):
    """Returns the storage uuid of a disk that is in use."""
    return next(disk["storageUuid"] for disk in kernel_state()["disks"] if disk["name"] == name)


def pool_disks(names):
    """Returns the argument for adding these disks to the storage pool."""
    host = ardelbridge.MoRef(types.Kor.HostSystem, "ha-host")
    return types.Kor.Pexa.Host.AddStoragePoolDiskSpec(host=host, disks=[
        types.Kor.Pexa.Host.StoragePoolDisk(diskName=name, diskType="singleTier") for name in names.split()])


def deletion(*uuids, action="evacuateAllData"):
    """Returns the argument for removing the disks with these storage uuids from the storage pool."""
    return types.Kor.Pexa.Host.DeleteStoragePoolDiskSpec(diskUuids=list(uuids), maintenanceSpec=evacuation(action))


def settings_for(cluster):
    """Returns the settings that a host needs to use a datastore of another cluster, as properties of a ConfigInfoEx."""
    pexa, host = types.Kor.Pexa, types.Kor.Pexa.Host
    addresses = [types.Kor.Cluster.PexaUnicastAddressInfo(address="10.0.0.1"),
                 types.Kor.Cluster.PexaUnicastAddressInfo(address="10.0.0.2", port=7)]
    return {
        "datastoreInfo": pexa.DatastoreConfig(datastores=[pexa.RemoteDatastoreConfig(
            uuid="0d000000-0000-0000-0000-000000000001", name="shared", clusterUuid=cluster, pexaConfig="pexa")]),
        "unicastConfig": host.ServerClusterUnicastConfig(remoteUnicastConfig=[host.ServerClusterUnicastInfo(
            clusterUuid=cluster, unicastInfo=[pexa.ServerHostUnicastInfo(hostUuid="its-host", unicastSpec=addresses)])]),
        "serverClusterConfigs": [host.RemotePexaServerClusterConfig(
            clusterUuid=cluster, siteAffinity=host.SiteAffinityInfo(name="left", siteId="site-1"))],
        "remoteDITInfos": [host.DataInTransitEncryptionInfo(enabled=True, rekeyInterval=60, serverClusterUuid=cluster)]}


def query(names=""):
    """Returns the state of each disk as API clients see it, such as {"s1": "inUse"}. An empty `names` means all
    disks."""
    return {result.disk.canonicalName: result.state for result in provider.QueryDisksForPexa(names.split())}


def fail_call(calls, number, what):
    """Makes the platform call `calls[number]` fail when the same calls are made again. `what` is an exception or a
    status. C functions, whose names contain an underscore, can't throw, so they always return a status."""
    name, *earlier = (call.split()[0] for call in reversed(calls[:number + 1]))
    control("fail", call=name, disk="", what=0xbad0021 if "_" in name else what, skip=earlier.count(name))


def agent_state(part):
    """Returns a part of what the host agent knows: its "tasks", the last "updates" that it received, by their paths, or
    the last "datastoreConfig"."""
    value, = (entry.value for entry in control("agentState") if entry.key == part)
    return {entry.key: entry.value for entry in value} if part == "updates" else value


def describe(fault):
    """Returns the fault's type, followed by its disk if it names one: "DiskHasPartitions h2"."""
    device = getattr(fault, "device", None)
    return type(fault).__name__ + (f" {device}" if device else "")


def messages(fault):
    """Returns the fault's messages as texts, such as ["some.key(h1, the reason)"]."""
    return [f"{message.key}({', '.join(str(argument.value) for argument in message.arguments or [])})"
            for message in fault.faultMessages or []]


class Task:
    """A task in the host agent that records its progress, and each attempt to end it as (state, result, fault)."""

    count = 0

    def __init__(self):
        Task.count += 1
        self.id = f"recorded-{Task.count}"
        self.progress = []
        self.ends = []
        ardelbridge.serve(self.id, types.Kor.Task, self)

    def GetInfo(self):
        return types.Kor.TaskInfo(task=ardelbridge.MoRef(types.Kor.Task, self.id), name=self.id, state=RUNNING)

    def SetProgress(self, percent):
        self.progress.append(percent)

    def SetState(self, state, result, fault):
        self.ends.append((state, result, fault))


class Scenario(unittest.TestCase):
    """The base class of scenarios. Removes all disk groups after each test, so that the next test starts with free
    disks."""

    maxDiff = None

    def tearDown(self):
        control("set", name="evacuationSeconds", value=0)
        self.free_disks()

    def free_disks(self):
        for cache, capacity in groups().items():
            self.run_task(provider.RemoveDiskMapping, [mapping(f"{cache} {capacity}")], None, 0)
        self.assertEqual(groups(), {})

    def run_task(self, function, *arguments, seconds=0):
        """Calls the function with a new task, and then lets `seconds` pass. The task must have ended by then. Returns
        its result and its fault."""
        task = Task()
        self.assertIsNone(function(*arguments, task.id))
        ardelbridge.advance_time(seconds)
        (state, result, fault), = task.ends
        self.assertEqual(state, ERROR if fault else SUCCESS)
        return result, fault


def main():
    unittest.main(module="__main__")
