"""An account's files, which are real files below its folder, and the locks on them."""

import collections
import contextlib
import math
import os
import threading
import time
from pathlib import Path

from ..link import Breach
from . import codes
from .codes import Refusal

READ, WRITE, ALONE = 0, 1, 2  # the lock levels
DIRECTORY, FILE = 1, 2

_ZEROS = bytes(1 << 20)

Lock = collections.namedtuple("Lock", "level expiry client")


class _FileState:
    """What the gateway knows of a file beside its bytes."""

    def __init__(self):
        self.locks = {}
        self.holes = []  # (start, end), sorted and apart
        self.snapshots = []  # (time in microseconds, size)
        self.upload = None
        self.rgen = 1  # of version 2: readers of an older generation are shut out
        self.writer = None  # likewise

    def live_locks(self):
        now = time.monotonic()
        self.locks = {number: lock for number, lock in self.locks.items() if lock.expiry > now}
        return self.locks

    def rivals(self, level, own=None):
        """The locks that a lock of this level cannot stand beside."""
        others = {number: lock for number, lock in self.live_locks().items() if number != own}
        return [number for number, lock in others.items() if level + lock.level > WRITE]

    def add_holes(self, ranges):
        holes = []
        for start, end in sorted(self.holes + ranges):
            if holes and start <= holes[-1][1]:
                start, end = holes[-1][0], max(end, holes.pop()[1])
            holes.append((start, end))
        self.holes = holes


class Store:
    """Paths are relative to the folder, and checked already. Safe to use from every thread."""

    def __init__(self, folder, account, settings):
        self.folder = folder
        self._account = account
        self._settings = settings
        self._mutex = threading.RLock()
        self._growing = threading.Lock()
        self._stored = math.inf  # by the files when last counted, and all that came since
        self._states = collections.defaultdict(_FileState)
        folder.mkdir(parents=True)
        for directory in account.directories:
            (folder / directory).mkdir(parents=True)
        for path, content in account.files.items():
            self._create(path)
            if isinstance(content, int):
                os.truncate(folder / path, content)
            else:
                (folder / path).write_bytes(content.encode())

    # Looking

    def stat(self, path):
        with self._mutex:
            real = self.folder / path
            if not real.exists():
                raise Refusal(codes.NOT_FOUND)
            status = real.stat()
            size = status.st_size if real.is_file() else 0
            holes = sum(end - start for start, end in self._states[path].holes)
            return {
                "type": FILE if real.is_file() else DIRECTORY,
                "mtime_us": status.st_mtime_ns // 1000,
                "size": size,
                "ondisk_size": max(0, size - holes),
            }

    def children(self, directory):
        """`stat` of each entry by its name. A missing directory is an empty one."""
        with self._mutex:
            real = self.folder / directory
            names = sorted(os.listdir(real)) if real.is_dir() else []
            return {name: self.stat(str(Path(directory, name))) for name in names}

    def files(self, directory=""):
        """`stat` of each file at any depth below the directory, by its path."""
        with self._mutex:
            found = sorted(path for path in (self.folder / directory).rglob("*") if path.is_file())
            paths = [str(path.relative_to(self.folder)) for path in found]
            return {path: self.stat(path) for path in paths}

    def usage(self, directory=""):
        stored = sum(file["ondisk_size"] for file in self.files(directory).values())
        return stored + (0 if directory else self._account.used)

    def room(self):
        with self._growing:
            return max(0, self._count_room())

    def _count_room(self):
        self._stored = self.usage() - self._account.used
        return self._room_by_last_count()

    def _room_by_last_count(self):
        return self._account.quota - self._account.used - self._stored

    def survey(self):
        with self._mutex:
            return {
                path: {
                    "size": file["size"],
                    "ondisk_size": file["ondisk_size"],
                    "locks": sorted(
                        lock.level for lock in self._states[path].live_locks().values()
                    ),
                }
                for path, file in self.files().items()
            }

    def state(self, path):
        with self._mutex:
            return self._existing(path)

    def open_descriptor(self, path, flags):
        with self._mutex:
            self._existing(path)
            return os.open(self.folder / path, flags)

    # Locks

    def open(self, path, level, create, replace_locks, lease=None, client=None):
        """Takes a new lock for the client, and returns its id."""
        with self._mutex:
            if create:
                self._create(path)
            state = self._existing(path)
            for rival in state.rivals(level):
                if not replace_locks:
                    raise Refusal(codes.LOCKED)
                del state.locks[rival]
            lock_id = int.from_bytes(os.urandom(8), "little") or 1
            state.locks[lock_id] = self._new_lease(level, client, lease)
            return lock_id

    def level_of(self, path, lock_id):
        with self._mutex:
            lock = self._states[path].live_locks().get(lock_id)
        if not lock:
            raise Refusal(codes.WRONG_LOCK)
        return lock.level

    def require_lock_of(self, path, client):
        with self._mutex:
            locks = self._states[path].live_locks().values()
        if client not in {lock.client for lock in locks}:
            raise Refusal(codes.WRONG_LOCK)

    def require_write_lock(self, path, lock_id):
        if self.level_of(path, lock_id) == READ:
            raise Breach(f"{path} is changed under a lock for reading")

    def renew(self, path, lock_id, level):
        with self._mutex:
            self.level_of(path, lock_id)
            if self._states[path].rivals(level, own=lock_id):
                raise Refusal(codes.LOCKED)
            locks = self._states[path].locks
            locks[lock_id] = self._new_lease(level, locks[lock_id].client)

    def unlock(self, path, lock_id):
        with self._mutex:
            self.level_of(path, lock_id)
            del self._states[path].locks[lock_id]

    def expire_locks(self):
        with self._mutex:
            for state in self._states.values():
                state.locks = {}

    # Changing

    @contextlib.contextmanager
    def growing(self, size):
        """Tells how many of `size` more bytes there is room for. The block stores them, or raises.

        The files are counted anew when the quota seems to be met: space may have been freed.
        """
        with self._growing:
            if size > self._room_by_last_count():
                size = max(0, min(size, self._count_room()))
            yield size
            self._stored += size

    def claim_for_upload(self, path, upload):
        """Makes `upload` the file's only writer; an older one is ended and waited for."""
        while True:
            with self._mutex:
                state = self._states[path]
                older = state.upload
                if not older or older.finished.is_set():
                    state.upload = upload
                    return
            older.end()

    def truncate(self, path):
        with self._mutex:
            self._existing(path).holes = []
            os.truncate(self.folder / path, 0)

    def punch_holes(self, path, ranges):
        with self._mutex, open(self.folder / path, "r+b") as file:
            for start, end in ranges:
                file.seek(start)
                for position in range(start, end, len(_ZEROS)):
                    file.write(_ZEROS[: end - position])
            self._states[path].add_holes(ranges)

    def unlink(self, path, lock_id):
        with self._mutex:
            self._require_unlocked(path, lock_id)
            (self.folder / path).unlink()
            del self._states[path]

    def rename(self, path, target, lock_id, replace):
        with self._mutex:
            self._require_unlocked(path, lock_id)
            if (self.folder / target).exists():
                if not replace:
                    raise Refusal(codes.ALREADY_EXISTS)
                self._require_unlocked(target, None)
            (self.folder / target).parent.mkdir(parents=True, exist_ok=True)
            (self.folder / path).rename(self.folder / target)
            self._states[target] = self._states.pop(path)

    def _new_lease(self, level, client, seconds=None):
        seconds = seconds or self._settings["gateway"]["lease"]
        return Lock(level, time.monotonic() + seconds, client)

    def _create(self, path):
        real = self.folder / path
        if not real.exists():
            real.parent.mkdir(parents=True, exist_ok=True)
            real.touch()

    def _existing(self, path):
        if not (self.folder / path).is_file():
            raise Refusal(codes.NOT_FOUND)
        return self._states[path]

    def _require_unlocked(self, path, own):
        state = self._existing(path)
        if own:
            self.require_write_lock(path, own)
        if state.rivals(ALONE, own):
            raise Refusal(codes.LOCKED)
