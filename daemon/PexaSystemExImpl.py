"""The daemon's internal services. The storage kernel asks for their start and stop, whoever made this host join or leave a
cluster.
"""
import ardelbridge


def StartPexamgmtdInternalServices():
    _change("Starting")


def StopPexamgmtdInternalServices():
    _change("Stopping")


def _change(what):
    ardelbridge.log(f"{what} the internal services")
    import PyPexaMOProvider  # which may have just begun to load when the kernel asks
    PyPexaMOProvider.RefreshPexaSystem()
