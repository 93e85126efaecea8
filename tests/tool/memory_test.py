"""What the tool still knows while it tests the storage, for most of its run."""

import base64
from pathlib import Path

from . import terminal as terminals
from .harness import PASSWORD, PATIENCE, ToolTest, alice, faults

SECRET = "Gr8-passw0rd-x7"


def writable_memory(pid):
    maps = Path(f"/proc/{pid}/maps").read_text().splitlines()
    with open(f"/proc/{pid}/mem", "rb", buffering=0) as memory:
        for region, access, *_ in map(str.split, maps):
            if access.startswith("rw"):
                start, end = (int(edge, 16) for edge in region.split("-"))
                memory.seek(start)
                yield memory.read(end - start)


class Memory(ToolTest):
    def test_the_password_and_the_written_key_are_forgotten(self):
        holding = faults({"request": "append", "hold": True})
        machine = self.machine(alice(password=SECRET) | holding)
        machine.environment["CVT_CERT_EXPORT_DIR"] = str(machine.folder)
        terminal = terminals.start(machine)
        terminals.answer_prompts(terminal, PASSWORD._replace(typed=SECRET))
        self.assertTrue(machine.service.wait_for("held", timeout=PATIENCE))

        key = (machine.folder / "cert1.crt").read_bytes().split(b"PRIVATE KEY-----")[1]
        login = f"alice@example.com:{SECRET}"
        secrets = {
            "password": SECRET.encode(),
            "wide password": SECRET.encode("utf-16-le"),
            "coded login": base64.b64encode(login.encode()),
            "key": key.splitlines()[5],
        }
        memory = list(writable_memory(terminal.process.pid))
        known = [name for name, text in secrets.items() if any(text in part for part in memory)]
        self.assertEqual(known, [])
