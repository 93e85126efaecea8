"""A network of one's own: port 443 without being root, and host names without touching the host.

    python3 -m tests.service --isolate COMMAND...

runs a command in such a network. A chroot or a container may allow none;

    python3 -m tests.service.namespace

ends with status 0 if port 443 can be had here, with such a network or without.
"""

import ctypes
import fcntl
import os
import socket
import struct
import sys
import tempfile
from pathlib import Path

_CLONE_NEWNS = 0x00020000
_CLONE_NEWUSER = 0x10000000
_CLONE_NEWNET = 0x40000000
_MS_BIND = 0x1000
_MS_RECURSIVE_PRIVATE = 0x44000
_SIOCSIFFLAGS = 0x8914
_IFF_UP = 0x1

_THREADS = Path("/proc/self/task")
_HOSTS = Path("/etc/hosts")
_RESOLVER = Path("/etc/resolv.conf")
_OWN_HOSTS_HEAD = "# private to the stand-in service\n127.0.0.1 localhost\n"
NAME_SERVERS = ("127.0.0.1", "127.0.0.2")  # they refuse, unless a scenario has them


class Unavailable(RuntimeError):
    def __init__(self, need):
        super().__init__(f"{need}: that takes a network namespace, and none can be had here")


def is_entered():
    return _HOSTS.exists() and _HOSTS.read_text().startswith(_OWN_HOSTS_HEAD)


def may_bind(port):
    with socket.socket() as probe:
        probe.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        try:
            probe.bind(("127.0.0.2", port))
        except OSError:  # not ours to take, or another server has it on all addresses
            return False
    return True


def enter():
    """Moves this process, and so its later children, into a network that has loopback only.

    The user stays who he is. The kernel allows this only while the process has a single thread.
    Returns False, and has changed nothing, where no such network can be had.
    """
    if is_entered():
        return True
    if not _THREADS.exists():
        return False
    if len(os.listdir(_THREADS)) > 1:
        raise RuntimeError("call tests.service.namespace.enter() before any thread starts")
    if not _a_child_can_move():
        return False
    _move()
    return True


def _a_child_can_move():
    """There is no way back from a move that fails halfway, so a child goes first."""
    child = os.fork()
    if not child:
        try:
            _move()
            os._exit(0)
        finally:
            os._exit(1)
    return os.waitpid(child, 0)[1] == 0


def _move():
    _unshare()
    with socket.socket() as sock:
        fcntl.ioctl(sock, _SIOCSIFFLAGS, struct.pack("16sH22x", b"lo", _IFF_UP))
    Path("/proc/sys/net/ipv4/ip_unprivileged_port_start").write_text("0")
    _call("mount", None, b"/", None, _MS_RECURSIVE_PRIVATE, None)
    _replace(_HOSTS, _OWN_HOSTS_HEAD)
    if _RESOLVER.exists():
        _replace(_RESOLVER, "".join(f"nameserver {address}\n" for address in NAME_SERVERS))
    os.environ["RESOLV_MULTI"] = "on"  # a name may have several lines


def _replace(path, content):
    """For this process and its children alone."""
    with tempfile.NamedTemporaryFile("w", buffering=1) as own:
        own.write(content)
        _call("mount", own.name.encode(), bytes(path), None, _MS_BIND, None)


def add_names(lines):
    _edit_hosts(lambda present: present + lines)


def remove_names(lines):
    _edit_hosts(lambda present: [line for line in present if line not in lines])


def _edit_hosts(edit):
    if not is_entered():
        raise RuntimeError("host names need a network of their own")
    with open(_HOSTS, "r+", encoding="utf-8") as hosts:
        fcntl.flock(hosts, fcntl.LOCK_EX)
        lines = edit(hosts.read().splitlines())
        hosts.seek(0)
        hosts.write("\n".join(lines) + "\n")
        hosts.truncate()


def _unshare():
    user, group = os.geteuid(), os.getegid()
    if user == 0:
        try:
            return _call("unshare", _CLONE_NEWNET | _CLONE_NEWNS)
        except PermissionError:
            pass  # root of a container, with no more rights than anybody
    _call("unshare", _CLONE_NEWUSER | _CLONE_NEWNET | _CLONE_NEWNS)
    Path("/proc/self/setgroups").write_text("deny")
    Path("/proc/self/uid_map").write_text(f"{user} {user} 1")
    Path("/proc/self/gid_map").write_text(f"{group} {group} 1")
    return None


def _call(function, *arguments):
    if getattr(ctypes.CDLL(None, use_errno=True), function)(*arguments):
        number = ctypes.get_errno()
        raise OSError(number, f"{function}: {os.strerror(number)}")


if __name__ == "__main__":
    sys.exit(0 if may_bind(443) or enter() else 1)
