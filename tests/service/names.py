"""The names of servers, requests and counters.

A name that nothing has would select no fault, no record and a count of 0, and so let a test pass
that has tested nothing. Hence every name that a test gives is checked here.
"""

from .gateway import messages
from .gateway.v2 import messages as v2_messages
from .web import account_server, registration, rest

_WEB = {"web", "blob", "other"}


def _routes_of(server):
    return {name for place, (name, _) in rest.ROUTES.items() if place[0] == server}


_SERVICE = {
    "rest": {*_WEB, *_routes_of("rest"), *account_server.ACTIONS},
    "data_centre": {*_WEB, *_routes_of("data_centre")},
    "registration": {*_WEB, *registration.PARAMETER_COUNTS},
    "plain": _WEB,
    "gateway": {message.name for message in messages.BY_ID.values()} | v2_messages.NAMES,
}
REQUESTS = _SERVICE | {"proxy": {*_SERVICE, "other"}}  # a tunnel is named after where it leads

_FIGURES = {"connections", "open_connections", "peak", "tls_failures", "cuts", "requests"}
_GATEWAY_FIGURES = {
    *("samples_received", "bytes_received", "zero_bytes", "bytes_stored", "bytes_acknowledged"),
    *("bytes_read", "sessions", "duplicates", "nops", "frame_bytes_received", "frame_bytes_sent"),
}
COUNTERS = {
    "held",
    *(f"{server}.{name}" for server, requests in REQUESTS.items() for name in requests | _FIGURES),
    *(f"gateway.{name}" for name in _GATEWAY_FIGURES),
}


def require(kind, name, known):
    if name not in known:
        raise ValueError(f"unknown {kind} {name!r}; known: {', '.join(sorted(known))}")
    return name


def requests_of(server=None):
    """The names of the server's requests; without one, of all servers but the proxy."""
    if server is None:
        return set().union(*_SERVICE.values())
    return REQUESTS[require("server", server, REQUESTS)]
