"""A stand-in of the cloud service, for tests and for a first look. README.md is its manual."""


def __getattr__(name):
    """Loads `Service` on demand, so that `namespace` can be run without being imported first."""
    if name != "Service":
        raise AttributeError(name)
    from .service import Service

    return Service
