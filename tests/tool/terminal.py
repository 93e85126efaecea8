"""A program on a pseudo-terminal, as a user at the keyboard has it."""

import contextlib
import os
import re
import select
import signal
import subprocess
import termios
import time

from . import litter
from .harness import PASSWORD, PATIENCE, Outcome

CTRL_C = "\x03"
CTRL_BACKSLASH = "\x1c"

_COLOUR = re.compile(r"\x1b\[[0-9;]*m")


class Terminal:
    """Starts the command at once. Leaving the block ends it if need be."""

    def __init__(self, command, **options):
        self._keyboard, self._line = os.openpty()
        self._settings = termios.tcgetattr(self._line)
        self._screen = b""
        self._start = time.monotonic()
        # A test that runs in the background would pass its deafness to Ctrl-C on.
        self.process = subprocess.Popen(
            ["setsid", "--ctty", "prlimit", "--core=0", "env", "--default-signal", *command],
            stdin=self._line,
            stdout=self._line,
            stderr=self._line,
            **options,
        )

    def __enter__(self):
        return self

    def __exit__(self, *_):
        with contextlib.suppress(ProcessLookupError):
            os.killpg(self.process.pid, signal.SIGKILL)
        self.process.wait()
        os.close(self._keyboard)
        os.close(self._line)

    def type(self, text):
        os.write(self._keyboard, text.encode())

    def text(self):
        return _COLOUR.sub("", self._screen.decode(errors="replace")).replace("\r\n", "\n")

    def wait_for(self, text):
        self._watch_until(lambda: text in self.text() or self.process.poll() is not None)
        if text not in self.text():
            raise AssertionError(f"it ended without saying {text!r}:\n{self.text()}")

    def finish(self):
        self._watch_until(lambda: self.process.poll() is not None)
        return Outcome(self.process.returncode, self.text(), time.monotonic() - self._start)

    def echoes(self):
        return bool(termios.tcgetattr(self._line)[3] & termios.ECHO)

    def suspend_and_resume(self):
        """As Ctrl-Z and `fg` do: in between, the shell has set the terminal up for itself."""
        self.process.send_signal(signal.SIGSTOP)
        os.waitpid(self.process.pid, os.WUNTRACED)
        termios.tcsetattr(self._line, termios.TCSANOW, self._settings)
        self.process.send_signal(signal.SIGCONT)

    def wait_for_silence(self):
        self._watch_until(lambda: not self.echoes())

    def is_as_before(self):
        """Its settings are, and no colour is left switched on."""
        colours = _COLOUR.findall(self._screen.decode(errors="replace"))
        is_plain = not colours or colours[-1] == "\x1b[0m"
        return is_plain and termios.tcgetattr(self._line) == self._settings

    def _watch_until(self, condition):
        while not condition():
            if time.monotonic() > self._start + PATIENCE:
                raise AssertionError(f"it hangs:\n{self.text()}")
            self._read(timeout=0.02)
        while self._read(timeout=0):
            pass

    def _read(self, timeout):
        if not select.select([self._keyboard], [], [], timeout)[0]:
            return False
        self._screen += os.read(self._keyboard, 1 << 16)
        return True


def start(machine, arguments="", login=PASSWORD):
    """The tool on a terminal of the machine, which also clears away what SIGKILL leaves."""
    command = machine.command(arguments, login)
    terminal = Terminal(command, cwd=machine.folder, env=machine.environment)
    machine.callback(litter.clear_away, machine.folder, terminal.process.pid)
    return machine.enter_context(terminal)


def answer_prompts(terminal, login):
    for prompt, line in zip(("Enter password", "2FA verification"), login.typed.splitlines()):
        terminal.wait_for(prompt)
        terminal.type(line + "\n")
