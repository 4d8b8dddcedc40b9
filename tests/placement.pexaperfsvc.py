"""Tests which hosts are reported as suitable for a virtual machine. The cluster's scheduler uses these reports to place
machines."""
import struct
import uuid

import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, kernel_state, provider

CLUSTER = "0c000000-0000-0000-0000-000000000001"
VM = "0a000000-0000-0000-0000-000000000001"
FOREIGN = "0b000000-0000-0000-0000-000000000009"
OBJECTS = [f"0e000000-0000-0000-0000-{number:012}" for number in range(3)]
GB = 10**9
GIB = 2**30


def pairs(*items):
    return [types.Ardel.KeyAnyValue(key=key, value=value) for key, value in items]


def query(members, objects=(), size=10 * GIB, **position):
    """Returns (the numbers in the report's header, [(uuid, size in KiB, suitability of each member)])."""
    named = [f"{object}##{CLUSTER}" for object in objects]
    result = provider.QueryPexaBlncStats(members, pairs((VM, named)), pairs((VM, size)), *position.values())
    machines = [(str(uuid.UUID(bytes=id)), size, list(suitable)) for id, size, suitable in
                struct.iter_unpack(f"<16sI{len(members)}s", result.stats[24:])]
    return struct.unpack("<QQII", result.stats[:24]), machines


class Placement(scenario.Scenario):
    def setUp(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        self.members = [kernel_state()["nodeUuid"]]

    def tearDown(self):
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        for node in kernel_state()["clusters"][0]["nodes"]:
            if node["uuid"] != self.members[0]:
                control("removeNode", name=node["name"])
        control("setDisk", name="h1", field="used", value=0)
        control("set", name="faultDomain", value="")
        super().tearDown()
        provider.LeaveCluster()

    def suitable(self, *objects):
        (_, _, suitable), = query(self.members, objects)[1]
        return suitable

    def stretch(self):
        control("set", name="faultDomain", value="site-a")
        for name in "b", "d":
            control("addNode", cluster=CLUSTER, name=name, disks=1, gb=1000, faultDomain="site-b")
        control("addNode", cluster=CLUSTER, name="w", type=1)
        self.members += [node["uuid"] for node in kernel_state()["clusters"][0]["nodes"] if node["name"] in ("b", "d")]

    def add_object(self, object, **fields):
        control("addObject", uuid=object, on="h1 b", size=GIB, **fields)

    def test_all_cluster_members_are_suitable_for_a_machine_without_objects(self):
        control("setDisk", name="h1", field="used", value=100 * GB)
        self.assertEqual(query(self.members + [FOREIGN]),
                         ((781250000, 97656250, 1, 2), [(VM, 10485760, [1, 0])]))
        self.assertEqual(query([]), ((781250000, 97656250, 1, 0), []))
        # The report contains the size as a 32-bit number of KiB, so it shows at most this value.
        self.assertEqual(query(self.members, size=2**43)[1], [(VM, 2**32 - 1, [1])])

    def test_hosts_are_suitable_if_the_objects_are_read_from_their_site(self):
        self.stretch()
        self.add_object(OBJECTS[0], locality="site-a")
        self.assertEqual(self.suitable(OBJECTS[0]), [1, 0, 0])
        control("setObject", uuid=OBJECTS[0], field="locality", value="site-b")
        self.assertEqual(self.suitable(OBJECTS[0]), [0, 1, 1])
        self.add_object(OBJECTS[1])
        self.assertEqual(self.suitable(OBJECTS[1]), [1, 1, 1])
        self.assertEqual(self.suitable(OBJECTS[1], OBJECTS[0]), [0, 1, 1])
        # For older objects, the directory doesn't contain the site, but the kernel knows it.
        self.add_object(OBJECTS[2], locality="site-a", version=18)
        self.assertEqual(self.suitable(OBJECTS[2]), [1, 0, 0])
        self.assertEqual(self.suitable(OBJECTS[0], OBJECTS[2]), [0, 0, 0])
        # Unknown objects are ignored.
        self.assertEqual(self.suitable("nonsense", FOREIGN, OBJECTS[0]), [0, 1, 1])
        self.members += [FOREIGN, "nonsense"]
        self.assertEqual(self.suitable(OBJECTS[1]), [1, 1, 1, 0, 0])

    def test_refuses_invalid_arguments(self):
        members, vms, sizes = self.members, pairs((VM, [])), pairs((VM, GIB))
        for arguments in ((members, vms, []), (members, pairs(("0a", [])), sizes), (members, pairs((VM, None)), sizes),
                          (members, vms, pairs((VM, "1"))), (members, vms, pairs((VM, -1)))):
            with self.assertRaises(types.Ardel.Fault.InvalidArgument):
                provider.QueryPexaBlncStats(*arguments)
        for arguments in (None, vms, sizes), (members, None, sizes), (members, vms, None), (members, [None], sizes), \
                ([1], vms, sizes):
            with self.assertRaisesRegex(types.Ardel.RuntimeFault, "Type Mismatch"):
                provider.QueryPexaBlncStats(*arguments)
        more = provider.QueryPexaBlncStats(members, vms, sizes + pairs((FOREIGN, None)))
        self.assertEqual(more.stats, provider.QueryPexaBlncStats(members, vms, sizes).stats)
        with self.assertRaises(TypeError):
            provider.QueryPexaBlncStats(members, vms)
        control("fail", call="Pexa_GetCapacityWithCondition", what=5)
        with self.assertRaises(types.Ardel.Fault.SystemError):
            provider.QueryPexaBlncStats(members, vms, sizes)


if __name__ == "__main__":
    scenario.main()
