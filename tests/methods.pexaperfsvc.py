"""Calls every method of the host's managed objects as an API client, with arguments that are generated from the API's
schema. Each call, and each task that it starts, must succeed or fail with a fault that explains the problem."""
import json
import os
import re

import ardelbridge
from ardelbridge import MoRef, control, types

import scenario
from scenario import disks, kernel_state, provider

OBJECTS = {
    "kor.host.PexaSystem": "pexaSystem",
    "kor.host.PexaSystemEx": "pexaSystemEx",
    "kor.host.PexaDiskManagementSystem": "ha-pexa-disk-management-system",
    "kor.cluster.PexaObjectSystem": "pexa-object-system",
    "kor.host.PexaInternalSystem": "ha-pexa-internal-system",
    "kor.host.PexaTaskTracker": "ha-pexa-task-tracker",
}
# Methods that aren't implemented.
NOT_IMPLEMENTED = set("""
    GetAboutInfoEx GetLocalAffinityVmList QueryHostBlncStats QueryNvdimmSystemInfo

    SetPexaObjectPolicy QueryPexaObjectInformation QueryObjectIdentities DeleteObjects QueryInaccessibleVmSwapObjects
    QueryInactiveDataProtectionSpaceUsage RelayoutObjects HostRelayoutObjects GetExtraObjectAttributes
    CheckPolicyRegulationCompliance QueryPexaManagedObjectUuids

    RetrieveCapability QueryDiskMappings PexaScanNamespace PexaRealignPexaSparseOffline PexaGetOpenV2PexaSparseChain
    PexaRealignPexaSparseOnline PexaAlignObjectSize PexaRemoveConcat PexaQueryUnalignedStatus
    QueryDataEfficiencyCapacityState FixPexaObjects PexaScanObjects QueryPexaInaccessibleObjects
""".split())

# Methods that change a disk group or a storage pool, and fail because the host doesn't have it.
WITHOUT_DISKS = set("""
    RebuildDiskGroup UpgradeFormatVersionForDiskMapping UnmountStoragePoolDisks UnmountStoragePoolDisksByName
    UpdateStoragePoolDisk
""".split())

CLUSTER = "0c000000-0000-0000-0000-000000000001"
CONTAINER = "0c00000000000000-0000000000000001"
OBJECT = "0e000000-0000-0000-0000-000000000001"
OTHER = "0f000000-0000-0000-0000-000000000001"
# Valid values for parameters and properties, by their names or by "owner.name". A function is called to get the value.
# None means that the parameter or property is left out.
VALID_VALUES = {
    "canonicalName": "s1", "disk.canonicalName": "h3", "ssd.canonicalName": "s2", "nonSsd.canonicalName": "h4",
    "disks": "h4", "diskName": "h4", "diskType": "singleTier", "objectAction": "evacuateAllData",
    "clusterUuid": CLUSTER, "clusterUuids": CLUSTER, "clusterInfo": None, "config.enabled": None,
    "storageInfo": None, "pexaKrennEnabled": None,
    "evacEntityUuid": kernel_state()["nodeUuid"], "dedupStoreUuid": "0d000000-0000-0000-0000-000000000001",
    "dobmObj": OBJECT, "uuids": OBJECT, "objUuids": OBJECT, "pexaObjectUuids": OBJECT,
    "vmId": f"[pexaDatastore] {OBJECT}/vm.zelt", "vmIds": f"[pexaDatastore] {OBJECT}/vm.zelt", "operation": "update",
    "dsUrl": f"/bvfs/volumes/pexa:{CONTAINER}", "getTopLevelDirectories.cid": f"pexa:{CONTAINER}", "cid": CONTAINER,
    "trafficType": "pexa", "kelmnic": "kelm1", "device": "kelm1", "upstreamIpAddress": "224.1.2.3",
    "downstreamIpAddress": "224.2.3.4", "policy": "stripeWidth", "specs.type": "uint32", "queries.type": "DISK",
    "diskUuids": lambda: scenario.uuid("h4"), "task": lambda: ardelbridge.call(
        "ha-pexa-task-tracker", "CreateAndMonitorTask", "kor.x", "a test", True, False),
    "queries.uuid": "", "queries.owner": "",
}


def read_schema():
    """Returns the API's types, as the built libraries register them, by the names of their classes."""
    with open(os.environ["PEXA_ROOT"] + "/api-schema.json") as file:
        return {capitalize(type["schema"]): type for library in json.load(file)["libraries"]
                for type in library["types"]}


def capitalize(name):
    """Converts a name like "kor.HostSystem" to "KorHostSystem"."""
    return "".join(word[0].upper() + word[1:] for word in name.split("."))


SCHEMA = read_schema()


class Arguments:
    """Generates the arguments for a method. `text` is a function that returns the value of a text. Its arguments are
    the name of the text, and that of the method or object to which the text belongs. If it returns None, the argument
    is left out. If `optional` is false, all optional arguments are left out."""

    def __init__(self, text, optional=True):
        self._text, self._optional = text, optional

    def make(self, items, owner):
        return {item["name"]: self._make(item, owner) for item in items
                if (self._optional or not item.get("optional")) and self._text(owner, item["name"]) is not None}

    def _make(self, item, owner):
        type, name = item["type"], item["name"]
        if type == "Bool":
            value = True
        elif type in ("Int", "Long"):
            value = 1000 if "timeout" in name.lower() else 1
        elif type in ("String", "Any"):
            value = self._text(owner, name)
        else:
            value = self._make_object(type, name)
        return [value] if item.get("array") else value

    def _make_object(self, type, name):
        declared, found = SCHEMA[type], types
        for word in declared["schema"].split("."):
            found = getattr(found, "Ardel" if word == "ardl" else capitalize(word))
        if declared["kind"] == "interface":
            return MoRef(found, self._text("", name))
        properties = []
        while declared:
            properties += declared["properties"]
            declared = SCHEMA.get(declared.get("parent"))
        return found(**self.make(properties, name))


def valid_value(owner, name):
    value = VALID_VALUES.get(f"{owner}.{name}", VALID_VALUES.get(name, name))
    return value() if callable(value) else value


# Texts of internal errors, which clients must not see: errors of the Python interpreter, and the error of the directory
# on a host outside any cluster.
INTERNAL = r"\w+Error: |Traceback|shutting down"


def explains_the_problem(fault):
    """Returns true if the fault's type or one of its texts explains the problem, and if it contains no internal
    errors."""
    vague = "SystemError", "RuntimeFault", "MethodFault", "InvalidArgument", "PexaFault", "PexaDiskFault"
    words = re.search(r'(reason|message|invalidProperty|key) = "[^"]', repr(fault))
    return bool(words or type(fault).__name__ not in vague) and not re.search(INTERNAL, repr(fault))


class Methods(scenario.Scenario):
    def setUp(self):
        self.client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
        for name in "sharedSecret", "accessKeyId", "secretAccessKey", "sessionToken", "region":
            control("setSecret", name=name, value=name)

    def tearDown(self):
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        if provider.QueryHostStatus().clusterUuid:
            control("removeNode", name="b")
            provider.LeaveCluster()
        ardelbridge.advance_time(60)
        super().tearDown()

    def call(self, object, method, arguments):
        """Calls a method, and waits for the task if it returns one. Returns the fault of the call or the task, or
        None."""
        try:
            answer = self.client.call(object, method, *arguments)
        except types.Ardel.MethodFault as fault:
            return fault
        self.assertNotRegex(repr(answer), INTERNAL, method)
        if not isinstance(answer, MoRef):
            return None
        ardelbridge.advance_time(500)
        info = self.client.call(answer, "GetInfo")
        self.assertEqual(info.state, scenario.ERROR if info.error else scenario.SUCCESS, method)
        return info.error

    def call_all(self, arguments):
        """Calls all methods, and returns the names of those that fail. Those that aren't implemented are not
        included."""
        failed, not_implemented, unexplained = set(), set(), []
        for interface, object in OBJECTS.items():
            for declared in SCHEMA[capitalize(interface)]["methods"]:
                method, parameters = capitalize(declared["name"]), declared["parameters"]
                given = arguments.make(parameters, declared["name"])
                fault = self.call(object, method, [given.get(parameter["name"]) for parameter in parameters])
                if isinstance(fault, types.Ardel.Fault.NotImplemented):
                    not_implemented.add(method)
                elif fault:
                    failed.add(method)
                    if not explains_the_problem(fault):
                        unexplained.append(f"{method}: {fault}")
        self.assertEqual(unexplained, [])
        self.assertEqual(not_implemented, NOT_IMPLEMENTED)
        return failed

    def call_all_with_useless_arguments(self):
        """Calls all methods without optional arguments, and then with texts that name nothing that exists."""
        self.call_all(Arguments(valid_value, optional=False))
        for text in "nope", "", OTHER:
            self.call_all(Arguments(lambda owner, name: text))

    def test_calls_outside_any_cluster_succeed_or_explain_why_they_fail(self):
        self.assertEqual(self.call_all(Arguments(valid_value)), set("""
            AddDisks RemoveDisk UnmountDiskMapping UnmountDiskMappingEx RecommissionNode CreateDedupStore
            ConvertObjectsForEncryption GetDobmObjectStats GetTopLevelDirectories UpdateVmMetadata VmMonitorWatchObjects
            VmMonitorUnwatchObjects QuerySyncingPexaObjects QuerySyncingPexaObjectsSummary""".split()) | WITHOUT_DISKS)
        self.call_all_with_useless_arguments()
        self.assertFalse(provider.QueryHostStatus().clusterUuid)
        for method, *arguments in ("ClearVmMetadata", 1000), ("GetTopLevelDirectories", None), \
                ("QueryVmMetadata", None, None):
            self.assertFalse(self.client.call("pexaSystemEx", method, *arguments), method)

    def test_calls_in_a_cluster_succeed_or_explain_why_they_fail(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        control("addNode", cluster=CLUSTER, name="b", disks=1, gb=1000)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        ardelbridge.advance_time(60)
        control("addObject", uuid=OBJECT, on="h1", name="vm1")
        self.assertEqual(self.call_all(Arguments(valid_value)), {
            "UnmountDiskMapping", "UnmountDiskMappingEx",  # an earlier call has removed the disk group
            *WITHOUT_DISKS,
            "CreateDedupStore", "AddStoragePoolDisk", "DeleteStoragePoolDisk"})  # these need a host with a storage pool
        self.call_all_with_useless_arguments()
        self.assertEqual(provider.QueryHostStatus().clusterUuid, CLUSTER)


if __name__ == "__main__":
    scenario.main()
