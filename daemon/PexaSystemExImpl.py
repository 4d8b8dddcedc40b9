"""The daemon's internal services. The storage kernel asks for their start and stop."""
import logging

servicesRunning = False


def StartPexamgmtdInternalServices():
    global servicesRunning
    logging.getLogger(__name__).info("Starting the internal services")
    servicesRunning = True


def StopPexamgmtdInternalServices():
    global servicesRunning
    logging.getLogger(__name__).info("Stopping the internal services")
    servicesRunning = False
