"""A small HTTP proxy for tunnels, which can refuse, stall and answer in pieces."""

import contextlib
import ipaddress
import re
import socket
import threading

from ..link import Breach, Hangup
from . import http

_TARGET = re.compile(r"(?:\[([0-9a-fA-F:.]+)\]|([^:\[\]]+))(?::(\d{1,5}))?")
_GATEWAY_PORT = 44445
_CONNECT_SECONDS = 30
_CHUNK = 1 << 18


def serve(connection):
    request = http.Request(connection.link)
    if request.method != "CONNECT" or not (target := _TARGET.fullmatch(request.target)):
        raise Breach(f"the proxy is asked for {request.method} {request.target}")
    if request.headers.get("host") != request.target:
        raise Breach(f"the Host of a CONNECT to {request.target} is {request.headers.get('host')}")
    host, port = target[1] or target[2], int(target[3] or _GATEWAY_PORT)
    site = connection.site
    address = next((each["address"] for each in site.storage if each["host"] == host), host)
    servers = {(each.address, each.port): each.server for each in site.switchboard.endpoints}
    with contextlib.ExitStack() as stack:
        tunnel = _Tunnel(site, request, (address, port), stack)
        with connection.request(servers.get((address, port), "other"), request.facts()) as exchange:
            http.respond(connection.link, request, exchange, tunnel.open)
            if exchange.effects.get("raw", "")[8:13] == " 200 ":
                tunnel.open()
        if tunnel.upstream:
            _relay(connection.link, tunnel.upstream)


class _Tunnel:
    def __init__(self, site, request, target, stack):
        self.upstream = None
        self._settings = site.settings["proxy"]
        self._named = {each["address"] for each in site.storage if each["host"] != each["address"]}
        self._request = request
        self._target = target
        self._stack = stack

    def open(self):
        wanted = (self._settings["user"], self._settings["password"])
        if wanted[0] and self._request.basic_credentials("proxy-authorization") != wanted:
            return http.Response(407, headers=[("Proxy-Authenticate", 'Basic realm="stand-in"')])
        if not _is_loopback(self._target[0]) or self._is_denied():
            return http.Response(403)
        try:
            upstream = socket.create_connection(self._target, _CONNECT_SECONDS)
        except OSError:
            return http.Response(502)
        upstream.settimeout(None)
        upstream.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.upstream = self._stack.enter_context(upstream)
        return http.Response(200, body=None, headers=[("Proxy-Agent", "stand-in")])

    def _is_denied(self):
        """Whether a server that has a name is asked for by its address, and may not be."""
        return self._settings["by_name"] and any(
            self._request.target.startswith((f"{each}:", f"[{each}]:")) for each in self._named
        )


def _is_loopback(host):
    try:
        return ipaddress.ip_address(host).is_loopback
    except ValueError:
        return host == "localhost"


def _relay(link, upstream):
    downwards = threading.Thread(target=_copy_down, args=(upstream, link), daemon=True)
    downwards.start()
    chunk = memoryview(bytearray(_CHUNK))
    try:
        with contextlib.suppress(OSError):
            while True:
                upstream.sendall(chunk[: link.read_some(chunk)])
    finally:
        with contextlib.suppress(OSError):
            upstream.shutdown(socket.SHUT_RDWR)
        downwards.join()


def _copy_down(upstream, link):
    with contextlib.suppress(OSError, Hangup):
        while data := upstream.recv(_CHUNK):
            link.write(data)
    link.abort()
