"""What has to be equal in a tree of files and its restored copy."""

import hashlib
import os
import stat


def describe(tree):
    """For each path: its type and mode, owner, group, time of change, and content or target."""
    entries = {}

    def visit(path, name):
        status = os.lstat(path)
        content = None
        if stat.S_ISLNK(status.st_mode):
            content = os.readlink(path)
        elif stat.S_ISREG(status.st_mode):
            with open(path, "rb") as file:
                content = hashlib.file_digest(file, "sha256").digest()
        elif stat.S_ISDIR(status.st_mode):
            for child in os.listdir(path):
                visit(f"{path}/{child}", f"{name}/{child}")
        entries[name] = (status.st_mode, status.st_uid, status.st_gid, status.st_mtime_ns, content)

    visit(os.fspath(tree), ".")
    return entries
