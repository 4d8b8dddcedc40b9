"""Storage policies for the host agent's own scripts. Empty so far; the plug-in only starts where it can be imported."""
