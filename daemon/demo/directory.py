"""What a cluster's directory holds: how many entries of each type, and one of each."""
import json
import time

import PyPexaMOProvider as provider
from ardelbridge import control, types
from client import client, follow

CLUSTER = "0c000000-0000-0000-0000-000000000001"
TYPES = range(1, 93)


def dump(*items):
    queries = [types.Kor.Host.PexaInternalSystem.QuilmQuery(type=str(item)) for item in items]
    return json.loads(client.call("ha-pexa-internal-system", "QueryQuilm", queries))


provider.JoinCluster(CLUSTER, 0, "", 0)
for name in ("host-b", "host-c"):
    control("addNode", cluster=CLUSTER, name=name, disks=3, gb=1000, usedGb=700)
found = [types.Kor.Host.ScsiDisk(canonicalName=result.disk.canonicalName)
         for result in client.call("pexaSystem", "QueryDisksForPexa", [])]
follow("A host of three claims its disks", client.call("pexaSystem", "AddDisks", found))
for number in range(1, 6):
    control("addObject", uuid=f"0e000000-0000-0000-0000-{number:012}", name=f"machine-{number}")
time.sleep(0.3)  # capacities come a moment later

for number in TYPES:
    answer = dump(number, "limit:1")
    for entry in answer["result"]:
        content = json.dumps(entry["content"])
        print(f"{answer['totalCount']:4} {entry['type']:28} {content[:100]}{'...' if len(content) > 100 else ''}")
print(f"{dump(*TYPES, 'limit:0')['totalCount']:4} in all")
