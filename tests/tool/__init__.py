"""Whole runs of the program against the stand-in service. harness.py tells how they work."""
