"""What the service saw: connections, requests, counters, breaches; and the secrets it gave out."""

import collections
import contextlib
import json
import os
import threading
import time


class Journal:
    """Safe to use from every thread.

    A record enters when its request arrives and is filled in before the client can see the
    answer, so that a test never looks too early.
    """

    def __init__(self, log_path):
        self.connections = []
        self.requests = []
        self.breaches = []
        self.secrets = []
        self._counters = collections.Counter()
        self._changed = threading.Condition()
        self._log_path = log_path
        log_path.touch()

    def open_connection(self, server, address):
        with self._changed:
            record = {"server": server, "address": address, "start": time.monotonic()}
            self.connections.append(record)
            record["connection"] = len(self.connections)
            self.count(f"{server}.connections")
            now_open, peak = f"{server}.open_connections", f"{server}.peak"
            self.count(now_open)
            self._counters[peak] = max(self._counters[peak], self._counters[now_open])
        return record

    def close_connection(self, record):
        record["end"] = time.monotonic()
        self.count(f"{record['server']}.open_connections", -1)

    def begin_request(self, connection, request, facts):
        record = {key: connection[key] for key in ("server", "address", "connection")}
        record |= {"request": request, "start": time.monotonic(), **facts}
        with self._changed:
            self.requests.append(record)
            self.count(f"{record['server']}.requests")
            self.count(f"{record['server']}.{request}")
        return record

    def end_request(self, record):
        record["end"] = time.monotonic()
        # A request may end while the service's folder is being removed, and must leave nothing there.
        with self._changed, contextlib.suppress(FileNotFoundError):
            with open(self._log_path, "r+b") as log:
                log.seek(0, os.SEEK_END)
                log.write(json.dumps(record).encode() + b"\n")

    def breach(self, connection, text):
        self.breaches.append(
            f"{connection['server']}, connection {connection['connection']}: {text}"
        )

    def secret(self, text):
        """Notes a text that must appear in no log of a client, and returns it."""
        self.secrets.append(text)
        return text

    def count(self, counter, amount=1):
        with self._changed:
            self._counters[counter] += amount
            self._changed.notify_all()

    def count_for(self, record, name, amount):
        """Adds to a figure of a request's record, and to its server's counter of that name."""
        record[name] = record.get(name, 0) + amount
        self.count(f"{record['server']}.{name}", amount)

    def counters(self):
        with self._changed:
            return self._counters.copy()

    def wait_for(self, counter, at_least, timeout):
        with self._changed:
            return self._changed.wait_for(lambda: self._counters[counter] >= at_least, timeout)
