"""PUT and GET of one file of any size, which never lies in memory as a whole."""

import shutil

from . import http

PATH = "/blob"

_CHUNK = 1 << 20


def transfer(connection, request):
    path = connection.site.folder / "blob"
    link = connection.link
    with connection.request("blob", request.facts()):
        if request.method == "PUT":
            _store(link, path, request.expect_body())
            link.write(http.head(200, [("Content-Length", 0)]))
        elif path.exists():
            link.write(http.head(200, [("Content-Length", path.stat().st_size)]))
            with open(path, "rb") as file:
                shutil.copyfileobj(file, link, _CHUNK)
        else:
            link.write(http.head(404, [("Content-Length", 0)]))


def _store(link, path, length):
    buffer = memoryview(bytearray(_CHUNK))
    with open(path, "wb") as file:
        while length:
            size = link.read_some(buffer[:length])
            file.write(buffer[:size])
            length -= size
