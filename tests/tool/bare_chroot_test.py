"""Without /proc, as in a bare chroot, the program still finds what lies beside it."""

import os
import subprocess

from .harness import PROGRAM, ToolTest

HIDE_PROC = ["unshare", "--user", "--map-root-user", "--mount", "sh", "-c",
             'mount -t tmpfs none /proc && exec "$0" "$@"']  # fmt: skip


# A chroot has its libraries where the system looks for them. To find them beside the program, the
# system's loader needs /proc.
LIBRARIES = {"LD_LIBRARY_PATH": str(PROGRAM.parents[1] / "lib")}


def run(*command):
    return subprocess.run([*HIDE_PROC, *command], capture_output=True, text=True, check=False,
                          env=os.environ | LIBRARIES)  # fmt: skip


class BareChroot(ToolTest):
    def test_the_texts_are_found(self):
        if run("true").returncode != 0:
            self.skipTest("this machine allows no mount namespace")
        link = self.machine().folder / "link"
        link.symlink_to(PROGRAM)
        for program in (PROGRAM, link):
            outcome = run(program, "-q")
            self.assertEqual(outcome.returncode, 1, outcome)
            self.assertIn("The command line holds an unknown option", outcome.stdout)
