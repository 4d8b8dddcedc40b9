"""The daemon's internal services. The storage kernel asks for their start and stop, whoever made this host join or leave a
cluster.
"""
import ardelbridge

servicesRunning = False


def StartPexamgmtdInternalServices():
    _change("Starting", True)


def StopPexamgmtdInternalServices():
    _change("Stopping", False)


def _change(what, running):
    global servicesRunning
    ardelbridge.log(f"{what} the internal services")
    servicesRunning = running
    import PyPexaMOProvider  # which may have just begun to load when the kernel asks
    PyPexaMOProvider.RefreshPexaSystem()
