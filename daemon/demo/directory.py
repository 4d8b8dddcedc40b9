"""Prints the contents of a cluster's directory: the number of entries of each type, and an example of each."""
import json
import time

from ardelbridge import control
from client import CLUSTER, claim_disks, client, dump, join_cluster

TYPES = range(1, 93)

join_cluster("A host joins a cluster:")
for name in ("host-b", "host-c"):
    control("addNode", cluster=CLUSTER, name=name, disks=3, gb=1000, usedGb=700)
claim_disks("Two other hosts join, too. The first host adds all of its disks:",
            *[result.disk.canonicalName for result in client.call("pexaSystem", "QueryDisksForPexa", [])])
for number in range(1, 6):
    control("addObject", uuid=f"0e000000-0000-0000-0000-{number:012}", name=f"machine-{number}")
time.sleep(0.3)  # the directory shows the capacities a moment later

print(f"{'count':>5} {'type':28} contents of the first entry")
for number in TYPES:
    answer = dump(number, "limit:1")
    for entry in answer["result"]:
        content = json.dumps(entry["content"])
        print(f"{answer['totalCount']:5} {entry['type']:28} {content[:100]}{'...' if len(content) > 100 else ''}")
print(f"{dump(*TYPES, 'limit:0')['totalCount']:5} entries in total")
