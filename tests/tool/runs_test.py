"""The table of whole runs: command line, scenario, exit status, decisive lines."""

import base64
import concurrent.futures
import contextlib
import dataclasses
import fcntl
import os
import socket
import ssl
import subprocess
import threading
import time
import unittest
from collections.abc import Callable

from tests.service import namespace

from .harness import (
    GIB,
    MIB,
    NOBODY,
    OWN_NETWORK,
    PASSWORD,
    POINTER,
    SECOND_FACTOR,
    STEERING,
    TOKEN,
    Limits,
    Machine,
    ToolTest,
    alice,
    faults,
    framed,
)


@dataclasses.dataclass
class Run:
    name: str
    arguments: str  # behind those of the login
    status: int
    says: list  # lines of the console, in their order; "…" stands for any text
    never: list = ()
    leaves: list = ()  # texts that are still to be seen at the end, on a screen of 80 by 24
    login: tuple = PASSWORD
    scenario: dict = None
    bundle: bool = True  # the program's own authorities know the service
    system_trust: bool = True  # the system's do
    prepare: Callable[[Machine], None] = lambda machine: None
    counters: dict = dataclasses.field(default_factory=dict)  # of the service, afterwards
    files: list = ()  # in Alice's storage, afterwards
    own_network: bool = False  # it looks names up, or counts on IPv6
    limits: Limits = None  # shorter times than the program's
    verify: Callable[[Machine], bool] = lambda machine: True  # afterwards
    ends: list = ()  # texts below the last frame, in plain words
    pending: bool = False  # what it shows is still to be mended: it must fail


class Table:
    AT_ONCE = 1  # more, where the runs mostly wait

    def test_runs(self):
        for first in range(0, len(self.RUNS), self.AT_ONCE):
            with concurrent.futures.ThreadPoolExecutor(self.AT_ONCE) as pool:
                # All are set up before any starts: a child that is forked while a program is being
                # copied holds the copy open, which then cannot be run.
                ready = []
                for run in self.RUNS[first : first + self.AT_ONCE]:
                    with self.subTest(run.name):
                        ready.append((run, self.set_up(run)))
                for run, result in [(run, pool.submit(self.check, run, pc)) for run, pc in ready]:
                    with self.subTest(run.name):
                        self.judge(run, result)

    def set_up(self, run):
        if run.own_network and not OWN_NETWORK:
            self.skipTest("this machine allows no network namespace")
        pc = Machine(run.scenario, run.bundle, run.system_trust)
        if run.limits:
            pc.shorten_times(run.limits)
        run.prepare(pc)
        return pc

    def judge(self, run, result):
        if not run.pending:
            return result.result()
        with self.assertRaises((AssertionError, subprocess.TimeoutExpired), msg="no longer pending"):
            result.result()

    def check(self, run, pc):
        with pc:
            outcome = pc.run(run.arguments, run.login)
            self.assertEqual(outcome.status, run.status, outcome.console)
            self.assert_says(pc, outcome.console, run.says)
            self.assert_never_says(pc, outcome.console, run.never)
            for text in run.leaves:
                self.assertIn(text.format(**pc.names), last_screen(outcome.console))
            if run.status > 1:
                self.assert_ends_plainly(pc, outcome.console, run.ends)
            seen = {name: pc.service.counter(name) for name in run.counters}
            self.assertEqual(seen, run.counters)
            self.assertCountEqual(pc.service.files(), run.files)
            self.assertTrue(run.verify(pc), outcome.console)


    def assert_ends_plainly(self, pc, console, texts):
        """Causes and advice, each once, without the marks that are for the developers."""
        ending = console[console.rfind("####\n") + 5 :].splitlines()
        self.assertTrue(ending, console)
        self.assertCountEqual(set(ending), ending, console)
        self.assertNotRegex("\n".join(ending), r"(?m)0x[0-9a-f]{5}|^\||^error:|registry key", console)
        for text in texts:
            self.assertIn(text.format(**pc.names), "\n".join(ending), console)


def last_screen(console):
    """Without line ends. The shell's prompt takes the last row."""
    rows = [line[at : at + 80] for line in console.splitlines() for at in range(0, len(line), 80)]
    return "".join(rows[-23:])


def in_both_versions(*runs):
    def in_version_2(run):
        return dataclasses.replace(run, name=f"{run.name}, -v2", arguments=f"{run.arguments} -v2")

    return [*runs, *map(in_version_2, runs)]


def gateway(request, **effects):
    return {"server": "gateway", "request": request} | effects


def server_names(*names):
    """What the gateway has been called in TLS."""
    seen = lambda machine: machine.service.connections(server="gateway")
    return lambda machine: {each["sni"] for each in seen(machine) if "sni" in each} == {*names}


def gave_up_within(seconds):
    """From the request that was cut to the end of the run."""
    cut = lambda machine: next(each for each in machine.service.log() if "cut" in each)
    return lambda machine: time.monotonic() - cut(machine)["start"] < seconds


def waited_once_for_the_proxy(machine):
    """The login's and the trust checks' connections followed the first one at once."""
    starts = [each["start"] for each in machine.service.connections(server="proxy")]
    return len(starts) > 3 and starts[3] - starts[0] < 5


# A moment late: a reset that overtakes the client's connect is a failure of that step.
RESET_IN_TLS = gateway("connect", delay=1, do="reset")


def resetting_after_first_notice(machine):
    def watch():
        while "Still waiting" not in machine.log("cvt_event.log"):
            if ended.wait(0.1):
                return
        machine.service.set_faults([RESET_IN_TLS])
        machine.service.drop_connections()

    ended = threading.Event()
    machine.callback(ended.set)
    threading.Thread(target=watch).start()


def waiting(cause):
    return f"Still waiting for storage server {{storage}}:{{storage_port}}…{cause}… Ctrl-C ends it."


def typing(text, login=PASSWORD):
    return login._replace(typed=text)


def issuing(**effects):
    return faults({"request": "CreateAccountCertificates"} | effects)


def redirect_to(location):
    return faults({"request": "accounts", "status": 302, "headers": {"Location": location}})


def file(**kind):
    return lambda machine: machine.add_certificate("my.pem", **kind)


def agent(login, **details):
    return lambda machine: machine.install_agent(login, **details)


def hold_logs(machine):
    log = machine.enter_context(open(machine.folder / "cvt_event.log", "w"))
    fcntl.flock(log, fcntl.LOCK_EX)


def named(line):
    def add(machine):
        namespace.add_names([line])
        machine.callback(namespace.remove_names, [line])

    return add


def captive_portal(address):
    def answer(listener):
        with contextlib.suppress(OSError):
            while True:
                client = listener.accept()[0]
                client.recv(4096)
                client.sendall(b"HTTP/1.1 400 Bad Request\r\n\r\n")
                client.close()

    def listen(machine):
        listener = machine.enter_context(socket.create_server((address, 443)))
        machine.callback(listener.shutdown, socket.SHUT_RDWR)  # ends the wait
        threading.Thread(target=answer, args=[listener]).start()

    return listen


def unplugged(machine):
    """The card keeps its address. Only root's commands have the rights for that."""
    if os.geteuid() != 0:
        return
    machine.callback(subprocess.run, ["ip", "link", "delete", "card0"], check=True)
    for command in (
        "link add card0 type veth peer name socket0",
        "address add 192.0.2.2/24 dev card0",
        "link set card0 up",
    ):
        subprocess.run(["ip", *command.split()], check=True)


def few_descriptors(machine):
    program = machine.program
    machine.program = program.with_name("with_few_descriptors")
    machine.program.write_text(f'#!/bin/sh\nulimit -n 20\nexec "{program}" "$@"\n')
    machine.program.chmod(0o700)


def without_root_rights(machine):
    """Root may read every file. Elsewhere the modes alone decide."""
    if os.geteuid() != 0:
        return
    program = machine.program
    machine.program = program.with_name("without_root_rights")
    machine.program.write_text(
        "#!/bin/sh\nexec setpriv --bounding-set=-dac_override,-dac_read_search "
        f'"{program}" "$@"\n'
    )
    machine.program.chmod(0o700)


def agent_of_somebody_else(machine):
    machine.install_agent("a@b.c")
    machine.application_support.joinpath("Tarvion/Registry/Selvane.config").chmod(0)
    without_root_rights(machine)


def agent_with_damaged_settings(machine):
    machine.install_agent("a@b.c")
    settings = machine.application_support / "Tarvion/Registry/Selvane.config"
    settings.write_text(settings.read_text()[:50])


def make_certificate(machine, *options):
    """Not the service's: this machine is to refuse it before any server sees it."""
    command = ["openssl", "req", "-x509", "-nodes", "-subj", "/CN=1#alice", "-keyout", "-"]
    made = subprocess.run([*command, *options], cwd=machine.folder, capture_output=True, check=True)
    (machine.folder / "my.pem").write_bytes(made.stdout)


def own_certificate(*key):
    return lambda machine: make_certificate(machine, "-newkey", *key)


def certificate_signed_with_sha1(machine):
    # What a certificate has signed itself with does not count.
    make_certificate(machine, "-newkey", "rsa:2048")
    issued = ["-CA", "my.pem", "-CAkey", "my.pem", "-sha1"]
    make_certificate(machine, "-newkey", "rsa:2048", *issued)
    with contextlib.suppress(ssl.SSLError):
        ssl.create_default_context().load_cert_chain(machine.folder / "my.pem")
        machine.close()
        raise unittest.SkipTest("this machine's OpenSSL leaves such a signature to the server")


def damaged_bundle(machine):
    module = machine.program.with_name(machine.program.name + ".dat")
    content = bytearray(module.read_bytes())
    content[content.index(b"cert_bundle.pem") + 200] ^= 0xFF
    module.write_bytes(content)


def variable(name, value):
    return lambda machine: machine.environment.update({name: value})


USAGE = "Usage: -u=<login> …"
ASKED = "Enter password for user: …"
HOSTS_ONLY = "Certificate checks are skipped"
STORAGE_OPENED = "Cloud storage space info:"
DELETING = "Attempt to delete the file TESTDATA.DAT from the cloud storage"
NOT_PARSED = framed("Fail to parse command line. Please check command line parameters")
UNREACHABLE = framed("Can't connect to some servers, see above error messages for details.")
NO_CERTIFICATE = framed("No speetest done because agent is not installed and 2FA is enabled. …")
STRAY_WORD = "A word of the command line is not used, …"
PROXY_IGNORED = "The value of -x names no proxy, … Write it as -x=[user:password@]host[:port]…"
CHECK_THE_CLOCK = "…Check this machine's clock, and whether a proxy or firewall opens …"
BLOCKED = "Backups may fail: this machine cannot reach "
ANY_UNBLOCKING = framed("… Please unblock …")

PROXY = {"proxy": {"user": "gate", "password": "p0rt-cullis"}}
LONG_LOGIN = {"proxy": {"user": "gate", "password": "p0rt-cullis" * 20}}
ONLY_V1 = {"gateway": {"capabilities": {"proto_v2": False}}}
TINYPROXY = {"proxy": PROXY["proxy"] | {"program": "tinyproxy"}}
NOT_PERMITTED = "0x00988070"
LOCKED = "0x00980410"
LOCK_LOST = "0x00980411"
QUOTA_EXCEEDED = "0x0098005D"
TRY_AGAIN = "0x00980074"
UNAVAILABLE_IN_V2 = -40
GATEWAY_ERROR = -9  # likewise


# fmt: off
class CommandLine(Table, ToolTest):
    RUNS = [
        Run("an unknown option", "-q", 1, ["Error 0xa: …", "#" * 68, NOT_PARSED, "#" * 68, USAGE]),
        Run("help with one dash", "-help", 1, [NOT_PARSED, USAGE]),
        Run("a value that is missing", "-u alice", 1, [NOT_PARSED]),
        Run("a value that is needless", "-v=1", 1, [NOT_PARSED]),
        Run("a mistyped option does not show its value", "-T=secret", 1, [NOT_PARSED]),
        Run("no login", "", 1, ["User is not specified", USAGE], never=[ASKED], login=NOBODY),
        Run("an empty login", "-u=", 1, ["User is not specified", USAGE]),
        Run("other spellings, a stray word, and the last value counts",
            "/u:nobody '/u: alice@example.com ' stray /h:{rest} /c:none", 0,
            ["Enter password for user:  alice@example.com ", HOSTS_ONLY],
            login=typing("secret", NOBODY)),
        Run("a password on the command line is not used", "-p=secret -c=none", 4,
            ["Warning: do not specify a password in the command line.",
             "This is not a secure way to pass passwords to the connection verification tool. "
             "Password will be asked later.", ASKED], login=typing("wrong\n")),
        Run("a URL as the host", "-h=https://{rest}/ -c=auto", 0,
            ["Check connection to https://{rest}/:443  using system certificate store...OK",
             "Check for https://{rest}/:443 (web)...OK", "\t{rest} OK",
             "Connection to RPC server 'https://{rest}/api/1/rpc' with …", "Exiting."]),
        Run("a proxy without a host is none", "-x=gate@ -c=none", 0, [PROXY_IGNORED, HOSTS_ONLY],
            never=["Using proxy …"]),
        Run("nor is one whose password holds a '='", "-x=gate:p0rt-cullis=@proxy -c=none", 0,
            [PROXY_IGNORED, HOSTS_ONLY], scenario=PROXY),
        Run("nor one with a ';' at its end", "'-x={proxy_url};' -c=none", 0,
            [PROXY_IGNORED, HOSTS_ONLY], scenario=PROXY, counters={"proxy.connections": 0}),
        Run("nor one whose password holds a ';'", "'-x=gate:p0rt;cullis@{proxy}:{proxy_port}'", 0,
            [PROXY_IGNORED + "The password cannot hold a ';'."], never=["…cullis…"],
            scenario={"proxy": {"user": "gate", "password": "p0rt;cullis"}},
            verify=lambda machine: "cullis" not in machine.log("cvt_curl.log")),
        Run("nor is the address of a script", "-x=http://{proxy}:{proxy_port}/proxy.pac -c=none", 0,
            [PROXY_IGNORED, HOSTS_ONLY], counters={"proxy.connections": 0}),
        Run("a blank has cut the proxy off", "-x= gate:p0rt-cullis@{proxy} -c=none", 0,
            [STRAY_WORD, ASKED, HOSTS_ONLY], never=["…cullis…"], scenario=PROXY),
        Run("its dash was copied from a letter", "–x=gate:p0rt-cullis@{proxy} -c=none", 0,
            [STRAY_WORD, ASKED, HOSTS_ONLY], never=["…cullis…"], scenario=PROXY),
        Run("an empty word, as an unset variable gives it", "'' -c=none", 0, [HOSTS_ONLY],
            never=[STRAY_WORD]),
        Run("where only the proxy leads out", "-h=127.0.0.1 -x= {proxy}", 4, [ASKED],
            leaves=["A word of the command line is not used", "No connection to 127.0.0.1:443"]),
        Run("the way to write it works", "-x=http=gate:a=b@{proxy}:{proxy_port} -c=none", 0,
            [HOSTS_ONLY], never=[PROXY_IGNORED],
            scenario={"proxy": {"user": "gate", "password": "a=b"}}),
        Run("a password in the host's address is neither used nor told",
            "-v -h=https://me:p%2Fw@{rest}", 0, ["Check for https://{rest}:443 (web)...OK", "Exiting."],
            never=["…p%2Fw…"], verify=lambda machine: "me" not in machine.log("cvt_curl.log").split()
            and "p%2Fw" not in machine.log("cvt_curl.log")),
        Run("nor is a proxy's password that was written into its user", "-v -x=gate%3Ap0rt@{proxy_url}",
            2, ["…407…"], never=["…p0rt…"], scenario=PROXY,
            verify=lambda machine: "p0rt" not in machine.log("cvt_curl.log")),
        Run("https:// in front of a proxy protects no password",
            "-x=https://gate:p0rt-cullis@{proxy}:{proxy_port} -c=none", 0,
            ["The tool speaks plain HTTP to the proxy, …", HOSTS_ONLY], scenario=PROXY),
        Run("another run holds the logs", "-c=none", 0,
            ["No log is kept: cvt_event.log cannot be written in this folder, …", HOSTS_ONLY],
            prepare=hold_logs),
        Run("a proxy in the environment is not used", "", 0, [STORAGE_OPENED],
            prepare=variable("https_proxy", "http://127.0.0.1:1")),
        Run("hardly any descriptors are left", "", 2,
            ["Nothing was tested: this machine has too few file descriptors left …"], never=[ASKED],
            prepare=few_descriptors),
    ]


class Login(Table, ToolTest):
    RUNS = [
        Run("a wrong password", "", 4,
            ["Error 0x64000b: …", "| Caused by error 0x640002: …", framed(POINTER),
             framed("The provided credentials are invalid. Please check input values")],
            login=typing("wrong\n")),
        Run("no password at all, as in a job without a terminal", "", 4,
            ["No password was given: …standard input…", "| Caused by error 0x640002: …"],
            leaves=["No password was given: "],
            login=typing("")),
        Run("a password from a file with DOS line ends", "-c=none", 0, [HOSTS_ONLY],
            login=typing("two words\r\n492817\r\n", SECOND_FACTOR)),
        Run("a password from a file with a byte order mark", "-c=none", 0, [HOSTS_ONLY],
            login=typing("\ufeffsecret\n")),
        Run("a password in another encoding", "", 4, ["The password was not given in UTF-8, …"],
            leaves=["The password was not given in UTF-8, "],
            login=typing("p\udce4ss\n"), scenario=alice(password="päss")),
        Run("a password beyond ASCII", "", 0, [STORAGE_OPENED], login=typing(' pä"ß<&🔑 \n'),
            scenario=alice(password=' pä"ß<&🔑 ', quota=GIB)),
        Run("a one-time code in groups, as apps show it", "-c=none", 0, [HOSTS_ONLY],
            login=typing("two words\n 492 817\n", SECOND_FACTOR)),
        Run("a wrong one-time code", "", 2,
            ["Error 0x640011: The one-time code is wrong…", framed(POINTER)],
            login=typing("two words\n000000\n", SECOND_FACTOR), counters={"data_centre.hosts": 0}),
        Run("a wrong token", "-t=nonsense", 2, ["Error 0x640002: …token is not valid"],
            never=[ASKED]),
        Run("an unknown login", "-u=nobody", 2, ["Error 0x640003: …Check the service's address…"]),
        Run("a disabled account", "", 2, ["| Caused by error 0x640005: …is disabled…"],
            scenario=alice(disabled=True)),
        Run("the default host does not resolve here", "-u=alice", 4,
            [framed("Can't resolve host cloud.tarvion.example. Please check DNS settings")],
            login=NOBODY, own_network=True, ends=["this machine is not connected to a network"]),
        Run("nor where the cable is unplugged", "-u=alice", 4, [], login=NOBODY, own_network=True,
            prepare=unplugged, ends=["this machine is not connected to a network"]),
        Run("this machine has no route", "-h=203.0.113.1", 4, [framed(POINTER)],
            never=[ANY_UNBLOCKING], own_network=True, ends=["this machine has no route there"]),
        Run("a DNS filter blocks the service", "-h=blocked.test", 4, [framed(POINTER)],
            prepare=named("0.0.0.0 blocked.test"), own_network=True,
            ends=["blocked.test resolves to 0.0.0.0, which is this machine itself"]),
        Run("its name leads elsewhere", "-h=moved.test", 4, [framed(POINTER)],
            prepare=named("127.0.9.77 moved.test"), own_network=True,
            ends=["moved.test was looked up as 127.0.9.77", "hosts file"]),
        Run("it has only IPv6 addresses", "-h=six.test", 4, [framed(POINTER)],
            prepare=named("2001:db8::1 six.test"), own_network=True,
            ends=["six.test has only IPv6 addresses, and this machine has no route to them"]),
        Run("this machine has no route to the storage", "", 4,
            ["\t203.0.113.1 FAILED", "…this machine has no route there.", UNREACHABLE],
            never=[framed("…203.0.113.1…")], own_network=True,
            scenario=faults({"request": "hosts", "answer": {"host": "203.0.113.1"}})),
        Run("an empty host is the usual one", "-h=", 4, own_network=True,
            says=[framed("Can't resolve host cloud.tarvion.example. Please check DNS settings")]),
        Run("a host where nobody listens", "-h=127.0.0.1", 4,
            [framed("Can't connect to 127.0.0.1:443. Please unblock 127.0.0.1:443 in firewall")],
            never=["…proxy's user…", CHECK_THE_CLOCK]),
        Run("a redirect leads to a host where nobody listens", "", 4,
            [framed("Can't connect to 127.0.0.1:81. Please unblock 127.0.0.1:81 in firewall")],
            never=["…unblock {rest}:…", "…t0ken…"], scenario=redirect_to("https://127.0.0.1:81/t0ken")),
        Run("a proxy where nobody listens", "-x=127.0.0.1:81", 4,
            ["Error 0x2470001: No answer came from {rest}:443 through proxy 127.0.0.1:81; …",
             framed("Can't connect to {rest}:443 using proxy 127.0.0.1:81. "
                    "Please unblock {rest}:443 and 127.0.0.1:81 in firewall")]),
        Run("nor does this machine listen, which is asked directly", "-h=127.0.0.1 -x={proxy_url}", 4,
            ["Error 0x2470001: No answer came from 127.0.0.1:443; …",
             framed("Can't connect to 127.0.0.1:443. Please unblock 127.0.0.1:443 in firewall")],
            ends=["No connection to 127.0.0.1:443: it was refused"], own_network=True),
        Run("however it is spelled", "-h=LocalHost -x={proxy_url}", 4,
            [framed("Can't connect to LocalHost:443. Please unblock LocalHost:443 in firewall")],
            never=["…proxy…refused…"], own_network=True),
        Run("a proxy that does not resolve", "-x=proxy.example", 4,
            ["Using proxy server proxy.example:80.",
             framed("Can't connect to proxy server proxy.example:80. Please check that proxy "
                    "server is not blocked by firewall and name of proxy server is resolved")],
            own_network=True),
        Run("a wrong proxy password", "-x=gate:wrong@{proxy}:{proxy_port}", 2,
            ["| …407: check the proxy's user and password, as in -x=… Only Basic …", "| Caused by error …407"],
            leaves=["{rest}:443 through proxy {proxy}:{proxy_port}", "user and password"],
            never=[CHECK_THE_CLOCK], scenario=PROXY, counters={"rest.connections": 0}),
        Run("only the system's authorities know the service", "", 2,
            [CHECK_THE_CLOCK, "| Caused by error 0x226003c: …certificate…"],
            never=[ANY_UNBLOCKING, "…proxy's user…"], bundle=False,
            counters={"rest.requests": 0}),
        Run("a stranger poses as the data centre", "", 2, ["| Caused by error 0x226003c: …"],
            scenario={"certificates": {"data_centre": "stranger"}},
            counters={"data_centre.requests": 0}),
        Run("the host list is unavailable", "", 4, [framed("Can't connect to the host")],
            scenario=faults({"request": "hosts", "status": 503})),
        Run("the service is too busy to ask for the code", "", 4, [framed("Can't connect to the host")],
            never=["…credentials are invalid…"], ends=["no code was asked for", "HTTP status 429"],
            login=SECOND_FACTOR, scenario=faults({"request": "login_check", "status": 429})),
        Run("the program's authorities are damaged", "", 2, ["Error 0x4000d: …"],
            ends=["The file cert_bundle.pem inside ", "trelvik.dat is damaged or missing"],
            prepare=damaged_bundle),
        Run("the host list has a value of the wrong type", "", 2, ["| Caused by error 0x640004: …"],
            scenario=faults({"request": "hosts", "answer": {"port": []}})),
        Run("a second factor, with headers as HTTP/2 spells them", "-v -c=none", 0, [HOSTS_ONLY],
            login=SECOND_FACTOR,
            scenario=faults({"server": "data_centre", "lower_case_headers": True})),
    ]


class Servers(Table, ToolTest):
    RUNS = [
        Run("nobody listens on the storage port", "", 4,
            ["Check for {storage}:{storage_port} (storage)...FAILED", "\t{storage} FAILED",
             framed("Can't connect to storage server {storage}:{storage_port}. "
                    "Please unblock {storage}:{storage_port} in firewall"),
             "Error 0x64000c: …it cannot reach {storage}:{storage_port}.", framed(POINTER),
             UNREACHABLE],
            scenario={"storage": [{"state": "dead"}]}),
        Run("it is told that the storage port is refused", "", 4,
            ["\t{storage} FAILED", "…{storage}:{storage_port}…refused…"],
            ends=["{storage}:{storage_port}", "refused"], scenario={"storage": [{"state": "dead"}]}),
        Run("no route leads to an address", "-c=none", 0,
            ["\t2001:db8::1 FAILED", "…2001:db8::1…route…", HOSTS_ONLY],
            never=["…unblock …2001:db8::1…"], own_network=True,
            scenario={"extra_hosts": [{"host": "2001:db8::1", "name": "backup_server",
                                       "port": 44445}]}),
        Run("nor does a healthy machine without IPv6 need it", "-c=none", 0,
            ["\t2001:db8::1 FAILED", HOSTS_ONLY], never=[BLOCKED + "…"], own_network=True,
            scenario={"extra_hosts": [{"host": "2001:db8::1", "name": "storage", "port": 44445}]}),
        Run("one of a name's two addresses is dead", "", 0,
            ["Check for store.example:{storage_port} (storage)...passed with warnings",
             "\t127.0.9.10 FAILED", "\t127.0.9.9 OK",
             framed("Can't connect to storage server 127.0.9.10:{storage_port}. …"),
             "Server 127.0.9.9:{storage_port}", "Exiting."],
            scenario={"storage": [{"name": "store.example", "address": "127.0.9.9"},
                                  {"name": "store.example", "address": "127.0.9.10",
                                   "state": "dead"}]}, own_network=True),
        Run("a storage host on IPv6, through a proxy", "-x={proxy_url}", 0,
            ["\t::1 OK", "Server ::1:{storage_port}", STORAGE_OPENED],
            scenario={"storage": [{"address": "::1"}]}, counters={"proxy.gateway": 2},
            own_network=True),
        Run("a name that does not resolve", "-c=none", 0,
            ["ERROR: Can't resolve gone.example", "Check for gone.example:44445 (storage)...FAILED",
             HOSTS_ONLY, BLOCKED + "gone.example:44445."], never=[ANY_UNBLOCKING],
            scenario={"extra_hosts": [{"host": "gone.example", "name": "storage", "port": 44445}]},
            own_network=True),
        Run("other servers that are dead", "-c=none", 0,
            ["Check connection to 127.0.0.1:81  using system certificate store...failed",
             framed("Can't connect to rpc server 127.0.0.1:81. "
                    "Please unblock 127.0.0.1:81 in firewall"),
             framed("Can't connect to rpc server 127.0.0.1:82. …"), HOSTS_ONLY,
             BLOCKED + "127.0.0.1:81, 127.0.0.1:82."],
            never=["Check connection to 127.0.0.1:82 …"],
            scenario={"extra_hosts": [{"host": "127.0.0.1", "name": "Storage", "port": 81},
                                      {"host": "127.0.0.1", "name": "backup_server", "port": 82}]}),
        Run("one that is blocked is also named behind the speed test's marks", "--all", 0,
            [BLOCKED + "{storage2}:{storage2_port}.", "Exiting."],
            leaves=[BLOCKED + "{storage2}:{storage2_port}.", "it was refused"],
            scenario=alice() | {"storage": [{}, {"state": "dead"}]},
            limits=Limits(patience=15, deadline=120, writing=1, reading=2)),
        Run("and below the details of a run that fails later", "-c=None", 6,
            ["Error 0x640012: …", NO_CERTIFICATE, BLOCKED + "127.0.0.1:81."],
            leaves=[BLOCKED + "127.0.0.1:81.", "The file does not exist."],
            scenario={"extra_hosts": [{"host": "127.0.0.1", "name": "management", "port": 81}]}),
        Run("no storage host in the list", "", 4, ["…lists no storage server…", UNREACHABLE],
            scenario={"storage": []}),
        Run("the proxy refuses the storage port", "-x={proxy_url}", 4,
            ["\t{storage} FAILED",
             "The proxy refused the tunnel with status 403: it must allow CONNECT to port "
             "{storage_port} of the server.",
             "Error 0x64000c: …reach {storage}:{storage_port} through proxy {proxy}:{proxy_port}.",
             "| The proxy refused the tunnel with status 403: …"],
            leaves=["reach {storage}:{storage_port} through proxy {proxy}:{proxy_port}", "403"],
            scenario=faults({"server": "proxy", "request": "gateway", "status": 403})),
        Run("only the storage answers", "-x={proxy_url}", 4,
            ["\t{storage} OK", "\t{registration} FAILED", "\t{rest} FAILED", UNREACHABLE],
            scenario=faults({"server": "proxy", "request": "registration", "status": 403},
                            {"server": "proxy", "request": "rest", "nth": 2, "times": 9,
                             "status": 403})),
        Run("only the program's authorities know the service", "-c=none", 0,
            ["Check connection to {registration}:…  using system certificate store...failed",
             "Check connection to {rest}:443  using system certificate store...failed",
             "Check for {rest}:443 (web)...OK", HOSTS_ONLY], system_trust=False),
        Run("a web page with an error status", "-c=none", 0,
            ["Check connection to {registration}:…failed", "Check connection to {rest}:443…OK"],
            scenario=faults({"server": "registration", "request": "web", "status": 404})),
    ]


class Certificates(Table, ToolTest):
    RUNS = [
        Run("auto, by default", "-v", 0,
            ["Certificate is not specified, so using 'auto' value for certificate",
             STORAGE_OPENED]),
        Run("auto, with a token", "-v", 0,
            ["Connection to RPC server 'https://{rest}/api/1/rpc' with token", STORAGE_OPENED],
            never=["GetRedirect for …"], login=TOKEN),
        Run("auto, asked for despite a second factor", "-v -c=auto", 0,
            ["GetRedirect for bob@example.com ...", STORAGE_OPENED], login=SECOND_FACTOR),
        Run("but the account server takes no code", "-c=auto", 2, ["2FA is enabled.", "Error …"],
            never=["…Check the user name…"], ends=["takes no one-time code", "Use -c=local"],
            login=SECOND_FACTOR,
            scenario=faults({"request": "GetRedirect", "code": "BadCredentials"})),
        Run("auto uses the first of two", "", 0, [STORAGE_OPENED],
            scenario=issuing(certificate=["good", "revoked"])),
        Run("auto does not fall back on the second", "", 2, ["certificate revoked"],
            scenario=issuing(certificate=["revoked", "good"])),
        Run("auto refuses one", "", 2, ["Error 0x2720137: …"],
            scenario=issuing(certificates=1)),
        Run("auto refuses three", "", 2, ["Error 0x2720137: …"],
            scenario=issuing(certificates=3)),
        Run("auto succeeds at the tenth attempt", "", 0, [STORAGE_OPENED],
            scenario=issuing(times=9, do="drop"),
            counters={"registration.CreateAccountCertificates": 10}),
        Run("auto makes no eleventh", "", 2, ["Error 0x2720136: …"],
            scenario=issuing(code=22),
            counters={"registration.CreateAccountCertificates": 10}),
        Run("auto needs the system's authorities for the account server", "", 2,
            ["Error 0x12700a7: …", "| Caused by error 0x226003c: …"], system_trust=False,
            ends=["list of trusted authorities may be out of date"],
            counters={"rest.GetRedirect": 0}),
        Run("auto refuses a registration server with another's name", "", 2, ["Error 0x2720136: …"],
            scenario={"certificates": {"registration": "wrong_name"}},
            counters={"registration.requests": 0}),
        Run("local, by default with a second factor", "-v", 0,
            ["Certificate is not specified, so using 'local' value for certificate",
             "Found user email (bob@example.com) in registry", STORAGE_OPENED],
            login=SECOND_FACTOR, prepare=agent("bob@example.com", account="bob")),
        Run("local, from the address cache", "-c=local", 0,
            ["Error 0xbe0081: …", "Found user email (a@b.c) in registry", STORAGE_OPENED],
            prepare=agent("a@b.c", key="VuzAddressCache/Default")),
        Run("local, without an agent", "", 6,
            ["Error 0x640012: …", "| Caused by error 0x64000d: …", NO_CERTIFICATE],
            login=SECOND_FACTOR),
        Run("local, with an agent that has no account", "-c=local", 6,
            ["| Caused by error 0x64000d: …"], prepare=agent("")),
        Run("local, with settings that only root may read", "-c=local", 6,
            ["| Caused by error 0x64000d: …"], never=["…installed and registered?…"],
            ends=["Selvane.config could not be read", "Run the tool as root"],
            prepare=agent_of_somebody_else),
        Run("local, with an account name that leads out of the folder", "-c=local", 6,
            ["| Caused by error 0x64000d: …"], prepare=agent("../other")),
        Run("a file, with the program's authorities alone", "-v -c=my.pem", 0,
            ["Using certificate my.pem", STORAGE_OPENED], prepare=file(), system_trust=False,
            counters={"rest.GetRedirect": 0}),
        Run("a file that is missing", "-c=None", 6,
            ["Using certificate None", "| Caused by error 0x40011: …", NO_CERTIFICATE]),
        Run("what ends such a run", "-c=None", 6, [NO_CERTIFICATE], ends=["does not exist"]),
        Run("and one whose storage shows a stranger's certificate", "", 2, [],
            ends=["certificate was refused", "Check this machine's clock"],
            scenario={"certificates": {"gateway": "stranger"}}),
        Run("a file without a certificate", "-c=/dev/null", 2, ["…0x303eb: …no certificate…"]),
        Run("a certificate of no account", "-c=my.pem", 2, ["Error 0x4000e: …'www'."],
            prepare=file(common_name="www")),
        Run("an expired certificate", "-c=my.pem", 2, ["/CN=1#alice/…", "certificate expired"],
            ends=["agent's, register the agent again"], prepare=file(kind="expired")),
        Run("a stranger's certificate", "-c=my.pem", 2,
            ["server doesn't trust our certificate (unknown ca)"], prepare=file(kind="stranger")),
        *in_both_versions(
            *(Run(f"an old certificate {how}", "-c=my.pem", 2,
                  ["this machine refuses to use the certificate"], never=["Still waiting …"],
                  ends=["OpenSSL refuses the client certificate: " + words], prepare=prepare,
                  limits=Limits(patience=3, deadline=12, writing=60, reading=120))
              for how, words, prepare in [
                  ("with a short RSA key", "ee key too small", own_certificate("rsa:1024")),
                  ("with a short EC key", "ee key too small",
                   own_certificate("ec", "-pkeyopt", "ec_paramgen_curve:prime192v1")),
                  ("signed with SHA-1", "ca md too weak", certificate_signed_with_sha1)])),
        *(Run(f"a key of the kind {kind}", "-c=my.pem", 2, ["Error 0x303fc: …"],
              ends=[f"Private keys of the kind {kind} are not supported."],
              prepare=own_certificate(kind)) for kind in ("ED25519", "rsassaPss")),
    ]


class Storage(Table, ToolTest):
    FOUR_HOSTS = {"storage": [{}, {"state": "dead"}, {}, {}]}
    RUNS = [
        Run("the first reachable address only", "", 0, ["Server {storage}:…", "Exiting."],
            scenario=FOUR_HOSTS, counters={"gateway.space_usage": 1}),
        Run("all reachable addresses", "--all", 0,
            ["Server {storage}:…", STORAGE_OPENED, "Server {storage3}:…", STORAGE_OPENED,
             "Server {storage4}:…", STORAGE_OPENED, "Exiting."], never=["Server {storage2}:…"],
            scenario=FOUR_HOSTS, counters={"registration.CreateAccountCertificates": 1}),
        Run("auto through tinyproxy", "-v -x={proxy_url}", 0, [STORAGE_OPENED], scenario=TINYPROXY),
        Run("local through tinyproxy", "-v -x={proxy_url}", 0, [STORAGE_OPENED], scenario=TINYPROXY,
            login=SECOND_FACTOR, prepare=agent("bob@example.com", account="bob")),
        Run("a file and all addresses through tinyproxy", "-v -x={proxy_url} -c=my.pem --all", 0,
            [STORAGE_OPENED] * 3, scenario=TINYPROXY | FOUR_HOSTS, login=TOKEN, prepare=file()),
        Run("a proxy user without a password", "-x=gate@{proxy}:{proxy_port}", 0, [STORAGE_OPENED],
            scenario={"proxy": {"user": "gate"}}, counters={"proxy.gateway": 2}),
        Run("version 2 of a gateway that has only 1", "-v2", 2,
            ["Using storage protocol version 2.",
             "…Storage protocol version 2 cannot be used with … Run the tool without -v2."],
            scenario=ONLY_V1),
        Run("the same through tinyproxy", "-v2 -x={proxy_url}", 2,
            ["…Storage protocol version 2 cannot be used …"], scenario=TINYPROXY | ONLY_V1),
        Run("version 2", "-v2", 0, ["Average read speed: …", DELETING, "Exiting."],
            scenario=alice(quota=2 * GIB), counters={"gateway.sessions": 1, "gateway.open": 0}),
        Run("version 2 through tinyproxy", "-v2 -x={proxy_url}", 0,
            ["Average read speed: …", DELETING, "Exiting."],
            scenario=TINYPROXY | alice(quota=2 * GIB),
            counters={"gateway.sessions": 1, "gateway.open": 0}),
        Run("version 2 is not blamed for what else is not supported", "-v2", 2,
            ["…The operation is not supported…"], never=["…Run the tool without -v2."],
            scenario=faults({"request": "dirlist", "code": -38})),
        Run("the listings", "-v", 0,
            ["d: 1", "d: 2", "Cloud dir / contains 2 directories and 0 files.",
             "f: a", "f: ü", "Cloud dir /1 contains 0 directories and 2 files."],
            scenario=alice(quota=GIB, files={"1/a": 1, "1/ü": 2, "2/c": 3}),
            files=["1/a", "1/ü", "2/c"]),
        Run("the root cannot be listed", "", 2, ["| Caused by error 0x40014: Access is denied."],
            scenario=faults({"request": "dirlist", "code": NOT_PERMITTED})),
        Run("directory 1 cannot be listed", "", 2, ["| path: /1"],
            scenario=faults({"request": "dirlist", "nth": 3, "code": NOT_PERMITTED})),
        Run("directory 1 is missing", "", 0,
            ["Speed test is skipped. …no directory '1'…", "Exiting."],
            scenario=alice(directories=["2"])),
        Run("one byte too little is free", "", 0,
            ["Speed test is skipped. Free space on storage is low ( 2 GB). Please free up space. "
             "We need at least 1 GB", "…half of the free space…", "Exiting."],
            scenario=alice(used=1), counters={"gateway.open": 0}),
        Run("the quota is overdrawn", "", 0,
            ["Total: 3 GB", "Free: 0",
             "Available value is below zero, probably read-only certificate",
             "Speed test is skipped. …"], never=["Available: …"], scenario=alice(used=3 * GIB)),
        Run("an earlier run has left its file", "", 0,
            ["Found test file TESTDATA.DAT. Attempt to delete the it...", "Free: 1 GB"],
            scenario=alice(quota=GIB, files={"1/TESTDATA.DAT": 1 << 20})),
        Run("the test file cannot be created", "", 2,
            ["Create temporary file on cloud storage...", "Error 0x40014: …"], never=[DELETING],
            scenario=alice() | faults({"request": "open", "code": NOT_PERMITTED})),
        Run("the quota runs out while writing", "", 2,
            ["Starting writing test...", DELETING, "…The storage quota is used up."],
            never=["Average …"], scenario=alice(files={"1/backup": 0}) |
            faults({"request": "append", "nth": 1, "ack_code": QUOTA_EXCEEDED}),
            files=["1/backup"]),
        Run("and the test file cannot be deleted", "", 2,
            [DELETING, "The test file TESTDATA.DAT could not be deleted…", "…quota is used up."],
            scenario=alice() | faults({"request": "append", "code": QUOTA_EXCEEDED},
                                      {"request": "unlink", "code": NOT_PERMITTED}),
            files=["1/TESTDATA.DAT"]),
    ]


class Strangers(Table, ToolTest):
    """Peers that are not who they should be, or say what they should not."""

    NAMED = {"storage": [{"name": "localhost"}]}
    ECHO = "Authorization: Basic " + base64.b64encode(b"alice@example.com:secret").decode()
    RUNS = [
        *in_both_versions(
            Run("the gateway is called by its name", "", 0, [STORAGE_OPENED], scenario=NAMED,
                verify=server_names("localhost")),
            Run("a gateway with another's name", "", 2,
                ["| The server's certificate was refused: it is not for localhost. …"],
                scenario=NAMED | {"certificates": {"gateway": "wrong_name"}},
                counters={"gateway.requests": 0}),
            Run("a bare address has no name to check", "", 0, [STORAGE_OPENED],
                scenario={"certificates": {"gateway": "wrong_name"}}, verify=server_names(None)),
            Run("the front end's certificate serves every name", "", 0, [STORAGE_OPENED],
                scenario=NAMED | {"certificates": {"gateway": "front_end"}}),
            Run("a stranger poses as the gateway", "", 2,
                ["…certificate could not be verified.", CHECK_THE_CLOCK],
                scenario={"certificates": {"gateway": "stranger"}},
                counters={"gateway.requests": 0}),
            Run("the gateway's certificate has expired", "", 2,
                ["| The server's certificate was refused: …expired… Check this machine's clock…"],
                scenario={"certificates": {"gateway": "expired"}})),
        Run("the account server echoes the request", "-v", 2,
            [f"…500 Internal Server Error. The answer had {len(ECHO)} bytes of type …"],
            never=["…Basic…"],
            scenario=faults({"request": "GetRedirect", "status": 500, "body": ECHO})),
        Run("the data centre echoes it", "-v", 2, ["| Response: … bytes of type application/json"],
            never=["…Basic…"],
            scenario=faults({"request": "hosts", "status": 401, "body": [ECHO]})),
        Run("control characters in a refusal and its headers", "-v", 4, ["…0x640002: no: ?[2J"],
            scenario=faults({"request": "hosts", "status": 401, "headers": {"Server": STEERING},
                             "body": {"error": {"code": "no", "message": STEERING}}})),
        Run("in the list of hosts", "-c=none", 0, ["Check for 127.0.0.1:81 (?[2J?forged)"],
            scenario={"extra_hosts": [{"host": "127.0.0.1", "name": STEERING + "\nforged",
                                       "port": 81}]}),
        Run("in what the gateway says", "-v", 0, ["f: ?[2J", STORAGE_OPENED],
            scenario=alice(quota=GIB, files={"1/a": 1}) |
            faults(gateway("dirlist", nth=3, answer={"name": STEERING})), files=["1/a"]),
        Run("a proxy password with a colon, and no tunnel to the registration server",
            "-v -x=gate:Sec:ret@{proxy}:{proxy_port}", 2,
            ["…from {registration}:{registration_port} through proxy {proxy}:{proxy_port}; …",
             "| …status 403: it must allow CONNECT to port {registration_port} of the server."],
            never=["…gate…"], leaves=["{registration}:{registration_port} through proxy"],
            scenario={"proxy": {"user": "gate", "password": "Sec:ret"}} |
            faults({"server": "proxy", "request": "registration", "status": 403}),
            verify=lambda machine: "gate:Sec" not in machine.log("cvt_curl.log")),
        Run("a data centre without encryption", "", 2,
            ["Error 0x640008: …HTTP://127.0.0.1, which is not reached over HTTPS…"],
            never=["DC: …"],
            scenario=faults({"request": "accounts", "answer": {"server_url": "HTTP://127.0.0.1"}})),
        Run("a captive portal", "", 2, ["| The request was redirected …as captive portals do…"],
            leaves=["{rest}:443", "as captive portals do"],
            scenario=faults({"request": "accounts", "status": 302,
                             "headers": {"Location": "http://127.0.0.1/"}})),
    ]


class Proxies(Table, ToolTest):
    """The proxies that companies have."""

    AT_ONCE = 6
    HIDDEN = {"storage": [{"name": "hidden.test", "hidden": True}]}
    BY_NAME = {"storage": [{"name": "seen.test"}], "proxy": {"by_name": True}}
    TWO_ADDRESSES = {"proxy": {"name": "proxies.test", "addresses": ["dead", "up"]}}
    NO_BASIC = {"Proxy-Authenticate": ["Negotiate", "NTLM", 'Digest realm="x", nonce="y"']}
    RUNS = [
        *in_both_versions(
            Run("Apache httpd", "-x={proxy_url}", 0, [STORAGE_OPENED], own_network=True,
                scenario={"proxy": {"program": "apache"}}),
            Run("only the proxy resolves the storage's name", "-x={proxy_url}", 0,
                ["\thidden.test OK", "Server hidden.test:{storage_port}", STORAGE_OPENED],
                never=["…resolve hidden.test…", ANY_UNBLOCKING, "…FAILED…"], own_network=True,
                scenario=HIDDEN, verify=server_names("hidden.test")),
            Run("the proxy lets servers through only by name", "-x={proxy_url}", 0,
                ["\tseen.test OK", "Server seen.test:{storage_port}", STORAGE_OPENED],
                never=[ANY_UNBLOCKING, "…FAILED…"], own_network=True, scenario=BY_NAME,
                verify=server_names("seen.test")),
            Run("one of the proxy's addresses is dead", "-x={proxy_url}", 0, [STORAGE_OPENED],
                never=["…FAILED…"], own_network=True, scenario=TWO_ADDRESSES),
            Run("a long login", "-x={proxy_url}", 0, [STORAGE_OPENED], scenario=LONG_LOGIN)),
        Run("the proxy refuses the name too", "-x={proxy_url}", 4,
            ["Check for hidden.test:… (storage)...FAILED", "…403…", UNREACHABLE],
            never=["…resolve hidden.test…"],
            leaves=["hidden.test:{storage_port}", "403"], own_network=True,
            scenario=HIDDEN | faults({"server": "proxy", "request": "gateway", "status": 403})),
        Run("it offers no Basic authentication", "-x={proxy_url}", 2, ["…407…Basic…"],
            leaves=["Basic"], scenario=PROXY |
            faults({"server": "proxy", "status": 407, "headers": NO_BASIC})),
        Run("it goes down after the login", "-x={proxy_url}", 4,
            ["\t{storage} FAILED", "…proxy {proxy}:{proxy_port}…refused…"],
            ends=["proxy {proxy}:{proxy_port}", "refused"],
            scenario=faults({"server": "proxy", "request": "registration", "do": "stop"})),
    ]


class Waiting(Table, ToolTest):
    """Links that are half broken."""

    AT_ONCE = 10
    SHORT = Limits(patience=3, deadline=12, writing=60, reading=120)
    TLS_RESET = "The TLS handshake failed: …reset by peer…firewall"
    SILENCE = "The connection stands, but the answer has not come."
    PUT_OFF = "The server put the request off: "
    NO_TUNNEL = "The proxy gave no answer to CONNECT."
    RUNS = [
        Run("port 443 is dropped", "-h={storage}", 4,
            [framed("Can't connect to {storage}:443. Please unblock {storage}:443 in firewall")],
            scenario={"storage": [{"state": "silent", "port": 443}]},
            ends=["The variable https_proxy names a proxy", "-x"],
            prepare=variable("https_proxy", "http://gate:p0rt@127.0.0.1:1")),
        Run("a redirect leads to a host that is dropped", "", 4,
            [framed("Can't connect to 127.0.9.21:8443. Please unblock 127.0.9.21:8443 in firewall")],
            never=["…unblock {rest}:…", "…t0ken…"],
            scenario={"storage": [{}, {"address": "127.0.9.21", "port": 8443, "state": "silent"}]} |
            redirect_to("https://127.0.9.21:8443/t0ken?t0ken")),
        Run("no name server answers", "-h=cloud.test", 4,
            [framed("Can't resolve host cloud.test. Please check DNS settings")],
            never=[ANY_UNBLOCKING], own_network=True, scenario={"name_servers": "silent"}),
        Run("nor tells where the proxy is", "-x=proxy.test", 4,
            [framed("Can't connect to proxy server proxy.test:80. …is resolved")],
            never=["…{rest}:443 in firewall…"], own_network=True,
            scenario={"name_servers": "silent"}),
        Run("one of the proxy's addresses drops packets", "-x={proxy_url} -c=none", 0, [HOSTS_ONLY],
            own_network=True, limits=SHORT, verify=waited_once_for_the_proxy,
            scenario={"proxy": {"name": "proxies.test", "addresses": ["silent", "up"]}}),
        Run("the login server is slow to answer", "-c=none", 0,
            ["Still waiting for {rest}:443…", HOSTS_ONLY], limits=SHORT,
            scenario=faults({"request": "accounts", "delay": 5})),
        Run("the registration server never answers", "", 2,
            ["Getting certificates ...",
             "Still waiting for {registration}:{registration_port}…", "Error …"],
            limits=SHORT._replace(deadline=8),
            scenario=issuing(delay=7, do="drop"),
            counters={"registration.CreateAccountCertificates": 2}),
        Run("packets to the registration server are dropped", "", 2,
            ["Getting certificates ...", "Still waiting for {registration}:{registration_port}…"],
            limits=SHORT._replace(deadline=8), ends=["{registration}:{registration_port}"],
            scenario=faults({"server": "registration", "request": "connect", "do": "silence"}),
            counters={"registration.connections": 3}),  # the last one for the certificate
        Run("packets to the storage are dropped", "", 4,
            ["\t{storage} FAILED", "…{storage}:{storage_port}…no answer…"],
            scenario={"storage": [{"state": "silent"}]}),
        *in_both_versions(
            Run("of all nodes one refuses and one hangs", "--all", 2,
                ["Server {storage}:…", STORAGE_OPENED, "Server {storage2}:…", "Server {storage3}:…",
                 "Server {storage4}:…", STORAGE_OPENED,
                 "…{storage2}:{storage2_port}…{storage3}:{storage3_port}…"],
                never=["…failed: …{storage}:{storage_port}…", "…failed: …{storage4}:…", "Exiting."],
                ends=["{storage2}:{storage2_port}", "{storage3}:{storage3_port}"],
                scenario={"storage": [{"address": f"127.0.9.{31 + each}"} for each in range(4)]} |
                faults(gateway("dirlist", address="127.0.9.32", code=NOT_PERMITTED),
                       gateway("dirlist", address="127.0.9.33", do="silence")), limits=SHORT)),
        Run("a real proxy cannot reach the service", "-h={storage} -x={proxy_url}", 2,
            ["Still waiting for {storage}:443 through proxy {proxy}:{proxy_port}. " + NO_TUNNEL + "…"],
            ends=[NO_TUNNEL], limits=SHORT,
            scenario={"storage": [{"state": "silent", "port": 443}],
                      "proxy": {"program": "tinyproxy"}}),
        Run("it cannot reach the server of a redirect", "-x={proxy_url}", 2,
            ["Still waiting for 127.0.9.21:8443 through proxy…" + NO_TUNNEL + "…"], ends=[NO_TUNNEL],
            scenario={"storage": [{}, {"address": "127.0.9.21", "port": 8443}]} |
            faults({"request": "accounts", "status": 302,
                    "headers": {"Location": "https://127.0.9.21:8443/"}},
                   {"server": "proxy", "request": "gateway", "do": "silence"}), limits=SHORT),
        Run("what was given for a proxy speaks HTTPS", "-h={storage} -x={rest}:443", 2, [],
            ends=[NO_TUNNEL, "SOCKS or HTTPS"]),
        Run("a filter resets TLS on port 443", "", 2, [],
            ends=["The TLS handshake failed: Connection reset by peer", "in a browser first"],
            scenario=faults({"server": "rest", "request": "connect", "delay": 1, "do": "reset"})),
        Run("a captive portal answers without TLS", "-h=127.0.9.88", 2, [], own_network=True,
            prepare=captive_portal("127.0.9.88"),
            ends=["The TLS handshake failed: wrong version number", "in a browser first"]),
        Run("a filter resets TLS on the registration port", "", 2, ["Getting certificates ..."],
            ends=["{registration}:{registration_port}", "The TLS handshake failed: "],
            limits=SHORT._replace(deadline=8),
            scenario=faults({"server": "registration", "request": "connect", "delay": 1,
                             "do": "reset"})),
        Run("port 443 is open, and silent", "", 2, ["| Caused by error 0x226001c: …"],
            never=[ANY_UNBLOCKING],
            scenario=faults({"server": "rest", "request": "connect", "do": "silence"})),
        *in_both_versions(
            Run("every TLS handshake is reset", "", 2,
                [waiting(TLS_RESET + "…for up to … seconds;"), "Error …", f"| {TLS_RESET}…"],
                scenario=faults(RESET_IN_TLS), limits=SHORT),
            Run("the proxy stops opening tunnels", "-x={proxy_url}", 2,
                [waiting("through proxy {proxy}:{proxy_port}. …403…CONNECT to port {storage_port}"),
                 "| The proxy refused the tunnel with status 403: …"], limits=SHORT,
                scenario=faults({"server": "proxy", "request": "gateway", "nth": 2, "times": 999,
                                 "status": 403})),
            Run("the proxy stops answering", "-x={proxy_url}", 2,
                [waiting(NO_TUNNEL), f"| {NO_TUNNEL}…"],
                scenario=faults({"server": "proxy", "request": "gateway", "nth": 2, "times": 999,
                                 "do": "silence"}), limits=SHORT),
            Run("nothing comes after TLS", "", 2,
                [waiting("TLS was set up, but …timed out"), "| TLS was set up, but …"],
                scenario=faults(gateway("handshake", do="silence")), limits=SHORT),
            Run("every listing is reset", "", 2,
                [waiting("The link broke before the answer came: "), "| The link broke before …"],
                scenario=faults(gateway("dirlist", do="reset")), limits=SHORT),
            Run("the cause changes", "", 2,
                [waiting(SILENCE), waiting(TLS_RESET), f"| {TLS_RESET}…"],
                limits=SHORT._replace(deadline=20), prepare=resetting_after_first_notice,
                scenario=faults(gateway("dirlist", hold=True))),
            Run("a later call waits too", "", 0,
                [waiting(SILENCE), waiting(SILENCE), STORAGE_OPENED],
                scenario=faults(gateway("dirlist", nth=1, delay=5),
                                gateway("space_usage", delay=5)),
                limits=SHORT._replace(deadline=60)),
            Run("the file is locked", "", 2,
                [waiting("The file is locked."), "| The file is locked.…"],
                scenario=alice() | faults(gateway("open", code=LOCKED)), limits=SHORT)),
        Run("the server refuses every write, -v2", "-v2", 2,
            ["Starting writing test...", "| Caused by error 0x29b0009: …"],
            never=["…but the answer has not come. Usually the link is …"],
            scenario=alice() | faults(gateway("append", code=GATEWAY_ERROR)), limits=SHORT),
        Run("the server puts the request off", "", 2, [waiting(PUT_OFF), f"| {PUT_OFF}…"],
            scenario=faults(gateway("space_usage", code=TRY_AGAIN)), limits=SHORT),
        Run("the server puts the request off, -v2", "-v2", 2, [waiting(PUT_OFF), f"| {PUT_OFF}…"],
            scenario=faults(gateway("space_usage", code=UNAVAILABLE_IN_V2)), limits=SHORT),
    ]


class LastScreen(Table, ToolTest):
    """What people read first: in a hotel, on a cheap router, after a mistyped word."""

    AT_ONCE = 6
    SHORT = Limits(patience=1, deadline=5, writing=1, reading=60)
    RUNS = [
        Run("no words at all", "", 1, [USAGE], leaves=["-u=LOGIN"], login=NOBODY),
        Run("a blank in place of the '='", "-u alice", 1, [USAGE], leaves=["-u=LOGIN"], login=NOBODY),
        *(Run(f"the host {host}", f"'-h={host}'", 2, [], own_network=True,
              leaves=[f"https://{host} is not a valid address. A host name has only"])
          for host in ("cloud,test", "cloud test", "wölke.test", "cloud.test:44x")),
        Run("a host in quotes", "-h=“https://cloud.test”", 2, [],
            leaves=["“https://cloud.test” is not a valid address", "no quotes around it"]),
        *(Run(f"the proxy {proxy}", f"'-x={proxy}'", status, [], leaves=[f"{blamed} is not a valid"])
          for proxy, status, blamed in [("“proxy:3128”", 2, "“proxy:3128"),
                                        ("pröxy:3128", 2, "pröxy:3128"),
                                        ("“http://proxy:3128”", 4, "“http://proxy"),
                                        ('"proxy:3128"', 4, '"proxy'),
                                        ('"me:S3cret@proxy:3128"', 4, '"…@proxy')]),
        *(Run(f"the SOCKS proxy {proxy}", f"-x=socks5://{proxy}", 4, [], never=["…S3cret…"],
              leaves=["SOCKS proxies are not"]) for proxy in ("proxy:1080", "me:S3cret@proxy:1080")),
        Run("a redirect to an address that is none", "", 2, [], never=["…https://{rest} is not…"],
            leaves=["https://clo,ud.test is not a valid"], scenario=redirect_to("https://clo,ud.test/")),
        Run("http:// in front of the host", "-h=http://{rest}", 2, [], leaves=["needs HTTPS"]),
        Run("a wrong password for tinyproxy", "-x=gate:wrong@{proxy}:{proxy_port}", 2, [],
            leaves=["check the proxy's user and password"], scenario=TINYPROXY),
        Run("a mistyped host behind a proxy", "-h=clowd.test -x={proxy_url}", 2, [],
            leaves=["finds no server of that name"], own_network=True,
            scenario={"proxy": {"program": "tinyproxy"}}),
        Run("a mistyped host that is a stranger's", "", 2, [],
            leaves=["check first how it is written"],
            scenario={"certificates": {"rest": "wrong_name"}}),
        Run("an account that may not back up", "", 2, [], never=["…Check the user name…"],
            leaves=["whether the account may back up"],
            scenario=faults({"request": "GetRedirect", "status": 403})),
        Run("a full account", "", 2, ["Starting writing test..."], never=["…The disk is full…"],
            leaves=["The account's storage in the cloud is full"], limits=SHORT,
            scenario=alice() | faults(gateway("append", nth=1, ack_code="0x00980039"))),
        Run("a hotel's certificate", "", 2, [], leaves=["wants a login in a browser first"],
            scenario={"certificates": {"rest": "stranger"}}),
        Run("damaged settings of the agent", "-c=local", 6, [NO_CERTIFICATE],
            leaves=["Selvane.config are damaged"], prepare=agent_with_damaged_settings),
        Run("name servers that never answer for IPv6", "-h=cloud.test -c=none", 0, [HOSTS_ONLY],
            never=["…a firewall…", "…the server is overloaded…"], own_network=True, limits=SHORT,
            scenario={"name_servers": "ipv4"},
            prepare=variable("RES_OPTIONS", "timeout:1 attempts:1")),
        Run("large packets to the storage are lost", "", 2, [], limits=SHORT,
            leaves=["encryption has not been set up", "large ones are lost on the way"],
            scenario=faults(gateway("connect", do="silence"))),
        Run("the line was down while reading", "", 2, ["Average write speed: …", DELETING, "Error …"],
            leaves=["the link was down or this machine asleep"], limits=SHORT,
            scenario=alice() | {"gateway": {"sync": False}} |
            faults(gateway("read", code=LOCK_LOST))),
    ]


class Interrupted(Table, ToolTest):
    """The speed test on such links."""

    AT_ONCE = 2
    UNSYNCED = alice() | {"gateway": {"sync": False}}
    RUNS = in_both_versions(
        Run("the storage vanishes", "", 2,
            [waiting("No connection to {storage}:{storage_port}: it was refused."), DELETING,
             "The test file TESTDATA.DAT could not be deleted…",
             "| No connection to {storage}:{storage_port}: it was refused. …"],
            scenario=UNSYNCED | faults(gateway("append", nth=1, do="stop")),
            files=["1/TESTDATA.DAT"], limits=Limits(3, deadline=20, writing=60, reading=120),
            verify=gave_up_within(2 * 20)),
        Run("writing leaves no time to read", "", 0,
            ["Average write speed: …", "Reading was not tested: writing ended only …", "Exiting."],
            never=["Average read speed: …"],
            scenario=UNSYNCED | faults(gateway("append", nth=1, delay=1)),
            limits=Limits(15, deadline=120, writing=60, reading=1)),
        Run("the stream is reset three times", "", 0,
            ["Average read speed: …", "The link to the storage server broke 3 time(s), …"],
            scenario=UNSYNCED |
            faults(gateway("connect", nth=2, times=3, do="reset", after_bytes=2 * MIB))))
# fmt: on
