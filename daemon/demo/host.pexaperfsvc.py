"""Starts the daemon's service on a simulated host, and runs the demo script that PEXA_DEMO names. Serves clients until Ctrl-C.

The simulated host is slow enough to watch its operations. The demo is a client of the service, but runs inside the daemon,
so that it can also change the simulated host, for example by making a disk fail.
"""
import os
import runpy
import sys
import threading
import traceback

import ardelbridge

ardelbridge.control("set", name="formatSeconds", value=1)
ardelbridge.control("set", name="evacuationSeconds", value=3)
ardelbridge.control("set", name="sanitizeSeconds", value=9)
ardelbridge.control("set", name="resyncRate", value=2 * 10**9)

import pexaperfsvc  # noqa: E402, F401

broken = False  # whether the demo failed
stopping = False


def play():
    global broken
    sys.path.insert(0, os.path.dirname(os.environ["PEXA_DEMO"]))
    try:
        runpy.run_path(os.environ["PEXA_DEMO"], run_name="__main__")
        print(f"""The daemon listens on {ardelbridge.real_path("/var/run/orvanta/pexamgmtd.sock")}
Its log is {ardelbridge.real_path("/var/log/pexamgmtd.log")}
Press Ctrl-C to stop it.""", flush=True)
    except BaseException:
        if stopping:
            return  # the daemon stopped during one of the demo's calls
        traceback.print_exc()
        broken = True
        ardelbridge.stop()


threading.Thread(target=play, daemon=True).start()
ardelbridge.run()
stopping = True
sys.exit(broken)
