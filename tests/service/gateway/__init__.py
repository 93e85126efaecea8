"""The storage gateway, protocol version 1."""
