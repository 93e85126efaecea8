"""A stand-in of the cloud service, for tests and for a first look. README.md is its manual."""

from .service import Service

__all__ = ["Service"]
