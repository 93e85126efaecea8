"""Debian's tinyproxy: a proxy that we did not write."""

import contextlib
import socket
import subprocess
import time

PORT = 3128

_START_SECONDS = 30


@contextlib.contextmanager
def running(folder, address, settings):
    lines = [f"Listen {address}", f"Port {PORT}", "Timeout 600", "LogLevel Connect"]
    if settings["user"]:
        lines.append(f"BasicAuth {settings['user']} {settings['password']}")
    configuration = folder / "tinyproxy.conf"
    configuration.write_text("\n".join(lines) + "\n")
    log_path = folder / "tinyproxy.log"
    command = ["setpriv", "--pdeathsig", "KILL", "tinyproxy", "-d", "-c", configuration]
    with open(log_path, "wb") as log, subprocess.Popen(command, stdout=log, stderr=log) as process:
        try:
            _await_listening(process, address, log_path)
            yield
        finally:
            process.kill()


def _await_listening(process, address, log_path):
    deadline = time.monotonic() + _START_SECONDS
    while process.poll() is None and time.monotonic() < deadline:
        with contextlib.suppress(ConnectionRefusedError), socket.create_connection((address, PORT)):
            return
        time.sleep(0.01)
    raise RuntimeError(f"tinyproxy did not start: {log_path.read_text()}")
