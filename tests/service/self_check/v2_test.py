"""Version 2 of the gateway, against a client that packs every byte by hand."""

import fcntl
import os
import socket
import ssl
import struct
import sys
import termios
import unittest
from pathlib import Path

from tests.service import Service

from .gateway_client import text

REQUEST, SERVICE, PRIVATE = b"FPPF", b"SVC\0", b"SVCL"
OPEN_WRITE, CLAIM, CLOSE, PREAD, PWRITE, PUNCH, SYNC = 11, 12, 13, 20, 21, 24, 25
DIRLIST, RENAME = 30, 34
PATH = b"/1#alice/1/a\0"
LIST_ONE = struct.pack(">3H", 0, 11, 1) + b"/1#alice/1\0\0"


class Client:
    def __init__(self, service):
        self._gateway = service.describe()["gateway"]
        self._context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
        self._context.check_hostname, self._context.verify_mode = False, ssl.CERT_NONE
        self._context.load_cert_chain(service.client_certificate()["pem"])
        self._id, self.session, self.seq, self.sock = os.urandom(16), bytes(16), 0, None
        self.connect()

    def connect(self):
        self.close()
        plain = socket.create_connection((self._gateway["host"], self._gateway["port"]), 20)
        self.sock = self._context.wrap_socket(plain)
        self._lseq = 0
        offer = b"\x04\xc0" + self._id + self.session + os.urandom(16) + bytes(16)
        head = struct.pack("<QQ", 0x848129F9E6D41225, 0) + text("") + text("check") + bytes(12)
        self.sock.sendall(head + struct.pack("<I", len(offer)) + offer)
        self._read(struct.unpack("<12xI", self._read(16))[0] + 12)
        session = self._read(4 + 39 + 6)[22:38]
        if session != self.session:
            self.session, self.seq = session, 0

    def close(self):
        if self.sock:
            self.sock.close()

    def send(self, fn_id, head=b"", data=b"", seq=None, magic=REQUEST):
        if seq is None:
            seq, self.seq = self.seq, self.seq + 1
        sizes = (bool(data), len(head + data), len(head) if data else 0)
        header = struct.pack(">4sIHI32xHHIH8x", magic, self._lseq, 0, seq, fn_id, *sizes)
        self.sock.sendall(header + head + data)
        self._lseq += 1

    def answer(self):
        """The next answer's bytes, or its error number."""
        while True:
            magic, fn_id, size = struct.unpack(">4s42xH2xI10x", self._read(64))
            payload = self._read(size)
            if magic == SERVICE:
                return payload[40:] if fn_id == 2 else struct.unpack_from(">i", payload, 40)[0]

    def call(self, *request):
        self.send(*request)
        return self.answer()

    def _read(self, size):
        data = b""
        while len(data) < size:
            if not (piece := self.sock.recv(size - len(data))):
                raise ConnectionError
            data += piece
        return data


class Version2Test(unittest.TestCase):
    def start(self, **scenario):
        self.service = self.enterContext(Service({"https_port": 0} | scenario))
        self.folder = Path(self.service.describe()["accounts"]["alice"]["folder"])
        client = Client(self.service)
        self.addCleanup(client.close)
        return client

    def test_a_claim_in_a_new_session_loses_what_was_not_durable(self):
        client = self.start(faults=[{"request": "claim_write_opened", "keep": 1}])
        opened = client.call(OPEN_WRITE, struct.pack(">HH", 1, len(PATH)) + PATH)
        handle, _, wgen, token = struct.unpack_from(">QQQ16s", opened)
        for offset, data in (0, b"abc"), (3, b"defg"):
            head = struct.pack(">QQQIHB", handle, wgen, offset, len(data), 0, 0)
            self.assertEqual(client.call(PWRITE, head, data), bytes(8))
        synced = client.call(SYNC, struct.pack(">QQQH", handle, wgen, 3, 0))
        self.assertEqual(synced, struct.pack(">Q", 3))

        self.service.forget_sessions()
        client.connect()
        claimed = client.call(CLAIM, struct.pack(">HQ16sH", 0, 3, token, len(PATH)) + PATH)
        self.assertEqual(struct.unpack_from(">Q16xQ", claimed), (1, 4))
        self.assertEqual(client.call(PREAD, struct.pack(">QQIH", 1, 1, 9, 0)), b"bcd")
        self.assertEqual(client.call(CLOSE, struct.pack(">Q", 1)), b"")
        self.assertEqual((self.folder / "1/a").read_bytes(), b"abcd")

    def test_all_writers_share_the_room_and_what_one_punches_is_free_again(self):
        client = self.start(accounts={"alice": {"quota": 8}})
        writers = []
        for path in PATH, PATH.replace(b"/a", b"/b"):
            opened = client.call(OPEN_WRITE, struct.pack(">HH", 1, len(path)) + path)
            writers.append(opened[:8] + opened[16:24])
        first, second = writers

        def write(writer, offset, data):
            head = writer + struct.pack(">QIHB", offset, len(data), 0, 0)
            return client.call(PWRITE, head, data)

        self.assertEqual(write(first, 0, b"data"), bytes(8))
        self.assertEqual(write(second, 0, b"full"), bytes(8))
        client.call(SYNC, first + struct.pack(">QH", 4, 0))
        self.assertEqual(client.call(PUNCH, first + struct.pack(">HQQ", 1, 1, 4)), b"")
        self.assertEqual(write(second, 4, b"ful"), bytes(8))
        self.assertEqual(write(first, 4, b"d"), -300)

    def test_a_request_runs_once_and_its_answer_reaches_the_next_link(self):
        client = self.start(
            accounts={"alice": {"files": {"1/a": "x"}}},
            faults=[{"request": "rename", "after_bytes": 0}],
        )
        rename = struct.pack(">3H", 0, len(PATH), len(PATH)) + PATH + PATH.replace(b"/a", b"/b")
        self.assertRaises(ConnectionError, client.call, RENAME, rename)
        client.connect()
        client.send(RENAME, rename, seq=0)
        self.assertEqual(client.answer(), b"")
        self.assertEqual(client.call(DIRLIST, LIST_ONE), b"\0\0\1\2\0\2b\0")
        self.assertEqual(self.service.counter("gateway.rename"), 1)

    def test_a_close_refused_in_passing_leaves_the_file_open_and_locked(self):
        codes = -9, -33, -40
        faults = [{"request": "close", "nth": n, "code": code} for n, code in enumerate(codes, 1)]
        client = self.start(faults=faults)
        opening = OPEN_WRITE, struct.pack(">HH", 1, len(PATH)) + PATH
        handle = client.call(*opening)[:8]
        for code in codes:
            self.assertEqual(client.call(CLOSE, handle), code)
            self.assertEqual(client.call(*opening), -22)
        self.assertEqual(client.call(CLOSE, handle), b"")
        self.assertEqual(client.call(CLOSE, client.call(*opening)[:8]), b"")

    def test_a_stale_handle_and_a_gap_are_breaches(self):
        client = self.start()
        for seq, words in (0, "which this session lacks"), (2, "number 1 never came"):
            client.send(CLOSE, struct.pack(">Q", 1), seq=seq)
            self.assertRaises(ConnectionError, client.answer)
            self.assertIn(words, self.service.take_breaches()[0])
            client.connect()

    def test_a_stranded_link_gives_no_sign_of_life_and_a_new_one_works(self):
        client = self.start()
        self.assertEqual(client.call(DIRLIST, LIST_ONE)[:2], b"\0\0")
        try:
            self.service.strand_connections()
        except PermissionError:
            self.skipTest("this host lets only root make a socket deaf")
        client.send(DIRLIST, LIST_ONE, seq=1)
        client.sock.settimeout(0.5)
        self.assertRaises(TimeoutError, client.answer)
        under_way = fcntl.ioctl(client.sock, termios.TIOCOUTQ, bytes(4))
        self.assertGreater(int.from_bytes(under_way, sys.byteorder), 64)  # never acknowledged
        client.connect()
        client.send(DIRLIST, LIST_ONE, seq=1)
        self.assertEqual(client.answer()[:2], b"\0\0")
