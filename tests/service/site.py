"""What all servers of one service share."""

import contextlib
import ctypes

from . import name_server, namespace
from .accounts import Accounts
from .faults import Faults
from .gateway import session
from .gateway.v2.sessions import Sessions
from .journal import Journal
from .switchboard import Switchboard
from .tls import Tls
from .tokens import Tokens
from .web import proxy, routes

_SERVERS = {
    "rest": routes.serve,
    "data_centre": routes.serve,
    "registration": routes.serve,
    "plain": routes.serve,
    "gateway": session.serve,
    "proxy": proxy.serve,
}


def described(host, port):
    host_port = f"[{host}]:{port}" if ":" in host else f"{host}:{port}"
    return {"host": host, "port": port, "host_port": host_port}


def _keep_freed_memory():
    """Else malloc maps each large buffer anew, and the page faults set the pace of a transfer."""
    trim_threshold, top_pad, mmap_threshold = -1, -2, -3
    for parameter, size in (trim_threshold, 1 << 30), (top_pad, 16 << 20), (mmap_threshold, 32 << 20):
        ctypes.CDLL(None).mallopt(parameter, size)


class Site:
    """Sets the service up in `folder`. What must be undone goes on the exit stack `cleanup`."""

    def __init__(self, settings, folder, cleanup):
        _keep_freed_memory()
        self.settings = settings
        self.folder = folder
        self.journal = Journal(folder / "requests.log")
        self.faults = Faults(settings["faults"], settings["seed"])
        self.cookies = {}  # the valid ones, each with its login
        self._enter_namespace_if_needed()
        self.sessions = cleanup.enter_context(contextlib.closing(Sessions(self)))
        self.switchboard = cleanup.enter_context(contextlib.closing(Switchboard(self, _SERVERS)))
        ports = dict.fromkeys(("rest", "data_centre"), settings["https_port"])
        self.endpoints = {
            server: self.switchboard.add(server, ports.get(server, 0))
            for server in ("rest", "data_centre", "registration", "plain")
        }
        proxies = self._add_proxy(settings["proxy"]["addresses"])
        self.endpoints["proxy"] = next(each for each in proxies if each.state == "up")
        self.storage = self._add_storage_hosts()
        self._publish_names(cleanup, proxies)
        self._start_name_servers(cleanup)
        addresses = [endpoint.address for endpoint in self.switchboard.endpoints]
        names = [name_server.KNOWN_NAME, *(host["host"] for host in self.storage)]
        self.tls = Tls(folder, settings, addresses + names)
        self.tls.prepare()
        self.tokens = Tokens(self.tls)
        self.accounts = Accounts(self)

    def url(self, server):
        endpoint = self.endpoints[server]
        scheme = "https" if server in self.settings["certificates"] else "http"
        port = "" if endpoint.port == 443 else f":{endpoint.port}"
        return f"{scheme}://{endpoint.address}{port}"

    def hosts(self):
        """The host list of every account."""
        storage = dict.fromkeys((host["host"], host["port"]) for host in self.storage)
        registration = self.endpoints["registration"]
        return [
            *({"host": host, "name": "storage", "port": port} for host, port in storage),
            {"host": registration.address, "name": "registration", "port": registration.port},
            *self.settings["extra_hosts"],
        ]

    def _enter_namespace_if_needed(self):
        hosts = [*self.settings["storage"], self.settings["proxy"]]
        names = {host["name"] for host in hosts} - {None, "localhost"}
        names |= {self.settings["name_servers"]} - {"absent"}
        port = self.settings["https_port"]
        if (names or not namespace.may_bind(port)) and not namespace.enter():
            raise namespace.Unavailable("names" if names else f"port {port} is denied")

    def _add_storage_hosts(self):
        hosts = []
        for wanted in self.settings["storage"]:
            name = wanted["name"]
            port = next((host["port"] for host in hosts if host["host"] == name), wanted["port"])
            address = wanted["address"] or ("127.0.0.1" if name == "localhost" else None)
            endpoint = self.switchboard.add("gateway", port, address, wanted["state"])
            host = described(name or endpoint.address, endpoint.port)
            hosts.append(host | {"address": endpoint.address})
        return hosts

    def _add_proxy(self, states):
        """An endpoint for each address; all have one port."""
        endpoints = []
        for state in states:
            port = endpoints[0].port if endpoints else 0
            endpoints.append(self.switchboard.add("proxy", port, state=state))
        return endpoints

    def _start_name_servers(self, cleanup):
        kind = self.settings["name_servers"]
        if kind == "absent":
            return
        known = self.endpoints["rest"].address if kind == "ipv4" else None
        for address in namespace.NAME_SERVERS:
            cleanup.callback(name_server.start(address, known))

    def _publish_names(self, cleanup, proxies):
        names = [(each.address, self.settings["proxy"]["name"]) for each in proxies]
        for host, wanted in zip(self.storage, self.settings["storage"]):
            if not wanted["hidden"]:
                names.append((host["address"], wanted["name"]))
        names = [(address, name) for address, name in names if name not in (None, "localhost")]
        if lines := [f"{address} {name}" for address, name in names]:
            namespace.add_names(lines)
            cleanup.callback(namespace.remove_names, lines)
