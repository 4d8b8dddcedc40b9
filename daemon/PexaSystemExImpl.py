"""Starts and stops the daemon's internal services. The storage kernel requests this when the host joins or leaves a cluster.
"""
import ardelbridge


def StartPexamgmtdInternalServices():
    _change("Starting")


def StopPexamgmtdInternalServices():
    _change("Stopping")


def _change(what):
    ardelbridge.log(f"{what} the internal services")
    import PyPexaMOProvider  # imported late, because the kernel may call this while the module is still loading
    PyPexaMOProvider.RefreshPexaSystem()
