"""The service's loopback addresses, the sockets that listen on them and their connections."""

import errno
import itertools
import random
import socket
import threading

from .connection import Connection, side_of

_BACKLOG = 256
_JOIN_SECONDS = 10


def _claim_block():
    """Reserves 127.x.y.* for as long as the returned socket is open."""
    while True:
        draw = random.SystemRandom().randint
        block = f"127.{draw(1, 254)}.{draw(0, 255)}"
        claim = socket.socket(socket.AF_UNIX)
        try:
            claim.bind(f"\0trelvik stand-in {block}")
            return block, claim
        except OSError:
            claim.close()


def _bound_socket(address, port):
    sock = socket.socket(socket.AF_INET6 if ":" in address else socket.AF_INET)
    sock.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    sock.bind((address, port))
    if port:
        return sock
    # Only a port that was asked for by number stays ours while the socket does not listen.
    with sock:
        return _bound_socket(address, sock.getsockname()[1])


class Endpoint:
    """An address and port that is "up", "dead" (refuses) or "silent" (never answers)."""

    def __init__(self, server, address, port, state):
        if state not in ("up", "dead", "silent"):
            raise ValueError(f"unknown state {state!r}")
        self.server = server
        self.side = side_of(server)
        self.address = address
        self.state = state
        self.sock = _bound_socket(address, port)
        self.port = self.sock.getsockname()[1]
        self.acceptor = None
        self._filler = None
        if state == "silent":
            # With its backlog full the kernel drops every further attempt without a word.
            self.sock.listen(0)
            self._filler = socket.create_connection((address, self.port))

    def close(self):
        self.sock.close()
        if self._filler:
            self._filler.close()


class Switchboard:
    """Accepts connections and hands each to the function that `servers` names for its server."""

    def __init__(self, site, servers):
        self.endpoints = []
        self._site = site
        self._servers = servers
        self._block, self._claim = _claim_block()
        self._numbers = itertools.count(2)
        self._listening = threading.Lock()
        self._threads = {}  # of the open connections

    def new_address(self):
        return f"{self._block}.{next(self._numbers)}"

    def add(self, server, port=0, address=None, state="up"):
        endpoint = Endpoint(server, address or self.new_address(), port, state)
        self.endpoints.append(endpoint)
        return endpoint

    def listen(self):
        with self._listening:
            for endpoint in self.endpoints:
                if endpoint.state == "up" and not endpoint.acceptor:
                    endpoint.sock.listen(_BACKLOG)
                    endpoint.acceptor = threading.Thread(
                        target=self._accept, args=(endpoint,), daemon=True
                    )
                    endpoint.acceptor.start()

    def stop_listening(self, side="service"):
        """From now on connections are refused. The proxy is a side of its own."""
        with self._listening:
            for endpoint in self.endpoints:
                if endpoint.acceptor and endpoint.side == side:
                    endpoint.sock.shutdown(socket.SHUT_RDWR)
                    endpoint.acceptor.join()
                    endpoint.acceptor = None

    def drop_connections(self, side="service"):
        for connection in self._threads.copy():
            if connection.side == side:
                connection.link.abort()

    def strand_connections(self):
        for connection in self._threads.copy():
            if connection.side == "service":
                connection.link.strand()

    def close(self):
        for side in "service", "proxy":
            self.stop_listening(side)
            self.drop_connections(side)
        for thread in self._threads.copy().values():
            thread.join(_JOIN_SECONDS)
        for endpoint in self.endpoints:
            endpoint.close()
        self._claim.close()

    def _accept(self, endpoint):
        try:
            while True:
                connection = Connection(self._site, endpoint.server, endpoint.sock.accept()[0])
                thread = threading.Thread(target=self._serve, args=(connection,), daemon=True)
                self._threads[connection] = thread
                thread.start()
        except (OSError, RuntimeError) as error:  # out of descriptors or threads, for example
            if getattr(error, "errno", None) != errno.EINVAL:  # how `stop_listening` ends the loop
                self._site.journal.breaches.append(f"{endpoint.server}: stand-in failed: {error}")

    def _serve(self, connection):
        connection.run(self._servers[connection.server])
        del self._threads[connection]
