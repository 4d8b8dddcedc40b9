"""The daemon's internal services. The storage kernel asks for their start and stop."""
import ardelbridge

servicesRunning = False


def StartPexamgmtdInternalServices():
    global servicesRunning
    ardelbridge.log("Starting the internal services")
    servicesRunning = True


def StopPexamgmtdInternalServices():
    global servicesRunning
    ardelbridge.log("Stopping the internal services")
    servicesRunning = False
