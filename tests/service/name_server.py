"""A name server such as cheap routers have: it never answers when it is asked for IPv6 addresses."""

import contextlib
import socket
import struct
import threading

KNOWN_NAME = "cloud.test"

_PORT = 53
_HEAD_BYTES = 12
_QUESTION = b"".join(bytes([len(part)]) + part.encode() for part in KNOWN_NAME.split(".")) + b"\0"
_QUESTION_FOR_IPV4 = _QUESTION + struct.pack(">HH", 1, 1)
_ANSWERED = struct.pack(">5H", 0x8180, 1, 1, 0, 0)
_TO_THE_QUESTION = struct.pack(">HHHIH", 0xC00C, 1, 1, 60, 4)


def start(address, known=None):
    """Tells that the name has the IPv4 address `known`, and nothing else. Returns how to end it."""
    sock = socket.socket(type=socket.SOCK_DGRAM)
    sock.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)  # also another service's
    sock.bind((address, _PORT))
    thread = threading.Thread(target=_serve, args=(sock, known), daemon=True)
    thread.start()

    def stop():
        with contextlib.suppress(OSError):  # it has no peer, but the thread wakes up
            sock.shutdown(socket.SHUT_RDWR)
        thread.join()
        sock.close()

    return stop


def _serve(sock, known):
    while True:
        query, client = sock.recvfrom(512)
        if not query:
            return
        if known and query[_HEAD_BYTES:].startswith(_QUESTION_FOR_IPV4):
            answer = _ANSWERED + _QUESTION_FOR_IPV4 + _TO_THE_QUESTION + socket.inet_aton(known)
            sock.sendto(query[:2] + answer, client)
