"""What takes host names: the proxy that alone knows them, and silent name servers."""

import socket
import subprocess
import time
import unittest

from tests.service import Service, namespace

NAMED = {"storage": [{"name": "seen.test"}, {"name": "hidden.test", "hidden": True}]}


@unittest.skipUnless(namespace.enter(), "this machine allows no network namespace")
class NamesTest(unittest.TestCase):
    def start(self, **scenario):
        self.service = self.enterContext(Service(NAMED | scenario))
        self.proxy = self.service.describe()["proxy"]
        return self.service.describe()["storage"]

    def connect(self, target, with_host=True):
        """The status of the proxy's answer to a CONNECT, or b"" if there was none."""
        line = f"Host: {target}\r\n" if with_host else ""
        with socket.create_connection((self.proxy["host"], self.proxy["port"])) as sock:
            sock.sendall(f"CONNECT {target} HTTP/1.1\r\n{line}\r\n".encode())
            return sock.recv(12)[9:]

    def test_a_connect_needs_its_host_line(self):
        for program, refusal in ("apache", b"400"), (None, b""):
            target = self.start(proxy={"program": program})[0]["host_port"]
            self.assertEqual(self.connect(target, with_host=False), refusal)
            self.assertEqual(self.connect(target), b"200")
        self.assertIn("the Host of a CONNECT", self.service.take_breaches()[0])

    def test_only_the_proxy_knows_a_hidden_name(self):
        seen, hidden = self.start(proxy={"by_name": True})
        self.assertEqual(socket.gethostbyname(seen["host"]), seen["address"])
        self.assertRaises(OSError, socket.gethostbyname, hidden["host"])
        for host in seen, hidden:
            self.assertEqual(self.connect(host["host_port"]), b"200")
            self.assertEqual(self.connect(f"{host['address']}:{host['port']}"), b"403")

    def test_a_proxy_with_several_addresses(self):
        self.start(proxy={"name": "proxy.test", "addresses": ["dead", "up"]})
        found = socket.getaddrinfo("proxy.test", self.proxy["port"], type=socket.SOCK_STREAM)
        dead, alive = (each[4] for each in found)
        self.assertRaises(ConnectionRefusedError, socket.create_connection, dead)
        socket.create_connection(alive).close()

    def test_silent_name_servers(self):
        self.start(name_servers="silent")
        start = time.monotonic()
        quick = {"RES_OPTIONS": "timeout:1 attempts:1"}
        self.assertNotEqual(subprocess.call(["getent", "ahosts", "gone.test"], env=quick), 0)
        self.assertGreater(time.monotonic() - start, 1.9)
