"""The service's accounts."""

import base64
import os

from . import scenario
from .gateway.store import Store

_FIRST_ID = 1001
_FIXED = {"login", "common_name", "directories", "files"}  # tokens and the store are made of these


class Account:
    """Has an attribute for each key of `scenario.ACCOUNT`, and what the service adds to them."""

    def __init__(self, site, name, number, settings):
        self._journal = site.journal
        self._adopt(settings)
        self.name = name
        self.id = number
        self.login = settings["login"] or f"{name}@example.com"
        self.common_name = settings["common_name"] or f"{settings['brand']}#{name}"
        self.cipher = base64.b64encode(os.urandom(25)).decode()
        self.token = site.tokens.issue(self.login)
        self.store = Store(site.folder / "storage" / str(number), self, site.settings)
        self._note_secrets()

    def change(self, changes):
        scenario.merged(scenario.ACCOUNT, changes)
        if fixed := _FIXED & changes.keys():
            raise ValueError(f"{sorted(fixed)} cannot be changed while the service runs")
        self._adopt(changes)
        self._note_secrets()

    def description(self):
        return self._secrets() | {
            "id": self.id,
            "login": self.login,
            "common_name": self.common_name,
            "folder": str(self.store.folder),
        }

    def _adopt(self, settings):
        vars(self).update(settings)
        self.subaccounts = [scenario.merged(scenario.SUBACCOUNT, each) for each in self.subaccounts]

    def _note_secrets(self):
        self._journal.secrets += filter(None, self._secrets().values())

    def _secrets(self):
        names = ("password", "code", "registration_token", "token", "cipher")
        return {name: getattr(self, name) for name in names}


class Accounts(dict):
    """The accounts by the names that the scenario gives them."""

    def __init__(self, site):
        super().__init__()
        self._tokens = site.tokens
        for number, (name, settings) in enumerate(site.settings["accounts"].items(), _FIRST_ID):
            self[name] = Account(site, name, number, settings)

    def having(self, attribute, value):
        """The account whose attribute has this value, or None."""
        if value is None:
            return None
        return next((each for each in self.values() if getattr(each, attribute) == value), None)

    def of_token(self, token):
        """The account that a valid token names, or None; and the token's claims."""
        claims = self._tokens.claims(token) or {}
        subject = claims.get("sub")
        return self.having("login", subject) or self.having("common_name", subject), claims
