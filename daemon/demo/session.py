"""A first session with the daemon: the host joins a cluster, claims disks, loses a neighbour, has a disk erased that it
gives back, gets objects and loses a disk of theirs for a moment, and goes into maintenance.
"""
import time

import ardelbridge
import PyPexaMOProvider as provider
from ardelbridge import control, types
from client import client, evacuation, follow, show_disks

CLUSTER = "0c000000-0000-0000-0000-000000000001"


def disks(*names):
    return [types.Kor.Host.ScsiDisk(canonicalName=name) for name in names]


def show_cluster():
    """As soon as the directory has it: capacities come a moment after what changed them."""
    time.sleep(0.3)
    status = client.call("pexaSystem", "QueryHostStatus")
    total, used = (value / 1e12 for value in provider.GetPexaDatastoreCapacity())
    role = {"master": "leads", "backup": "would lead next"}.get(status.nodeState.state, "follows")
    print(f"    {status.health}, {len(status.memberUuids)} members, this host {role}; {used:.1f} of {total:.1f} TB in use")


def show_what_if():
    """What would happen to the host's data in maintenance, in each of the three modes."""
    result = client.call("pexaSystemEx", "QueryWhatIfEvacuationResult", provider.QueryHostStatus().nodeUuid)
    for mode, detail in (("without moving data", result.noAction), ("all objects accessible", result.ensureAccess),
                         ("all data elsewhere", result.evacAllData)):
        print(f"    {mode:24} {detail.bytesToSync >> 20:6} MB to move, {len(detail.inaccessibleObjects or [])} objects "
              f"inaccessible, {len(detail.incompliantObjects or [])} with less protection")


def show_syncing():
    """What is left to sync, until that is nothing."""
    system = ardelbridge.MoRef(types.Kor.ComputeResource, "ha-compute-res")
    wanted = types.Kor.Cluster.PexaSyncingObjectFilter(numberOfObjects=0)
    left = None
    while left != 0:
        found = client.call("pexa-object-system", "QuerySyncingPexaObjectsSummary", system, wanted)
        if found.totalBytesToSync != left:
            left = found.totalBytesToSync
            print(f"    {found.totalObjectsToSync} objects with {left >> 20:5} MB to sync, {found.totalRecoveryETA} s")
        time.sleep(0.1)


def moved(info):
    """So many objects and megabytes have left the host."""
    arguments = getattr(info.description, "arguments", None)
    return f"{arguments[0].value}/{arguments[2].value}" if arguments else ""


print("The host joins a cluster, and two neighbours follow")
provider.JoinCluster(CLUSTER, 0, "", 0)
for name in ("host-b", "host-c"):
    control("addNode", cluster=CLUSTER, name=name, disks=3, gb=1000, usedGb=700)
show_cluster()
print("Its disks")
show_disks()
follow("Adding naa.ssd0 with naa.cap0, naa.cap1 and naa.cap2:",
       client.call("pexaSystem", "AddDisks", disks("naa.ssd0", "naa.cap0", "naa.cap1", "naa.cap2")))
show_disks()
show_cluster()
print("host-b dies")
control("setNode", name="host-b", field="alive", value=False)
show_cluster()
print("host-b is back")
control("setNode", name="host-b", field="alive", value=True)
show_cluster()
follow("Removing naa.cap1, whose data goes to the others:",
       client.call("pexaSystem", "RemoveDisk", disks("naa.cap1"), evacuation(), 0))
show_disks()
show_cluster()
follow("Erasing naa.cap1 for good:", client.call("pexaSystemEx", "WipeDisk", ["naa.cap1"]))
status, = client.call("pexaSystemEx", "QueryWipeDiskStatus", ["naa.cap1"])
print(f"    {status.wipeState} after {(status.wipeCompleteTime - status.wipeStartTime).seconds} s; it is free for other uses")
print("Ten objects have data on the host, two of them nowhere else")
for number in range(10):
    control("addObject", uuid=f"0b000000-0000-0000-0000-{number:012}", on="host-a" if number < 2 else "host-a host-b")
print("Their disk goes away for a moment, and lacks what the others wrote meanwhile")
for mounted in False, True:
    control("setDisk", name="naa.cap0", field="mounted", value=mounted)
show_syncing()
print("In maintenance there would be")
show_what_if()
follow("Entering maintenance, all data moves (objects/MB):",
       client.call("pexaSystemEx", "PexaEnterMaintenanceMode", evacuation(), None), moved)
follow("Leaving maintenance:", client.call("pexaSystemEx", "PexaExitMaintenanceMode", None))
print("More: ./dev run daemon/demo/storage_pool.py, ./dev run daemon/demo/encryption.py")
