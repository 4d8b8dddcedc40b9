"""Tests a host's whole life as a client: the host joins a cluster, gets disks, enters and leaves maintenance mode, and
leaves the cluster. After each step, the client reads the host's state in several ways, and all results must match."""
import json
import time
import unittest

from daemon import CLUSTER, EVACUATION, ROOT, RUNNING, SOCKET, SUCCESS, SYSTEM, SYSTEM_EX, Daemon, make_host

import ardelbridge  # must come after the line above, which sets PEXA_ROOT
from ardelbridge import MoRef, types

INTERNAL_SYSTEM = MoRef(types.Kor.Host.PexaInternalSystem, "ha-pexa-internal-system")
NEIGHBORS = MoRef(types.Kor.Host.PexaTaskTracker, "neighbors")
ConfigInfo = types.Kor.Pexa.Host.ConfigInfo
DISKS = ["naa.cap0", "naa.cap1", "naa.ssd0"]
OBJECTS = [f"0e000000-0000-0000-0000-{number:012}" for number in range(3)]
IN_SERVICE, IN_MAINTENANCE = 0, 6

# Serves the objects of the management API, and an object "neighbors". When a client calls its method GetTaskStatus, two
# more hosts join the cluster, and this host gets storage objects.
SERVICE = f"""
import ardelbridge, pexaperfsvc
from ardelbridge import control, types
control("set", name="evacuationSeconds", value=1)
class Neighbors:
    def GetTaskStatus(self):
        for name in "bd":
            control("addNode", cluster={CLUSTER!r}, name=name, disks=2, gb=1000)
        for uuid in {OBJECTS!r}:
            control("addObject", uuid=uuid, on="host-a")
        return []
ardelbridge.serve("neighbors", types.Kor.Host.PexaTaskTracker, Neighbors())
ardelbridge.connect({SOCKET!r})
print("ready", flush=True)
ardelbridge.run()
"""


class HostLifecycle(unittest.TestCase):
    maxDiff = None

    def setUp(self):
        make_host(ROOT)
        self.expected = {"cluster": "", "site": "", "nics": [], "disks": [], "members": 0, "objects": [], "phase": None,
                         "objects here": 0}

    def run_task(self, object, method, *arguments):
        task, shown = self.client.call(object, method, *arguments), []
        while (info := self.client.call(task, "GetInfo")).state == RUNNING:
            shown.append(info.progress or 0)
        self.assertEqual((info.error, info.state, info.progress), (None, SUCCESS, 100))
        self.assertEqual(shown, sorted(shown))
        return set(shown)

    def entries(self, type):
        """Returns this host's entries in its cluster's directory, by their uuids."""
        query = types.Kor.Host.PexaInternalSystem.QuilmQuery(type=type, owner="PEXA_UUID_SELF")
        answer = json.loads(self.client.call(INTERNAL_SYSTEM, "QueryQuilm", [query]))
        return {entry["uuid"]: entry["content"] for entry in answer["result"]}

    def read_state(self):
        """Reads the host's state in several ways, and returns it if all results match. Otherwise returns the two
        results that contradict each other."""
        config = self.client.call(SYSTEM, "GetConfig")
        node, site = config.clusterInfo.nodeUuid, config.faultDomainInfo.name
        disks = {disk.pexaDiskInfo.pexaUuid: disk.canonicalName for mapping in config.storageInfo.diskMapping or []
                 for disk in [mapping.ssd, *mapping.nonSsd]}
        statuses = self.client.call(SYSTEM_EX, "QueryHostStatusEx", []) or []
        objects = self.client.call(SYSTEM_EX, "GetDobmObjects") or []
        configurations = self.entries("DOBM_OBJECT")
        phases = [entry["decomState"] for entry in self.entries("NODE_DECOM_STATE").values()]

        by_config = ("", "", [], [], [])
        if config.enabled:
            by_config = (config.clusterInfo.uuid, node, [node], sorted(disks), [site])
        by_cluster = (*([(status.clusterUuid, status.nodeUuid) for status in statuses] or [("", "")])[0],
                      list(self.entries("NODE")), sorted(self.entries("DISK")),
                      [entry["faultDomainName"] for entry in self.entries("NODE_FAULT_DOMAIN").values()])
        if by_config != by_cluster or objects != sorted(configurations):
            return (by_config, objects), (by_cluster, configurations)
        return {
            "cluster": config.clusterInfo.uuid, "site": site, "nics": [port.device for port in config.networkInfo.port or []],
            "disks": sorted(disks.values()), "members": sum(len(status.memberUuids) for status in statuses),
            "objects": objects, "phase": phases[0] if phases else None,
            "objects here": sum(any(uuid in json.dumps(content) for uuid in disks) for content in configurations.values())}

    def assertHost(self, **changes):
        """Checks that the properties in `changes` have these new values, and that the rest of the host's state is
        unchanged. Waits up to 20 s, because the directory is updated a moment after each change."""
        self.expected |= {name.replace("_", " "): value for name, value in changes.items()}
        end = time.monotonic() + 20
        while (found := self.read_state()) != self.expected and time.monotonic() < end:
            pass
        self.assertEqual(found, self.expected)

    def run_lifecycle(self, after_step):
        self.client = ardelbridge.connect(SOCKET)
        self.assertHost()
        self.run_task(SYSTEM, "Update", types.Kor.Pexa.Host.ConfigInfoEx(
            enabled=True, clusterInfo=ConfigInfo.ClusterInfo(uuid=CLUSTER),
            faultDomainInfo=ConfigInfo.FaultDomainInfo(name="site-a")))
        after_step()
        self.assertHost(cluster=CLUSTER, site="site-a", members=1, phase=IN_SERVICE)
        self.client.call(SYSTEM_EX, "SelectPexaKelmnic", "pexa", "kelm1")
        after_step()
        self.assertHost(nics=["kelm1"])
        self.run_task(SYSTEM, "AddDisks", [types.Kor.Host.ScsiDisk(canonicalName=name) for name in DISKS])
        after_step()
        self.assertHost(disks=DISKS)
        self.client.call(NEIGHBORS, "GetTaskStatus")
        self.assertHost(members=3, objects=OBJECTS, objects_here=3)
        self.assertGreater(len(self.run_task(SYSTEM_EX, "PexaEnterMaintenanceMode", EVACUATION, None)), 3)
        after_step()
        self.assertHost(phase=IN_MAINTENANCE, objects_here=0)
        self.run_task(SYSTEM_EX, "PexaExitMaintenanceMode", None)
        after_step()
        self.assertHost(phase=IN_SERVICE)
        self.run_task(SYSTEM, "Update", ConfigInfo(enabled=False))
        after_step()
        self.assertHost(cluster="", members=0, objects=[], phase=None)

    def test_state_is_consistent_after_each_step(self):
        with Daemon(SERVICE) as daemon:
            self.run_lifecycle(lambda: None)
            self.assertEqual(daemon.stop(), (0, ""))

    def test_state_is_consistent_after_each_kill_of_the_daemon(self):
        with Daemon(SERVICE) as daemon:
            def restart():
                daemon.kill_and_start()
                self.client = ardelbridge.connect(SOCKET)

            self.run_lifecycle(restart)


if __name__ == "__main__":
    unittest.main()
