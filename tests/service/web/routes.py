"""Which request goes to which part of the service."""

import functools

from ..link import Breach
from . import account_server, blob, http, registration, rest


def serve(connection):
    while True:
        request = http.Request(connection.link)
        if "host" not in request.headers:
            raise Breach(f"{request.path} is asked for without a Host")
        if request.path.startswith(blob.PATH):
            blob.transfer(connection, request)
            continue
        request.read_body()
        name, handler, facts = _route(connection.server, request)
        with connection.request(name, request.facts() | facts) as exchange:
            produce = functools.partial(handler, connection.site, exchange.effects)
            http.respond(connection.link, request, exchange, produce)


def _route(server, request):
    """The request's name, its handler (site, effects) and what else the log tells of it."""
    place = (server, request.method, request.path)
    if place in rest.ROUTES:
        name, function = rest.ROUTES[place]
        return name, functools.partial(rest.handle, function, request), {}
    if place == ("rest", "POST", account_server.PATH):
        call = account_server.Call(request)
        return call.action, call.handle, {"data": call.data}
    if place[:2] == ("registration", "POST"):
        call = registration.Call(request)
        return call.method, call.handle, {"issued": call.issued}
    if request.path.startswith("/api/"):  # a client may take a 404 for an answer, and go on
        raise Breach(f"there is no {request.method} {request.path} on this server")
    if request.path == "/":
        return "web", lambda *_: http.Response(200, "The stand-in service\n"), {}
    return "other", lambda *_: http.Response(404, "Not found\n"), {}
