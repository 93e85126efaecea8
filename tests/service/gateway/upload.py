"""The bytes of one append on their way into the file."""

import contextlib
import os
import threading

from . import codes
from .codes import Refusal

_BUFFER_BYTES = 1 << 20


class Upload:
    """The file's only writer from construction to `close`.

    Every byte that arrives is stored, also of a sample that breaks off, unless the lock is lost,
    the quota is reached (`code` then says so), or a fault says to keep less.
    """

    def __init__(self, call, store, path):
        self.finished = threading.Event()
        self.code = 0
        self._call = call
        self._store = store
        self._path = path
        self._buffer = memoryview(bytearray(_BUFFER_BYTES))
        self._descriptor = store.open_descriptor(path, os.O_WRONLY)
        store.claim_for_upload(path, self)
        self.start = self.position = os.fstat(self._descriptor).st_size
        self.room = store.room()
        self._keep = call.effects.get("keep", float("inf"))

    def end(self):
        """Called by the thread of a newer append: returns when all that arrived is stored."""
        self._call.link.abort()
        self.finished.wait()

    def receive(self, size):
        while size:
            view = self._buffer[:size]
            filled = 0
            try:
                while filled < len(view):
                    filled += self._call.link.read_some(view[filled:])
            finally:
                with self._admit(filled) as kept:
                    os.pwrite(self._descriptor, view[:kept], self.position)
            size -= filled

    def add_zeros(self, size):
        self._call.count("zero_bytes", size)
        with self._admit(size) as kept:
            if kept:
                os.ftruncate(self._descriptor, self.position + kept)

    def close(self):
        """Also a broken append is synced: the offset that the next one is told confirms it."""
        try:
            if self.position > self.start and self._call.settings["sync"]:
                os.fdatasync(self._descriptor)
        finally:
            os.close(self._descriptor)
            self._buffer = None
            self.finished.set()

    @contextlib.contextmanager
    def _admit(self, size):
        """Tells how many of `size` bytes are kept. The block stores those behind the position."""
        try:
            self._store.level_of(self._path, self._call.fields["lock_id"])
        except Refusal as refusal:
            self.code = self.code or refusal.code
        wanted = 0 if self.code else min(size, self._keep - (self.position - self.start))
        with self._store.growing(wanted) as kept:
            if kept < wanted:
                self.code = codes.QUOTA_EXCEEDED
            yield kept
        self.position += kept
        self._call.count("bytes_received", size)
        self._call.count("bytes_stored", kept)
