"""A client's first session with the daemon: claims disks into a disk group, and takes one back."""
import time

import ardelbridge
from ardelbridge import types

SUCCESS = 2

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


print("The host's disks")
show_disks()
follow("Adding naa.ssd0 with naa.cap0, naa.cap1 and naa.cap2:",
       client.call("pexaSystem", "AddDisks", disks("naa.ssd0", "naa.cap0", "naa.cap1", "naa.cap2")))
show_disks()
evacuate = types.Kor.Host.MaintenanceSpec(
    pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"))
follow("Removing naa.cap1, whose data goes to the others:",
       client.call("pexaSystem", "RemoveDisk", disks("naa.cap1"), evacuate, 0))
show_disks()
