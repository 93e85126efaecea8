"""The exporter against the real Prometheus, its push gateway and promtool, all on loopback.

./test unpacks them into the build folder.
"""

import json
import os
import re
import shutil
import socket
import subprocess
import tempfile
import time
import unittest
import urllib.parse
import urllib.request
from pathlib import Path

BUILD = Path(os.environ["TRELVIK_BUILD"])
PEERS = BUILD / "peers/usr/bin"
ODD_VALUES = {'a"b\nc\ufffdFF\\': "0.25", "no number": "NaN", "endless": "+Inf"}


def eventually(probe):
    """The first result of `probe` that is true."""
    deadline = time.monotonic() + 120
    while not (result := probe()):
        if time.monotonic() > deadline:
            raise TimeoutError("it never happened")
        time.sleep(0.05)
    return result


def ask(address, path):
    """The data of an answer of a peer's API; none while it is not ready."""
    without_proxy = urllib.request.build_opener(urllib.request.ProxyHandler({}))
    try:
        with without_proxy.open(f"http://{address}/api/v1/{path}", timeout=30) as answer:
            return json.load(answer)["data"]
    except OSError:
        return None


@unittest.skipUnless(PEERS.is_dir(), "./test fetches the peers")
class PeerTest(unittest.TestCase):
    maxDiff = None

    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.sample_log = self.folder / "sample.log"

    def reserve_address(self):
        """Bound but not listening: the host hands the port to nobody else, yet a peer gets it."""
        holder = self.enterContext(socket.socket())
        holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        holder.bind(("127.0.0.1", 0))
        return f"127.0.0.1:{holder.getsockname()[1]}"

    def start(self, *command, **streams):
        program = subprocess.Popen(command, cwd=self.folder, text=True, **streams)
        self.enterContext(program)
        self.addCleanup(program.kill)
        return program

    def start_sample(self, *words):
        """Returns its first line."""
        with self.sample_log.open("w") as log:
            self.sample = self.start(BUILD / "bin/metrics_sample", *words, stdin=subprocess.PIPE,
                                     stdout=subprocess.PIPE, stderr=log)
        return self.sample.stdout.readline().strip()

    def stop_sample(self):
        self.sample.stdin.close()
        self.assertEqual(self.sample.wait(60), 0, self.sample_log.read_text())


class Scrape(PeerTest):
    def test_prometheus_answers_queries_about_what_it_has_scraped(self):
        job = {"job_name": "sample", "scrape_interval": "1s",
               "static_configs": [{"targets": [self.start_sample("scrape")]}]}
        (self.folder / "prometheus.yml").write_text(json.dumps({"scrape_configs": [job]}))
        address = self.reserve_address()
        self.start(PEERS / "prometheus", "--config.file=prometheus.yml", "--storage.tsdb.path=data",
                   f"--web.listen-address={address}", "--log.level=warn")

        def query(text, label="job"):
            data = ask(address, "query?" + urllib.parse.urlencode({"query": text}))
            return data and {row["metric"][label]: row["value"][1] for row in data["result"]}

        eventually(lambda: query("up") == {"sample": "1"})
        self.assertEqual(eventually(lambda: query("requests_total")), {"sample": "42"})
        self.assertEqual(eventually(lambda: query("odd", "text")), ODD_VALUES)
        self.assertEqual(eventually(lambda: query("histogram_quantile(0.5, size_bucket)", "op")),
                         {"put": "3"})
        eventually(lambda: query("kiv_process_job_latency_seconds_count > 0"))
        eventually(lambda: query("kiv_malloc_alloc_count_total > 0", "loc"))
        self.assertEqual(ask(address, "metadata?metric=requests")["requests"][0]["type"], "counter")
        self.stop_sample()


class Push(PeerTest):
    def with_gateway(self, address, probe, *options):
        """Runs a gateway until `probe` gives a result."""
        gateway = self.start(PEERS / "prometheus-pushgateway", f"--web.listen-address={address}",
                             f"--web.local-assets={BUILD}/peers/usr/share/prometheus/pushgateway",
                             "--persistence.file=", "--log.level=warn", *options)
        result = eventually(probe)
        gateway.kill()
        gateway.wait()
        return result

    def pushed_group(self, address):
        (group,) = self.with_gateway(address, lambda: ask(address, "metrics"))
        return group

    def test_the_gateway_shows_the_values_also_after_it_was_away_or_refused(self):
        address = self.reserve_address()
        self.start_sample("push", address)
        first = self.pushed_group(address)
        self.assertTrue(first["last_push_successful"])
        self.assertEqual(first["labels"]["job"], "sample")
        self.assertRegex(first["labels"]["instance"], "^[0-9a-f]{32}$")
        self.assertEqual(first["requests_total"]["metrics"][0]["value"], "42")
        self.assertEqual({row["labels"]["text"]: row["value"] for row in first["odd"]["metrics"]},
                         ODD_VALUES)
        self.assertEqual(first["size"]["metrics"][0]["buckets"],
                         {"1": "1", "2": "1", "4": "3", "+Inf": "4"})

        def refusals():
            return self.sample_log.read_text().count(f"failed to connect to '{address}'")

        before = refusals()
        eventually(lambda: refusals() >= before + 3)
        self.with_gateway(address, lambda: "response 'HTTP/1.1 404" in self.sample_log.read_text(),
                          "--web.route-prefix=/elsewhere")
        second = self.pushed_group(address)
        self.assertEqual(second["labels"], first["labels"])
        passes = [int(group["passes_total"]["metrics"][0]["value"]) for group in (first, second)]
        self.assertLess(*passes)
        self.stop_sample()


class Log(PeerTest):
    def test_promtool_finds_every_sample_with_its_time(self):
        began = time.time()
        self.start_sample("log", self.folder / "metrics")
        (path,) = self.folder.glob("metrics.*.openmetrics")
        eventually(lambda: b"\npasses_total 4 " in path.read_bytes())
        self.stop_sample()

        blocks = self.folder / "data"  # where promtool looks for a folder of its own, too
        (blocks / "wal").mkdir(parents=True)
        tsdb = [shutil.which("promtool") or PEERS / "promtool", "tsdb"]
        subprocess.run([*tsdb, "create-blocks-from", "openmetrics", path, blocks], check=True)
        dump = subprocess.check_output([*tsdb, "dump", blocks], cwd=self.folder, text=True)
        read = re.findall(r'^\{__name__="(\w+)".* (\S+) (\d+)$', dump, re.MULTILINE)
        written = re.findall(r"^(\w+).* (\S+) (\d+)\.(\d{3})$", path.read_text(), re.MULTILINE)
        self.assertEqual(len(written), len(re.findall("^[^#]", path.read_text(), re.MULTILINE)))
        self.assertCountEqual([(name, str(float(value)), ms) for name, value, ms in read],
                              [(name, str(float(value)), s + ms) for name, value, s, ms in written])
        self.assertLess(began - 1, int(read[0][2]) / 1000)
        self.assertLess(int(read[0][2]) / 1000, time.time() + 1)
