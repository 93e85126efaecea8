"""On a full disk the program says which files it cannot write."""

import subprocess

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
