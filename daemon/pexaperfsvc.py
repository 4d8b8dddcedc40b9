"""The service of the management daemon: the objects that API clients call."""
import ardelbridge
from ardelbridge import types

import PexaSystemExImpl  # noqa: F401 (the daemon calls its functions by name)
import PyPexaMOProvider as provider

TASK_RUNNING, TASK_ERROR = 1, 3


def create_task(name, cancelable):
    """Creates a task in the state "running". The caller must end it."""
    task = ardelbridge.call("ha-taskmgr", "CreateTask", name, cancelable)
    ardelbridge.call(task, "SetState", TASK_RUNNING, None, None)
    return task


def start(name, function, *arguments, cancelable=False):
    """Creates a task and starts `function`, which ends the task. If the function raises an error, the task fails with it."""
    task = create_task(name, cancelable)
    try:
        function(*arguments, task.id)
    except Exception as error:
        if ardelbridge.call(task, "GetInfo").state != TASK_RUNNING:
            raise  # the function has already ended the task
        fault = error if isinstance(error, types.Ardel.MethodFault) else types.Ardel.Fault.SystemError(reason=str(error))
        ardelbridge.call(task, "SetState", TASK_ERROR, None, fault)
        raise
    return task


def without_secrets(value):
    """Removes all secret properties from the value, at any depth, and returns it. The result can be sent to callers who
    may not read secrets."""
    if isinstance(value, types.Ardel.DynamicData):
        for name in value._secrets:
            vars(value).pop(name, None)
        without_secrets(list(vars(value).values()))
    elif isinstance(value, list):
        for item in value:
            without_secrets(item)
    return value


def config_generation(cluster):
    """Returns the generation of the cluster's configuration as an API value. Converts its unsigned 64-bit
    numbers to signed ones, because the API has no unsigned numbers."""
    found = provider.GetConfigGeneration(cluster)
    numbers = {name: (found[name] + 2**63) % 2**64 - 2**63 for name in ("genNum", "genTime")}
    return types.Kor.Cluster.PexaConfigGeneration(saldUuid=found["saldUuid"], **numbers)


class PexaSystem:
    """The host's storage."""

    def QueryDisksForPexa(self, canonicalName):
        return provider.QueryDisksForPexa(canonicalName)

    def QueryHostStatus(self):
        return provider.QueryHostStatus()

    def AddDisks(self, disk):
        return start("kor.host.PexaSystem.addDisks", provider.AddDisks, disk)

    def InitializeDisks(self, mapping):
        return start("kor.host.PexaSystem.initializeDisks", provider.InitializeDisks, mapping)

    def RemoveDisk(self, disk, maintenanceSpec, timeout):
        return start("kor.host.PexaSystem.removeDisk", provider.RemoveDisk, disk, maintenanceSpec, timeout or 0,
                     cancelable=True)

    def RemoveDiskMapping(self, mapping, maintenanceSpec, timeout):
        return start("kor.host.PexaSystem.removeDiskMapping", provider.RemoveDiskMapping, mapping, maintenanceSpec,
                     timeout or 0, cancelable=True)

    def UnmountDiskMapping(self, mapping):
        return start("kor.host.PexaSystem.unmountDiskMapping", provider.UnmountDiskMapping, mapping)

    def GetConfig(self):
        config = provider.GetConfig()
        return config if ardelbridge.caller_may("Cryptographer.ManageKeys") else without_secrets(config)

    def Update(self, config):
        return start("kor.host.PexaSystem.update", lambda task: provider.Update(config, task, {}))

    def EvacuateNode(self, maintenanceSpec, timeout):
        return start("kor.host.PexaSystem.evacuateNode", provider.EvacuateNode, maintenanceSpec, timeout or 0,
                     cancelable=True)

    def RecommissionNode(self):
        return start("kor.host.PexaSystem.recommissionNode", provider.RecommissionNode)


class PexaSystemEx:
    """The host's storage: operations that later API versions added."""

    def PexaEnterMaintenanceMode(self, maintenanceSpec, timeout):
        return start("kor.host.PexaSystemEx.pexaEnterMaintenanceMode", provider.EnterMaintenanceMode, maintenanceSpec,
                     timeout or 0, cancelable=True)

    def PexaExitMaintenanceMode(self, timeout):
        return start("kor.host.PexaSystemEx.pexaExitMaintenanceMode", provider.ExitMaintenanceMode, timeout or 0,
                     cancelable=True)

    def RefreshPexaSystem(self):
        provider.RefreshPexaSystem()

    def GetPexaRuntimeInfo(self):
        return provider.GetPexaRuntimeInfo()

    def GetRuntimeStats(self, stats, clusterUuid):
        """Returns the statistics that `stats` names, or all if it is empty. Names that this host doesn't know are ignored."""
        known = {
            "resyncIopsInfo": provider.GetResyncIops,
            "configGeneration": lambda: config_generation(clusterUuid or ""),
            "supportedClusterSize": provider.GetPexaMaxClusterSize,
        }
        return types.Kor.Pexa.Host.RuntimeStats(
            **{name: read() for name, read in known.items() if not stats or name in stats})

    def QueryHostStatusEx(self, clusterUuids):
        return provider.QueryHostStatusEx(clusterUuids)

    def UnmountDiskMappingEx(self, mappings, maintenanceSpec, timeout, evacReason):
        reason = [evacReason] if evacReason else []
        return start("kor.host.PexaSystemEx.unmountDiskMappingEx",
                     lambda task: provider.UnmountDiskMappingEx(mappings, maintenanceSpec, timeout or 0, task, *reason),
                     cancelable=True)

    def CreateDedupStore(self, dedupStoreUuid):
        return start("kor.host.PexaSystemEx.createDedupStore", provider.CreateDedupStore, dedupStoreUuid)

    def QueryWhatIfEvacuationResult(self, evacEntityUuid):
        try:
            return provider.QueryWhatIfDecommission(evacEntityUuid)
        except RuntimeError as error:  # not a uuid
            raise types.Ardel.Fault.InvalidArgument(invalidProperty=f"evacEntityUuid: {evacEntityUuid}") from error

    def WipeDisk(self, disks):
        return start("kor.host.PexaSystemEx.wipeDisk", provider.WipeDisk, disks, cancelable=True)

    def QueryWipeDiskStatus(self, disks):
        return provider.QueryWipeDiskStatus(disks)

    def AbortWipeDisk(self, disks):
        return provider.AbortWipeDisk(disks)

    def GenerateClusterKeys(self, config, operation):
        return provider.GenerateClusterKeys(config, operation or "")

    def ConvertObjectsForEncryption(self, timeout):
        return start("kor.host.PexaSystemEx.convertObjectsForEncryption", provider.ConvertObjectsForEncryption,
                     timeout or 0, cancelable=True)


class DiskManagementSystem:
    """The disks of the host's storage pool."""

    def AddStoragePoolDisk(self, spec):
        return start("kor.host.PexaDiskManagementSystem.addStoragePoolDisk",
                     lambda task: provider.AddStoragePoolDisk(task, spec))

    def DeleteStoragePoolDisk(self, spec, timeout):
        return start("kor.host.PexaDiskManagementSystem.deleteStoragePoolDisk",
                     lambda task: provider.DeleteStoragePoolDisk(task, spec, timeout or 0), cancelable=True)


class ObjectSystem:
    """The objects that the cluster's datastore consists of."""

    def QuerySyncingPexaObjectsSummary(self, cluster, syncingObjectFilter):
        return provider.QuerySyncingPexaObjectsSummary(syncingObjectFilter)


class TaskTracker:
    """Creates tasks for other programs, and lists them for clients that didn't start them. The method CancelTask is
    implemented in C++."""

    def __init__(self):
        self._tasks = {}  # by id

    def CreateAndMonitorTask(self, typeId, initBy, allowCancel, alwaysCreateTask):
        """Creates a task in the state "running", and returns its id. The caller must end it."""
        task = create_task(typeId, allowCancel)
        self._tasks[task.id] = task
        return task.id

    def GetTaskStatus(self):
        contents = []
        for task in list(self._tasks.values()):
            try:
                info = ardelbridge.call(task, "GetInfo")
            except types.Ardel.Fault.ManagedObjectNotFound:  # the task ended long ago and was deleted
                self._tasks.pop(task.id, None)  # another call may have removed it already
                continue
            contents.append(types.Ardel.Core.PropertyCollector.ObjectContent(
                object=task, properties=[types.Ardel.DynamicProperty(name="info", value=info)]))
        return contents


ardelbridge.serve("pexaSystem", types.Kor.Host.PexaSystem, PexaSystem())
ardelbridge.serve("pexaSystemEx", types.Kor.Host.PexaSystemEx, PexaSystemEx())
ardelbridge.serve("ha-pexa-disk-management-system", types.Kor.Host.PexaDiskManagementSystem, DiskManagementSystem())
ardelbridge.serve("pexa-object-system", types.Kor.Cluster.PexaObjectSystem, ObjectSystem())
ardelbridge.serve("ha-pexa-task-tracker", types.Kor.Host.PexaTaskTracker, TaskTracker())

if __name__ == "__main__":
    ardelbridge.run()
