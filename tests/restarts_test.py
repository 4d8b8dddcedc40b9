"""Tests what happens to a host's operations if its daemon stops or is killed, and another daemon starts on the same
host."""
import contextlib
import sqlite3
import subprocess
import unittest

import restarts
from daemon import CLUSTER, RUNNING, SOCKET, SUCCESS, make_host


class Restarts(restarts.Restarts):
    def test_monitors_running_wipes_after_a_kill(self):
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

    def test_reports_a_wipe_as_failed_if_a_kill_prevented_it(self):
        """A host's kernel may store the completion time of a wipe only if the wipe has finished."""
        for is_time_stored in (True, False):
            with self.subTest(is_time_stored=is_time_stored):
                make_host(self.root)
                self.run_daemon(0, """
start("wipe", provider.WipeDisk, ["naa.cap0"])
ardelbridge.advance_time(15)
control("hold", call="DiskLunApi.IssueSanitizeRequest", disk="naa.cap0")
provider.QueueThrottledNotify("another thread", lambda: start("wipe", provider.WipeDisk, ["naa.cap0", "naa.cap1"]), 1)
ardelbridge.advance_time(1)
os.kill(os.getpid(), signal.SIGKILL)
""")
                if not is_time_stored:
                    with contextlib.closing(sqlite3.connect(self.root + "/etc/orvanta/settingstore.db")) as store, store:
                        store.execute("DELETE FROM fields WHERE name = 'completion_time'")
                lines, _ = self.run_daemon(20, """
ardelbridge.advance_time(5)
print(*[status.wipeState for status in provider.QueryWipeDiskStatus(["naa.cap0", "naa.cap1"])])
start("wipe", provider.WipeDisk, ["naa.cap0", "naa.cap1"])
ardelbridge.advance_time(20)
print(*[status.wipeState for status in provider.QueryWipeDiskStatus(["naa.cap0", "naa.cap1"])])
""")
                self.assertEqual(lines, ["Failure None", "Success Success"])

    def test_a_wipe_only_succeeds_after_a_kill_if_it_is_known_to_have_begun(self):
        """The disk was wiped before, and begins to erase itself again for 12 s. The daemon is killed before it has
        recorded that the disk has begun."""
        store = 'call="PexaUtil.AddOrUpdateWipeDiskInfoToSettingStore", disk="naa.cap0"'
        hold = f'control("hold", {store})'
        fail = f'control("fail", {store}, what="PexaCtlException")'
        for before, seconds, states in (
                (hold, 1, {20: "Wiping", 40: "Success"}),  # the second daemon records it
                (hold, 1, {40: "Failure"}),  # the disk may still report its former wipe
                (fail, 5, {40: "Success"})):  # the first daemon tries to record it again
            with self.subTest(before, states=states):
                make_host(self.root)
                self.run_daemon(0, f"""
start("wipe", provider.WipeDisk, ["naa.cap0"])
ardelbridge.advance_time(15)
control("hold", call="DiskLunApi.IssueSanitizeRequest", disk="naa.cap0")
provider.QueueThrottledNotify("another thread", lambda: start("wipe", provider.WipeDisk, ["naa.cap0"]), 1)
ardelbridge.advance_time(1)
{before}
control("release", call="DiskLunApi.IssueSanitizeRequest", disk="naa.cap0")
ardelbridge.advance_time({seconds})
os.kill(os.getpid(), signal.SIGKILL)
""")
                for start, state in states.items():
                    lines, _ = self.run_daemon(start, """
ardelbridge.advance_time(5)
print(provider.QueryWipeDiskStatus(["naa.cap0"])[0].wipeState, flush=True)
os.kill(os.getpid(), signal.SIGKILL)
""")
                    self.assertEqual(lines, [state])

    def test_finishes_a_rebuild_after_a_kill(self):
        trim = "PexaInfoDisk.TrimDisks"
        lose, give_back = (f'control("{control}", name="naa.cap0")\n' for control in ("pullDisk", "returnDisk"))
        wait = "ardelbridge.advance_time({})\nshow()\n"
        wipe = 'start("wipe", provider.WipeDisk, ["{}"])\n'
        whole, rest = "naa.ssd0 naa.cap0 naa.cap1", "naa.ssd0 naa.cap1"
        remove = "remove()\n"  # removes the group before the daemon looks for unfinished rebuilds
        for call, before, after, groups in (
                ("PexaInfoDisk.RemoveDiskGroup", "", wait.format(1), [whole]),
                ("PexaInfoDisk.RemoveDiskGroup", "", remove + wait.format(20), [""]),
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

    def test_a_rebuild_does_not_restore_a_disk_group_that_was_removed(self):
        """The first daemon is killed before its rebuild deletes the disk group. The second one can't read the disks, so
        it doesn't finish the rebuild. It removes the group, and is killed, too. The third one must not create the group
        again."""
        lost, back = (f'control("{control}", name="naa.ssd0")\n' for control in ("pullDisk", "returnDisk"))
        kill = "import sys\nsys.stdout.flush()\nos.kill(os.getpid(), signal.SIGKILL)\n"
        for before, after in ("", ""), (lost, back):
            with self.subTest(before=before):
                make_host(self.root)
                self.run_daemon(0, REBUILDING_SERVICE + 'rebuild("PexaInfoDisk.RemoveDiskGroup")\n' + before + kill)
                self.run_daemon(10, REBUILDING_SERVICE + """
ardelbridge.advance_time(0)
for mapping in provider.GetConfig().storageInfo.diskMapping:
    start("remove", provider.RemoveDiskMapping, [mapping], None, 0)
ardelbridge.advance_time(1)
""" + kill, before="""
from ardelbridge import control
control("fail", call="PexaInfoDisk.QueryDisks", what="PexaCtlException", times=1)
""")
                self.assertEqual(self.run_daemon(20, REBUILDING_SERVICE + after + "ardelbridge.advance_time(80)\nshow()\n"),
                                 ([""], 0))

    def test_maintenance_mode_is_either_restored_or_canceled_after_a_kill(self):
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

    def test_keeps_settings_after_a_restart(self):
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
        """Adds the user "reader", who may only read."""
        path = self.root + "/etc/orvanta/pexa/pexamgmt-config.xml"
        with open(path) as file:
            config = file.read()
        with open(path, "w") as file:
            file.write(config.replace("</users>", "<reader>System.Read</reader></users>"))

    def test_users_who_may_only_read_get_no_secrets_and_change_nothing(self):
        """A user who may only read gets no secrets of the host, and can't change what the host agent knows. No file on
        the host contains the secrets."""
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

    def test_continues_an_object_conversion_after_a_kill(self):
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

    def test_reports_a_wipe_by_the_kernel_as_failed_after_a_kill(self):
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

    def test_does_not_add_a_disk_if_it_stops_while_the_disk_is_erased(self):
        _, code = self.run_daemon(0, ERASING)
        self.assertEqual(code, 0)
        lines, _ = self.run_daemon(5, """
ardelbridge.advance_time(15)
status, = provider.QueryWipeDiskStatus(["naa.cap0"])
print(status.wipeState, status.eligible, *{result.storagePoolDiskState for result in provider.QueryDisksForPexa([])})
""")
        self.assertEqual(lines, ["Success Yes eligible"])

    def test_stops_while_disk_tasks_are_running_and_waiting(self):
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

    def test_stops_while_it_cancels_the_removal_of_a_disk(self):
        """The directory refuses to cancel the evacuation of the disk. The next daemon must still be able to remove the
        disk without delay."""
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


# Starts to add a disk to the storage pool. The disk is erased first, which is still in progress at the end of this
# script.
ERASING = """
control("set", name="personality", value=2)
control("set", name="eraseBeforeUse", value=True)
spec = types.Kor.Pexa.Host.AddStoragePoolDiskSpec(
    host=ardelbridge.MoRef(types.Kor.HostSystem, "ha-host"),
    disks=[types.Kor.Pexa.Host.StoragePoolDisk(diskName="naa.cap0", diskType="singleTier")])
start("add", lambda task: provider.AddStoragePoolDisk(task, spec))
ardelbridge.advance_time(4)
"""

# enter() starts to enter maintenance mode. show() prints whether the saved configuration says that the host is in
# maintenance mode (0 or 1), and the phase in the host's directory entry.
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

# Makes the directory refuse the first two updates of entries.
REFUSE_ENTRY = """
from ardelbridge import control
control("fail", call="QUILM_UpdateEntry", what=0xbad0021, times=2)
"""

# remove() starts to remove a capacity disk after evacuating its data.
REMOVING_SERVICE = f"""
client = ardelbridge.connect({SOCKET!r})
names = "naa.ssd0", "naa.cap0", "naa.cap1"
disks = [types.Kor.Host.ScsiDisk(canonicalName=name, ssd="ssd" in name) for name in names]
evacuation = types.Kor.Host.MaintenanceSpec(
    pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"))
def remove():
    return start("remove", provider.RemoveDisk, disks[1:2], evacuation, 0, cancelable=True)
"""

# rebuild() creates a disk group and starts to rebuild it. The rebuild then waits in the given platform call. remove()
# removes the group. show() prints the disks of all groups.
REBUILDING_SERVICE = f"""
import json
def show():
    with open(ardelbridge.real_path("/etc/orvanta/simulated_host.json")) as file:
        print(*[" ".join([group["cacheDisk"], *group["capacityDisks"]]) for group in json.load(file)["groups"]])
disks = [types.Kor.Host.ScsiDisk(canonicalName=name) for name in ("naa.ssd0", "naa.cap0", "naa.cap1")]
def remove():
    mapping = types.Kor.Pexa.Host.DiskMapping(ssd=disks[0], nonSsd=disks[1:])
    start("remove", provider.RemoveDiskMapping, [mapping], None, 0)
def rebuild(call):
    start("add", provider.AddDisks, disks)
    ardelbridge.advance_time(1)
    control("hold", call=call, disk="")
    ardelbridge.connect({SOCKET!r}, user="root").call(
        "ha-pexa-disk-management-system", "RebuildDiskGroup",
        types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"), "naa.ssd0", None, "fullDisk", None)
    ardelbridge.advance_time(1)
"""

if __name__ == "__main__":
    unittest.main()
