"""Whole runs of the program against the stand-in service, and what holds for every one of them."""

import base64
import collections
import contextlib
import dataclasses
import os
import re
import shlex
import subprocess
import tempfile
import time
import unittest
import urllib.parse
from pathlib import Path

from tests.service import Service, namespace

from . import litter

# Where the machine allows it, there is loopback alone from here on: port 443 is ours, and no name
# server can be asked.
OWN_NETWORK = namespace.enter()

PROGRAM = Path(os.environ.get("TRELVIK_BUILD", "build/default"), "bin/trelvik").resolve()
IMPATIENT_PROGRAM = PROGRAM.with_name("impatient_trelvik")
LOGS = ("cvt_event.log", "cvt_kiv.log", "cvt_curl.log")
PATIENCE = 200  # seconds; only a program that hangs uses them up
MIB = 1 << 20
GIB = 1 << 30

# The three ways to log in.
Login = collections.namedtuple("Login", "arguments typed")
PASSWORD = Login("-u=alice@example.com -h={rest}", "secret\n")
SECOND_FACTOR = Login("-u=bob@example.com -h={rest}", "two words\n492817\n")
TOKEN = Login("-u=alice@example.com -h={rest} -t=7F3A+91C2/D04E", "")
NOBODY = Login("", "")

# In seconds, for the program with shorter times (impatient_main.cc).
Limits = collections.namedtuple("Limits", "patience deadline writing reading")

# Unless a scenario has its own: with no room for a speed test, a whole run takes a moment.
SMALL_ACCOUNTS = {"accounts": {"alice": {"quota": GIB}, "bob": {"quota": GIB}}}

STEERING = "\x1b[2J"  # clears the screen

POINTER = "To get more information about connection verification tool and it errors please visit…"


def framed(hint):
    """The middle line of a hint's frame."""
    return f"# {hint} #"


def alice(**account):
    """A scenario in which this account has, unless said otherwise, room for a speed test."""
    return {"accounts": {"alice": account}}


def faults(*entries):
    return {"faults": list(entries)}


@dataclasses.dataclass
class Outcome:
    status: int
    console: str  # standard output and standard error, as they interleave
    seconds: float


class Machine(contextlib.ExitStack):
    """A user's machine with the program on it, and a service of its own to talk to.

    `bundle` and `system_trust` say whether the program's own authorities, and the system's, know
    the service. In arguments and in expected lines, the keys of `names` stand in braces.
    """

    def __init__(self, scenario=None, bundle=True, system_trust=True):
        super().__init__()
        self.service = self.enter_context(Service(SMALL_ACCOUNTS | (scenario or {})))
        self.program = self.service.copy_program(PROGRAM, bundle)
        self.folder = self._new_folder()  # the current directory of each run
        self.application_support = self._new_folder()
        self.environment = self.service.environment(system_trust) | {
            "TARVION_APPLICATION_SUPPORT_DIR": str(self.application_support),
        }
        self.names = _names(self.service.describe())

    def shorten_times(self, limits):
        self.program = self.service.copy_program(IMPATIENT_PROGRAM)
        self.environment["TIME_LIMITS"] = " ".join(map(str, limits))

    def command(self, arguments, login):
        return [self.program, *shlex.split(f"{login.arguments} {arguments}".format(**self.names))]

    def run(self, arguments="", login=PASSWORD):
        start = time.monotonic()
        process = subprocess.run(
            self.command(arguments, login),
            input=login.typed,
            stdout=subprocess.PIPE,
            stderr=subprocess.STDOUT,
            encoding="utf-8",
            errors="surrogateescape",
            cwd=self.folder,
            env=self.environment,
            timeout=PATIENCE,
            check=False,
        )
        outcome = Outcome(process.returncode, process.stdout, time.monotonic() - start)
        self.check_clean_end(outcome)
        return outcome

    def check_clean_end(self, outcome):
        """However it went: no signal, no complaint of a sanitizer, no litter, no secret told,
        and no terminal steered by a peer."""
        told = {"the console": outcome.console} | {name: self.log(name) for name in LOGS}
        folders = litter.temporary_folders(self.folder)
        problems = [f"{folder} is left" for folder in folders if folder.exists()]
        if outcome.status < 0 or re.search("Sanitizer|Assertion failed", outcome.console):
            problems.append(f"a crash, status {outcome.status}")
        for secret in self.service.secrets() + ["PRIVATE KEY"]:
            pattern = _spellings(secret)
            problems += [f"{place} holds {secret}" for place in told if pattern.search(told[place])]
        problems += [f"{place} holds {STEERING!r}" for place in told if STEERING in told[place]]
        if problems:
            raise AssertionError("\n".join([*problems, outcome.console]))

    def log(self, name):
        path = self.folder / name
        return path.read_text(errors="replace") if path.exists() else ""

    def requests(self):
        """The names of the requests that the service has seen, without those to the proxy."""
        return [each["request"] for each in self.service.log() if each["server"] != "proxy"]

    def add_certificate(self, name, **kind):
        """Puts a client certificate with its key into the current directory."""
        issued = self.service.client_certificate(**kind)
        (self.folder / name).write_bytes(Path(issued["pem"]).read_bytes())

    def install_agent(self, login, account="alice", key="Default"):
        """The agent's settings, which name `login` below `key`, and its certificate."""
        keys = ["Settings", "OnlineBackup", *key.split("/"), *([login] if login else [])]
        nested = "".join(f'<key name="{name}">' for name in keys) + "</key>" * len(keys)
        settings = self.application_support / "Tarvion/Registry/Selvane.config"
        settings.parent.mkdir(parents=True)
        settings.write_text(f'<registry name="Selvane">{nested}</registry>')
        certificates = self.application_support / "Tarvion/Selvane/OnlineBackup/Default"
        certificates.mkdir(parents=True)
        self.add_certificate(certificates / f"{login}.crt", account=account, key="rsa")

    def _new_folder(self):
        return Path(tempfile.mkdtemp(dir=self.service.folder))


def _spellings(secret):
    """Matches it in clear, in a form and in Base64, but not digits inside a longer number."""
    clear = rf"\b{secret}\b" if secret.isdigit() else re.escape(secret)
    coded = (urllib.parse.quote(secret, ""), base64.b64encode(secret.encode()).decode().strip("="))
    return re.compile("|".join([clear, *(re.escape(each) for each in coded if each != secret)]))


def _names(description):
    """{rest} is a server's host, {rest_port} its port; further storage hosts are {storage2}…"""
    servers = {name: description[name] for name in ("rest", "data_centre", "registration", "proxy")}
    for number, host in enumerate(description["storage"], start=1):
        servers["storage" if number == 1 else f"storage{number}"] = host
    names = {"proxy_url": description["proxy"]["url"]}
    for name, server in servers.items():
        names |= {name: server["host"], f"{name}_port": server["port"]}
        names[f"{name}_address"] = server.get("address")
    return names


def _pattern(line, names):
    """A whole line, in which "…" stands for any text."""
    return "^" + ".*".join(re.escape(part.format(**names)) for part in line.split("…")) + "$"


class ToolTest(unittest.TestCase):
    def machine(self, *arguments, **options):
        return self.enterContext(Machine(*arguments, **options))

    def assert_says(self, machine, console, lines):
        """The console shows these lines in this order, with any others between them."""
        rest = console
        for line in lines:
            found = re.search(_pattern(line, machine.names), rest, re.MULTILINE)
            self.assertTrue(found, f"no line {line!r} at its place in:\n{console}")
            rest = rest[found.end() + 1 :]

    def assert_says_only(self, machine, console, lines):
        self.assert_says(machine, console, lines)
        self.assertEqual(console.count("\n"), len(lines), console)

    def assert_never_says(self, machine, console, lines):
        for line in lines:
            self.assertNotRegex(console, re.compile(_pattern(line, machine.names), re.MULTILINE))
