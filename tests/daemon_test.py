"""The management daemon as a process of its own, under a new root folder."""
import os
import shutil
import signal
import subprocess
import sys
import tempfile
import time
import unittest

ROOT = tempfile.mkdtemp(prefix="daemon.")
os.environ["PEXA_ROOT"] = ROOT

import ardelbridge  # noqa: E402 (it reads the root folder when it is imported)
from ardelbridge import MoRef, types  # noqa: E402

import restarts  # noqa: E402
from restarts import BUILD, make_host  # noqa: E402

SOCKET = "/var/run/orvanta/pexamgmtd.sock"
TRACKER = MoRef(types.Kor.Host.PexaTaskTracker, "ha-pexa-task-tracker")
SYSTEM = MoRef(types.Kor.Host.PexaSystem, "pexaSystem")
SYSTEM_EX = MoRef(types.Kor.Host.PexaSystemEx, "pexaSystemEx")
EVACUATION = types.Kor.Host.MaintenanceSpec(
    pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"))
RUNNING, SUCCESS, ERROR = 1, 2, 3
CLUSTER = "0c000000-0000-0000-0000-000000000001"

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


def tearDownModule():
    shutil.rmtree(ROOT)


class Daemon:
    """Runs a service script, from the moment when it listens to the end of the block."""

    def __init__(self, script):
        self._script = ROOT + "/service.pexaperfsvc.py"  # by this name the modules know the daemon
        with open(self._script, "w") as file:
            file.write(script)

    def __enter__(self):
        self.process = subprocess.Popen([BUILD + "/bin/pexamgmtd", "--script", self._script],
                                        stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
        if self.process.stdout.readline() != "ready\n":
            raise RuntimeError(self.process.stderr.read())
        return self

    def stop(self):
        self.process.terminate()
        errors = self.process.communicate()[1]
        return self.process.returncode, errors

    def __exit__(self, *_):
        if self.process.returncode is None:
            self.process.kill()
            self.process.communicate()

    def kill_and_start(self):
        self.__exit__()
        self.__enter__()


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


class Restarts(restarts.Restarts):
    def test_a_wipe_is_followed_after_a_kill(self):
        (begin,), _ = self.run_daemon(0, """
start("wipe", provider.WipeDisk, ["naa.cap0", "naa.cap1"])
ardelbridge.advance_time(4)
print(provider.QueryWipeDiskStatus(["naa.cap0"])[0].wipeStartTime, flush=True)
os.kill(os.getpid(), signal.SIGKILL)
""")
        lines, _ = self.run_daemon(5, """
status, = provider.QueryWipeDiskStatus(["naa.cap0"])
print(status.wipeState, status.wipeStartTime)
ardelbridge.advance_time(15)
print(*[status.wipeState for status in provider.QueryWipeDiskStatus(["naa.cap0", "naa.cap1"])])
print(sum("IssueSanitizeRequest" in call for call in control("calls")))
""")
        self.assertEqual(lines, [f"Wiping {begin}", "Success Success", "0"])

    def test_a_wipe_that_never_began_is_a_failure(self):
        self.run_daemon(0, """
start("wipe", provider.WipeDisk, ["naa.cap0"])
ardelbridge.advance_time(15)
control("hold", call="DiskLunApi.IssueSanitizeRequest", disk="naa.cap0")
provider.QueueThrottledNotify("another thread", lambda: start("wipe", provider.WipeDisk, ["naa.cap0", "naa.cap1"]), 1)
ardelbridge.advance_time(1)
os.kill(os.getpid(), signal.SIGKILL)
""")
        lines, _ = self.run_daemon(20, """
ardelbridge.advance_time(5)
print(*[status.wipeState for status in provider.QueryWipeDiskStatus(["naa.cap0", "naa.cap1"])])
start("wipe", provider.WipeDisk, ["naa.cap0", "naa.cap1"])
ardelbridge.advance_time(20)
print(*[status.wipeState for status in provider.QueryWipeDiskStatus(["naa.cap0", "naa.cap1"])])
""")
        self.assertEqual(lines, ["Failure None", "Success Success"])

    def test_a_rebuild_that_a_daemon_left_is_finished(self):
        trim = "PexaInfoDisk.TrimDisks"
        lose, give_back = (f'control("{control}", name="naa.cap0")\n' for control in ("pullDisk", "returnDisk"))
        wait = "ardelbridge.advance_time({})\nshow()\n"
        wipe = 'start("wipe", provider.WipeDisk, ["{}"])\n'
        whole, rest = "naa.ssd0 naa.cap0 naa.cap1", "naa.ssd0 naa.cap1"
        for call, before, after, groups in (
                ("PexaInfoDisk.RemoveDiskGroup", "", wait.format(1), [whole]),
                (trim, "", wait.format(1), [whole]),
                ("PexaInfo.FormatDiskGroup", "", wait.format(1), [whole]),
                (trim, lose, wait.format(14) + give_back + wait.format(1), ["", whole]),
                (trim, lose, wait.format(59) + wait.format(1), ["", rest]),
                (trim, lose, wipe.format("naa.cap1") + give_back + wait.format(60), ["naa.ssd0 naa.cap0"]),
                (trim, lose, wipe.format("naa.ssd0") + give_back + wait.format(60), [""])):
            with self.subTest(call=call, after=after):
                make_host(self.root)
                self.run_daemon(0, REBUILDING_SERVICE + f"""
rebuild({call!r})
{before}
os.kill(os.getpid(), signal.SIGKILL)
""")
                self.assertEqual(self.run_daemon(10, REBUILDING_SERVICE + after), (groups, 0))

    def test_a_host_is_in_maintenance_or_in_service_again(self):
        self.run_daemon(0, MAINTENANCE + f"""
provider.JoinCluster({CLUSTER!r}, 0, "", 0)
control("set", name="evacuationSeconds", value=100)
enter()
ardelbridge.advance_time(40)
os.kill(os.getpid(), signal.SIGKILL)
""")
        lines, _ = self.run_daemon(45, MAINTENANCE + """
ardelbridge.advance_time(1)
show()
enter()
ardelbridge.advance_time(100)
show()
control("reboot")
os.kill(os.getpid(), signal.SIGKILL)
""")
        self.assertEqual(lines, ["0 [0]", "1 [6]"])
        lines, _ = self.run_daemon(200, MAINTENANCE + """
ardelbridge.advance_time(9)
show()
ardelbridge.advance_time(1)
show()
start("pexaExitMaintenanceMode", provider.ExitMaintenanceMode, 0)
ardelbridge.advance_time(0)
show()
""", before=REFUSE_ENTRY)
        self.assertEqual(lines, ["1 []", "1 [6]", "0 [0]"])

    def test_settings_outlive_a_restart(self):
        self.run_daemon(0, f"""
provider.Update(types.Kor.Pexa.Host.ConfigInfoEx(
    enabled=True, clusterInfo=types.Kor.Pexa.Host.ConfigInfo.ClusterInfo(uuid={CLUSTER!r}),
    extendedConfig=types.Kor.Pexa.PexaExtendedConfig(objectRepairTimer=90)), "unknown", {{}})
ardelbridge.advance_time(200)
""")
        lines, _ = self.run_daemon(300, """
config = provider.GetConfig()
print(config.enabled, config.clusterInfo.uuid, config.extendedConfig.objectRepairTimer)
""")
        self.assertEqual(lines, [f"True {CLUSTER} 90"])

    def add_reader(self):
        """A user who may only read."""
        path = self.root + "/etc/orvanta/pexa/pexamgmt-config.xml"
        with open(path) as file:
            config = file.read()
        with open(path, "w") as file:
            file.write(config.replace("</users>", "<reader>System.Read</reader></users>"))

    def test_who_may_only_read(self):
        """Gets no secrets of the host, which are written nowhere, and changes nothing that the host agent holds."""
        self.add_reader()
        lines, _ = self.run_daemon(0, f"""
secret = "hid" + "den"
for name in "sharedSecret", "accessKeyId", "secretAccessKey", "sessionToken", "region":
    control("setSecret", name=name, value=secret)
for user in "root", "reader":
    client = ardelbridge.connect({SOCKET!r}, user=user)
    for read, *call in ((lambda answer: answer, "pexaSystem", "FetchPexaSharedSecret"),
                        (lambda answer: answer.secretAccessKey, "pexaSystemEx", "QueryPexaAwsCredentials"),
                        (str, "ha-internalsvc-hostsvcmgr", "UpdatePexaProperty", "config.pexaHostConfig", None),
                        (str, "ha-internalsvc-hostsvcmgr", "RefreshPexaDatastore", None)):
        try:
            print(read(client.call(*call)))
        except types.Ardel.MethodFault as fault:
            print(type(fault).__name__)
print(secret in " ".join(control("calls")))
""")
        self.assertEqual(lines, ["hidden", "hidden", "None", "None", *["AccessDenied"] * 4, "False"])
        found = subprocess.run(["grep", "-rl", "hidden", self.root], capture_output=True, text=True)
        self.assertEqual((found.stdout, found.returncode), ("", 1))

    def test_a_conversion_is_taken_up_after_a_kill(self):
        self.run_daemon(0, f"""
provider.JoinCluster({CLUSTER!r}, 0, "", 0)
control("addNode", cluster={CLUSTER!r}, name="b", disks=1, gb=1000)
for number in range(4):
    control("addObject", uuid=f"0b000000-0000-0000-0000-{{number:012}}", on="b")
    control("setObject", uuid=f"0b000000-0000-0000-0000-{{number:012}}", field="generation", value=1)
control("set", name="convertSeconds", value=12)
start("convert", provider.ConvertObjectsForEncryption, 0)
ardelbridge.advance_time(25)
os.kill(os.getpid(), signal.SIGKILL)
""")
        lines, _ = self.run_daemon(30, """
task = start("convert", provider.ConvertObjectsForEncryption, 0)
ardelbridge.advance_time(22)
print(ardelbridge.call(task, "GetInfo").progress)
ardelbridge.advance_time(310)
entry, = control("entries", type="QUILM_CLUSTER_ENCR_STATE")
print(ardelbridge.call(task, "GetInfo").state, '"state":3' in entry)
""")
        self.assertEqual(lines, ["50", f"{SUCCESS} True"])

    def test_what_the_kernel_was_erasing_is_a_failure_after_a_kill(self):
        self.run_daemon(0, """
control("setDisk", name="naa.cap0", field="sanitizeSupport", value=0)
""" + ERASING + """
os.kill(os.getpid(), signal.SIGKILL)
""")
        lines, _ = self.run_daemon(20, """
ardelbridge.advance_time(5)
print(provider.QueryWipeDiskStatus(["naa.cap0"])[0].wipeState)
""")
        self.assertEqual(lines, ["Failure"])

    def test_a_stop_claims_nothing_that_is_being_erased(self):
        _, code = self.run_daemon(0, ERASING)
        self.assertEqual(code, 0)
        lines, _ = self.run_daemon(5, """
ardelbridge.advance_time(15)
status, = provider.QueryWipeDiskStatus(["naa.cap0"])
print(status.wipeState, status.eligible, *{result.storagePoolDiskState for result in provider.QueryDisksForPexa([])})
""")
        self.assertEqual(lines, ["Success Yes eligible"])

    def test_a_daemon_is_stopped_while_disk_tasks_run_and_wait(self):
        lines, code = self.run_daemon(0, REMOVING_SERVICE + f"""
control("set", name="personality", value=2)
provider.JoinCluster({CLUSTER!r}, 0, "", 0)
spec = types.Kor.Pexa.Host.AddStoragePoolDiskSpec(
    host=ardelbridge.MoRef(types.Kor.HostSystem, "ha-host"),
    disks=[types.Kor.Pexa.Host.StoragePoolDisk(diskName=name, diskType="singleTier") for name in names[1:]])
start("add", lambda task: provider.AddStoragePoolDisk(task, spec))
ardelbridge.advance_time(10)
control("set", name="evacuationSeconds", value=100)
tasks = [client.call("ha-pexa-disk-management-system", "UnmountStoragePoolDisksByName", [name], "EvacuateAllData",
                     None, None) for name in names[1:]]
ardelbridge.advance_time(10)
print(*[client.call(task, "GetInfo").state for task in tasks], flush=True)
os.kill(os.getpid(), signal.SIGTERM)
ardelbridge.run()
""")
        self.assertEqual((lines, code), ([f"{RUNNING} {RUNNING}"], 0))

    def test_a_daemon_ends_while_it_stops_a_removal(self):
        """While the directory refuses the cancel. The next one removes the disk at once."""
        lines, code = self.run_daemon(0, REMOVING_SERVICE + f"""
provider.JoinCluster({CLUSTER!r}, 0, "", 0)
start("add", provider.AddDisks, disks)
ardelbridge.advance_time(10)
control("set", name="evacuationSeconds", value=100)
task = remove()
ardelbridge.advance_time(10)
control("fail", call="QUILM_UpdateEntry.completion", disk="DISK_DECOM_STATE", what=0xbad0005, times=100)
client.call("ha-pexa-task-tracker", "CancelTask", task)
ardelbridge.advance_time(1)
print(client.call(task, "GetInfo").state, flush=True)
""")
        self.assertEqual((lines, code), ([str(RUNNING)], 0))
        lines, _ = self.run_daemon(5, REMOVING_SERVICE + """
control("set", name="evacuationSeconds", value=10)
task = remove()
ardelbridge.advance_time(10)
print(client.call(task, "GetInfo").state)
""")
        self.assertEqual(lines, [str(SUCCESS)])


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

# A new disk of the storage pool is being erased.
ERASING = """
control("set", name="personality", value=2)
control("set", name="eraseBeforeUse", value=True)
spec = types.Kor.Pexa.Host.AddStoragePoolDiskSpec(
    host=ardelbridge.MoRef(types.Kor.HostSystem, "ha-host"),
    disks=[types.Kor.Pexa.Host.StoragePoolDisk(diskName="naa.cap0", diskType="singleTier")])
start("add", lambda task: provider.AddStoragePoolDisk(task, spec))
ardelbridge.advance_time(4)
"""

# show() tells whether the persisted configuration has the host in maintenance, and the phase of its entry.
MAINTENANCE = """
import json
def enter():
    start("pexaEnterMaintenanceMode", provider.EnterMaintenanceMode, types.Kor.Host.MaintenanceSpec(
        pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData")), 0)
def show():
    with open(ardelbridge.real_path("/etc/orvanta/simulated_host.json")) as file:
        persisted = json.load(file)["decommission"]["state"]
    print(persisted, [json.loads(text)["decomState"] for text in control("entries", type="NODE_DECOM_STATE")], flush=True)
"""

# The directory takes no entry the first time.
REFUSE_ENTRY = """
from ardelbridge import control
control("fail", call="QUILM_UpdateEntry", what=0xbad0021, times=2)
"""

# Can remove a capacity disk with its data.
REMOVING_SERVICE = f"""
client = ardelbridge.connect({SOCKET!r})
names = "naa.ssd0", "naa.cap0", "naa.cap1"
disks = [types.Kor.Host.ScsiDisk(canonicalName=name, ssd="ssd" in name) for name in names]
evacuation = types.Kor.Host.MaintenanceSpec(
    pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"))
def remove():
    return start("remove", provider.RemoveDisk, disks[1:2], evacuation, 0, cancelable=True)
"""

# Can rebuild a disk group, up to a call that is held.
REBUILDING_SERVICE = f"""
import json
def show():
    with open(ardelbridge.real_path("/etc/orvanta/simulated_host.json")) as file:
        print(*[" ".join([group["cacheDisk"], *group["capacityDisks"]]) for group in json.load(file)["groups"]])
def rebuild(call):
    disks = [types.Kor.Host.ScsiDisk(canonicalName=name) for name in ("naa.ssd0", "naa.cap0", "naa.cap1")]
    start("add", provider.AddDisks, disks)
    ardelbridge.advance_time(1)
    control("hold", call=call, disk="")
    ardelbridge.connect({SOCKET!r}, user="root").call(
        "ha-pexa-disk-management-system", "RebuildDiskGroup",
        types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"), "naa.ssd0", None, "fullDisk", None)
    ardelbridge.advance_time(1)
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
