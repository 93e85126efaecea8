"""The life of a connection and of its requests, as far as all protocols share it."""

import contextlib
import traceback

from .link import Breach, Hangup, Link

ENDINGS = ("drop", "reset", "silence", "stop", "forget")


def side_of(server):
    """What stops together: the whole service, or the proxy alone."""
    return "proxy" if server == "proxy" else "service"


class Exchange:
    """One request: its record in the log, and the effects of the faults that hit it."""

    def __init__(self, record, effects, gate):
        self.record = record
        self.effects = effects
        self.gate = gate


class Connection:
    """One accepted connection, served by a thread of its own."""

    def __init__(self, site, server, sock):
        self.site = site
        self.server = server
        self.side = side_of(server)
        self.address = sock.getsockname()[0]
        self.link = Link(sock)
        self.record = site.journal.open_connection(server, self.address)

    def run(self, serve):
        """Calls `serve(connection)` and deals with every way in which that ends."""
        how = "closed"
        try:
            self._serve(serve)
        except Hangup as hangup:
            how = hangup.how
            self._hang_up(how)
        except Breach as breach:
            self.site.journal.breach(self.record, str(breach))
        except Exception:  # a fault of the stand-in must fail the test too
            self.site.journal.breach(self.record, "stand-in failed: " + traceback.format_exc())
        finally:
            self.site.journal.close_connection(self.record)
            self.link.close(reset=how == "reset")

    @contextlib.contextmanager
    def request(self, name, facts):
        """Logs a request that has been read, and applies the faults that need no protocol."""
        record = self.site.journal.begin_request(self.record, name, facts)
        exchange = self.draw(record, name)
        try:
            self._obstruct(exchange)
            with self.link.hindered(exchange.effects):
                yield exchange
        except Hangup as hangup:
            record["cut"] = hangup.how
            raise
        finally:
            self.site.journal.end_request(record)
        if exchange.effects.get("do") == "stop_after":
            raise Hangup("stop")

    def hold(self, exchange):
        """Waits until the test releases what is held."""
        self.site.journal.count("held")
        try:
            self.link.wait(exchange.gate)
        finally:
            self.site.journal.count("held", -1)

    def _serve(self, serve):
        exchange = self.draw(self.record, "connect")
        self._obstruct(exchange)
        if context := self.site.tls.context(self.server):
            self._start_tls(context)
        with self.link.hindered(exchange.effects):
            serve(self)

    def _start_tls(self, context):
        try:
            self.link.start_tls(context)
        except OSError as error:
            self.record["tls_error"] = getattr(error, "verify_message", None) or str(error)
            self.site.journal.count(f"{self.server}.tls_failures")
            self.link.linger()
            raise Hangup() from error
        sock = self.link.sock
        self.record |= {"tls": sock.version(), "sni": getattr(sock, "sni", None)}
        if certificate := sock.getpeercert():
            self.record["subject"] = dict(part[0] for part in certificate["subject"])
            self.record["serial"] = certificate["serialNumber"]

    def draw(self, record, name, like=None):
        """The faults of the request `name`, and of the one that it is `like`."""
        effects, gate = self.site.faults.draw(self.server, {name, like}, self.address)
        if effects:
            record["fault"] = effects
        return Exchange(record, effects, gate)

    def _obstruct(self, exchange):
        effects = exchange.effects
        if "delay" in effects:
            self.link.wait(seconds=effects["delay"])
        if effects.get("hold"):
            self.hold(exchange)
        if effects.get("do") in ENDINGS and "after_bytes" not in effects:
            raise Hangup(effects["do"])
        if effects.get("do") == "stop_after":
            self.site.switchboard.stop_listening(self.side)

    def _hang_up(self, how):
        if how != "closed":
            self.site.journal.count(f"{self.server}.cuts")
        if how == "stop":
            self.site.switchboard.stop_listening(self.side)
            self.site.switchboard.drop_connections(self.side)
        if how == "silence":
            with contextlib.suppress(Hangup):
                self.link.wait()
