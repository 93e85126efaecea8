"""What the machine itself, and the place that the program lies in, may deny the tool."""

import os
import shutil
import sys
from pathlib import Path

from . import terminal as terminals
from . import without_locks
from .harness import MIB, PASSWORD, ToolTest, alice
from .harness import Limits as Times

LATIN_1 = os.fsdecode("Büro".encode("latin-1"))  # as the names of folders on old disks


def prefix(machine, *command):
    """Has the program started by this command."""
    program = machine.program
    words = " ".join(f'"{word}"' for word in command)
    machine.program = Path(program).with_name("prefixed")
    machine.program.write_text(f'#!/bin/sh\nexec {words} "{program}" "$@"\n')
    machine.program.chmod(0o755)


class Limits(ToolTest):
    def check(self, machine, *texts):
        outcome = machine.run()
        self.assertEqual(outcome.status, 2, outcome.console)
        self.assertNotIn("Enter password", outcome.console)
        for text in texts:
            self.assertIn(text, outcome.console)

    def test_too_few_threads(self):
        if os.geteuid() != 0:
            self.skipTest("only root can become a user without other processes")
        machine = self.machine()
        machine.folder.chmod(0o777)
        # The user may not be let into the build folder, to which this is a link.
        libraries = machine.program.parents[1] / "lib"
        folder = libraries.readlink()
        libraries.unlink()
        shutil.copytree(folder, libraries, symlinks=True)
        for folder in {*machine.folder.parents, *Path(machine.program).parents}:
            if folder.is_relative_to(machine.service.folder):
                folder.chmod(0o755)
        user = ["setpriv", "--reuid=23456", "--clear-groups"]
        prefix(machine, "prlimit", "--nproc=6", *user)
        self.check(machine, "Nothing was tested: ", "too few threads", "'ulimit -u'")

    def test_too_little_memory(self):
        machine = self.machine()
        prefix(machine, "prlimit", f"--as={100 * MIB}")
        self.check(machine, "Nothing was tested: ", "too little memory", "'ulimit -v'")

    def test_too_little_memory_for_the_speed_test_alone(self):
        for size, status, text in (
            (200 * MIB, 2, "too little memory to go on. "),
            (320 * MIB, 0, "Exiting."),
        ):
            with self.subTest(size):
                machine = self.machine(alice())
                machine.shorten_times(Times(patience=15, deadline=120, writing=1, reading=2))
                prefix(machine, "prlimit", f"--as={size}")
                outcome = machine.run()
                self.assertEqual(outcome.status, status, outcome.console)
                self.assertIn(text, outcome.console.splitlines()[-1])


class Places(ToolTest):
    def check_run(self, machine, arguments=""):
        outcome = machine.run(arguments)
        self.assertEqual(outcome.status, 0, outcome.console)
        self.assertNotIn("No log is kept", outcome.console)
        self.assertIn("Exiting.", machine.log("cvt_event.log"))

    def test_a_file_system_without_locks(self):
        for source in ("my.pem", "local"):
            with self.subTest(source):
                machine = self.machine()
                machine.add_certificate("my.pem")
                machine.install_agent("alice@example.com")
                full = "earlier\n" * (MIB // 8)
                (machine.folder / "cvt_event.log").write_text(full)
                prefix(machine, sys.executable, without_locks.__file__)
                self.check_run(machine, f"-c={source}")
                # Without the lock, it might take another run's log away.
                self.assertTrue(machine.log("cvt_event.log").startswith(full))

    def test_folders_whose_names_are_not_utf_8(self):
        machine = self.machine()
        place = machine.folder / LATIN_1
        program = Path(machine.program)
        shutil.copytree(program.parents[1], place, symlinks=True)
        machine.program = place / "bin" / program.name
        machine.folder = place
        self.check_run(machine)

    def test_the_program_is_replaced_while_it_waits_for_the_password(self):
        machine = self.machine()
        terminal = terminals.start(machine)
        terminal.wait_for("Enter password")
        for file in (machine.program, f"{machine.program}.dat"):
            os.replace(shutil.copy(file, machine.folder / "new"), file)
        terminal.type(PASSWORD.typed)
        outcome = terminal.finish()
        self.assertEqual(outcome.status, 0, outcome.console)
        machine.check_clean_end(outcome)
