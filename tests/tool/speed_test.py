"""The speed test at its real size, held against what the gateway has counted."""

import re

from .harness import GIB, MIB, Limits, ToolTest, alice, faults

UNITS = {"kB": 1 << 10, "MB": MIB, "GB": GIB}


def reported_speed(console, kind):
    number, unit = re.search(rf"Average {kind} speed: (\S+) (\w+)/s", console).groups()
    return float(number) * UNITS[unit]


class SpeedTest(ToolTest):
    def test_with_two_gib_free_one_is_written_and_read(self):
        # At full speed, reading is over so soon that one hiccup of a busy machine is a tenth of it.
        slowed = faults({"request": "read", "rate": 200 * MIB})
        machine = self.machine(alice(quota=2 * GIB) | slowed)
        # Nor does a busy machine move a GiB each way in the usual two minutes.
        machine.shorten_times(Limits(patience=60, deadline=600, writing=300, reading=600))
        outcome = machine.run()
        self.assertEqual(outcome.status, 0, outcome.console)
        lines = [
            "Get a new certificate from the server",
            "Connection to RPC server 'https://{rest}/api/1/rpc' with 'alice@example.com'",
            "GetRedirect for alice@example.com ...",
            "Connecting to registration server: {registration}:{registration_port}",
            "Getting certificates ...",
            "Attempt to use the certificate to connect to the cloud",
            "Server {storage}:{storage_port}",
            "Cloud storage space info:",
            "Total: 2 GB",
            "Free: 2 GB",
            "Available: 2 GB",
            "Starting speed test. Please wait 600 seconds.",
            "Create temporary file on cloud storage...",
            "Create temporary file on cloud storage...OK",
            "Fill memory buffer (128 MB) with random data...",
            "Fill memory buffer (128 MB) with random data...OK",
            "Starting writing test...",
            *["." * 128 + ":"] * 8,
            "Starting reading test...",
            "." * 256,
            "File size: 1 GB",
            "Average write speed: …B/s",
            "Average read speed: …B/s",
            "Attempt to delete the file TESTDATA.DAT from the cloud storage",
            "Exiting.",
        ]
        self.assert_says_only(machine, outcome.console[outcome.console.index(lines[0]) :], lines)
        self.assertEqual(machine.service.files(), {})

        for kind, request, counter in (("write", "append", "stored"), ("read", "read", "read")):
            with self.subTest(kind):
                self.assertEqual(machine.service.counter(f"gateway.bytes_{counter}"), GIB)
                records = machine.service.log(request=request)
                seconds = max(each["end"] for each in records) - records[0]["start"]
                ratio = reported_speed(outcome.console, kind) / (GIB / seconds)
                self.assertAlmostEqual(ratio, 1, delta=0.1)

    def test_a_file_that_reads_short_is_a_failure_and_is_deleted(self):
        unsynced = {"gateway": {"sync": False}}
        machine = self.machine(alice() | unsynced | faults({"request": "read", "keep": 0}))
        outcome = machine.run()
        self.assertEqual(outcome.status, 2, outcome.console)
        lines = ["Starting reading test...", "Attempt to delete the file …", "Error …"]
        self.assert_says(machine, outcome.console, lines)
        self.assert_never_says(machine, outcome.console, ["Average read …"])
        self.assertEqual(machine.service.files(), {})
