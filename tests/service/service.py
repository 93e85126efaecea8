"""The stand-in service as its users see it."""

import base64
import contextlib
import os
import tempfile
from pathlib import Path

from . import names, scenario as scenarios, scratch
from .authority import der_of, openssl
from .gateway import store as stores
from .site import Site, described
from .tls import subject_of

_CHANGEABLE = ("gateway", "certificates", "account_key", "extra_hosts")


def command(method):
    """Marks a method that can also be called through the control socket."""
    method.is_command = True
    return method


def _known_counter(name):
    return names.require("counter", name, names.COUNTERS)


def _selected(records, wanted):
    if "server" in wanted:
        names.require("server", wanted["server"], names.REQUESTS)
    copies = [record.copy() for record in records.copy()]
    return [each for each in copies if all(each.get(key) == wanted[key] for key in wanted)]


class Service:
    """The whole service, running in threads of this process from construction to `close`.

    As a context manager it raises AssertionError at the end if a client broke a protocol.
    """

    def __init__(self, scenario=None):
        settings = scenarios.complete(scenario or {})
        with contextlib.ExitStack() as cleanup:
            self.folder = cleanup.enter_context(scratch.folder())
            self._site = Site(settings, self.folder, cleanup)
            self._proxy = self._start_proxy(cleanup)
            self._site.switchboard.listen()
            self._cleanup = cleanup.pop_all()

    def close(self):
        self._cleanup.close()

    def __enter__(self):
        return self

    def __exit__(self, _type, error, _traceback):
        self.close()
        if breaches := self.take_breaches():
            text = "\n".join(["breaches of protocol:", *breaches])
            if error is None:
                raise AssertionError(text)
            error.add_note(text)  # most likely its cause

    # How to reach it

    @command
    def describe(self):
        """Addresses, paths and the accounts' secrets."""
        site = self._site
        web_servers = {
            server: described(endpoint.address, endpoint.port) | {"url": site.url(server)}
            for server, endpoint in site.endpoints.items()
        }
        return web_servers | {
            "proxy": self._proxy,
            "gateway": site.storage[0] if site.storage else None,
            "storage": site.storage,
            "hosts": site.hosts(),
            "authority": str(site.tls.authority.certificate),
            "gateway_digest": site.tls.digest("gateway"),
            "token_secret": site.tokens.secret,
            "accounts": {name: account.description() for name, account in site.accounts.items()},
            "folder": str(self.folder),
            "log": str(self.folder / "requests.log"),
        }

    def copy_program(self, program, bundle=True):
        """A copy of the program whose resource module trusts the service, if `bundle` says so."""
        from .program import copy_with_bundle  # its imports would slow every start down

        authority = self._site.tls.authority.certificate if bundle else None
        return copy_with_bundle(program, tempfile.mkdtemp(dir=self.folder), authority)

    def environment(self, system_trust=True):
        """This process's environment, with a system trust store that knows the service, or not."""
        tls = self._site.tls
        authority = tls.authority if system_trust else tls.stranger()
        return os.environ | {"SSL_CERT_FILE": str(authority.certificate)}

    @command
    def client_certificate(self, account="alice", kind="good", key="ec", common_name=None):
        """A new client certificate: the paths "pem" (with key), "certificate", "key", "*_der"."""
        tls = self._site.tls
        key_path, request = tls.key("client", key)
        subject = subject_of(self._site.accounts[account], common_name)
        certificate = tls.client_certificate(request, subject, kind)
        contents = {
            "pem": certificate.read_bytes() + key_path.read_bytes(),
            "certificate_der": der_of(certificate),
            "key_der": openssl("pkey", "-in", key_path, "-outform", "DER"),
        }
        paths = {"certificate": str(certificate), "key": str(key_path)}
        for name, content in contents.items():
            paths[name] = f"{certificate}.{name}"
            Path(paths[name]).write_bytes(content)
        return paths

    @command
    def stranger_authority(self):
        """The path of an authority that has certified nothing but the "stranger" certificates."""
        return str(self._site.tls.stranger().certificate)

    @command
    def token_key(self):
        """The path of an RSA key with which tokens for the gateway can be signed."""
        return str(self._site.tokens.rsa_key())

    # Changing it while it runs

    @command
    def set_faults(self, faults):
        self._site.faults.replace(faults)

    @command
    def add_fault(self, fault):
        self._site.faults.add(fault)

    @command
    def release(self):
        """Lets held requests and withheld acknowledgements go, and holds no more."""
        self._site.faults.release()

    @command
    def configure(self, **changes):
        """Changes "gateway", "certificates", "account_key" or "extra_hosts" of the scenario."""
        settings = self._site.settings
        settings |= scenarios.merged({key: settings[key] for key in _CHANGEABLE}, changes)
        self._site.tls.prepare()

    @command
    def change_account(self, account="alice", **changes):
        """Changes what the scenario said of an account, its "quota" for example."""
        self._site.accounts[account].change(changes)

    @command
    def revoke(self, certificate):
        """From now on the gateway refuses new connections with the certificate at this path."""
        self._site.tls.authority.revoke(certificate)

    @command
    def expire_locks(self):
        for account in self._site.accounts.values():
            account.store.expire_locks()

    @command
    def leave_lock(self, path, seconds, account="alice"):
        """A lock for writing on the file, such as "1/a", as a killed client leaves it behind."""
        store = self._site.accounts[account].store
        store.open(path, stores.WRITE, create=False, replace_locks=False, lease=seconds)

    @command
    def forget_sessions(self):
        """Ends every session of version 2 and closes its links."""
        self._site.sessions.close()

    @command
    def drop_connections(self):
        self._site.switchboard.drop_connections()

    @command
    def strand_connections(self):
        """From now on all packets of the open connections are lost. New connections work."""
        self._site.switchboard.strand_connections()

    @command
    def stop(self):
        """Drops all connections and refuses new ones until `resume`."""
        self._site.switchboard.stop_listening()
        self.drop_connections()

    @command
    def resume(self):
        self._site.switchboard.listen()

    # What it saw

    @command
    def log(self, **wanted):
        """The records of the requests, oldest first, that have the wanted values."""
        records = _selected(self._site.journal.requests, wanted)
        if "request" in wanted and not records:  # the account server logs unknown actions too
            names.require("request", wanted["request"], set().union(*names.REQUESTS.values()))
        return records

    @command
    def connections(self, **wanted):
        return _selected(self._site.journal.connections, wanted)

    @command
    def counters(self):
        return self._site.journal.counters()

    @command
    def counter(self, name):
        return self._site.journal.counters()[_known_counter(name)]

    @command
    def wait_for(self, counter, at_least=1, timeout=30):
        """Whether the counter reached the value within `timeout` seconds."""
        return self._site.journal.wait_for(_known_counter(counter), at_least, timeout)

    @command
    def files(self, account="alice"):
        """Size and lock levels of each stored file, by its path below the account's folder."""
        return self._site.accounts[account].store.survey()

    @command
    def secrets(self):
        """Every password, code, cookie and token so far, the Basic credentials in Base64 too."""
        pairs = [(each.login, each.password) for each in self._site.accounts.values()]
        proxy = self._site.settings["proxy"]
        found = set(self._site.journal.secrets)
        if proxy["user"]:
            pairs.append((proxy["user"], proxy["password"]))
            found.add(proxy["password"])
        found.update(base64.b64encode(":".join(pair).encode()).decode() for pair in pairs)
        return sorted(found - {""})

    @command
    def take_breaches(self):
        """The breaches of protocol since the last call. Those taken fail no test."""
        breaches = self._site.journal.breaches
        return [breaches.pop(0) for _ in range(len(breaches))]

    def _start_proxy(self, cleanup):
        settings = self._site.settings["proxy"]
        own = self._site.endpoints["proxy"]
        host, port = settings["name"] or own.address, own.port
        if settings["program"]:
            from .web import real_proxy

            host, port = self._site.switchboard.new_address(), real_proxy.PORT
            cleanup.enter_context(real_proxy.running(self.folder, host, settings))
        login = f"{settings['user']}:{settings['password']}@" if settings["user"] else ""
        return settings | described(host, port) | {"url": f"http://{login}{host}:{port}"}
