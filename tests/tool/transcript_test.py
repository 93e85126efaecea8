"""Runs that go well, held against every line they print and every request they make."""

import subprocess

from .harness import LOGS, NOBODY, PASSWORD, PATIENCE, SECOND_FACTOR, TOKEN, ToolTest

BANNER = [
    "Connection verification tool (This build was compiled at … 20…, …:…:…)",
    "Start time: 20…-…-…T…:…:….…",
    " ",
]
DATA_CENTRE = "DC: https://{data_centre}"
HOST_CHECKS = [
    "Check connection to {registration}:{registration_port}  using system certificate store...OK",
    "Check connection to {rest}:443  using system certificate store...OK",
    "Check for {storage}:{storage_port} (storage)",
    "Check for {storage}:{storage_port} (storage)...OK",
    "\t{storage} OK",
    "Check for {registration}:{registration_port} (registration)",
    "Check for {registration}:{registration_port} (registration)...OK",
    "\t{registration} OK",
    "Check for {rest}:443 (web)",
    "Check for {rest}:443 (web)...OK",
    "\t{rest} OK",
]
SKIPPED = "Certificate checks are skipped"

USAGE = """
Usage: -u=<login> [ -h=<url> -c=<auto|local|path_to_certificate_file> \
-x=[user:password@]proxyhost[:port]> -v ]\x20

Optional parameters\x20

\t -h=<url>\x20
\t\t Url to rest api service (default: cloud.tarvion.example)\x20

\t -c=<auto|local|none|path_to_certificate_file>\x20
\t\t auto - generate certificate (not available if 2FA enabled),\x20
\t\t local - certificate from default folder,\x20
\t\t none - skip certificate checks,\x20
\t\t otherwise path to certificate file on filesystem. e.g. C:\\mycertificate.pem\x20

\t --all\x20
\t\t Test speed for all nodes\x20

\t -x=<[protocol://][user:password@]proxyhost[:port]>\x20
\t\t Use the specified HTTP proxy. If the port number is not specified, it is assumed at port 80\x20

\t -v2\x20
\t\t Use v2 storage protocol if possible\x20
\t -v\x20
\t\t verbose mode with additional logging
"""


class Transcripts(ToolTest):
    def check(self, machine, arguments, login, lines, requests):
        outcome = machine.run(f"-c=none {arguments}", login)
        self.assertEqual(outcome.status, 0, outcome.console)
        self.assert_says_only(machine, outcome.console, [*BANNER, *lines, *HOST_CHECKS, SKIPPED])
        self.assertEqual(machine.requests(), ["accounts", *requests, "hosts", "web", "web"])

    def test_password(self):
        lines = ["Enter password for user: alice@example.com", DATA_CENTRE]
        self.check(self.machine(), "", PASSWORD, lines, ["login_check"])

    def test_second_factor(self):
        lines = [
            "Enter password for user: bob@example.com",
            DATA_CENTRE,
            "2FA is enabled.",
            "2FA verification: Enter the 6-digit code displayed on your authenticator app",
        ]
        self.check(self.machine(), "", SECOND_FACTOR, lines, ["login_check", "login", "verify"])

    def test_token(self):
        self.check(self.machine(), "", TOKEN, [DATA_CENTRE, "token mode"], ["token"])

    def test_every_connection_goes_through_the_proxy(self):
        machine = self.machine({"proxy": {"user": "gate", "password": "p0rt-cullis"}})
        lines = [
            "Enter password for user: alice@example.com",
            "Using proxy server {proxy}:{proxy_port}.",
            DATA_CENTRE,
        ]
        self.check(machine, "-x={proxy_url}", PASSWORD, lines, ["login_check"])
        tunnels = [each["request"] for each in machine.service.log(server="proxy")]
        login, web_checks = ["rest", "data_centre"], ["registration", "rest"]
        self.assertEqual(tunnels, [*login, *web_checks, "gateway", "registration", "rest"])

    def test_the_web_check_presents_no_credentials(self):
        machine = self.machine()
        machine.run("-c=none")
        for request in machine.service.log(request="web"):
            self.assertFalse({"authorization", "cookie"} & request["headers"].keys())


class Streams(ToolTest):
    def run_in_shell(self, machine, script, arguments, login):
        return subprocess.run(
            ["sh", "-c", script, "sh", *machine.command(arguments, login)],
            input=login.typed,
            capture_output=True,
            text=True,
            cwd=machine.folder,
            env=machine.environment,
            timeout=PATIENCE,
            check=False,
        )

    def test_help_is_all_that_help_does(self):
        machine = self.machine()
        result = self.run_in_shell(machine, '"$@"', "--help", NOBODY)
        self.assertEqual((result.returncode, result.stdout, result.stderr), (0, USAGE, ""))
        self.assertEqual(list(machine.folder.iterdir()), [])

    def test_warnings_and_errors_alone_go_to_standard_error(self):
        machine = self.machine()
        result = self.run_in_shell(machine, '"$@"', "-c=none", TOKEN)
        self.assertEqual(result.stderr, SKIPPED + "\n")
        result = self.run_in_shell(machine, '"$@"', "-u=nobody", TOKEN)
        self.assertTrue(result.stderr.startswith("Error 0x640003: "), result.stderr)
        self.assertIn("# To get more information", result.stdout)

    def test_closed_streams_stop_nothing(self):
        machine = self.machine()
        self.assertEqual(self.run_in_shell(machine, '"$@" <&- >&- 2>&-', "", TOKEN).returncode, 0)
        self.assertEqual(self.run_in_shell(machine, '"$@" <&-', "", PASSWORD).returncode, 4)

    def test_a_reader_that_leaves_stops_nothing(self):
        machine = self.machine()
        self.run_in_shell(machine, '"$@" | true', "", TOKEN)
        self.assertIn("Exiting.", machine.log("cvt_event.log"))

    def test_a_folder_that_takes_no_logs_stops_nothing(self):
        result = self.run_in_shell(self.machine(), 'cd /proc && "$@"', "", TOKEN)
        self.assertEqual(result.returncode, 0, result.stderr)
        self.assertIn("Exiting.", result.stdout)

    def test_each_log_has_its_subject_in_full_and_grows(self):
        machine = self.machine()
        machine.run()
        machine.run()
        subjects = ("Cloud dir / contains", "using VUZ host", "POST /api/1/users/self/hosts HTTP")
        counts = [[machine.log(name).count(subject) for subject in subjects] for name in LOGS]
        self.assertEqual(counts, [[2, 0, 0], [0, 2, 0], [0, 0, 2]])
