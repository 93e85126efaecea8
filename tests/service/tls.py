"""The keys and certificates of the servers and of their clients, and the servers' TLS set-up."""

import hashlib
import ipaddress
import ssl
import threading

from .authority import Authority, der_of, openssl
from .scenario import MIB

_NEW_KEY = {"ec": ("ec", "-pkeyopt", "ec_paramgen_curve:P-256"), "rsa": ("rsa:2048",)}
_VERSIONS = {
    "any": (ssl.TLSVersion.TLSv1_2, ssl.TLSVersion.TLSv1_3),
    "1.2": (ssl.TLSVersion.TLSv1_2, ssl.TLSVersion.TLSv1_2),
    "1.3": (ssl.TLSVersion.TLSv1_3, ssl.TLSVersion.TLSv1_3),
}
_OTHER_NAME = "elsewhere.example"


def subject_of(account, common_name=None):
    """The subject of the account's client certificates."""
    subject = {"CN": common_name or account.common_name}
    if not account.read_only:
        subject["pseudonym"] = f"@{account.quota // MIB},{account.divider}"
    return subject | {"emailAddress": account.login}


def _alternative_name(host):
    try:
        return f"IP:{ipaddress.ip_address(host)}"
    except ValueError:
        return f"DNS:{host}"


def _note_server_name(sock, name, _context):
    sock.sni = name


class Tls:
    """Makes everything when it is first needed, and once. Safe to use from every thread."""

    def __init__(self, folder, settings, hosts):
        self._folder = folder
        self._settings = settings
        self._hosts = ["localhost", "127.0.0.1", "::1", *hosts]
        self._made = {}
        self._lock = threading.RLock()
        self.authority = Authority(folder / "authority", "Trelvik test authority")

    def stranger(self):
        """An authority that nobody trusts."""
        return self._once("stranger", lambda: Authority(self._folder / "stranger", "A stranger"))

    def key(self, owner, algorithm="ec"):
        """The path of the owner's PEM key, and a DER certificate request for that key."""
        path = self._folder / f"{owner}-{algorithm}.key"
        command = ("req", "-new", "-subj", "/CN=request", "-noenc", "-outform", "DER")
        return path, self._once(
            path, lambda: openssl(*command, "-keyout", path, "-newkey", *_NEW_KEY[algorithm])
        )

    def client_certificate(self, request, subject, kind):
        """The path of a new certificate that is good, or refused for the reason `kind` names."""
        if kind not in ("good", "expired", "not_yet_valid", "revoked", "stranger"):
            raise ValueError(f"unknown kind of client certificate {kind!r}")
        path = self._issue(kind, request, subject, ["extendedKeyUsage=clientAuth"])
        if kind == "revoked":
            self.authority.revoke(path)
        return path

    def digest(self, server):
        """SHA-256 of the certificate that the server shows, in hexadecimal digits."""
        certificate = self._server_certificate(self._settings["certificates"][server])
        return hashlib.sha256(der_of(certificate)).hexdigest()

    def context(self, server):
        """The TLS context of the server as the settings stand; None if it speaks in the clear."""
        kind = self._settings["certificates"].get(server)
        if kind is None:
            return None
        if server != "gateway":
            return self._once(("web", kind), lambda: self._server_context(kind))
        choice = (kind, self._settings["gateway"]["tls"], self.authority.revocation_list)
        return self._once(choice, lambda: self._gateway_context(*choice))

    def prepare(self):
        """Makes now what the first connections would have to wait for."""
        for server in self._settings["certificates"]:
            self.context(server)

    def _once(self, name, make):
        with self._lock:
            if name not in self._made:
                self._made[name] = make()
            return self._made[name]

    def _issue(self, kind, request, subject, extensions):
        authority = self.stranger() if kind == "stranger" else self.authority
        validity = kind if kind in ("expired", "not_yet_valid") else "good"
        return authority.issue(request, subject, extensions, validity)

    def _server_certificate(self, kind):
        if kind not in ("good", "expired", "not_yet_valid", "stranger", "wrong_name", "front_end"):
            raise ValueError(f"unknown kind of server certificate {kind!r}")
        hosts = [_OTHER_NAME] if kind in ("wrong_name", "front_end") else self._hosts
        subject = {"CN": "Front End Server" if kind == "front_end" else "Stand-in server"}
        names = "subjectAltName=" + ",".join(map(_alternative_name, hosts))
        extensions = ["extendedKeyUsage=serverAuth", names]
        return self._once(
            ("server", kind), lambda: self._issue(kind, self.key("server")[1], subject, extensions)
        )

    def _server_context(self, kind):
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(self._server_certificate(kind), self.key("server")[0])
        context.sni_callback = _note_server_name
        return context

    def _gateway_context(self, kind, version, revocation_list):
        context = self._server_context(kind)
        context.minimum_version, context.maximum_version = _VERSIONS[version]
        context.verify_mode = ssl.CERT_OPTIONAL  # a client may bring a token instead
        context.load_verify_locations(self.authority.certificate)
        if revocation_list:
            context.load_verify_locations(revocation_list)
            context.verify_flags |= ssl.VERIFY_CRL_CHECK_LEAF
        return context
