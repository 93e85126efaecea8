"""Telling a service in another process what to do, over a Unix socket.

A connection carries one line each way: {"command": name, "arguments": {...}} is answered by
{"result": ...} or {"error": text}. The commands are the marked methods of `Service`.
"""

import json
import socket
import threading


def listen(service):
    """Serves commands until the process ends, and returns the socket's path."""
    path = str(service.folder / "control")
    listener = socket.socket(socket.AF_UNIX)
    listener.bind(path)
    listener.listen()
    threading.Thread(target=_accept, args=(service, listener), daemon=True).start()
    return path


def tell(path, command, arguments):
    with socket.socket(socket.AF_UNIX) as sock:
        sock.connect(path)
        sock.sendall(json.dumps({"command": command, "arguments": arguments}).encode() + b"\n")
        answer = json.loads(sock.makefile("rb").readline())
    if "error" in answer:
        raise RuntimeError(answer["error"])
    return answer["result"]


def _accept(service, listener):
    while True:
        threading.Thread(target=_answer, args=(service, listener.accept()[0]), daemon=True).start()


def _answer(service, sock):
    with sock, sock.makefile("rb") as lines:
        try:
            answer = {"result": _carry_out(service, json.loads(lines.readline()))}
        except Exception as error:  # whatever went wrong is the caller's to know
            answer = {"error": f"{type(error).__name__}: {error}"}
        sock.sendall(json.dumps(answer).encode() + b"\n")


def _carry_out(service, call):
    method = getattr(service, call["command"], None)
    if not hasattr(method, "is_command"):
        raise ValueError(f"unknown command {call['command']!r}")
    return method(**(call.get("arguments") or {}))
