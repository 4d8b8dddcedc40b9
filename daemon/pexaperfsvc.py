"""The management daemon's service: the objects that management clients call."""
import ardelbridge
from ardelbridge import types

import PexaSystemExImpl  # noqa: F401 (the daemon calls its functions by name)

TASK_RUNNING = 1


class TaskTracker:
    """Tasks made here, for clients that follow or cancel them without having started them."""

    def __init__(self):
        self._tasks = []

    def CreateAndMonitorTask(self, typeId, initBy, allowCancel, alwaysCreateTask):
        """The new task is running; its caller ends it."""
        task = ardelbridge.call("ha-taskmgr", "CreateTask", typeId, allowCancel)
        ardelbridge.call(task, "SetState", TASK_RUNNING, None, None)
        self._tasks.append(task)
        return task.id

    def CancelTask(self, task):
        ardelbridge.call(task, "Cancel")

    def GetTaskStatus(self):
        contents = []
        for task in list(self._tasks):
            try:
                info = ardelbridge.call(task, "GetInfo")
            except types.Ardel.Fault.ManagedObjectNotFound:  # ended long ago
                self._tasks.remove(task)
                continue
            contents.append(types.Ardel.Core.PropertyCollector.ObjectContent(
                object=task, properties=[types.Ardel.DynamicProperty(name="info", value=info)]))
        return contents


ardelbridge.serve("ha-pexa-task-tracker", types.Kor.Host.PexaTaskTracker, TaskTracker())

if __name__ == "__main__":
    ardelbridge.run()
