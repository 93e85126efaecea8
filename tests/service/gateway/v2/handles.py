"""Open files: the handles of a session, and the writers that outlive them."""

import contextlib
import math
import os
import threading
import weakref

from ...link import Breach
from .. import codes, store as stores
from ..codes import Refusal


class _OpenFile:
    """Stays open for as long as a request still uses it."""

    def __init__(self, store, path, flags):
        self.store = store
        self.path = path
        self.descriptor = store.open_descriptor(path, flags)
        self.state = store.state(path)
        weakref.finalize(self, os.close, self.descriptor)


class ReadHandle:
    def __init__(self, store, path):
        self.file = _OpenFile(store, path, os.O_RDONLY)
        self.rgen = self.file.state.rgen

    def require_valid(self):
        if self.rgen != self.file.state.rgen:
            raise Refusal(codes.LOCKED)

    def writing(self, call):
        raise Breach(f"{call.message.name} through a handle for reading")

    def close(self):
        pass

    abandon = close


class Writer(_OpenFile):
    """A file's one writer, known by its token. Whoever uses it holds its `mutex`."""

    def __init__(self, store, path, create, truncate):
        self.lock_id = store.open(path, stores.WRITE, create, False, lease=math.inf)
        if truncate:
            store.truncate(path)
        super().__init__(store, path, os.O_RDWR)
        if self.state.writer:
            self.state.writer.end(keep=0)
        self.state.writer = self
        self.state.rgen += bool(truncate)
        self.token = os.urandom(16).hex()
        self.mutex = threading.RLock()
        self.handle = None
        self.written = self.durable = os.fstat(self.descriptor).st_size

    def take_lock_again(self):
        if self.state.writer is not self or self.store.state(self.path) is not self.state:
            raise Refusal(codes.WRONG_LOCK)
        self.release_lock()
        self.lock_id = self.store.open(self.path, stores.WRITE, False, False, lease=math.inf)

    def release_lock(self):
        with contextlib.suppress(Refusal):
            self.store.unlock(self.path, self.lock_id)

    def lose_tail(self, keep):
        """Of what is not durable, only so many bytes stay; they are durable then."""
        if self.written > self.durable:
            self.written = self.durable = min(self.written, self.durable + keep)
            os.ftruncate(self.descriptor, self.written)

    def end(self, keep):
        with self.mutex:
            if os.fstat(self.descriptor).st_size == self.written:  # else it was truncated since
                self.lose_tail(keep)
            self.handle = self.state.writer = None
            self.release_lock()

    def append(self, call, size):
        with self.store.growing(size) as room:
            if room < size:
                raise Refusal(codes.QUOTA_EXCEEDED)
            if call.data is None:
                os.ftruncate(self.descriptor, self.written + size)
            else:
                os.pwrite(self.descriptor, call.data, self.written)
        self.written += size
        call.count("bytes_stored", size)
        lag = call.settings["durable_lag"]
        if self.written - self.durable > 2 * lag:
            self.make_durable(call, self.written - lag)

    def make_durable(self, call, offset):
        if offset > self.durable:
            if call.settings["sync"]:
                os.fdatasync(self.descriptor)
            call.count("bytes_acknowledged", offset - self.durable)
            self.durable = offset


class WriteHandle:
    """The newest one is the only one that its writer obeys."""

    def __init__(self, writer, wgen):
        self.file = writer
        self.wgen = wgen
        self.refusal = None  # of a write; all behind it fails too
        writer.handle = self

    def require_valid(self):
        if self.file.handle is not self:
            raise Refusal(codes.SESSION_LOST)
        self.file.store.level_of(self.file.path, self.file.lock_id)

    @contextlib.contextmanager
    def writing(self, call):
        if call.fields["wgen"] != self.wgen:
            raise Breach(f"{call.message.name} has the generation of another handle")
        with self.file.mutex:
            self.require_valid()
            if self.refusal:
                raise Refusal(self.refusal.code)
            yield self.file

    def close(self):
        with self.file.mutex:
            if self.file.handle is self:
                self.file.end(keep=math.inf)

    def abandon(self):
        """The session is gone, and the token stays good."""
        with self.file.mutex:
            if self.file.handle is self:
                self.file.handle = None
                self.file.release_lock()
