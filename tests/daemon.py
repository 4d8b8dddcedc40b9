"""Helpers for tests that run a management daemon in a process of its own and call it as clients. All files of the
daemon are in a temporary folder, ROOT."""
import atexit
import os
import shutil
import subprocess
import sys
import tempfile

ROOT = tempfile.mkdtemp(prefix="daemon.")
atexit.register(shutil.rmtree, ROOT)
os.environ["PEXA_ROOT"] = ROOT

import ardelbridge  # noqa: E402 (it reads PEXA_ROOT when it is imported)
from ardelbridge import MoRef, types  # noqa: E402

BUILD = os.path.dirname(os.path.dirname(os.path.realpath(sys.executable)))
SOCKET = "/var/run/orvanta/pexamgmtd.sock"
TRACKER = MoRef(types.Kor.Host.PexaTaskTracker, "ha-pexa-task-tracker")
SYSTEM = MoRef(types.Kor.Host.PexaSystem, "pexaSystem")
SYSTEM_EX = MoRef(types.Kor.Host.PexaSystemEx, "pexaSystemEx")
EVACUATION = types.Kor.Host.MaintenanceSpec(
    pexaMode=types.Kor.Pexa.Host.DecommissionMode(objectAction="evacuateAllData"))
RUNNING, SUCCESS, ERROR = 1, 2, 3
CLUSTER = "0c000000-0000-0000-0000-000000000001"


def make_host(root):
    """Creates the folder of a new simulated host. Deletes the host that was in this folder before."""
    shutil.rmtree(root)
    os.makedirs(root + "/etc/orvanta/pexa")
    shutil.copy(BUILD + "/lib/pexamgmt-config.xml", root + "/etc/orvanta/pexa")


class Daemon:
    """Runs a script in a daemon. The `with` statement waits until the script prints "ready". At the end of the block,
    the daemon is killed if it is still running."""

    def __init__(self, script):
        # The script's name must end like this, because the provider's module uses it to recognize the daemon.
        self._script = ROOT + "/service.pexaperfsvc.py"
        with open(self._script, "w") as file:
            file.write(script)

    def __enter__(self):
        self.process = subprocess.Popen([BUILD + "/bin/pexamgmtd", "--script", self._script],
                                        stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
        if self.process.stdout.readline() != "ready\n":
            raise RuntimeError(self.process.stderr.read())
        return self

    def stop(self):
        """Stops the daemon normally. Returns its exit code and its error output."""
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
