"""CVT_CERT_EXPORT_DIR: issued certificates are saved, with their key, for the user alone."""

import os
import stat
import subprocess
import tempfile
import unittest
from pathlib import Path

from .harness import ToolTest

ANNOUNCEMENT = [
    "!!!! Enviroment variable CVT_CERT_EXPORT_DIR is set. !!!!",
    "!!!! Certificate files will be saved to saved. !!!!",
]


def openssl(*arguments):
    return subprocess.run(["openssl", *arguments], capture_output=True, check=True).stdout


def slip_files_in(folder):
    """Makes the files before the program does, until "enough" is there or the test has gone.
    Returns whether one of them was filled."""
    mine = {}
    test = os.getppid()
    while not (folder / "enough").exists() and os.getppid() == test:
        for name in ["cert1.crt", "cert2.crt"] * 100:
            try:
                file = os.open(folder / name, os.O_RDWR | os.O_CREAT, 0o666)
            except OSError:  # the program's own
                continue
            if mine.setdefault(os.fstat(file).st_ino, file) != file:
                os.close(file)
    return any(os.pread(file, 1, 0) for file in mine.values())


def start_as_nobody(task, *arguments):
    """The process ends with the task's result as its status."""
    process = os.fork()
    if process:
        return process
    try:
        os.setgroups([])
        os.setgid(65534)
        os.setuid(65534)
        os._exit(task(*arguments))
    finally:
        os._exit(2)


class Export(ToolTest):
    def setUp(self):
        self.pc = self.machine()
        self.pc.environment["CVT_CERT_EXPORT_DIR"] = "saved"
        self.saved = self.pc.folder / "saved"

    def test_both_files_are_private_and_usable(self):
        self.saved.mkdir()
        first, second = self.saved / "cert1.crt", self.saved / "cert2.crt"
        first.write_text("older and longer\n" * 1000)
        first.chmod(0o666)

        self.assert_says(self.pc, self.pc.run().console, [*ANNOUNCEMENT, "Exiting."])

        self.assertNotIn("older", first.read_text())
        self.assertNotEqual(openssl("x509", "-in", first), openssl("x509", "-in", second))
        self.assertEqual(openssl("pkey", "-in", first), openssl("pkey", "-in", second))
        for path in (first, second):
            self.assertEqual(stat.S_IMODE(path.stat().st_mode), 0o600)
            self.assertEqual(self.pc.run(f"-c={path}").status, 0)

    def test_a_link_in_its_place_does_not_lead_the_key_elsewhere(self):
        self.saved.mkdir()
        elsewhere = self.pc.folder / "public"
        elsewhere.touch()
        (self.saved / "cert1.crt").symlink_to(elsewhere)
        self.assertEqual(self.pc.run().status, 0)
        self.assertEqual(elsewhere.read_text(), "")

    @unittest.skipIf(os.geteuid(), "only root can lay another user's link")
    def test_a_users_folder_may_lie_behind_a_link_of_his(self):
        disk = self.pc.folder / "disk"
        disk.mkdir()
        home = self.pc.folder / "home"
        home.mkdir()
        (home / "saved").symlink_to(disk)
        for path in (disk, home, home / "saved"):
            os.chown(path, 65534, 65534, follow_symlinks=False)
        self.pc.environment["CVT_CERT_EXPORT_DIR"] = "home/saved"
        self.assertEqual(self.pc.run().status, 0)
        self.assertEqual(sorted(os.listdir(disk)), ["cert1.crt", "cert2.crt"])

    @unittest.skipIf(os.geteuid(), "only root can start another user's process")
    def test_another_user_of_the_folder_gets_no_key(self):
        folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        folder.chmod(0o777)
        self.pc.environment["CVT_CERT_EXPORT_DIR"] = str(folder)
        others = [start_as_nobody(slip_files_in, folder) for _ in range(2)]
        try:
            for _ in range(3):
                self.assertEqual(self.pc.run().status, 0)
        finally:
            (folder / "enough").touch()
            results = [os.waitstatus_to_exitcode(os.waitpid(other, 0)[1]) for other in others]
        self.assertEqual(results, [0, 0])

    def test_a_failure_is_said_and_the_run_goes_on(self):
        outcome = self.pc.run()
        warning = "The certificate files could not be saved to saved."
        self.assert_says(self.pc, outcome.console, [*ANNOUNCEMENT, warning, "Exiting."])
        self.assertEqual(outcome.status, 0)
        self.assertFalse(self.saved.exists())
