"""What tests share that start one daemon after another on the same simulated host."""
import os
import shutil
import signal
import subprocess
import tempfile
import unittest

from daemon import BUILD, make_host

TESTS = os.path.dirname(os.path.realpath(__file__))


class Restarts(unittest.TestCase):
    """What a daemon leaves to the next one, on a clock that goes on."""

    service = """
import os, signal, ardelbridge
from ardelbridge import control, types
control("set", name="mode", value="Mode_Storage")
control("set", name="sanitizeSeconds", value=12)
from pexaperfsvc import provider, start
"""  # how each script begins

    def setUp(self):
        self.root = tempfile.mkdtemp(prefix="restarts.")
        self.addCleanup(shutil.rmtree, self.root)
        make_host(self.root)

    def run_daemon(self, seconds, script, before=""):
        """What the script prints, and how the daemon ends."""
        path = self.root + "/service.pexaperfsvc.py"
        with open(path, "w") as file:
            file.write(before + self.service + script)
        daemon = subprocess.run([BUILD + "/bin/pexamgmtd", f"--simulated-clock={seconds}", "--script", path],
                                env={**os.environ, "PEXA_ROOT": self.root, "PYTHONPATH": TESTS},
                                capture_output=True, text=True)
        if daemon.returncode not in (0, -signal.SIGKILL):
            self.fail(daemon.stderr)
        return daemon.stdout.splitlines(), daemon.returncode
