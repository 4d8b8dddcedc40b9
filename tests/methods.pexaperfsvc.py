"""A client calls every method of the host's managed objects, with arguments made from the API's schema. Each call ends in
an answer or in a fault that says what is wrong, and so does each task.
"""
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
# Nobody answers these.
UNANSWERED = set("""
    GetAboutInfoEx GetLocalAffinityVmList QueryHostBlncStats QueryNvdimmSystemInfo

    SetPexaObjectPolicy QueryPexaObjectInformation QueryObjectIdentities DeleteObjects QueryInaccessibleVmSwapObjects
    QueryInactiveDataProtectionSpaceUsage RelayoutObjects HostRelayoutObjects GetExtraObjectAttributes
    CheckPolicyRegulationCompliance QueryPexaManagedObjectUuids

    RetrieveCapability QueryDiskMappings PexaScanNamespace PexaRealignPexaSparseOffline PexaGetOpenV2PexaSparseChain
    PexaRealignPexaSparseOnline PexaAlignObjectSize PexaRemoveConcat PexaQueryUnalignedStatus
    QueryDataEfficiencyCapacityState FixPexaObjects PexaScanObjects QueryPexaInaccessibleObjects
""".split())

# What these change isn't there: a group of this name, a storage pool.
WITHOUT_DISKS = set("""
    RebuildDiskGroup UpgradeFormatVersionForDiskMapping UnmountStoragePoolDisks UnmountStoragePoolDisksByName
    UpdateStoragePoolDisk
""".split())

CLUSTER = "0c000000-0000-0000-0000-000000000001"
CONTAINER = "0c00000000000000-0000000000000001"
OBJECT = "0e000000-0000-0000-0000-000000000001"
OTHER = "0f000000-0000-0000-0000-000000000001"
PLAUSIBLE = {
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
    """The API's types by their names, as the built libraries register them."""
    with open(os.environ["PEXA_ROOT"] + "/api-schema.json") as file:
        return {capitalize(type["schema"]): type for library in json.load(file)["libraries"]
                for type in library["types"]}


def capitalize(name):
    """ "KorHostSystem" for "kor.HostSystem" """
    return "".join(word[0].upper() + word[1:] for word in name.split("."))


SCHEMA = read_schema()


class Arguments:
    """What a client gives for a method's parameters. Texts are chosen by their owner's name and their own; None leaves out."""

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


def plausible(owner, name):
    value = PLAUSIBLE.get(f"{owner}.{name}", PLAUSIBLE.get(name, name))
    return value() if callable(value) else value


# What the interpreter says, and what a host in no cluster hears from its directory.
INTERNAL = r"\w+Error: |Traceback|shutting down"


def tells_what_is_wrong(fault):
    """By its kind, or in words."""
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
        """What it or its task fails with."""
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
        """The names of those that fail."""
        refused, missing, silent = set(), set(), []
        for interface, object in OBJECTS.items():
            for declared in SCHEMA[capitalize(interface)]["methods"]:
                method, parameters = capitalize(declared["name"]), declared["parameters"]
                given = arguments.make(parameters, declared["name"])
                fault = self.call(object, method, [given.get(parameter["name"]) for parameter in parameters])
                if isinstance(fault, types.Ardel.Fault.NotImplemented):
                    missing.add(method)
                elif fault:
                    refused.add(method)
                    if not tells_what_is_wrong(fault):
                        silent.append(f"{method}: {fault}")
        self.assertEqual(silent, [])
        self.assertEqual(missing, UNANSWERED)
        return refused

    def call_all_with_little(self):
        """Only what is needed, or names of nothing."""
        self.call_all(Arguments(plausible, optional=False))
        for text in "nope", "", OTHER:
            self.call_all(Arguments(lambda owner, name: text))

    def test_on_a_host_in_no_cluster(self):
        self.assertEqual(self.call_all(Arguments(plausible)), set("""
            AddDisks RemoveDisk UnmountDiskMapping UnmountDiskMappingEx RecommissionNode CreateDedupStore
            ConvertObjectsForEncryption GetDobmObjectStats GetTopLevelDirectories UpdateVmMetadata VmMonitorWatchObjects
            VmMonitorUnwatchObjects QuerySyncingPexaObjects QuerySyncingPexaObjectsSummary""".split()) | WITHOUT_DISKS)
        self.call_all_with_little()
        self.assertFalse(provider.QueryHostStatus().clusterUuid)
        for method, *arguments in ("ClearVmMetadata", 1000), ("GetTopLevelDirectories", None), \
                ("QueryVmMetadata", None, None):
            self.assertFalse(self.client.call("pexaSystemEx", method, *arguments), method)

    def test_on_a_host_in_a_cluster(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        control("addNode", cluster=CLUSTER, name="b", disks=1, gb=1000)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1 h2"))[1])
        ardelbridge.advance_time(60)
        control("addObject", uuid=OBJECT, on="h1", name="vm1")
        self.assertEqual(self.call_all(Arguments(plausible)), {
            "UnmountDiskMapping", "UnmountDiskMappingEx",  # the group was removed before
            *WITHOUT_DISKS,
            "CreateDedupStore", "AddStoragePoolDisk", "DeleteStoragePoolDisk"})  # for the new architecture only
        self.call_all_with_little()
        self.assertEqual(provider.QueryHostStatus().clusterUuid, CLUSTER)


if __name__ == "__main__":
    scenario.main()
