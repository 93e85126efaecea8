"""What the list of processes shows to every user of the machine."""

import subprocess
from pathlib import Path

from .harness import ToolTest


class ProcessList(ToolTest):
    def test_it_shows_no_secret(self):
        pc = self.machine()
        arguments = ["-u=alice", "-t:", "-x=http://gate:S@proxy", "/t:S", "-p=S", "-h=https://me:S@host"]
        shown = ["-u=alice", "-t:", "-x=" + "*" * 19, "/t:*", "-p=*", "-h=" + "*" * 17]
        process = self.enterContext(
            subprocess.Popen([pc.program, *arguments, "-t=", "S", "-x=", "S", "-t="], stdin=subprocess.PIPE,
                             stdout=subprocess.PIPE, cwd=pc.folder, env=pc.environment))  # fmt: skip
        self.addCleanup(process.kill)
        while b"Enter password" not in process.stdout.readline():
            pass
        command_line = Path(f"/proc/{process.pid}/cmdline").read_text().split("\0")
        self.assertEqual(command_line[1:-1], [*shown, "-t=", "*", "-x=", "*", "-t="])
