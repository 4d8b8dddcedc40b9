"""Shows a host's first minute: it joins a cluster, adds disks, loses another host and a disk for a while, erases a disk, and
enters and leaves maintenance mode. Everything that an administrator would do is done through the API.
"""
import time

import ardelbridge
from ardelbridge import control, types
from client import CLUSTER, SUCCESS, claim_disks, client, dump, evacuation, follow, join_cluster, show_disks


def tell(text):
    """Prints the text, and waits until it can be read."""
    print(text, flush=True)
    time.sleep(2)


def show_cluster():
    """Prints the cluster's health and capacity, after waiting until the directory shows the latest change."""
    time.sleep(0.3)
    status = client.call("pexaSystem", "QueryHostStatus")
    capacity = dump("PEXA_CLUSTER_CAPACITY")["result"][0]["content"]
    total, used = (capacity[name] / 1e12 for name in ("totalRawCapacity", "usedRawCapacity"))
    role = {"master": "the master", "backup": "the backup"}.get(status.nodeState.state, "a normal member")
    print(f"    {status.health}, {len(status.memberUuids)} members, this host is {role}; {used:.1f} of {total:.1f} TB in use")


def show_what_if():
    """Prints what would happen to the host's data in each of the three maintenance modes."""
    node = client.call("pexaSystem", "QueryHostStatus").nodeUuid
    result = client.call("pexaSystemEx", "QueryWhatIfEvacuationResult", node)
    for mode, detail in (("move no data", result.noAction), ("keep objects accessible", result.ensureAccess),
                         ("move all data", result.evacAllData)):
        print(f"    {mode:24} {detail.bytesToSync >> 20:6} MB to move, {len(detail.inaccessibleObjects or [])} objects "
              f"inaccessible, {len(detail.incompliantObjects or [])} with less protection")


def show_syncing():
    """Prints how much data remains to be synchronized, until nothing does."""
    system = ardelbridge.MoRef(types.Kor.ComputeResource, "ha-compute-res")
    wanted = types.Kor.Cluster.PexaSyncingObjectFilter(numberOfObjects=0)
    left = None
    while left != 0:
        found = client.call("pexa-object-system", "QuerySyncingPexaObjectsSummary", system, wanted)
        if found.totalBytesToSync != left:
            left = found.totalBytesToSync
            objects = "1 object," if found.totalObjectsToSync == 1 else f"{found.totalObjectsToSync} objects,"
            rest = f", {found.totalRecoveryETA} s left" if found.totalRecoveryETA else ""  # 0 if unknown or less than 1 s
            print(f"    {objects:10} {left >> 20:5} MB to synchronize{rest}")
        time.sleep(0.1)


def show_moved():
    """Returns a function for follow() that describes how many objects and megabytes have left the host."""
    last = ""

    def describe(info):
        nonlocal last
        arguments = getattr(info.description, "arguments", None)
        if not arguments:
            return last if info.state == SUCCESS else ""
        done, last = (f"{arguments[i].value}/{arguments[i + 2].value}" for i in (0, 1))
        return done
    return describe


tell("A new host is in no cluster, and its disks are free:")
show_disks()
join_cluster("It joins a cluster:")
client.call("pexaSystemEx", "SelectPexaKelmnic", "pexa", "kelm1")
tell("Its network interface kelm1 now carries storage traffic, and two other hosts join:")
for name in ("host-b", "host-c"):
    control("addNode", cluster=CLUSTER, name=name, disks=3, gb=1000, usedGb=700)
show_cluster()
claim_disks("It adds naa.ssd0 with naa.cap0, naa.cap1 and naa.cap2:", "naa.ssd0", "naa.cap0", "naa.cap1", "naa.cap2")
show_cluster()
tell("host-b fails:")
control("setNode", name="host-b", field="alive", value=False)
show_cluster()
tell("host-b is back:")
control("setNode", name="host-b", field="alive", value=True)
show_cluster()
follow("Removing naa.cap1, after moving its data to the other disks:", client.call(
    "pexaSystem", "RemoveDisk", [types.Kor.Host.ScsiDisk(canonicalName="naa.cap1")], evacuation(), 0))
follow("Erasing naa.cap1:", client.call("pexaSystemEx", "WipeDisk", ["naa.cap1"]))
show_disks()
tell("Ten objects now have data on this host. Two of them have no copy on another host.")
for number in range(10):
    control("addObject", uuid=f"0b000000-0000-0000-0000-{number:012}", on="host-a" if number < 2 else "host-a host-b")
tell("Their disk fails for a moment, and must then catch up with the copies on host-b:")
for mounted in False, True:
    control("setDisk", name="naa.cap0", field="mounted", value=mounted)
show_syncing()
tell("What would happen if the host entered maintenance mode now:")
show_what_if()
follow("Entering maintenance mode, after moving all data away (objects/MB):",
       client.call("pexaSystemEx", "PexaEnterMaintenanceMode", evacuation(), None), show_moved())
follow("Leaving maintenance mode:", client.call("pexaSystemEx", "PexaExitMaintenanceMode", None))
show_cluster()
print("Other demos: ./dev run daemon/demo/NAME.py. NAME is storage_pool, encryption, statistics or directory.")
