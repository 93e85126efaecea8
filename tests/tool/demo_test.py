"""What ./run shows without options ends as it should, and leaves nothing but its logs."""

import os
import sys
import tempfile
from pathlib import Path

from . import litter
from .harness import LOGS, PROGRAM, ToolTest
from .terminal import CTRL_C, Terminal


class Demo(ToolTest):
    def setUp(self):
        self.logs = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.temporary = Path(self.enterContext(tempfile.TemporaryDirectory()))
        command = [sys.executable, "-B", "-m", "tests.tool.demo", PROGRAM, self.logs]
        environment = os.environ | {"TMPDIR": str(self.temporary)}
        self.terminal = self.enterContext(Terminal(command, env=environment))

    def finish(self, status):
        outcome = self.terminal.finish()
        self.assertEqual(outcome.status, status, outcome.console)
        self.assertNotIn("Traceback", outcome.console)
        self.assertCountEqual([each.name for each in self.logs.iterdir()], LOGS)
        self.assertEqual(list(self.temporary.iterdir()), [])
        self.assertEqual([each.exists() for each in litter.temporary_folders(self.logs)], [False])
        with self.assertRaises(ProcessLookupError):
            os.killpg(self.terminal.process.pid, 0)
        return outcome.console

    def test_it_goes_all_the_way(self):
        console = self.finish(0)
        self.assertIn("Average read speed", console)
        self.assertIn(f"Its logs are in {self.logs}.", console)

    def test_ctrl_c(self):
        self.terminal.wait_for("Starting writing test")
        self.terminal.type(CTRL_C)
        self.finish(130)
