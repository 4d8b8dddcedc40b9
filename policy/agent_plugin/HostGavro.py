"""A module for scripts of the host agent that work with storage policies. It is still empty, but libTekuGavroSvc.so
doesn't start if this module can't be imported."""
