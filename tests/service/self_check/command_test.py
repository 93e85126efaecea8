import json
import os
import signal
import subprocess
import sys
import time
import unittest
import zipfile
from pathlib import Path

from tests.service import Service

COMMAND = [sys.executable, "-B", "-m", "tests.service"]
ON_ANY_PORT = [*COMMAND, "--json", '{"https_port": 0}']


class CommandTest(unittest.TestCase):
    def start(self, command, **options):
        process = self.enterContext(subprocess.Popen(command, stdout=subprocess.PIPE, **options))
        self.addCleanup(process.terminate)
        return process, json.loads(process.stdout.readline())

    def assert_disappears(self, folder):
        deadline = time.monotonic() + 30
        while os.path.exists(folder):
            self.assertLess(time.monotonic(), deadline)
            time.sleep(0.05)

    def test_it_takes_port_443_unless_told_otherwise(self):
        if subprocess.call([sys.executable, "-B", "-m", "tests.service.namespace"]):
            self.skipTest("port 443 cannot be had here")
        _, description = self.start([*COMMAND, "--json"])
        self.assertEqual(description["rest"]["port"], 443)

    def test_it_can_be_told_things_and_ends_on_sigterm(self):
        scenario = '{"https_port": 0, "proxy": {"program": "tinyproxy"}}'
        process, description = self.start([*COMMAND, "--json", scenario])
        tell = [*COMMAND, "--tell", description["control"], "counter", '{"name": "held"}']
        self.assertEqual(subprocess.check_output(tell), b"0\n")
        process.send_signal(signal.SIGTERM)
        self.assertEqual(process.wait(), 0)
        self.assertFalse(os.path.exists(description["folder"]))

    def test_it_ends_when_its_parent_goes(self):
        parent, description = self.start(["sh", "-c", '"$@" & wait', "sh", *ON_ANY_PORT])
        parent.kill()
        self.assert_disappears(description["folder"])

    def test_its_folder_goes_when_its_process_group_is_killed(self):
        process, description = self.start(ON_ANY_PORT, process_group=0)
        os.killpg(process.pid, signal.SIGKILL)
        self.assert_disappears(description["folder"])

    def test_names_that_would_select_nothing_are_refused(self):
        self.assertRaises(ValueError, Service, {"https_port": 0, "gateway": {"leese": 1}})
        with Service({"https_port": 0}) as service:
            for fault in [
                {"request": "apend"},
                {"server": "rest", "request": "hosts"},
                {"request": "gateway"},  # a tunnel, but the proxy is not named
            ]:
                self.assertRaises(ValueError, service.add_fault, fault)
            for counter in "rest.hosts", "rest.open", "gateway.connect", "proxy.bytes_read":
                self.assertRaises(ValueError, service.counter, counter)
            self.assertRaises(ValueError, service.log, request="apend")

    def test_the_copy_of_a_program_gets_the_test_authority(self):
        with Service({"https_port": 0}) as service:
            program = service.folder / "program"
            program.touch(0o755)
            with zipfile.ZipFile(f"{program}.dat", "w") as module:
                module.writestr("cert_bundle.pem", "its own")
                module.writestr("texts", "kept")
            authority = Path(service.describe()["authority"]).read_bytes()
            for bundle, expected in (True, authority), (False, b"its own"):
                copy = service.copy_program(program, bundle)
                self.assertTrue(os.access(copy, os.X_OK))
                with zipfile.ZipFile(f"{copy}.dat") as module:
                    self.assertEqual(module.read("cert_bundle.pem"), expected)
                    self.assertEqual(module.read("texts"), b"kept")
