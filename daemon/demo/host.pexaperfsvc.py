"""The daemon's service on a simulated host that takes a moment for its work, so that one can watch it. Plays the script
that PEXA_DEMO names as a client that can also change the simulated world, and serves until it is stopped.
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

broken = False  # the script, on its own
stopping = False


def play():
    global broken
    sys.path.insert(0, os.path.dirname(os.environ["PEXA_DEMO"]))
    try:
        runpy.run_path(os.environ["PEXA_DEMO"], run_name="__main__")
        print(f"""The daemon listens on {ardelbridge.real_path("/var/run/orvanta/pexamgmtd.sock")}
Its log is {ardelbridge.real_path("/var/log/pexamgmtd.log")}
Ctrl-C stops it.""", flush=True)
    except BaseException:
        if stopping:
            return  # it lost the daemon in the middle of a call
        traceback.print_exc()
        broken = True
        ardelbridge.stop()


threading.Thread(target=play, daemon=True).start()
ardelbridge.run()
stopping = True
sys.exit(broken)
