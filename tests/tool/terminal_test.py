"""On a terminal: secrets are not echoed, and however the run ends, the terminal stays usable."""

import signal

from . import litter
from . import terminal as terminals
from .harness import PASSWORD, PATIENCE, SECOND_FACTOR, Machine, ToolTest, alice, faults
from .terminal import CTRL_BACKSLASH, CTRL_C


class Prompts(ToolTest):
    def test_the_echo_is_off_for_each_answer_and_only_then(self):
        machine = self.machine(faults({"request": "accounts", "hold": True}))
        terminal = terminals.start(machine, "-c=none", SECOND_FACTOR)
        terminal.wait_for("Enter password")
        self.assertFalse(terminal.echoes())
        terminal.type("two words\n")
        self.assertTrue(machine.service.wait_for("held", timeout=PATIENCE))
        self.assertTrue(terminal.echoes())
        machine.service.release()
        terminal.wait_for("2FA verification")
        self.assertFalse(terminal.echoes())
        terminal.type("492817\n")

        outcome = terminal.finish()
        self.assertEqual(outcome.status, 0, outcome.console)
        self.assertTrue(terminal.is_as_before())
        machine.check_clean_end(outcome)

    def test_the_echo_goes_off_again_after_ctrl_z_and_fg(self):
        machine = self.machine()
        terminal = terminals.start(machine, "-c=none")
        terminal.wait_for("Enter password")
        terminal.suspend_and_resume()
        terminal.wait_for_silence()
        terminal.type("secret\n")

        outcome = terminal.finish()
        self.assertEqual(outcome.status, 0, outcome.console)
        self.assertTrue(terminal.is_as_before())
        machine.check_clean_end(outcome)

    def test_a_signal_at_a_prompt_gives_the_echo_back(self):
        cases = [
            ("Enter password", signal.SIGINT, lambda terminal: terminal.type("half" + CTRL_C)),
            ("Enter password", signal.SIGQUIT, lambda terminal: terminal.type(CTRL_BACKSLASH)),
            ("Enter password", signal.SIGTERM, lambda terminal: terminal.process.terminate()),
            ("2FA verification", signal.SIGINT, lambda terminal: terminal.type(CTRL_C)),
        ]
        for prompt, number, interrupt in cases:
            with self.subTest(prompt=prompt, signal=number), Machine() as machine:
                terminal = terminals.start(machine, "", SECOND_FACTOR)
                if prompt != "Enter password":
                    terminals.answer_prompts(terminal, SECOND_FACTOR._replace(typed="two words"))
                terminal.wait_for(prompt)
                interrupt(terminal)
                self.assertEqual(terminal.finish().status, -number)
                self.assertTrue(terminal.is_as_before())
                self.assertEqual(litter.of(machine.folder, terminal.process.pid), [])


class CtrlC(ToolTest):
    def interrupt_at(self, machine, request):
        machine.service.set_faults([{"request": request, "hold": True}])
        terminal = terminals.start(machine)
        terminals.answer_prompts(terminal, PASSWORD)
        self.assertTrue(machine.service.wait_for("held", timeout=PATIENCE))
        terminal.type(CTRL_C)
        self.assertEqual(terminal.finish().status, -signal.SIGINT)
        self.assertTrue(terminal.is_as_before())
        self.assertEqual(litter.of(machine.folder, terminal.process.pid), [])

    def test_it_ends_every_phase(self):
        login = ["accounts", "hosts", "web"]
        certificate = ["GetRedirect", "CreateAccountCertificates"]
        storage = ["handshake", "dirlist", "append", "read"]
        for request in login + certificate + storage:
            with self.subTest(request), Machine(alice() | {"gateway": {"sync": False}}) as machine:
                self.interrupt_at(machine, request)

    def test_the_next_run_deletes_the_test_file(self):
        machine = self.machine(alice())
        self.interrupt_at(machine, "append")
        machine.service.release()
        machine.service.expire_locks()
        machine.service.change_account(used=1)
        self.assertIn("1/TESTDATA.DAT", machine.service.files())

        terminal = terminals.start(machine)
        terminals.answer_prompts(terminal, PASSWORD)
        self.assertEqual(terminal.finish().status, 0)
        self.assertEqual(machine.service.files(), {})
