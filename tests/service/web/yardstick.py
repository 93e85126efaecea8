"""PUT and GET of one file over HTTPS, so that `curl` has a peer that works as the gateway does."""

import os

from . import http

PATH = "/yardstick"

_CHUNK = 1 << 20


def transfer(connection, request):
    path = connection.site.folder / "yardstick"
    link = connection.link
    with connection.request("yardstick", request.facts()):
        if request.method == "PUT":
            sync_every = int(request.query.get("sync_every", 0))
            _store(link, path, request.expect_body(), sync_every, connection.site.settings)
            link.write(http.head(200, [("Content-Length", 0)]))
        elif path.exists():
            link.write(http.head(200, [("Content-Length", path.stat().st_size)]))
            _send(link, path)
        else:
            link.write(http.head(404, [("Content-Length", 0)]))


def _store(link, path, length, sync_every, settings):
    buffer = memoryview(bytearray(_CHUNK))
    unsynced = 0
    with open(path, "wb", buffering=0) as file:
        while length:
            view = buffer[:length]
            filled = 0
            while filled < len(view):
                filled += link.read_some(view[filled:])
            file.write(view)
            length -= filled
            unsynced += filled
            if settings["gateway"]["sync"] and (not length or 0 < sync_every <= unsynced):
                os.fdatasync(file.fileno())
                unsynced = 0


def _send(link, path):
    buffer = memoryview(bytearray(_CHUNK))
    with open(path, "rb", buffering=0) as file:
        while size := file.readinto(buffer):
            link.write(buffer[:size])
