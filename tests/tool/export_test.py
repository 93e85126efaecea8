"""CVT_CERT_EXPORT_DIR: issued certificates are saved, with their key, for the user alone."""

import stat
import subprocess

from .harness import ToolTest

ANNOUNCEMENT = [
    "!!!! Enviroment variable CVT_CERT_EXPORT_DIR is set. !!!!",
    "!!!! Certificate files will be saved to saved. !!!!",
]


def openssl(*arguments):
    return subprocess.run(["openssl", *arguments], capture_output=True, check=True).stdout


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

    def test_a_failure_is_said_and_the_run_goes_on(self):
        outcome = self.pc.run()
        warning = "The certificate files could not be saved to saved."
        self.assert_says(self.pc, outcome.console, [*ANNOUNCEMENT, warning, "Exiting."])
        self.assertEqual(outcome.status, 0)
        self.assertFalse(self.saved.exists())
