"""How long an address that does not answer holds the tool up."""

import concurrent.futures

from .harness import OWN_NETWORK, Limits, ToolTest, faults

LIMIT = 10  # seconds for each address


class TimeOuts(ToolTest):
    def check(self, machine, outcome, silent_addresses):
        self.assertEqual(outcome.status, 4, outcome.console)
        self.assert_says(machine, outcome.console, ["\t{storage} FAILED", "\t{rest} OK"])
        self.assertGreaterEqual(outcome.seconds, silent_addresses * LIMIT)
        self.assertLess(outcome.seconds, (silent_addresses + 1) * LIMIT)

    def test_each_silent_address_takes_ten_seconds_and_a_dead_one_none(self):
        stalling_proxy = faults({"server": "proxy", "request": "gateway", "do": "silence"})
        cases = [
            ("dead", {"storage": [{"state": "dead"}]}, "", 0),
            ("silent", {"storage": [{"state": "silent"}]}, "", 1),
            ("tunnels", {"storage": [{}, {}]} | stalling_proxy, "-x={proxy_url}", 2),
        ]
        with concurrent.futures.ThreadPoolExecutor(len(cases)) as side_by_side:
            runs = []
            for name, scenario, arguments, silent_addresses in cases:
                machine = self.machine(scenario)
                run = side_by_side.submit(machine.run, arguments)
                runs.append((name, machine, run, silent_addresses))
            for name, machine, run, silent_addresses in runs:
                with self.subTest(name):
                    self.check(machine, run.result(), silent_addresses)

    def test_the_address_of_a_proxy_that_has_answered_comes_first(self):
        if not OWN_NETWORK:
            self.skipTest("this machine allows no network namespace")
        proxy = {"name": "proxies.test", "addresses": ["silent", "up"]}
        machine = self.machine({"proxy": proxy})
        machine.shorten_times(Limits(patience=5, deadline=8, writing=60, reading=120))
        outcome = machine.run("-x={proxy_url} -c=none")
        self.assertEqual(outcome.status, 0, outcome.console)
        tunnels = machine.service.log(server="proxy")
        checks = [each["request"] for each in tunnels].index("gateway")
        self.assertLess(tunnels[-1]["start"] - tunnels[checks]["start"], LIMIT)
