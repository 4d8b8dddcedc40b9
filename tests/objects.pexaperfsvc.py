"""Tests what a host does with its cluster's objects without being asked. It counts its objects that depend on another
site, and adapts the storage policies of the datastore's own objects to the size of the cluster."""
import ardelbridge
from ardelbridge import control

import scenario
from scenario import disks, entries, kernel_state, provider

CLUSTER = "0c000000-0000-0000-0000-000000000001"
A = kernel_state()["nodeUuid"]
DEPENDENT, OTHER, FOREIGN = (f"0e000000-0000-0000-0000-{number:012}" for number in range(3))
DATASTORE_OBJECTS = ".Nimbar-HA", "fcd", "catalog"


def add_nodes(names, site=""):
    for name in names:
        control("addNode", cluster=CLUSTER, name=name, disks=1, gb=1000, faultDomain=site)


def set_stale(object, bytes, on="b d"):
    """Sets how many bytes are missing in the object's copies on these nodes."""
    for node in on.split():
        control("setCopy", uuid=object, on=node, field="bytesToSync", value=bytes)


def fitness():
    """Returns how many of this host's objects depend on another site, or None if this number isn't published yet."""
    return next((entry["fitness"] for entry in entries("NODE_FITNESS") if entry["owner"] == A), None)


def policies():
    return {object["policy"] for object in kernel_state()["objects"]}


class Objects(scenario.Scenario):
    def setUp(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        control("set", name="resyncRate", value=1)

    def tearDown(self):
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        for node in kernel_state()["clusters"][0]["nodes"]:
            if node["uuid"] != A:
                control("removeNode", name=node["name"])
        control("set", name="faultDomain", value="")
        control("set", name="resyncRate", value=0)
        super().tearDown()
        provider.LeaveCluster()

    def stretch(self, here, there):
        control("set", name="faultDomain", value="site-a")
        add_nodes(here, "site-a")
        add_nodes(there, "site-b")
        control("addNode", cluster=CLUSTER, name="w", type=1)

    def test_the_number_of_objects_that_depend_on_another_site_is_published(self):
        self.stretch("", "bd")
        control("addObject", uuid=DEPENDENT, on="h1 b d")
        control("addObject", uuid=OTHER, on="h2 b d")
        ardelbridge.advance_time(10)
        self.assertIsNone(fitness(), "The host must not have noticed the witness before it is refreshed")
        provider.RefreshPexaSystem()
        for bytes, expected in (10**6, 1), (0, 0), (10**6, 1):
            set_stale(DEPENDENT, bytes)
            for second in range(5):  # constant changes to another object must not delay the count
                set_stale(OTHER, 10**6 + second, "h2")
                ardelbridge.advance_time(1)
            self.assertEqual(fitness(), expected)

        provider.LeaveCluster()
        ardelbridge.advance_time(10)
        provider.JoinCluster(CLUSTER, 0, "", 0)
        ardelbridge.advance_time(60)
        control("addObject", uuid=FOREIGN, on="b h1 d")
        set_stale(FOREIGN, 10**6)
        before = [entry["owner"] for entry in entries("DOBM_OBJECT") if entry["uuid"] == FOREIGN]
        self.assertNotEqual(before, [A])
        known = fitness()
        control("setObject", uuid=FOREIGN, field="owner", value=A)
        ardelbridge.advance_time(1 + 5)
        self.assertEqual(fitness(), known + 1)

        control("removeNode", name="w")
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(5)
        control("removeObject", uuid=FOREIGN)
        ardelbridge.advance_time(5)
        self.assertEqual(fitness(), known + 1, "Without a witness, the number must not be updated")

    def add_datastore_objects(self):
        for number, name in enumerate(DATASTORE_OBJECTS):
            control("addObject", uuid=f"0d000000-0000-0000-0000-{number:012}", name=name)

    def change_disks(self, names="s2 h3"):
        """Adds disks to the host. Returns the policies that the datastore's objects have 5 s later."""
        self.assertIsNone(self.run_task(provider.AddDisks, disks(names))[1])
        ardelbridge.advance_time(5)
        return policies()

    def test_datastore_objects_tolerate_more_failures_in_a_larger_cluster(self):
        self.add_datastore_objects()
        self.assertEqual(self.change_disks(), {'(("hostFailuresToTolerate" i0))'})
        add_nodes("bcdefgh")
        self.assertEqual(self.change_disks("h4"), {'(("hostFailuresToTolerate" i3))'})

    def test_datastore_objects_tolerate_the_failure_of_a_site(self):
        self.add_datastore_objects()
        self.stretch("bcde", "fghijk")
        self.assertEqual(self.change_disks(), {'(("hostFailuresToTolerate" i1) ("subFailuresToTolerate" i1))'})

    def test_sets_the_policies_again_if_disks_are_added_meanwhile(self):
        self.add_datastore_objects()
        control("hold", call="ObjLib_SetPolicy")
        self.assertEqual(self.change_disks(), {""})
        add_nodes("bcdefgh")
        self.change_disks("h4")
        control("release", call="ObjLib_SetPolicy")
        ardelbridge.advance_time(5)
        self.assertEqual(policies(), {'(("hostFailuresToTolerate" i3))'})


if __name__ == "__main__":
    scenario.main()
