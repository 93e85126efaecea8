"""What the tool still knows while it tests the storage, for most of its run."""

import base64
from pathlib import Path

from . import terminal as terminals
from .harness import PASSWORD, PATIENCE, ToolTest, alice, faults

SECRET = "Gr8-passw0rd-x7"
PROXY_SECRET = "p0rt-cullis-q9w"


def writable_memory(pid):
    maps = Path(f"/proc/{pid}/maps").read_text().splitlines()
    with open(f"/proc/{pid}/mem", "rb", buffering=0) as memory:
        for region, access, *_ in map(str.split, maps):
            if access.startswith("rw"):
                start, end = (int(edge, 16) for edge in region.split("-"))
                memory.seek(start)
                yield memory.read(end - start)


class Memory(ToolTest):
    def test_only_what_a_new_link_needs_is_remembered(self):
        holding = faults({"request": "append", "hold": True})
        proxy = {"proxy": {"user": "gate", "password": PROXY_SECRET}}
        machine = self.machine(alice(password=SECRET) | holding | proxy)
        machine.environment["CVT_CERT_EXPORT_DIR"] = str(machine.folder)
        terminal = terminals.start(machine, "-x={proxy_url}")
        terminals.answer_prompts(terminal, PASSWORD._replace(typed=SECRET))
        self.assertTrue(machine.service.wait_for("held", timeout=PATIENCE))

        key = (machine.folder / "cert1.crt").read_bytes().split(b"PRIVATE KEY-----")[1]
        login = f"alice@example.com:{SECRET}"
        secrets = {
            "password": SECRET.encode(),
            "wide password": SECRET.encode("utf-16-le"),
            "coded login": base64.b64encode(login.encode()),
            "key": key.splitlines()[5],
            "proxy's password": PROXY_SECRET.encode(),
            "proxy's wide password": PROXY_SECRET.encode("utf-16-le"),
            "proxy's coded login": base64.b64encode(f"gate:{PROXY_SECRET}".encode()),
        }
        memory = list(writable_memory(terminal.process.pid))
        copies = {name: sum(part.count(text) for part in memory) for name, text in secrets.items()}
        # One is in the options, for the next server, and one in the storage client.
        needed = {"proxy's password": 2}
        self.assertEqual({name: count for name, count in copies.items() if count}, needed)
