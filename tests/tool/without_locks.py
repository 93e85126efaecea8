"""Runs a command for which no file system knows any locks: without_locks.py COMMAND...

It stands for a folder on a network share without a lock manager, which a test cannot have.
"""

import ctypes
import errno
import os
import platform
import struct
import sys

# The numbers of `flock` and `fcntl`.
CALLS = {"x86_64": (73, 72), "aarch64": (32, 25)}
LOCK_COMMANDS = (6, 7, 37, 38)  # F_SETLK and F_SETLKW, and those of open files

# The filter's small machine language: see seccomp(2).
LOAD, JUMP_IF_EQUAL, RETURN = 0x20, 0x15, 0x06
ALLOW = 0x7FFF0000
REFUSE = 0x00050000 | errno.ENOLCK
NUMBER, SECOND_ARGUMENT = 0, 24  # where the call's record has them
PR_SET_SECCOMP, PR_SET_NO_NEW_PRIVS, SECCOMP_MODE_FILTER = 22, 38, 2


def program():
    flock, fcntl = CALLS[platform.machine()]
    length = len(LOCK_COMMANDS)
    lines = [
        (LOAD, 0, 0, NUMBER),
        (JUMP_IF_EQUAL, length + 3, 0, flock),  # to the refusal
        (JUMP_IF_EQUAL, 0, length + 1, fcntl),  # else to the permission
        (LOAD, 0, 0, SECOND_ARGUMENT),
        *((JUMP_IF_EQUAL, length - index, 0, command) for index, command in enumerate(LOCK_COMMANDS)),
        (RETURN, 0, 0, ALLOW),
        (RETURN, 0, 0, REFUSE),
    ]
    return len(lines), b"".join(struct.pack("HBBI", *line) for line in lines)


def main():
    length, code = program()
    buffer = ctypes.create_string_buffer(code)
    record = struct.pack("HxxxxxxP", length, ctypes.addressof(buffer))
    prctl = ctypes.CDLL(None, use_errno=True).prctl
    prctl.argtypes = [ctypes.c_int] + [ctypes.c_ulong] * 4
    address = ctypes.cast(ctypes.c_char_p(record), ctypes.c_void_p).value
    if prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) or prctl(
        PR_SET_SECCOMP, SECCOMP_MODE_FILTER, address, 0, 0
    ):
        sys.exit(f"no filter: {os.strerror(ctypes.get_errno())}")
    os.execv(sys.argv[1], sys.argv[1:])


if __name__ == "__main__":
    main()
