"""Tests the management daemon in a process of its own, while clients and scripts call it."""
import os
import signal
import subprocess
import sys
import tempfile
import time
import unittest

from daemon import (BUILD, CLUSTER, ERROR, EVACUATION, ROOT, RUNNING, SOCKET, SUCCESS, SYSTEM, SYSTEM_EX, TRACKER, Daemon,
                    make_host)

import ardelbridge  # must come after the line above, which sets PEXA_ROOT
from ardelbridge import MoRef, types

# Serves the objects of the management API. Prints "ready" as soon as clients can connect.
SERVICE = """
import ardelbridge, pexaperfsvc
ardelbridge.connect("%s")
print("ready", flush=True)
ardelbridge.run()
""" % SOCKET

# Like SERVICE, but on a host in a cluster, from which all data can be evacuated within `seconds`.
CLUSTER_SERVICE = """
from ardelbridge import control
control("set", name="evacuationSeconds", value={seconds})
from pexaperfsvc import provider
if not provider.QueryHostStatus().clusterUuid:
    provider.JoinCluster("{cluster}", 0, "", 0)
""" + SERVICE

# Like SERVICE, but also serves an object that is always busy, because clients and a thread of the script call it all
# the time.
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

# Like SERVICE, but also serves an object whose method GetTaskStatus returns only after CancelTask was called.
SLOW_SERVICE = """
import ardelbridge, pexaperfsvc, threading
class Slow:
    canceled = threading.Event()
    def GetTaskStatus(self):
        print("called", flush=True)
        self.canceled.wait()
        return []
    def CancelTask(self, task):
        self.canceled.set()
ardelbridge.serve("slow", ardelbridge.types.Kor.Host.PexaTaskTracker, Slow())
""" + SERVICE


# Like SERVICE, but the script has its own handler for the signal that stops the daemon.
CLEANUP_SERVICE = """
import signal, sys
def clean_up(*_):
    print("cleaned up", flush=True)
    {ending}
signal.signal(signal.SIGTERM, clean_up)
""" + SERVICE

# Tries to fork the daemon's process in two ways, which must both fail. After each attempt, starts another program,
# which must work.
FORKING_SERVICE = """
import multiprocessing, os, subprocess, sys
for fork in os.fork, multiprocessing.get_context("fork").Process(target=print).start:
    try:
        fork()
    except RuntimeError as error:
        print("can't fork" in str(error), flush=True)
    subprocess.run([sys.executable, "-c", "print('child')"])
"""

# Fails if the daemon has opened other files as its standard streams, because print() would write to them.
PRINTING_SERVICE = """
import os, sys
print("nobody reads this", flush=True)
sys.exit({os.readlink(f"/proc/self/fd/{stream}") for stream in range(3)} != {"/dev/null"})
"""


class DaemonTest(unittest.TestCase):
    def setUp(self):
        make_host(ROOT)

    def test_clients_can_follow_and_cancel_tasks(self):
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

    def test_clients_keep_working_after_restarts_in_maintenance_mode(self):
        def call(object, method, *arguments):
            """Calls a method that starts a task, and waits for the task. Returns all progress that the task showed, and
            its final state."""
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
            self.assertLess(time.monotonic() - begin, 5)  # usually less than a second, but the machine may be busy
        with Daemon(CLUSTER_SERVICE.format(cluster=CLUSTER, seconds=0)):
            self.assertEqual(call(SYSTEM, "EvacuateNode", EVACUATION, None)[1], SUCCESS)

    def test_scripts_outside_the_daemon_cant_change_the_host(self):
        with Daemon(JOINED_SERVICE):
            script = subprocess.run([sys.executable, "-c", OTHER_SCRIPT], capture_output=True, text=True)
            self.assertEqual((script.stdout, script.stderr, script.returncode),
                             ("6\nended\nended\nmaster (0, 0)\nAnother process manages this host\n", "", 0))

    def test_stops_while_clients_call_it(self):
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

    def test_state_is_consistent_after_a_kill_at_any_moment(self):
        """After each start, the host's status, its directory entries and its capacity must match its saved state."""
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
                for _ in range(run * 3 % 20):  # kills each daemon after a different number of changes
                    self.assertEqual(daemon.stdout.readline(), "done\n")
                daemon.kill()
                daemon.communicate()

    def test_clients_can_be_interrupted_while_they_wait(self):
        with Daemon(SLOW_SERVICE) as daemon:
            client = subprocess.Popen([sys.executable, "-c", INTERRUPTED_CALLER], stdout=subprocess.PIPE, text=True)
            self.assertEqual(daemon.process.stdout.readline(), "called\n")
            client.send_signal(signal.SIGINT)
            self.assertEqual(client.communicate(), ("interrupted\n", None))
            self.assertEqual(daemon.stop(), (0, ""))

    def test_scripts_can_clean_up_when_the_daemon_is_stopped(self):
        """The script's signal handler may exit by itself, or it may call ardelbridge.stop()."""
        for ending in "sys.exit(7)", "ardelbridge.stop()":
            with Daemon(CLEANUP_SERVICE.format(ending=ending)) as daemon:
                daemon.process.terminate()
                self.assertEqual(daemon.process.communicate(), ("cleaned up\n", ""))
                self.assertEqual(daemon.process.returncode, 7 if "7" in ending else 0)

    def test_scripts_can_start_other_programs_but_cant_fork(self):
        daemon = subprocess.run([BUILD + "/bin/pexamgmtd", "--script", "/dev/stdin"], capture_output=True, text=True,
                                input=FORKING_SERVICE)
        self.assertEqual((daemon.stdout, daemon.stderr, daemon.returncode), ("True\nchild\n" * 2, "", 0))

    def test_scripts_can_print_in_a_daemon_without_standard_streams(self):
        script = ROOT + "/service.pexaperfsvc.py"
        with open(script, "w") as file:
            file.write(PRINTING_SERVICE)
        command = f'exec "{BUILD}/bin/pexamgmtd" --script "{script}" <&- >&- 2>&-'
        self.assertEqual(subprocess.run(["sh", "-c", command]).returncode, 0)

    def test_exits_with_an_error_if_the_script_fails(self):
        daemon = subprocess.run([BUILD + "/bin/pexamgmtd", "--script", "/dev/stdin"], capture_output=True, text=True,
                                input="raise ValueError('no disks today')")
        self.assertEqual(daemon.returncode, 1)
        self.assertIn("Traceback", daemon.stderr)
        self.assertIn("ValueError: no disks today", daemon.stderr)


# Like SERVICE, but on a host in a cluster. Prints "ready" only after the cluster's capacity was published, because
# scripts outside the daemon see only the directory entries that exist when they start.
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

# A script outside the daemon. Reads the host's disks and the state of its cluster, and tries to change both.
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

# First compares the host's status, directory entries and capacity with its saved state, and prints "right" if they
# match. Then repeatedly joins and leaves a cluster, and adds and removes a disk group.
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
        pass  # the host is already in this state
    print("done", flush=True)

while True:
    try_to(provider.JoinCluster, "%s", 0, "", 0)
    try_to(pexaperfsvc.start, "add", provider.AddDisks, group)
    try_to(provider.LeaveCluster)
    try_to(pexaperfsvc.start, "remove", provider.RemoveDiskMapping, [mapping], None, 0)
""" % CLUSTER

# A client that calls the busy object until the daemon has stopped.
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

# A client that waits for the slow object. When the client is interrupted, it ends that call and exits.
INTERRUPTED_CALLER = f"""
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
