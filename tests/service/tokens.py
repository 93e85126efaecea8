"""JSON Web Tokens: those the service gives out (HS256), and those its keys' holders make."""

import base64
import hmac
import json
import os
import tempfile
import time

from .authority import OpensslError, openssl

_LIFETIME_SECONDS = 24 * 3600


def _encode(data):
    return base64.urlsafe_b64encode(data).rstrip(b"=").decode()


def _decode(text):
    data = base64.urlsafe_b64decode(text + "=" * (-len(text) % 4))
    if _encode(data) != text:  # the library also takes padding, "+", "/" and line breaks
        raise ValueError("not base64url")
    return data


class Tokens:
    def __init__(self, tls):
        self.secret = os.urandom(16).hex()  # these 32 characters are the HS256 key
        self._tls = tls

    def rsa_key(self):
        """The path of the private key whose RS256 signatures are accepted."""
        return self._tls.key("token", "rsa")[0]

    def issue(self, subject):
        claims = {"sub": subject, "exp": int(time.time()) + _LIFETIME_SECONDS}
        parts = ({"alg": "HS256", "kid": "stand-in"}, claims | {"jti": os.urandom(8).hex()})
        signed = ".".join(_encode(json.dumps(part).encode()) for part in parts)
        return f"{signed}.{_encode(self._hmac(signed))}"

    def claims(self, token):
        """The claims of a token that is rightly signed and has not expired; else None."""
        try:
            header, payload, signature = token.split(".")
            algorithm = json.loads(_decode(header))["alg"]
            claims = json.loads(_decode(payload))
            is_signed = self._verify(algorithm, f"{header}.{payload}", _decode(signature))
            return claims if is_signed and claims["exp"] > time.time() else None
        except (ValueError, KeyError, TypeError, OpensslError):
            return None

    def _hmac(self, signed):
        return hmac.digest(self.secret.encode(), signed.encode(), "sha256")

    def _verify(self, algorithm, signed, signature):
        if algorithm != "RS256":
            return algorithm == "HS256" and signature == self._hmac(signed)
        key = self.rsa_key()
        with tempfile.NamedTemporaryFile(dir=key.parent, buffering=0) as file:
            file.write(signature)
            command = ("dgst", "-sha256", "-prverify", key, "-signature", file.name)
            return b"Verified OK" in openssl(*command, stdin=signed.encode())
