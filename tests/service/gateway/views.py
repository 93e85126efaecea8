"""How each kind of client names and lists files. All of them see the same stores."""

from ..link import Breach
from . import codes
from .codes import Refusal

_WEB_NAMES = ("Web access client", "Front End Server")
_LONGEST_NAME = 511
_LONGEST_SUFFIX = 255


def within(limit, text):
    """The text, unless it has more bytes than the gateway has room for."""
    if len(text.encode(errors="surrogateescape")) > limit:
        raise Refusal(codes.INVALID_REQUEST)
    return text


def _is_valid(component):
    is_bad = any(each in "/\\:" or (each < " " and each not in "\t\n\r") for each in component)
    return not is_bad and component not in ("", ".", "..")


def _checked_path(components):
    for component in components:
        if not _is_valid(component):
            raise Breach(f"{component!r} is no valid component of a name, in {components}")
    return "/".join(components)


def _flat_listing(store, file_first):
    """All files under the names "directory::file", or the older "file::directory"."""
    step = -1 if file_first else 1
    return {"::".join(path.split("/")[::step]): file for path, file in store.files().items()}


def _directory_of(prefix):
    if not prefix.endswith("::"):
        raise Breach(f"the prefix {prefix!r} does not end with '::'")
    return prefix.removesuffix("::")


class View:
    """A client's sight of the storage: `locate` gives store and path, `listing` entries by name.

    Version 2 has whole paths: `resolve` and `children` do the same for those.
    """

    has_proxy_handles = True  # whose owners keep to no lock level and check no range
    read_only = False

    def locate(self, name, suffix):
        return self._locate(within(_LONGEST_NAME, name), within(_LONGEST_SUFFIX, suffix))

    def _locate(self, name, suffix):
        raise NotImplementedError

    def resolve(self, path):
        """The path is empty for an account's root. Above the accounts there is no store."""
        components = path.removesuffix("/").split("/")
        if not path.startswith("/") or not all(map(_is_valid, components[1:])):
            raise Refusal(codes.WRONG_PATH)
        store, components = self._resolve(components[1:])
        return store, "/".join(components)

    def _resolve(self, components):
        return self.account.store, components

    def children(self, directory):
        store, path = self.resolve(directory)
        store.stat(path)
        return store.children(path)


class CertificateView(View):
    """Directories on the first level and files on the second."""

    has_proxy_handles = False

    def __init__(self, account, read_only, settings):
        self.account = account
        self.read_only = read_only
        self._is_flat = settings["flat_listing"]
        is_legacy = "#" not in account.common_name
        self._file_first = is_legacy and not settings["capabilities"]["dirlistex"]

    def _locate(self, name, suffix):
        return self.account.store, _checked_path([suffix, name])

    def _resolve(self, components):
        if components[:1] != [self.account.common_name]:
            raise Refusal(codes.NOT_PERMITTED)
        if len(components) > 3:
            raise Refusal(codes.WRONG_PATH)
        return self.account.store, components[1:]

    def listing(self, prefix):
        store = self.account.store
        if prefix:
            directory = _directory_of(prefix)
            # Clients hand a directory's name on unchecked, and one that cannot exist is empty.
            return store.children(directory) if directory in store.children("") else {}
        if self._is_flat or self._file_first:
            return _flat_listing(store, self._file_first)
        return store.children("")

    def usage(self, prefix):
        if prefix:
            raise Breach(f"a certificate's account asks for the usage below {prefix!r}")
        return self.account.store.usage()


class TokenView(View):
    """Whole paths of any depth."""

    def __init__(self, account, claims):
        self.account = account
        roles = {scope.get("role") for scope in claims.get("scope", [])}
        self.read_only = account.read_only or roles == {"readonly"}

    def _locate(self, name, suffix):
        if suffix or not name.startswith("/"):
            raise Breach(f"a token's file is named {name!r} with the suffix {suffix!r}")
        return self.account.store, _checked_path(name[1:].split("/"))

    def listing(self, prefix):
        return self.account.store.children(self._directory(prefix))

    def usage(self, prefix):
        return self.account.store.usage(self._directory(prefix))

    @staticmethod
    def _directory(prefix):
        components = [each for each in prefix.split("/") if each]
        if {".", ".."} & set(components):
            raise Refusal(codes.WRONG_PATH)
        return "/".join(components)


class WebView(View):
    """All accounts, each under its common name: "account::directory::file"."""

    def __init__(self, accounts, settings):
        self.account = next(iter(accounts.values()))  # whose limits are reported
        self._accounts = accounts
        self._has_dirlistex = settings["capabilities"]["dirlistex"]

    def _locate(self, name, suffix):
        owner, *components = name.split("::")
        if suffix or not components:
            raise Breach(f"a web client's file is named {name!r} with the suffix {suffix!r}")
        account = self._accounts.having("common_name", owner)
        if not account:
            raise Refusal(codes.NOT_FOUND)
        if self._file_first(owner):
            components.reverse()
        return account.store, _checked_path(components)

    def listing(self, prefix):
        if prefix:
            account = self._accounts.having("common_name", _directory_of(prefix))
            return self._files_of(account) if account else {}
        return {
            f"{account.common_name}::{name}": file
            for account in self._accounts.values()
            for name, file in self._files_of(account).items()
        }

    def _resolve(self, components):
        if not components:
            return None, []
        account = self._accounts.having("common_name", components[0])
        if not account:
            raise Refusal(codes.NOT_FOUND)
        return account.store, components[1:]

    def children(self, directory):
        if directory != "/":
            return super().children(directory)
        return {each.common_name: each.store.stat("") for each in self._accounts.values()}

    def usage(self, _prefix):
        return sum(account.store.usage() for account in self._accounts.values())

    def _file_first(self, owner):
        return owner.isdigit() and not self._has_dirlistex

    def _files_of(self, account):
        return _flat_listing(account.store, self._file_first(account.common_name))


def of_certificate(accounts, subject, settings):
    name = subject.get("commonName", "").removesuffix("::")
    if name in _WEB_NAMES:
        return WebView(accounts, settings)
    account = accounts.having("common_name", name)
    if not account or account.disabled:
        raise Refusal(codes.NOT_PERMITTED)
    has_quota = "pseudonym" in subject or "unstructuredAddress" in subject
    return CertificateView(account, not has_quota, settings)


def of_token(accounts, token):
    account, claims = accounts.of_token(token)
    if not account or account.disabled:
        raise Refusal(codes.NOT_PERMITTED)
    return TokenView(account, claims)
