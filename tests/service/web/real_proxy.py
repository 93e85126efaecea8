"""Proxies that we did not write: Debian's tinyproxy and Apache httpd."""

import contextlib
import socket
import subprocess
import time

PORT = 3128

_START_SECONDS = 30
_APACHE = "/usr/sbin/apache2"  # No folder that a user of Debian has in his PATH.
_APACHE_MODULES = "/usr/lib/apache2/modules"


def _tinyproxy(address, settings):
    lines = [f"Listen {address}", f"Port {PORT}", "Timeout 600", "LogLevel Connect"]
    if settings["user"]:
        lines.append(f"BasicAuth {settings['user']} {settings['password']}")
    return ["tinyproxy", "-d", "-c"], lines


def _apache(address, settings):
    if settings["user"]:
        raise ValueError("Apache is set up without a login")
    modules = ("mpm_event", "authz_core", "proxy", "proxy_connect")
    lines = [f"LoadModule {each}_module {_APACHE_MODULES}/mod_{each}.so" for each in modules]
    lines += [f"Listen {address}:{PORT}", "ServerName proxy", "ErrorLog /dev/stderr"]
    lines += ["PidFile apache.pid", "ProxyRequests On", "AllowCONNECT 1-65535"]
    # As root it would step down to a user who cannot enter the service's folder.
    as_nobody = ["unshare", "--user", "--map-user=65534", "--map-group=65534"]
    return [*as_nobody, _APACHE, "-X", "-d", ".", "-f"], lines


_PROGRAMS = {"tinyproxy": _tinyproxy, "apache": _apache}


@contextlib.contextmanager
def running(folder, address, settings):
    command, lines = _PROGRAMS[settings["program"]](address, settings)
    configuration = folder / "proxy.conf"
    configuration.write_text("\n".join(lines) + "\n")
    log_path = folder / "proxy.log"
    command = ["setpriv", "--pdeathsig", "KILL", *command, configuration]
    with (
        open(log_path, "wb") as log,
        subprocess.Popen(command, cwd=folder, stdout=log, stderr=log) as process,
    ):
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
    raise RuntimeError(f"the proxy did not start: {log_path.read_text()}")
