"""The daemon's service on a simulated host that takes a moment for its work, so that one can watch it."""
import ardelbridge

ardelbridge.control("set", name="mode", value="Mode_Storage")
ardelbridge.control("set", name="formatSeconds", value=1)
ardelbridge.control("set", name="evacuationSeconds", value=3)

import pexaperfsvc  # noqa: E402, F401

ardelbridge.run()
