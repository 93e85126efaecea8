import base64
import os
import socket
import ssl
import struct
import subprocess
import time
import unittest
from pathlib import Path

from tests.service import Service

from . import gateway_client as wire
from .gateway_client import LAST, ZERO, Refused, file_name, text

NO_LOCK = bytes(8)


class GatewayTest(unittest.TestCase):
    def start(self, **scenario):
        self.service = self.enterContext(Service({"https_port": 0} | scenario))
        self.description = self.service.describe()
        self.pem = self.service.client_certificate()["pem"]
        self.folder = Path(self.description["accounts"]["alice"]["folder"])

    def connect(self, pem=None, token=None):
        client = wire.Client(self.description, None if token else pem or self.pem, token)
        self.addCleanup(client.close)
        return client

    def test_samples_holes_snapshots_and_renaming(self):
        self.start(
            gateway={"first_sample_size": 3, "typical_sample_size": 4, "read_sample_size": 4}
        )
        client = self.connect()
        self.assertEqual(client.capabilities, b"\x7c\x40")
        locked = client.open("a", level=2, flags=3)
        self.assertEqual(client.begin_append(locked)[:3], (4, 3, 0))
        for sample in (b"abc", 0), (bytes(4), ZERO), (b"de", LAST):
            client.send_sample(*sample)
        client.take_code()
        client.call(wire.CREATE_SNAPSHOT, locked + struct.pack("<Q", 9))
        self.assertEqual(client.call(wire.GET_SNAPSHOTS, locked, "IHQQ")[1::2], (1, 9))
        client.call(wire.PUNCH_HOLES, locked + struct.pack("<IQQ", 2, 1, 2))
        self.assertEqual(client.call(wire.TYPED_STAT, file_name("a"), "QQQB")[1:], (9, 8, 2))
        client.ask_to_read("a", (0, 100), (3, 5), (50, 1))
        answers = [client.take_samples() for _ in range(3)]
        self.assertEqual(answers, [b"a\0c\0\0\0\0de", b"\0\0\0\0d", b""])
        self.assertEqual(client.call(wire.SPACE_USAGE, text(""), "6Q")[:3], (2 << 30, 1 << 30, 8))
        client.sock.sendall(struct.pack("<Q", wire.TRUNCATE) + locked)
        client.take("IIQ")
        client.send_sample(b"", LAST | ZERO)
        client.take_code()
        client.call(wire.UNLOCK, locked)
        client.call(wire.RENAME, text("a") + text("b") + text("1") + text("2") + NO_LOCK)
        self.assertEqual(self.service.files(), {"2/b": {"size": 0, "ondisk_size": 0, "locks": []}})

    def test_each_kind_of_client_has_its_names(self):
        self.start(
            accounts={
                "alice": {"files": {"1/a": 1}},
                "old": {"common_name": "7", "files": {"d/f": 1}},
            },
            gateway={"capabilities": {"dirlistex": False}},
        )
        certificate = self.service.client_certificate
        web = self.connect(certificate(common_name="Web access client")["pem"])
        token = self.connect(token=self.description["accounts"]["alice"]["token"])
        for client, prefix, names in [
            (self.connect(), "", ["1"]),
            (self.connect(), "1::", ["a"]),
            (self.connect(), "missing::", []),
            (self.connect(certificate("old")["pem"]), "", ["f::d"]),
            (web, "", ["1#alice::1::a", "7::f::d"]),
            (web, "1#alice::", ["1::a"]),
            (token, "/1", ["a"]),
        ]:
            self.assertEqual(client.names(prefix), names)
        web.open("7::f::d", flags=0, suffix="")
        token.open("/1/a", flags=0, suffix="")

    def test_a_token_signed_by_openssl(self):
        self.start()

        def encode(data):
            return base64.urlsafe_b64encode(data).rstrip(b"=")

        claims = b'{"sub":"1#alice","exp":9223372036854775807,"scope":[{"role":"readonly"}]}'
        signed = encode(b'{"alg":"RS256"}') + b"." + encode(claims)
        command = ["openssl", "dgst", "-sha256", "-sign", self.service.token_key()]
        token = (signed + b"." + encode(subprocess.check_output(command, input=signed))).decode()
        self.assertRaisesRegex(Refused, "98006a", self.connect(token=token).open, "/a", suffix="")
        self.assertRaisesRegex(Refused, "988070", self.connect, token=token[:-6] + "AAAAAA")

    def test_lock_levels_and_lease(self):
        self.start()
        for held, wanted in [(held, wanted) for held in range(3) for wanted in range(3)]:
            with self.subTest(held=held, wanted=wanted):
                self.service.expire_locks()
                self.connect().open("a", held)
                if (held, wanted) in [(0, 0), (0, 1), (1, 0)]:
                    self.connect().open("a", wanted)
                else:
                    self.assertRaisesRegex(Refused, "980410", self.connect().open, "a", wanted)
        self.service.configure(gateway={"lease": 0.05})
        locked = self.connect().open("a", flags=8)
        time.sleep(0.1)
        self.assertRaisesRegex(Refused, "980411", self.connect().call, wire.LOCK, locked + b"\1")

        self.service.leave_lock("1/a", 0.2)
        self.assertRaisesRegex(Refused, "980410", self.connect().open, "a")
        time.sleep(0.2)
        self.connect().open("a")

    def test_a_read_can_need_the_clients_lock(self):
        self.start(gateway={"locked_reads": True}, accounts={"alice": {"files": {"1/a": "text"}}})
        client = self.connect()
        client.open("a", level=0)
        client.ask_to_read("a", (0, 4))
        self.assertEqual(client.take_samples(), b"text")
        self.service.expire_locks()
        for locked_reads, code in (True, "980411"), ("0x00980068", "980068"):
            self.service.configure(gateway={"locked_reads": locked_reads})
            client = self.connect()
            client.ask_to_read("a", (0, 4))
            self.assertRaisesRegex(Refused, code, client.take_samples)

    def test_all_appends_share_the_room_and_what_one_punches_is_free_again(self):
        self.start(accounts={"alice": {"quota": 8, "files": {"1/a": "data"}}})
        older, newer = self.connect(), self.connect()
        punched, locked = older.open("a", level=2), newer.open("b")
        self.assertEqual(newer.begin_append(locked)[3], 4)
        self.connect().append(self.connect().open("c"), b"full")
        older.call(wire.PUNCH_HOLES, punched + struct.pack("<IQQ", 2, 1, 4))
        newer.send_sample(b"fuller", LAST)
        self.assertRaisesRegex(Refused, "98005d", newer.take_code)
        self.assertEqual((self.folder / "1/b").read_bytes(), b"ful")

    def test_all_appends_share_the_room_and_what_one_punches_is_free_again(self):
        self.start(accounts={"alice": {"quota": 8, "files": {"1/a": "data"}}})
        older, newer = self.connect(), self.connect()
        punched, locked = older.open("a", level=2), newer.open("b")
        self.assertEqual(newer.begin_append(locked)[3], 4)
        self.connect().append(self.connect().open("c"), b"full")
        older.call(wire.PUNCH_HOLES, punched + struct.pack("<IQQ", 2, 1, 4))
        newer.send_sample(b"fuller", LAST)
        self.assertRaisesRegex(Refused, "98005d", newer.take_code)
        self.assertEqual((self.folder / "1/b").read_bytes(), b"ful")

    def test_refusals(self):
        self.start(
            accounts={
                "alice": {"quota": 4, "files": {"1/x": 0, "1/y": 0}},
                "bob": {"read_only": True},
            },
            gateway={"capabilities": {"posix_rename": False}},
        )
        locked = self.connect().open("a")
        reader = self.service.client_certificate("bob")["pem"]
        forged = self.description["accounts"]["alice"]["token"][:-6] + "AAAAAA"
        onto_y = text("x") + text("y") + text("1") + text("1") + NO_LOCK
        for code, attempt in [
            ("00980028", lambda: self.connect().open("missing", flags=0)),
            ("00980410", lambda: self.connect().call(wire.UNLINK, file_name("a") + NO_LOCK)),
            ("00980411", lambda: self.connect().append(file_name("a") + b"12345678", b"x")),
            ("00980411", lambda: self.connect().call(wire.UNLINK, file_name("x") + b"12345678")),
            ("0098005c", lambda: self.connect().names("ä" * 127 + "::")),
            ("0098005d", lambda: self.connect().append(locked, b"12345")),
            ("0098041a", lambda: self.connect().call(wire.RENAME, onto_y)),
            ("0098006a", lambda: self.connect(reader).open("a")),
            ("00988070", lambda: self.connect(token=forged)),
            ("00988070", lambda: wire.Client(self.description)),
        ]:
            self.assertRaisesRegex(Refused, code, attempt)

    def test_refused_certificates_with_each_tls_version(self):
        self.start()
        alerts = {"revoked": "REVOKED", "expired": "EXPIRED", "stranger": "UNKNOWN_CA"}
        pems = {kind: self.service.client_certificate(kind=kind)["pem"] for kind in alerts}
        for version in "1.2", "1.3":
            self.service.configure(gateway={"tls": version})
            for kind, alert in alerts.items():
                self.assertRaisesRegex(ssl.SSLError, alert, self.connect, pems[kind])
            self.assertEqual(self.connect().sock.version(), f"TLSv{version}")

    def test_server_certificates_as_openssl_sees_them(self):
        self.start()
        gateway = self.description["gateway"]
        command = ["openssl", "s_client", "-connect", gateway["host_port"], "-verify_return_error"]
        command += ["-CAfile", self.description["authority"], "-verify_ip", gateway["host"]]
        for kind, verdict in [
            ("good", "Verification: OK"),
            ("stranger", "unable to get local issuer certificate"),
            ("expired", "certificate has expired"),
            ("wrong_name", "IP address mismatch"),
        ]:
            self.service.configure(certificates={"gateway": kind})
            result = subprocess.run(command, input="", capture_output=True, text=True, check=False)
            self.assertIn(verdict, result.stdout)

    def test_breaches(self):
        self.start(gateway={"first_sample_size": 2, "capabilities": {"snapshots": False}})
        writing, reading = self.connect().open("w"), self.connect().open("r", level=0)
        listing = struct.pack("<QQ", wire.DIRLIST, 9) + text("")

        def send_samples(client, data, bits):
            client.begin_append(writing)
            client.send_sample(data, bits)

        def go_on_after_an_error(client):
            client.ask_to_read("missing", (0, 1))
            self.assertRaises(Refused, client.take_code)
            client.ask_to_read("r", (0, 1))  # it may have been on its way, and mends nothing
            client.take_samples()
            client.names("")

        for words, attempt in [
            ("has seen an error", go_on_after_an_error),
            ("unknown function", lambda client: client.sock.sendall(bytes(8))),
            ("before dirlist was answered", lambda client: client.sock.sendall(listing * 2)),
            ("invoke id 0", lambda client: client.sock.sendall(listing[:8] + bytes(12))),
            ("needs the capability", lambda client: client.call(wire.TYPED_STAT, file_name("w"))),
            ("no valid component", lambda client: client.open("x", suffix="..")),
            ("lock for reading", lambda client: client.begin_append(reading)),
            ("lock level 2", lambda client: client.call(wire.PUNCH_HOLES, writing + bytes(4))),
            ("2 bytes were agreed", lambda client: send_samples(client, b"abc", LAST)),
            ("2 bytes were agreed", lambda client: send_samples(client, b"a", 0)),
        ]:
            with self.subTest(words):
                client = self.connect()
                with self.assertRaises((ConnectionError, ssl.SSLError)):
                    attempt(client)
                    client.take("B")
                self.assertIn(words, "".join(self.service.take_breaches()))

    def test_a_write_survives_random_cuts_and_lost_acknowledgements(self):
        self.start()
        source = os.urandom(1 << 20)
        locked = self.connect().open("a")
        self.service.set_faults(
            [
                {"request": "append", "after_bytes": [0, 200_000]},
                {"request": "append", "nth": 2, "keep": 10},
            ]
        )
        self.service.add_fault({"request": "append", "times": 30, "ack": "lost"})
        offset = 0
        while offset < len(source):
            client = self.connect()
            with self.assertRaises((ConnectionError, ssl.SSLError)):
                offset = client.begin_append(locked)[2]
                client.send_sample(source[offset:], LAST)
                client.take_code()
        self.assertEqual((self.folder / "1/a").read_bytes(), source)
        self.assertEqual(self.service.log(request="append")[1]["bytes_stored"], 10)
        self.assertEqual(self.service.counter("gateway.bytes_acknowledged"), 0)

    def test_a_new_append_ends_the_older_one(self):
        self.start()
        older = self.connect()
        locked = older.open("a")
        older.begin_append(locked)
        older.sock.sendall(struct.pack("<I", 10 | LAST) + b"abc")
        self.assertEqual(self.connect().begin_append(locked)[2], 3)
        self.assertRaises((ConnectionError, ssl.SSLError), older.take_code)

    def test_withheld_acknowledgements_flow_after_release(self):
        self.start(faults=[{"request": "append", "ack": "withheld"}])
        client = self.connect()
        locked = client.open("a")
        client.begin_append(locked)
        client.send_sample(b"abc", LAST)
        self.assertTrue(self.service.wait_for("held"))
        self.assertEqual(self.service.counter("gateway.bytes_acknowledged"), 0)
        self.service.release()
        client.take_code()
        client.append(locked, b"d")
        self.assertEqual(self.service.counter("gateway.bytes_acknowledged"), 4)

    def test_open_requests_and_open_connections_are_counted_apart(self):
        self.start()
        for name in "a", "b":
            self.connect().open(name)
        self.connect()
        counters = [f"gateway.{name}" for name in ("open", "open_connections", "peak")]
        self.assertEqual([self.service.counter(name) for name in counters], [2, 3, 3])

    def test_dead_and_silent_hosts(self):
        self.start(storage=[{}, {"state": "dead"}, {"state": "silent"}])
        up, dead, silent = [(host["host"], host["port"]) for host in self.description["storage"]]
        socket.create_connection(up).close()
        self.assertRaises(ConnectionRefusedError, socket.create_connection, dead)
        self.assertRaises(TimeoutError, socket.create_connection, silent, 0.2)
        self.service.stop()
        self.assertRaises(ConnectionRefusedError, socket.create_connection, up)
        self.service.resume()
        self.connect()
        self.assertEqual(self.service.counter("gateway.tls_failures"), 0)
