"""Tests the daemon's extension module in a script that runs without a daemon."""
import os
import subprocess
import sys
import tempfile
import unittest

CONFIG = os.path.dirname(os.path.dirname(os.path.realpath(sys.executable))) + "/lib/pexamgmt-config.xml"

SCRIPT = """
import atexit, os, sys
def call_after_shutdown():
    try:
        provider.QueryHostStatus()
    except Exception as error:
        print(type(error).__name__, error.reason)
atexit.register(call_after_shutdown)  # runs after the module's own exit handlers
config = os.environ["PEXA_ROOT"] + "/etc/orvanta/pexa/pexamgmt-config.xml"
for text in (None, "<config><log>"):
    if text:
        with open(config, "w") as file:
            file.write(text)
    try:
        import PyPexaMOProvider
    except RuntimeError as error:
        print(error)
with open(sys.argv[1]) as good, open(config, "w") as file:
    file.write(good.read().replace("/var/log/", "/var/log/pexa/"))
import PyPexaMOProvider as provider
print(provider.PIS_IGNORE_DOBM_COMPMGRS_STATS)
try:
    provider.AddDisks([], "task-1")
except RuntimeError as error:
    print(error)
"""


class PlainScript(unittest.TestCase):
    def test_the_module_can_be_imported_if_the_configuration_is_valid(self):
        with tempfile.TemporaryDirectory() as root:
            os.makedirs(root + "/etc/orvanta/pexa")
            script = subprocess.run([sys.executable, "-c", SCRIPT, CONFIG], capture_output=True, text=True,
                                    env={**os.environ, "PEXA_ROOT": root})
            self.assertEqual((script.stderr, script.returncode), ("", 0))
            missing, broken, *rest = script.stdout.splitlines()
            self.assertRegex(missing, "pexamgmt-config.xml: No such file")
            self.assertRegex(broken, "pexamgmt-config.xml can't be read")
            self.assertEqual(rest, ["0", "Only the management daemon can add disks",
                                    "SystemError KELM_SHUTTING_DOWN"])
            self.assertEqual(os.listdir(root + "/var/log/pexa"), ["pexamgmt-tools.log"])


if __name__ == "__main__":
    unittest.main()
