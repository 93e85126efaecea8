"""The service breaks down at each request in turn, while the tool runs on a terminal."""

from . import litter
from . import terminal as terminals
from .harness import PASSWORD, POINTER, SECOND_FACTOR, TOKEN, Machine, ToolTest, faults, framed

UNBLOCK_REST = framed("Can't connect to {rest}:443. Please unblock … in firewall")
UNBLOCK_DATA_CENTRE = framed("Can't connect to {data_centre}:443. Please unblock …")
UNREACHABLE = framed("Can't connect to some servers, see above error messages for details.")
NO_HOST_LIST = "Error 0x64000b: The login or the request for the account's servers failed …"
NO_REDIRECT = "Error 0x12700a7: No certificate can be issued: …"
NOT_ISSUED = "Error 0x2720136: No certificate was issued: …"
NOT_JSON = "…rror 0x640004: The answer is not the JSON that the service sends. Check …"
GATEWAY_FAILED = "…A request to storage server {storage}:{storage_port} failed: …"


class Breakdown(ToolTest):
    def check(self, login, fault, status, line):
        with self.subTest(fault), Machine(faults(fault)) as machine:
            if not fault.get("request"):
                machine.service.stop()
            terminal = terminals.start(machine, "-v -c=auto", login)
            terminals.answer_prompts(terminal, login)
            outcome = terminal.finish()
            self.assertEqual(outcome.status, status, outcome.console)
            self.assert_says(machine, outcome.console, [line])
            if status:
                self.assert_says(machine, outcome.console, [framed(POINTER)])
            self.assertTrue(terminal.is_as_before())
            self.assertEqual(len(litter.temporary_folders(machine.folder)), 1)
            machine.check_clean_end(outcome)


class Gone(Breakdown):
    def test_the_service_is_gone_before_each_request(self):
        self.check(PASSWORD, {}, 4, UNBLOCK_REST)
        for login, last_answered, nth, status, line in [
            (PASSWORD, "accounts", 1, 4, UNBLOCK_DATA_CENTRE),
            (TOKEN, "accounts", 1, 4, UNBLOCK_DATA_CENTRE),
            (PASSWORD, "login_check", 1, 2, NO_HOST_LIST),
            (TOKEN, "token", 1, 2, NO_HOST_LIST),
            (SECOND_FACTOR, "login_check", 1, 4, UNBLOCK_DATA_CENTRE),
            (SECOND_FACTOR, "login", 1, 4, UNBLOCK_DATA_CENTRE),
            (SECOND_FACTOR, "verify", 1, 2, NO_HOST_LIST),
            (PASSWORD, "hosts", 1, 4, UNREACHABLE),
            (PASSWORD, "web", 1, 4, UNREACHABLE),
            (PASSWORD, "web", 2, 4, UNREACHABLE),
            (PASSWORD, "GetRedirect", 1, 2, NOT_ISSUED),
        ]:
            fault = {"request": last_answered, "nth": nth, "do": "stop_after"}
            self.check(login, fault, status, line)
        self.check(PASSWORD, {"request": "GetRedirect", "do": "stop"}, 2, NO_REDIRECT)


class Broken(Breakdown):
    def test_each_answer_is_broken_once(self):
        for login, request, nth, status, line in [
            (PASSWORD, "accounts", 1, 2, NOT_JSON),
            (PASSWORD, "login_check", 1, 0, "Exiting."),  # only its status counts
            (TOKEN, "token", 1, 2, NOT_JSON),
            (SECOND_FACTOR, "login", 1, 0, "Exiting."),  # its status and cookie
            (SECOND_FACTOR, "verify", 1, 2, NOT_JSON),
            (PASSWORD, "hosts", 1, 2, NOT_JSON),
            (PASSWORD, "web", 1, 0, "Exiting."),
            (PASSWORD, "GetRedirect", 1, 2, NO_REDIRECT),
            (PASSWORD, "CreateAccountCertificates", 1, 0, "Exiting."),  # at the second attempt
            (PASSWORD, "handshake", 1, 2, GATEWAY_FAILED),
            *((PASSWORD, "dirlist", nth, 2, GATEWAY_FAILED) for nth in range(1, 5)),
            (PASSWORD, "dirlist", 5, 0, "Exiting."),  # the look for an earlier run's file
            (PASSWORD, "space_usage", 1, 2, GATEWAY_FAILED),
        ]:
            self.check(login, {"request": request, "nth": nth, "do": "garble"}, status, line)


class Outage(ToolTest):
    def test_a_storage_that_is_gone_is_waited_for_and_the_user_is_told(self):
        runs = []
        for request in ("handshake", "dirlist", "space_usage"):
            machine = self.machine(faults({"request": request, "nth": 1, "do": "stop"}))
            terminal = terminals.start(machine)
            terminals.answer_prompts(terminal, PASSWORD)
            runs.append((request, machine, terminal))
        for _, machine, terminal in runs:
            terminal.wait_for("Still waiting for storage server")
            machine.service.resume()
        for request, machine, terminal in runs:
            with self.subTest(request):
                outcome = terminal.finish()
                self.assertEqual(outcome.status, 0, outcome.console)
                machine.check_clean_end(outcome)
