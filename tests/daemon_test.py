"""The management daemon as a process of its own, which clients and scripts call."""
import os
import signal
import subprocess
import sys
import tempfile
import time
import unittest

from daemon import (BUILD, CLUSTER, ERROR, EVACUATION, ROOT, RUNNING, SOCKET, SUCCESS, SYSTEM, SYSTEM_EX, TRACKER, Daemon,
                    make_host)

import ardelbridge  # after the line above, which sets the root folder
from ardelbridge import MoRef, types

# The product's service, which says when it listens.
SERVICE = """
import ardelbridge, pexaperfsvc
ardelbridge.connect("%s")
print("ready", flush=True)
ardelbridge.run()
""" % SOCKET

# The same on a host in a cluster, which needs so many seconds to move its data off.
CLUSTER_SERVICE = """
from ardelbridge import control
control("set", name="evacuationSeconds", value={seconds})
from pexaperfsvc import provider
if not provider.QueryHostStatus().clusterUuid:
    provider.JoinCluster("{cluster}", 0, "", 0)
""" + SERVICE

# The same, beside a script's object that clients and a thread of the script call all the time.
BUSY_SERVICE = """
import ardelbridge, pexaperfsvc, threading
class Busy:
    def GetTaskStatus(self):
        return []
    def CancelTask(self, task):
        ardelbridge.call(ardelbridge.MoRef(ardelbridge.types.Kor.Host.PexaTaskTracker, "busy"), "GetTaskStatus")
ardelbridge.serve("busy", ardelbridge.types.Kor.Host.PexaTaskTracker, Busy())
def repeat():
    while True:
        try:
            Busy().CancelTask(None)
        except ardelbridge.types.Ardel.MethodFault:
            pass
threading.Thread(target=repeat, daemon=True).start()
""" + SERVICE

# The same, beside an object that answers one call only after another.
SLOW_SERVICE = """
import ardelbridge, pexaperfsvc, threading
class Slow:
    cancelled = threading.Event()
    def GetTaskStatus(self):
        print("called", flush=True)
        self.cancelled.wait()
        return []
    def CancelTask(self, task):
        self.cancelled.set()
ardelbridge.serve("slow", ardelbridge.types.Kor.Host.PexaTaskTracker, Slow())
""" + SERVICE


# The same, with something to tidy up at its end.
TIDY_SERVICE = """
import signal, sys
def tidy_up(*_):
    print("tidy", flush=True)
    {ending}
signal.signal(signal.SIGTERM, tidy_up)
""" + SERVICE

# Tries both ways to a second process of a script.
FORKING_SERVICE = """
import multiprocessing, os, subprocess
for fork in os.fork, multiprocessing.get_context("fork").Process(target=print).start:
    try:
        fork()
    except RuntimeError as error:
        print(str(error).split()[-1], flush=True)
    subprocess.run(["echo", "child"])
"""


class DaemonTest(unittest.TestCase):
    def setUp(self):
        make_host(ROOT)

    def test_a_client_follows_and_cancels_a_task(self):
        with Daemon(SERVICE) as daemon:
            client = ardelbridge.connect(SOCKET)
            task = MoRef(types.Kor.Task, client.call(TRACKER, "CreateAndMonitorTask", "kor.x", "a test", True, False))
            client.call(task, "SetProgress", 30)
            client.call(TRACKER, "CancelTask", task)
            info = client.call(task, "GetInfo")
            self.assertEqual((info.name, info.state, info.progress, info.cancelled), ("kor.x", RUNNING, 30, True))
            client.call(task, "SetState", ERROR, None, types.Ardel.Fault.RequestCanceled())
            status, = client.call(TRACKER, "GetTaskStatus")
            self.assertEqual(status.object.id, task.id)
            self.assertIsInstance(status.properties[0].value.error, types.Ardel.Fault.RequestCanceled)
            with self.assertRaises(types.Ardel.Fault.AccessDenied):
                ardelbridge.connect(SOCKET, "nobody").call(TRACKER, "CancelTask", task)
            self.assertEqual(daemon.stop(), (0, ""))

    def test_a_client_outlives_daemons_of_a_host_in_maintenance(self):
        def call(object, method, *arguments):
            """All progress that the task shows, and its end."""
            task, shown = client.call(object, method, *arguments), []
            while (info := client.call(task, "GetInfo")).state == RUNNING:
                shown.append(info.progress or 0)
            return shown, info.state

        with Daemon(CLUSTER_SERVICE.format(cluster=CLUSTER, seconds=1)):
            client = ardelbridge.connect(SOCKET)
            progress, state = call(SYSTEM_EX, "PexaEnterMaintenanceMode", EVACUATION, None)
            self.assertEqual((progress, state), (sorted(progress), SUCCESS))
        with Daemon(CLUSTER_SERVICE.format(cluster=CLUSTER, seconds=1000)) as daemon:
            self.assertEqual(call(SYSTEM, "RecommissionNode")[1], SUCCESS)
            client.call(SYSTEM_EX, "PexaEnterMaintenanceMode", EVACUATION, None)
            begin = time.monotonic()
            self.assertEqual(daemon.stop(), (0, ""))
            self.assertLess(time.monotonic() - begin, 5)  # a second, on a machine that has other work too
        with Daemon(CLUSTER_SERVICE.format(cluster=CLUSTER, seconds=0)):
            self.assertEqual(call(SYSTEM, "EvacuateNode", EVACUATION, None)[1], SUCCESS)

    def test_only_the_daemon_changes_the_host(self):
        with Daemon(JOINED_SERVICE):
            script = subprocess.run([sys.executable, "-c", OTHER_SCRIPT], capture_output=True, text=True)
            self.assertEqual((script.stdout, script.stderr, script.returncode),
                             ("6\nended\nended\nmaster (0, 0)\nAnother process manages this host\n", "", 0))

    def test_it_stops_while_it_is_called(self):
        for _ in range(20):
            with Daemon(BUSY_SERVICE) as daemon:
                clients = [subprocess.Popen([sys.executable, "-c", CALLER], stdout=subprocess.PIPE, text=True)
                           for _ in range(3)]
                for client in clients:
                    self.assertEqual(client.stdout.readline(), "called\n")
                self.assertEqual(daemon.stop(), (0, ""))
                for client in clients:
                    client.communicate()
                    self.assertEqual(client.returncode, 0)
        with open(ROOT + "/var/log/pexamgmtd.log") as log:
            self.assertEqual([line for line in log if " error " in line or " warning " in line], [])

    def test_a_host_killed_at_any_moment_is_a_member_or_not(self):
        """What status, directory and capacity say after each start."""
        with tempfile.TemporaryDirectory() as root:
            environment = {**os.environ, "PEXA_ROOT": root}
            make_host(root)
            script = root + "/service.pexaperfsvc.py"
            with open(script, "w") as file:
                file.write(CHANGING_SERVICE)
            for run in range(25):
                daemon = subprocess.Popen([BUILD + "/bin/pexamgmtd", "--script", script], env=environment,
                                          stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
                self.assertEqual(daemon.stdout.readline(), "right\n", daemon.poll() and daemon.stderr.read())
                for _ in range(run * 3 % 20):  # so many changes later
                    self.assertEqual(daemon.stdout.readline(), "done\n")
                daemon.kill()
                daemon.communicate()

    def test_a_client_that_waits_can_be_interrupted(self):
        with Daemon(SLOW_SERVICE) as daemon:
            client = subprocess.Popen([sys.executable, "-c", IMPATIENT_CALLER], stdout=subprocess.PIPE, text=True)
            self.assertEqual(daemon.process.stdout.readline(), "called\n")
            client.send_signal(signal.SIGINT)
            self.assertEqual(client.communicate(), ("interrupted\n", None))
            self.assertEqual(daemon.stop(), (0, ""))

    def test_a_script_tidies_up_when_it_is_stopped(self):
        """With a handler of its own, which may raise or ask for the stop."""
        for ending in "sys.exit(7)", "ardelbridge.stop()":
            with Daemon(TIDY_SERVICE.format(ending=ending)) as daemon:
                daemon.process.terminate()
                self.assertEqual(daemon.process.communicate(), ("tidy\n", ""))
                self.assertEqual(daemon.process.returncode, 7 if "7" in ending else 0)

    def test_scripts_start_other_programs_but_cant_fork(self):
        daemon = subprocess.run([BUILD + "/bin/pexamgmtd", "--script", "/dev/stdin"], capture_output=True, text=True,
                                input=FORKING_SERVICE)
        self.assertEqual((daemon.stdout, daemon.stderr, daemon.returncode), ("subprocess\nchild\n" * 2, "", 0))

    def test_a_script_that_raises_ends_it(self):
        daemon = subprocess.run([BUILD + "/bin/pexamgmtd", "--script", "/dev/stdin"], capture_output=True, text=True,
                                input="raise ValueError('no disks today')")
        self.assertEqual(daemon.returncode, 1)
        self.assertIn("Traceback", daemon.stderr)
        self.assertIn("ValueError: no disks today", daemon.stderr)


# The same on a host that is in a cluster, once the cluster's capacity is published: other scripts see what there is when
# they start.
JOINED_SERVICE = f"""
from pexaperfsvc import provider
provider.JoinCluster({CLUSTER!r}, 0, "", 0)
while True:
    try:
        provider.GetPexaDatastoreCapacity()
        break
    except RuntimeError:
        pass
""" + SERVICE

# Reads the disks and what is said of the cluster, and tries to change both.
OTHER_SCRIPT = f"""
import ardelbridge, PyPexaMOProvider as provider
from ardelbridge import MoRef, types
client = ardelbridge.connect({SOCKET!r})
disk = types.Kor.Host.ScsiDisk(canonicalName="naa.cap0")
mapping = types.Kor.Pexa.Host.DiskMapping(ssd=disk, nonSsd=[disk])
print(len(provider.QueryDisksForPexa([])))
for function, *arguments in (provider.RemoveDisk, [disk], None, 0), (provider.InitializeDisks, [mapping]):
    task = MoRef(types.Kor.Task, client.call(MoRef(types.Kor.Host.PexaTaskTracker, "ha-pexa-task-tracker"),
                                             "CreateAndMonitorTask", "kor.x", "a test", True, False))
    function(*arguments, task.id)
    while client.call(task, "GetInfo").state != {ERROR}:
        pass
    print("ended")
print(provider.QueryHostStatus().nodeState.state, provider.GetPexaDatastoreCapacity())
try:
    provider.LeaveCluster()
except Exception as error:
    print("Another process manages this host" if "Another process" in str(error) else error)
"""

# Compares all that is said of this host, and then joins, leaves, claims and gives back without end.
CHANGING_SERVICE = """
import json, time, ardelbridge
from ardelbridge import control, types
control("set", name="mode", value="Mode_Storage")
import pexaperfsvc, PyPexaMOProvider as provider

def compare():
    with open(ardelbridge.real_path("/etc/orvanta/simulated_host.json")) as file:
        host = json.load(file)
    is_member, status = bool(host["clusters"]), provider.QueryHostStatus()
    if (status.nodeState.state == "master") != is_member:
        return f"{status} {is_member}"
    try:
        capacity = provider.GetPexaDatastoreCapacity()[0]
    except RuntimeError:
        capacity = None
    disks = 10**12 * sum(len(group["capacityDisks"]) for group in host["groups"])
    if capacity != (disks if is_member else None):
        return f"{capacity} of {disks} {is_member}"
    mounted = sum(disk["mounted"] for disk in host["disks"])
    entries = len(control("entries", type="DISK"))
    return "right" if entries == (mounted if is_member else 0) else f"{entries} of {mounted}"

end = time.monotonic() + 20
while (found := compare()) != "right" and time.monotonic() < end:
    time.sleep(0.01)
print(found, flush=True)
group = [types.Kor.Host.ScsiDisk(canonicalName=name) for name in ("naa.ssd0", "naa.cap0", "naa.cap1")]
mapping = types.Kor.Pexa.Host.DiskMapping(ssd=group[0], nonSsd=group[1:])

def try_to(function, *arguments):
    try:
        function(*arguments)
    except Exception:
        pass  # it is so already
    print("done", flush=True)

while True:
    try_to(provider.JoinCluster, "%s", 0, "", 0)
    try_to(pexaperfsvc.start, "add", provider.AddDisks, group)
    try_to(provider.LeaveCluster)
    try_to(pexaperfsvc.start, "remove", provider.RemoveDiskMapping, [mapping], None, 0)
""" % CLUSTER

# Calls the busy object until the daemon is gone.
CALLER = f"""
import ardelbridge
from ardelbridge import MoRef, types
client = ardelbridge.connect({SOCKET!r})
busy = MoRef(types.Kor.Host.PexaTaskTracker, "busy")
task = MoRef(types.Kor.Task, "none")
client.call(busy, "CancelTask", task)
print("called", flush=True)
try:
    while True:
        client.call(busy, "CancelTask", task)
except types.Ardel.MethodFault:
    pass
"""

IMPATIENT_CALLER = f"""
import ardelbridge
from ardelbridge import MoRef, types
client = ardelbridge.connect({SOCKET!r})
slow = MoRef(types.Kor.Host.PexaTaskTracker, "slow")
try:
    client.call(slow, "GetTaskStatus")
except KeyboardInterrupt:
    client.call(slow, "CancelTask", MoRef(types.Kor.Task, "none"))
    print("interrupted")
"""

if __name__ == "__main__":
    unittest.main()
