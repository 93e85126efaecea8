"""Certificate authorities for tests, made of the `openssl` command."""

import itertools
import ssl
import subprocess
import threading
import time

_DAY = 24 * 3600
_VALIDITY_DAYS = {"good": (-1, 30), "expired": (-30, -1), "not_yet_valid": (1, 30)}

_CONFIGURATION = """
[ca]
default_ca = authority
[authority]
certificate = authority.pem
private_key = authority.key
database = index.txt
new_certs_dir = .
rand_serial = yes
unique_subject = no
default_md = sha256
default_crl_days = 30
policy = any_subject
[any_subject]
commonName = optional
[req]
distinguished_name = any_subject
[root]
basicConstraints = critical, CA:true
keyUsage = critical, keyCertSign, cRLSign
subjectKeyIdentifier = hash
"""


class OpensslError(Exception):
    pass


def openssl(*arguments, folder=None, stdin=b""):
    """Runs the command and returns what it printed."""
    command = ["openssl", *map(str, arguments)]
    result = subprocess.run(command, cwd=folder, input=stdin, capture_output=True, check=False)
    if result.returncode:
        raise OpensslError(result.stderr.decode(errors="replace"))
    return result.stdout


def der_of(certificate_path):
    return ssl.PEM_cert_to_DER_cert(certificate_path.read_text())


def _subject_argument(subject):
    escapes = str.maketrans({character: "\\" + character for character in "\\/+"})
    return "".join(f"/{field}={text.translate(escapes)}" for field, text in subject.items())


def _date(days_from_now):
    return time.strftime("%Y%m%d%H%M%SZ", time.gmtime(time.time() + days_from_now * _DAY))


class Authority:
    """One authority in a folder of its own. Its key is an elliptic one: RSA keys take too long."""

    def __init__(self, folder, name):
        self.certificate = folder / "authority.pem"
        self.revocation_list = None  # a new path after each revocation
        self._folder = folder
        self._numbers = itertools.count(1)
        self._lock = threading.Lock()  # `openssl ca` does not guard its database
        folder.mkdir()
        (folder / "index.txt").touch()
        (folder / "openssl.cnf").write_text(_CONFIGURATION)
        self._run(
            *("req", "-x509", "-subj", f"/CN={name}", "-extensions", "root", "-days", 30),
            *("-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-noenc"),
            *("-keyout", "authority.key", "-out", self.certificate),
        )

    def issue(self, request, subject, extensions, validity="good"):
        """Certifies the key of a DER request, and returns the path of the PEM certificate."""
        path = self._new_path("pem")
        path.with_suffix(".ext").write_text("\n".join(["basicConstraints=CA:false", *extensions]))
        path.with_suffix(".csr").write_bytes(request)
        start, end = map(_date, _VALIDITY_DAYS[validity])
        self._run(
            *("ca", "-batch", "-notext", "-preserveDN", "-utf8"),
            *("-subj", _subject_argument(subject), "-startdate", start, "-enddate", end),
            *("-extfile", path.with_suffix(".ext")),
            *("-inform", "DER", "-in", path.with_suffix(".csr"), "-out", path),
        )
        return path

    def revoke(self, certificate):
        path = self._new_path("crl")
        self._run("ca", "-revoke", certificate)
        self._run("ca", "-gencrl", "-out", path)
        self.revocation_list = path

    def _new_path(self, extension):
        return self._folder / f"issued-{next(self._numbers)}.{extension}"

    def _run(self, command, *arguments):
        with self._lock:
            openssl(command, "-config", "openssl.cnf", *arguments, folder=self._folder)
