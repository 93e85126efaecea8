"""What the tool still knows while it tests the storage, for most of its run."""

import base64
import hashlib
import ssl
from pathlib import Path

from . import terminal as terminals
from .harness import PASSWORD, PATIENCE, TOKEN, ToolTest, alice, faults

# The account's password and the proxy's. What remains of freed memory begins and ends anywhere, so
# a long secret may be left in part where a short one is gone.
SHORT = ("Gr8-passw0rd-x7", "p0rt-cullis-q9w")
LONG = (
    "Lq7Xk2vB9tR4mZ8sW1yH6nJ3cF5gD0pKuEaTiOxQwVbNzYrMf!",
    "gT6uY1iO4pA9sD3fG7hJ2kL5zX8cV0bNqMwEeRrTtYyUuIiOo#",
)
PIECE = 10
PAGE = 4096


def writable_memory(pid):
    """Without empty pages."""
    maps = Path(f"/proc/{pid}/maps").read_text().splitlines()
    with open(f"/proc/{pid}/mem", "rb", buffering=0) as memory:
        for region, access, *_ in map(str.split, maps):
            start, end = (int(edge, 16) for edge in region.split("-"))
            if access.startswith("rw"):
                memory.seek(start)
                pages = [memory.read(PAGE) for _ in range(start, end, PAGE)]
                yield b"".join(page for page in pages if page != bytes(PAGE))


def count_copies(secret, memory):
    """Of that piece of the secret which is there most often."""
    pieces = [secret[at : at + PIECE] for at in range(0, len(secret) - PIECE + 1, PIECE)]
    return max(sum(region.count(piece) for region in memory) for piece in pieces)


def basic(user, password):
    return base64.b64encode(f"{user}:{password}".encode()).decode()


class Memory(ToolTest):
    def test_only_what_a_new_link_needs_is_remembered(self):
        for login, passwords in ((PASSWORD, SHORT), (PASSWORD, LONG), (TOKEN, SHORT)):
            with self.subTest(login=login.arguments, length=len(passwords[0])):
                self.check(login, *passwords)

    def check(self, login, password, proxy_password):
        holding = faults({"request": "append", "hold": True})
        proxy = {"proxy": {"user": "gate", "password": proxy_password}}
        machine = self.machine(alice(password=password) | holding | proxy)
        machine.environment["CVT_CERT_EXPORT_DIR"] = str(machine.folder)
        terminal = terminals.start(machine, "-x={proxy_url}", login)
        terminals.answer_prompts(terminal, login._replace(typed=login.typed and password))
        self.assertTrue(machine.service.wait_for("held", timeout=PATIENCE))

        account = machine.service.describe()["accounts"]["alice"]
        secrets = {
            "password": password,
            "hashed password": hashlib.md5(password.encode()).hexdigest(),
            "coded login": basic(account["login"], password),
            "registration token": account["registration_token"],
            "token's signature": account["token"].split(".")[-1],
            "registration cipher": account["cipher"],
            "proxy's password": proxy_password,
            "proxy's coded login": basic("gate", proxy_password),
        }
        forms = {name: text.encode() for name, text in secrets.items()}
        forms |= {f"wide {name}": text.encode("utf-16-le") for name, text in secrets.items()}
        if ssl.OPENSSL_VERSION_INFO < (3, 5):  # That one leaves pieces of the key in what it frees.
            pem = (machine.folder / "cert1.crt").read_bytes().split(b"PRIVATE KEY-----")[1]
            # The text's and the encoded key's last numbers are private.
            forms |= {"key's text": pem.splitlines()[-4], "key": base64.b64decode(pem[:-5])[-60:]}

        memory = list(writable_memory(terminal.process.pid))
        copies = {name: count_copies(form, memory) for name, form in forms.items()}
        # One is in the options, for the next server, and one in the storage client.
        needed = {"proxy's password": 2}
        self.assertEqual({name: count for name, count in copies.items() if count}, needed)
