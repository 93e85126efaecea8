"""A few lines that speak to the gateway, with their own packing of every field."""

import itertools
import socket
import ssl
import struct

HANDSHAKE = 0x848129F9E6D41225
INSTALL_JWT = 0x48A404A9AB0AF025
OPEN = 0x56525704DD904E10
LOCK = 0x75197F49275C44B9
UNLOCK = 0xAE9DD83CB44E4ACA
READ = 0xCD4348AA14506957
APPEND = 0xB39BE649352837A0
TRUNCATE = 0x3F77F91A127042A4
PUNCH_HOLES = 0x9829A4998973610A
DIRLIST = 0x47FA157DF7D1CCB7
TYPED_STAT = 0xD0127DD63C02F3B7
SPACE_USAGE = 0xF498EAF781FDE6EC
UNLINK = 0xA164C38B156B6F33
RENAME = 0x06E3BC0C13FB4D1A
CREATE_SNAPSHOT = 0x0A1D10FEFF9CB4B6
GET_SNAPSHOTS = 0x1638F513DA1AE77E

LAST = 1 << 31
ZERO = 1 << 30


class Refused(Exception):
    pass


def text(value):
    return struct.pack("<I", len(value.encode())) + value.encode()


def file_name(name, suffix="1"):
    return text(name) + text(suffix)


class Client:
    def __init__(self, description, pem=None, token=None):
        context = ssl.create_default_context(cafile=description["authority"])
        if pem:
            context.load_cert_chain(pem)
        host, port = description["gateway"]["host"], description["gateway"]["port"]
        self.sock = context.wrap_socket(
            socket.create_connection((host, port), 60), False, False, server_hostname=host
        )
        self._input = self.sock.makefile("rb")
        self._invoke_ids = itertools.count(2)
        try:
            self.sock.do_handshake()
            self._shake_hands(token)
        except Exception:
            self.close()
            raise

    def close(self):
        self._input.close()
        self.sock.close()

    def take(self, layout):
        size = struct.calcsize("<" + layout)
        if len(data := self._input.read(size)) < size:
            raise ConnectionError("the gateway has closed the connection")
        return struct.unpack("<" + layout, data)

    def take_text(self):
        return self.take(f"{self.take('I')[0]}s")[0]

    def take_code(self, invoke_id=None):
        (code,) = self.take("I")
        assert invoke_id is None or self.take("Q") == (invoke_id,)
        if code:
            raise Refused(f"{code:#010x}")

    def call(self, function, body, layout=""):
        invoke_id = next(self._invoke_ids)
        self.sock.sendall(struct.pack("<QQ", function, invoke_id) + body)
        self.take_code(invoke_id)
        return self.take(layout)

    def open(self, name, level=1, flags=1, suffix="1"):
        """The file's name and lock id, as other requests begin."""
        body = file_name(name, suffix) + struct.pack("<BQB", flags, 0, level)
        return file_name(name, suffix) + self.call(OPEN, body, "8sQQQ")[0]

    def begin_append(self, locked):
        """The typical and the first sample size, the offset and the upload limit."""
        self.sock.sendall(struct.pack("<Q", APPEND) + locked)
        self.take_code()
        return self.take("IIQQ")

    def send_sample(self, data, bits=0):
        self.sock.sendall(struct.pack("<I", len(data) | bits) + (b"" if bits & ZERO else data))

    def append(self, locked, data):
        self.begin_append(locked)
        self.send_sample(data, LAST)
        self.take_code()

    def ask_to_read(self, name, *ranges):
        head = struct.pack("<Q", READ) + file_name(name)
        self.sock.sendall(b"".join(head + struct.pack("<QQ", *each) for each in ranges))

    def take_samples(self):
        self.take_code()
        (largest,) = self.take("I")
        samples, header = [], 0
        while not header & LAST:
            (header,) = self.take("I")
            size = header % ZERO
            assert size <= largest
            samples.append(bytes(size) if header & ZERO else self.take(f"{size}s")[0])
        self.take_code()
        return b"".join(samples)

    def names(self, prefix):
        (count,) = self.call(DIRLIST, text(prefix), "I")
        return [(self.take_text().decode(), self.take("QQQ"))[0] for _ in range(count)]

    def _shake_hands(self, token):
        request = struct.pack("<QQ", HANDSHAKE, 0) + text("") + text("self check")
        request += struct.pack("<IIIIB", 1, 0, 0, 1, 0x0C if token else 0x04)
        if token:
            request += struct.pack("<QQ", INSTALL_JWT, 1) + text(token)
        self.sock.sendall(request)
        self.take_code(0)
        self.take_text()
        self.take("III")
        self.capabilities = self.take_text()
        assert self.take("HI") == (0, 0)
        if token:
            self.take_code(1)
