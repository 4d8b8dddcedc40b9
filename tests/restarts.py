"""Helpers for tests that start several daemons one after the other on the same simulated host."""
import os
import shutil
import signal
import subprocess
import tempfile
import unittest

from daemon import BUILD, make_host

TESTS = os.path.dirname(os.path.realpath(__file__))


class Restarts(unittest.TestCase):
    """The base class of tests that restart the daemon. Each test has its own host."""

    service = """
import os, signal, ardelbridge
from ardelbridge import control, types
control("set", name="mode", value="Mode_Storage")
control("set", name="sanitizeSeconds", value=12)
from pexaperfsvc import provider, start
"""  # the first lines of each script

    def setUp(self):
        self.root = tempfile.mkdtemp(prefix="restarts.")
        self.addCleanup(shutil.rmtree, self.root)
        make_host(self.root)

    def run_daemon(self, seconds, script, before=""):
        """Runs a script in a new daemon until the script ends or kills the daemon. Returns the lines that the script
        prints and the daemon's exit code.

        `seconds` is the start time of the daemon's simulated clock, relative to a fixed date. Each daemon of a test
        must start later than the one before. `before` is code that runs before the daemon's service is imported."""
        path = self.root + "/service.pexaperfsvc.py"
        with open(path, "w") as file:
            file.write(before + self.service + script)
        daemon = subprocess.run([BUILD + "/bin/pexamgmtd", f"--simulated-clock={seconds}", "--script", path],
                                env={**os.environ, "PEXA_ROOT": self.root, "PYTHONPATH": TESTS},
                                capture_output=True, text=True)
        if daemon.returncode not in (0, -signal.SIGKILL):
            self.fail(daemon.stderr)
        return daemon.stdout.splitlines(), daemon.returncode
