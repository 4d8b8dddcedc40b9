"""A host's first minute: it joins a cluster, claims disks and gets objects, outlives the loss of a neighbour and of a disk,
has a disk erased that it gives back, and goes through maintenance. All that its administrator does goes through the API.
"""
import time

import ardelbridge
from ardelbridge import control, types
from client import CLUSTER, SUCCESS, claim_disks, client, dump, evacuation, follow, join_cluster, show_disks


def tell(text):
    """And gives a moment to read it."""
    print(text, flush=True)
    time.sleep(2)


def show_cluster():
    """As soon as the directory has it: capacities come a moment after what changed them."""
    time.sleep(0.3)
    status = client.call("pexaSystem", "QueryHostStatus")
    capacity = dump("PEXA_CLUSTER_CAPACITY")["result"][0]["content"]
    total, used = (capacity[name] / 1e12 for name in ("totalRawCapacity", "usedRawCapacity"))
    role = {"master": "leads", "backup": "would lead next"}.get(status.nodeState.state, "follows")
    print(f"    {status.health}, {len(status.memberUuids)} members, this host {role}; {used:.1f} of {total:.1f} TB in use")


def show_what_if():
    """What would happen to the host's data in maintenance, in each of the three modes."""
    node = client.call("pexaSystem", "QueryHostStatus").nodeUuid
    result = client.call("pexaSystemEx", "QueryWhatIfEvacuationResult", node)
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


def show_moved():
    """So many objects and megabytes have left the host; all have when the task succeeds."""
    last = ""

    def describe(info):
        nonlocal last
        arguments = getattr(info.description, "arguments", None)
        if not arguments:
            return last if info.state == SUCCESS else ""
        done, last = (f"{arguments[i].value}/{arguments[i + 2].value}" for i in (0, 1))
        return done
    return describe


tell("A new host is in no cluster, and its disks are free")
show_disks()
join_cluster("It joins a cluster:")
client.call("pexaSystemEx", "SelectPexaKelmnic", "pexa", "kelm1")
tell("Its interface kelm1 carries the storage traffic, and two neighbours follow")
for name in ("host-b", "host-c"):
    control("addNode", cluster=CLUSTER, name=name, disks=3, gb=1000, usedGb=700)
show_cluster()
claim_disks("It claims naa.ssd0 with naa.cap0, naa.cap1 and naa.cap2:", "naa.ssd0", "naa.cap0", "naa.cap1", "naa.cap2")
show_cluster()
tell("host-b dies")
control("setNode", name="host-b", field="alive", value=False)
show_cluster()
tell("host-b is back")
control("setNode", name="host-b", field="alive", value=True)
show_cluster()
follow("The host gives naa.cap1 back, whose data goes to the others:", client.call(
    "pexaSystem", "RemoveDisk", [types.Kor.Host.ScsiDisk(canonicalName="naa.cap1")], evacuation(), 0))
follow("Erasing naa.cap1 for good:", client.call("pexaSystemEx", "WipeDisk", ["naa.cap1"]))
show_disks()
tell("Ten objects have data on the host, two of them nowhere else")
for number in range(10):
    control("addObject", uuid=f"0b000000-0000-0000-0000-{number:012}", on="host-a" if number < 2 else "host-a host-b")
tell("Their disk goes away for a moment, and lacks what the others wrote meanwhile")
for mounted in False, True:
    control("setDisk", name="naa.cap0", field="mounted", value=mounted)
show_syncing()
tell("In maintenance there would be")
show_what_if()
follow("Entering maintenance, all data moves (objects/MB):",
       client.call("pexaSystemEx", "PexaEnterMaintenanceMode", evacuation(), None), show_moved())
follow("Leaving maintenance:", client.call("pexaSystemEx", "PexaExitMaintenanceMode", None))
show_cluster()
print("More: ./dev run daemon/demo/storage_pool.py, and directory.py, encryption.py and statistics.py beside it")
