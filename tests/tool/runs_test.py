"""The table of whole runs: command line, scenario, exit status, decisive lines."""

import dataclasses
from collections.abc import Callable

from .harness import (
    GIB,
    NOBODY,
    OWN_NETWORK,
    PASSWORD,
    POINTER,
    SECOND_FACTOR,
    TOKEN,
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
    login: tuple = PASSWORD
    scenario: dict = None
    bundle: bool = True  # the program's own authorities know the service
    system_trust: bool = True  # the system's do
    prepare: Callable[[Machine], None] = lambda machine: None
    counters: dict = dataclasses.field(default_factory=dict)  # of the service, afterwards
    files: list = ()  # in Alice's storage, afterwards
    own_network: bool = False  # it looks names up, or counts on IPv6


class Table:
    def test_runs(self):
        for run in self.RUNS:
            with self.subTest(run.name):
                self.check(run)

    def check(self, run):
        if run.own_network and not OWN_NETWORK:
            self.skipTest("this machine allows no network namespace")
        with Machine(run.scenario, run.bundle, run.system_trust) as pc:
            run.prepare(pc)
            outcome = pc.run(run.arguments, run.login)
            self.assertEqual(outcome.status, run.status, outcome.console)
            self.assert_says(pc, outcome.console, run.says)
            self.assert_never_says(pc, outcome.console, run.never)
            seen = {name: pc.service.counter(name) for name in run.counters}
            self.assertEqual(seen, run.counters)
            self.assertCountEqual(pc.service.files(), run.files)


def typing(text, login=PASSWORD):
    return login._replace(typed=text)


def issuing(**effects):
    return faults({"request": "CreateAccountCertificates"} | effects)


def file(**kind):
    return lambda machine: machine.add_certificate("my.pem", **kind)


def agent(login, **details):
    return lambda machine: machine.install_agent(login, **details)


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
ANY_UNBLOCKING = framed("… Please unblock …")

PROXY = {"proxy": {"user": "gate", "password": "p0rt-cullis"}}
ONLY_V1 = {"gateway": {"capabilities": {"proto_v2": False}}}
TINYPROXY = {"proxy": PROXY["proxy"] | {"tinyproxy": True}}
NOT_PERMITTED = "0x00988070"
QUOTA_EXCEEDED = "0x0098005D"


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
        Run("a proxy without a host is none", "-x=gate@ -c=none", 0, [HOSTS_ONLY],
            never=["Using proxy …"]),
        Run("a proxy in the environment is not used", "", 0, [STORAGE_OPENED],
            prepare=variable("https_proxy", "http://127.0.0.1:1")),
    ]


class Login(Table, ToolTest):
    RUNS = [
        Run("a wrong password", "", 4,
            ["Error 0x64000b: …", "| Caused by error 0x640002: …", framed(POINTER),
             framed("The provided credentials are invalid. Please check input values")],
            login=typing("wrong\n")),
        Run("no password at all", "", 4, ["| Caused by error 0x640002: …"], login=typing("")),
        Run("a password from a file with DOS line ends", "-c=none", 0, [HOSTS_ONLY],
            login=typing("two words\r\n492817\r\n", SECOND_FACTOR)),
        Run("a password beyond ASCII", "", 0, [STORAGE_OPENED], login=typing(' pä"ß<&🔑 \n'),
            scenario=alice(password=' pä"ß<&🔑 ', quota=GIB)),
        Run("a wrong one-time code", "", 2,
            ["Error 0x640011: The one-time code is wrong…", framed(POINTER)],
            login=typing("two words\n000000\n", SECOND_FACTOR), counters={"data_centre.hosts": 0}),
        Run("a wrong token", "-t=nonsense", 2, ["Error 0x640002: …token is not valid"],
            never=[ASKED]),
        Run("an unknown login", "-u=nobody", 2, ["Error 0x640003: …Check the service's address…"]),
        Run("a disabled account", "", 2, ["| Caused by error 0x640005: …is disabled…"],
            scenario=alice(disabled=True)),
        Run("the default host does not resolve here", "-u=alice", 4,
            [framed("Can't resolve host https://cloud.tarvion.example. Please check DNS settings")],
            login=NOBODY, own_network=True),
        Run("a host where nobody listens", "-h=127.0.0.1", 4,
            [framed("Can't connect to https://127.0.0.1:443. "
                    "Please unblock https://127.0.0.1:443 in firewall")]),
        Run("a proxy where nobody listens", "-x=127.0.0.1:81", 4,
            [framed("Can't connect to https://{rest}:443 using proxy 127.0.0.1:81. "
                    "Please unblock https://{rest}:443 and 127.0.0.1:81 in firewall")]),
        Run("a proxy that does not resolve", "-x=proxy.example", 4,
            ["Using proxy server proxy.example:80.",
             framed("Can't connect to proxy server proxy.example:80. Please check that proxy "
                    "server is not blocked by firewall and name of proxy server is resolved")],
            own_network=True),
        Run("a wrong proxy password", "-x=gate:wrong@{proxy}:{proxy_port}", 2,
            ["| Caused by error …407"], scenario=PROXY, counters={"rest.connections": 0}),
        Run("only the system's authorities know the service", "", 2,
            ["| Caused by error 0x226003c: …certificate…"], never=[ANY_UNBLOCKING], bundle=False,
            counters={"rest.requests": 0}),
        Run("a stranger poses as the data centre", "", 2, ["| Caused by error 0x226003c: …"],
            scenario={"certificates": {"data_centre": "stranger"}},
            counters={"data_centre.requests": 0}),
        Run("the host list is unavailable", "", 4, [framed("Can't connect to the host")],
            scenario=faults({"request": "hosts", "status": 503})),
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
             "Error 0x64000c: …", framed(POINTER), UNREACHABLE],
            scenario={"storage": [{"state": "dead"}]}),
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
             HOSTS_ONLY], never=[ANY_UNBLOCKING],
            scenario={"extra_hosts": [{"host": "gone.example", "name": "storage", "port": 44445}]},
            own_network=True),
        Run("other servers that are dead", "-c=none", 0,
            ["Check connection to 127.0.0.1:81  using system certificate store...failed",
             framed("Can't connect to rpc server 127.0.0.1:81. "
                    "Please unblock 127.0.0.1:81 in firewall"),
             framed("Can't connect to rpc server 127.0.0.1:82. …"), HOSTS_ONLY],
            never=["Check connection to 127.0.0.1:82 …"],
            scenario={"extra_hosts": [{"host": "127.0.0.1", "name": "Storage", "port": 81},
                                      {"host": "127.0.0.1", "name": "backup_server", "port": 82}]}),
        Run("no storage host in the list", "", 4, [UNREACHABLE], scenario={"storage": []}),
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
        Run("local, with an account name that leads out of the folder", "-c=local", 6,
            ["| Caused by error 0x64000d: …"], prepare=agent("../other")),
        Run("a file, with the program's authorities alone", "-v -c=my.pem", 0,
            ["Using certificate my.pem", STORAGE_OPENED], prepare=file(), system_trust=False,
            counters={"rest.GetRedirect": 0}),
        Run("a file that is missing", "-c=None", 6,
            ["Using certificate None", "| Caused by error 0x40011: …", NO_CERTIFICATE]),
        Run("a file without a certificate", "-c=/dev/null", 2, ["…0x303eb: …no certificate…"]),
        Run("a certificate of no account", "-c=my.pem", 2, ["Error 0x4000e: …'www'."],
            prepare=file(common_name="www")),
        Run("an expired certificate", "-c=my.pem", 2, ["/CN=1#alice/…", "certificate expired"],
            prepare=file(kind="expired")),
        Run("a stranger's certificate", "-c=my.pem", 2,
            ["server doesn't trust our certificate (unknown ca)"], prepare=file(kind="stranger")),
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
        Run("all, until one fails", "--all", 2,
            ["Server {storage3}:…", "Error 0x20303e9: …"],
            never=["Server {storage4}:…", "Exiting."],
            scenario=FOUR_HOSTS |
            faults({"request": "space_usage", "nth": 2, "code": NOT_PERMITTED})),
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
        Run("a stranger poses as the gateway", "", 2, ["…certificate could not be verified."],
            scenario={"certificates": {"gateway": "stranger"}}, counters={"gateway.requests": 0}),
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
# fmt: on
