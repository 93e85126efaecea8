"""The servers that speak HTTP."""
