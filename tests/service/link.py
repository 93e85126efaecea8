"""The bytes of one accepted connection, with or without TLS, and the ways they can be hindered."""

import contextlib
import ctypes
import fcntl
import select
import socket
import struct
import termios
import time

_POLL_SECONDS = 0.02
_PAUSE_BETWEEN_PIECES = 0.005
_LINGER_SECONDS = 2
_STEPS_PER_SECOND = 20  # how finely a limited rate is spread
_CHUNK = 16384
_SO_ATTACH_FILTER = 26


class Hangup(Exception):
    """The connection is over. `how` is "closed" if the peer ended it, else a fault's `do`."""

    def __init__(self, how="closed"):
        super().__init__(how)
        self.how = how


class Breach(Exception):
    """The client broke the protocol. Its connection is closed and its test fails."""


def _bytes_under_way(sock):
    return struct.unpack("i", fcntl.ioctl(sock, termios.TIOCOUTQ, bytes(4)))[0]


class _Hindrance:
    """What one fault does to the bytes that pass, in both directions."""

    def __init__(self, effects):
        self._left = effects.get("after_bytes", float("inf"))
        self._ending = effects.get("do", "drop")
        self._rate = effects.get("rate")
        self._piece = effects.get("pieces")

    def allow(self, size, sending):
        if self._left <= 0:
            raise Hangup(self._ending)
        if self._rate:
            size = min(size, max(1, int(self._rate / _STEPS_PER_SECOND)))
        if self._piece and sending:
            size = min(size, self._piece)
        return min(size, self._left)

    def passed(self, size, sending):
        """Takes note of the bytes, and returns the seconds to pause."""
        self._left -= size
        if self._piece and sending:
            return _PAUSE_BETWEEN_PIECES
        return size / self._rate if self._rate else 0


class Link:
    """Belongs to the thread that serves the connection; others may only `abort` or `strand` it."""

    def __init__(self, sock):
        sock.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.sock = sock
        self._raw = sock.dup()  # stays the plain socket when TLS takes over `sock`
        self._ahead = bytearray()
        self._hindrances = []
        self._aborted = False
        self._stranded = False

    def start_tls(self, context):
        """Raises `Hangup` if the client only probes the port, and `OSError` if TLS fails."""
        self._transfer(lambda view: self.sock.recv_into(view, 1, socket.MSG_PEEK), bytearray(1))
        self.sock = context.wrap_socket(self.sock, server_side=True, do_handshake_on_connect=False)
        self.sock.do_handshake()

    @contextlib.contextmanager
    def hindered(self, effects):
        """Applies `after_bytes`, `rate` and `pieces` to what passes inside the block."""
        before = self._hindrances
        if effects.keys() & {"after_bytes", "rate", "pieces"}:
            self._hindrances = [*before, _Hindrance(effects)]
        try:
            yield
        finally:
            self._hindrances = before

    def read_some(self, view):
        """Fills the front of `view` with at least one byte, and returns how many."""
        if not self._ahead:
            return self._receive(view)
        size = min(len(view), len(self._ahead))
        view[:size] = self._ahead[:size]
        del self._ahead[:size]
        return size

    def read(self, size):
        return bytes(self.read_buffer(size))

    def read_buffer(self, size):
        view = memoryview(bytearray(size))
        filled = 0
        while filled < size:
            filled += self.read_some(view[filled:])
        return view

    def read_until(self, delimiter, limit):
        """What comes before the delimiter, which is taken too."""
        chunk = memoryview(bytearray(_CHUNK))
        while (end := self._ahead.find(delimiter)) < 0:
            if len(self._ahead) > limit:
                raise Breach(f"no {delimiter} within {limit} bytes")
            self._ahead += chunk[: self._receive(chunk)]
        return self.read(end + len(delimiter))[:end]

    def has_input(self):
        """Whether the client has sent something that was not read yet. Never waits."""
        if not self._ahead:
            self.sock.setblocking(False)
            with contextlib.suppress(OSError):
                self._ahead += self.sock.recv(1)
            self.sock.setblocking(True)
        return bool(self._ahead)

    def wait_for_input(self, alarm, seconds):
        """Whether there is input. Waits for it, for the descriptor `alarm`, or for the time."""
        if self._stranded:
            raise Hangup("silence")
        if self.has_input():
            return True
        poller = select.poll()
        poller.register(self._raw, select.POLLIN | select.POLLRDHUP)
        poller.register(alarm, select.POLLIN)
        has_ended = any(events & ~select.POLLIN for _, events in poller.poll(seconds * 1000))
        if has_ended and not self.has_input():
            raise Hangup()
        return self.has_input()

    def write(self, data):
        view = memoryview(data)
        while view:
            view = view[self._transfer(self.sock.send, view, sending=True) :]

    def wait(self, event=None, seconds=float("inf")):
        """Waits for the event or the time. Raises `Hangup` if the connection ends first."""
        deadline = time.monotonic() + seconds
        poller = select.poll()
        poller.register(self._raw, select.POLLRDHUP)
        while not (event and event.is_set()) and (left := deadline - time.monotonic()) > 0:
            if poller.poll(min(left, _POLL_SECONDS) * 1000):
                raise Hangup()

    def abort(self):
        """Ends the connection. What has arrived can still be read."""
        self._aborted = True
        with contextlib.suppress(OSError):
            self._raw.shutdown(socket.SHUT_RDWR)

    def strand(self):
        """From now on no packet passes, and neither end is told."""
        self._stranded = True
        # What the client has not acknowledged would be sent again, and be a sign of life.
        deadline = time.monotonic() + _LINGER_SECONDS
        while time.monotonic() < deadline and _bytes_under_way(self._raw):
            time.sleep(_POLL_SECONDS / 10)
        take_nothing = ctypes.create_string_buffer(struct.pack("HBBI", 0x06, 0, 0, 0))
        program = struct.pack("HP", 1, ctypes.addressof(take_nothing))
        self._raw.setsockopt(socket.SOL_SOCKET, _SO_ATTACH_FILTER, program)

    def linger(self):
        """Lets the client read our last words: closing over unread input would reset it."""
        with contextlib.suppress(OSError):
            self._raw.shutdown(socket.SHUT_WR)
            self._raw.settimeout(_LINGER_SECONDS)
            while self._raw.recv(_CHUNK):
                pass

    def close(self, reset=False):
        if reset:
            self._raw.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self.sock.close()
        self._raw.close()

    def _receive(self, view):
        return self._transfer(self.sock.recv_into, view)

    def _transfer(self, operation, view, sending=False):
        if self._stranded:
            raise Hangup("silence")
        for hindrance in self._hindrances:
            view = view[: hindrance.allow(len(view), sending)]
        try:
            size = operation(view)
        except OSError as error:
            raise Hangup() from error
        if not size:
            raise Hangup()
        for hindrance in self._hindrances:
            pause = hindrance.passed(size, sending)
            if pause and not self._aborted:
                time.sleep(pause)
        return size
