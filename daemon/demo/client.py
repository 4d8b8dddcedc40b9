"""Functions that the demos share: a client of the daemon that shows tasks, disks and entries of the cluster's directory."""
import json
import time

import ardelbridge
from ardelbridge import types

SUCCESS = 2
CLUSTER = "0c000000-0000-0000-0000-000000000001"

client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


def follow(title, task, describe=lambda info: f"{info.progress or 0}%", until=None):
    """Prints the task's progress until it ends, or until it reaches `until` percent. Returns the task's result."""
    print(title, end=" ", flush=True)
    shown = ""
    while True:
        info = client.call(task, "GetInfo")
        if describe(info) != shown:
            shown = describe(info)
            print(shown, end=" ", flush=True)
        if info.state >= SUCCESS or (info.progress or 0) == until:
            break
        time.sleep(0.02)
    print()
    if info.error:
        raise info.error
    return info.result


def join_cluster(title):
    info = types.Kor.Pexa.Host.ConfigInfo
    follow(title, client.call("pexaSystem", "Update", info(
        enabled=True, clusterInfo=info.ClusterInfo(uuid=CLUSTER), faultDomainInfo=info.FaultDomainInfo(name="site-a"))))


def claim_disks(title, *names):
    disks = [types.Kor.Host.ScsiDisk(canonicalName=name) for name in names]
    follow(title, client.call("pexaSystem", "AddDisks", disks))


def dump(*items):
    """Returns entries of the cluster's directory. Each item is a type of entries, or an option such as "limit:1"."""
    queries = [types.Kor.Host.PexaInternalSystem.QuilmQuery(type=str(item)) for item in items]
    return json.loads(client.call("ha-pexa-internal-system", "QueryQuilm", queries))


def show_disks():
    for result in client.call("pexaSystem", "QueryDisksForPexa", []):
        in_pool = result.storagePoolDiskState == "inUse"
        print(f"    {result.disk.canonicalName:10} {'in the pool' if in_pool else result.state:12} {result.pexaUuid or ''}")


def evacuation():
    """Returns a specification that moves all data to other disks before an operation."""
    return types.Kor.Host.MaintenanceSpec(
        pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"))
