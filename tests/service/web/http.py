"""As much of HTTP/1.1 as the clients use, on a link that faults can hinder."""

import base64
import json
import re
import urllib.parse
from http import HTTPStatus

from ..link import Breach, Hangup

_LONGEST_HEAD = 65536
_LONGEST_BODY = 64 << 20
_REQUEST_LINE = re.compile(r"([A-Z]+) ([!-~]+) HTTP/1\.[01]")
_HEADER_LINE = re.compile(r"([!-9;-~]+):[ \t]*([^\r\n]*?)[ \t]*")
_SINGLE_HEADERS = ("authorization", "proxy-authorization", "cookie", "content-length", "host")
_REASONS = {status.value: status.phrase for status in HTTPStatus}
_NONSENSE = '<{"this is neither JSON nor XML'


class Request:
    """The head of a request, read from the link. Header names are in lower case."""

    def __init__(self, link):
        self._link = link
        first, *lines = link.read_until(b"\r\n\r\n", _LONGEST_HEAD).decode("latin-1").split("\r\n")
        if not (match := _REQUEST_LINE.fullmatch(first)):
            raise Breach(f"{first!r} is no request line")
        self.method, self.target = match.groups()
        self.path, _, query = self.target.partition("?")
        self.query = dict(urllib.parse.parse_qsl(query, keep_blank_values=True))
        self.headers = {}
        self.body = b""
        for line in lines:
            self._add_header(line)

    def expect_body(self):
        """Invites the body if the client waits for that, and returns its length."""
        length = self.headers.get("content-length", "0")
        if not length.isdecimal() or "transfer-encoding" in self.headers:
            raise Breach("a body without a length")
        if self.headers.get("expect", "").lower() == "100-continue":
            self._link.write(b"HTTP/1.1 100 Continue\r\n\r\n")
        return int(length)

    def read_body(self):
        length = self.expect_body()
        if length > _LONGEST_BODY:
            raise Breach(f"a body of {length} bytes")
        self.body = self._link.read(length)

    def require_content_type(self, wanted):
        found = self.headers.get("content-type", "")
        if found.partition(";")[0].strip() != wanted:
            raise Breach(f"{self.path} is sent as {found!r}, not as {wanted}")

    def basic_credentials(self, header="authorization"):
        """User and password, or two times None."""
        scheme, _, encoded = self.headers.get(header, "").partition(" ")
        if scheme != "Basic":
            return None, None
        try:
            user, password = base64.b64decode(encoded, validate=True).decode().split(":", 1)
        except ValueError as error:
            raise Breach(f"{header} holds no Basic credentials: {error}") from error
        return user, password

    def facts(self):
        """What the log tells of the request."""
        facts = {"method": self.method, "target": self.target, "path": self.path}
        body = self.body.decode(errors="replace")
        return facts | {"query": self.query, "headers": self.headers, "body": body}

    def _add_header(self, line):
        if not (match := _HEADER_LINE.fullmatch(line)):
            raise Breach(f"{line!r} is no header line")
        name, value = match[1].lower(), match[2]
        if name in self.headers and name in _SINGLE_HEADERS:
            raise Breach(f"two {name} headers")
        self.headers[name] = f"{self.headers[name]}, {value}" if name in self.headers else value


class Response:
    """`body` is a text, or a value that is sent as JSON. None: the answer has no body at all."""

    def __init__(self, status=200, body="", content_type=None, headers=()):
        self.status = status
        self.body = body
        self.content_type = content_type
        self.headers = list(headers)


def with_changes(members, changes):
    """The members as a fault's "answer" wants them: replaced, added, or removed by a null."""
    return {key: value for key, value in (members | changes).items() if value is not None}


def head(status, headers):
    lines = [f"HTTP/1.1 {status} {_REASONS.get(status, 'Unusual')}"]
    lines += [f"{name}: {value}" for name, value in headers]
    return ("\r\n".join(lines) + "\r\n\r\n").encode()


def respond(link, request, exchange, produce):
    """Sends the response that `produce()` returns, or what the faults put in its place."""
    effects = exchange.effects
    if "raw" in effects:
        link.write(effects["raw"].encode("latin-1"))
        return
    response = Response(effects["status"]) if "status" in effects else produce()
    body = _NONSENSE if effects.get("do") == "garble" else effects.get("body", response.body)
    headers, data = _encode(body, response.content_type)
    headers += response.headers
    for name, values in effects.get("headers", {}).items():
        headers += [(name, value) for value in (values if isinstance(values, list) else [values])]
    if effects.get("lower_case_headers"):
        headers = [(name.lower(), value) for name, value in headers]
    exchange.record["status"] = response.status
    link.write(head(response.status, headers) + (b"" if request.method == "HEAD" else data))
    if any(name.lower() == "connection" and value == "close" for name, value in headers):
        raise Hangup()


def _encode(body, content_type):
    if body is None:
        return [], b""
    is_text = isinstance(body, str)
    data = (body if is_text else json.dumps(body)).encode()
    content_type = content_type or ("text/plain" if is_text else "application/json")
    return [("Content-Type", content_type), ("Content-Length", len(data))], data
