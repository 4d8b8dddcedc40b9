"""A first session with the daemon: the host joins a cluster, claims disks, loses a neighbour, and gives a disk back."""
import time

import ardelbridge
import PyPexaMOProvider as provider
from ardelbridge import control, types

SUCCESS = 2
CLUSTER = "0c000000-0000-0000-0000-000000000001"

client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


def disks(*names):
    return [types.Kor.Host.ScsiDisk(canonicalName=name) for name in names]


def follow(title, task):
    """Shows the task's progress as it moves; returns its result."""
    print(title, end=" ", flush=True)
    shown = None
    while True:
        info = client.call(task, "GetInfo")
        if info.progress != shown:
            shown = info.progress
            print(f"{shown}%", end=" ", flush=True)
        if info.state >= SUCCESS:
            break
        time.sleep(0.02)
    print()
    if info.error:
        raise info.error
    return info.result


def show_disks():
    for result in client.call("pexaSystem", "QueryDisksForPexa", []):
        print(f"    {result.disk.canonicalName:10} {result.state:10} {result.pexaUuid or ''}")


def show_cluster():
    """As soon as the directory has it: capacities come a moment after what changed them."""
    time.sleep(0.3)
    status = client.call("pexaSystem", "QueryHostStatus")
    total, used = (value / 1e12 for value in provider.GetPexaDatastoreCapacity())
    role = {"master": "leads", "backup": "would lead next"}.get(status.nodeState.state, "follows")
    print(f"    {status.health}, {len(status.memberUuids)} members, this host {role}; {used:.1f} of {total:.1f} TB in use")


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
evacuate = types.Kor.Host.MaintenanceSpec(
    pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"))
follow("Removing naa.cap1, whose data goes to the others:",
       client.call("pexaSystem", "RemoveDisk", disks("naa.cap1"), evacuate, 0))
show_disks()
show_cluster()
