"""The program says which files it cannot write, as on a full disk, and only of those."""

import subprocess
import tempfile
from pathlib import Path

from .harness import PROGRAM, ToolTest

FILL = ["unshare", "--user", "--map-root-user", "--mount", "sh", "-c",
        'mount -t tmpfs -o size=4k none /mnt && cd /mnt && echo > full && exec "$0" "$@"']  # fmt: skip


def run(*command):
    return subprocess.run([*FILL, *command], capture_output=True, text=True, check=False)


class FullDisk(ToolTest):
    def test_a_log_that_stays_empty_is_none(self):
        if run("true").returncode != 0:
            self.skipTest("this machine allows no mount namespace")
        outcome = run(PROGRAM)
        self.assertIn("No log is kept: cvt_event.log cannot be written", outcome.stderr)

    def test_a_log_behind_a_link_or_that_only_grows_is_kept(self):
        for prepare in "ln -s real.log cvt_event.log", "touch cvt_event.log && chattr +a *.log":
            with self.subTest(prepare), tempfile.TemporaryDirectory() as folder:
                if subprocess.run(prepare, shell=True, cwd=folder, stderr=subprocess.DEVNULL).returncode:
                    self.skipTest("only root can, and not on every file system")
                outcome = subprocess.run([PROGRAM], cwd=folder, capture_output=True, text=True)
                log = Path(folder, "cvt_event.log").read_text()
                subprocess.run("chattr -a *.log", shell=True, cwd=folder, stderr=subprocess.DEVNULL)
                self.assertNotIn("No log is kept", outcome.stderr)
                self.assertTrue(log)
