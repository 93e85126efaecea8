"""What has to be equal in a tree of files and its restored copy."""

import hashlib
import os
import stat


def describe(tree):
    """For each path: its type and mode, owner, group, time of change, and content or target."""
    entries = {}
    buffer = memoryview(bytearray(1 << 20))

    def digest(path):
        so_far = hashlib.sha256()
        with open(path, "rb", buffering=0) as file:
            while size := file.readinto(buffer):
                so_far.update(buffer[:size])
        return so_far.digest()

    def visit(path, name):
        status = os.lstat(path)
        content = None
        if stat.S_ISLNK(status.st_mode):
            content = os.readlink(path)
        elif stat.S_ISREG(status.st_mode):
            content = digest(path)
        elif stat.S_ISDIR(status.st_mode):
            for child in os.listdir(path):
                visit(f"{path}/{child}", f"{name}/{child}")
        entries[name] = (status.st_mode, status.st_uid, status.st_gid, status.st_mtime_ns, content)

    visit(os.fspath(tree), ".")
    return entries
