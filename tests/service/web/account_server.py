"""The account server: signed XML requests, one action each."""

import hashlib
import html
import re
from xml.etree import ElementTree

from ..link import Breach
from .http import Response, with_changes

PATH = "/api/1/rpc"

_HEADER = (
    '<?xml version="1.0" encoding="UTF-8"?>\n<!DOCTYPE RequestRPC>\n<RequestRPC version="2.0">\n'
)
_FOOTER = "</RequestRPC>\n"
_CLIENT = "KWD11 Agent"
_USER_AGENT = re.compile(r".+/30119 \(.*;\)")


class _Refusal(Exception):
    def __init__(self, status, description, **data):
        super().__init__(description)
        self.status = status
        self.data = data


def _md5(text):
    return hashlib.md5(text.encode()).hexdigest()


def _elements(parent):
    """The children as a dictionary of texts and dictionaries, in their order on the wire."""
    tags = [child.tag.lower() for child in parent]
    if tags != sorted(set(tags)):
        raise Breach(f"the elements of {parent.tag} are out of order: {tags}")
    return {child.tag: _elements(child) if len(child) else child.text or "" for child in parent}


def _values(elements):
    for value in elements.values():
        yield from _values(value) if isinstance(value, dict) else [value]


def _xml(tag, value):
    if isinstance(value, list):
        return "".join(_xml(tag, each) for each in value)
    if isinstance(value, dict):
        return f"<{tag}>{''.join(_xml(*child) for child in value.items())}</{tag}>\n"
    return f"<{tag}>{html.escape(str(value), quote=False)}</{tag}>\n"


def _response(http_status, status, description, data):
    elements = {"Status": status, "Description": description, "Data": data}
    text = _HEADER + "".join(_xml(*element) for element in elements.items()) + _FOOTER
    return Response(http_status, text, "text/xml")


class Call:
    """One request, read and checked for its form."""

    def __init__(self, request):
        request.require_content_type("text/xml")
        if not _USER_AGENT.fullmatch(agent := request.headers.get("user-agent", "")):
            raise Breach(f"the account request has the User-Agent {agent!r}")
        if not (
            request.body.startswith(_HEADER.encode()) and request.body.endswith(_FOOTER.encode())
        ):
            raise Breach("the account request lacks its envelope")
        try:
            root = ElementTree.fromstring(request.body)
        except ElementTree.ParseError as error:
            raise Breach(f"the account request is no XML: {error}") from error
        if [child.tag for child in root] != ["Action", "Sign", "Data"]:
            raise Breach("the account request does not consist of Action, Sign and Data")
        self.action, self._signature, self.data = root[0].text, root[1].text, _elements(root[2])

    def handle(self, site, effects):
        changes = effects.get("answer", {})
        try:
            if "code" in effects:
                raise _Refusal(effects["code"], "as the scenario wants it")
            data = self._carry_out(site) or {}
            return _response(200, "OK", "done", with_changes(data, changes))
        except _Refusal as refusal:
            data = with_changes(refusal.data, changes)
            http_status = 400 if refusal.status == "BadRequest" else 200
            return _response(http_status, refusal.status, str(refusal), data)

    def _carry_out(self, site):
        signed = [site.settings["account_key"], self.action or "", *_values(self.data)]
        if self._signature != _md5("#".join(signed)):
            raise _Refusal("BadRequest", "wrong signature", Reason="bad_signature")
        if self.action not in ACTIONS:
            raise _Refusal("BadRequest", "unknown action", Reason="unknown_action")
        try:
            return ACTIONS[self.action](site, self._authenticate(site), self.data)
        except (KeyError, ValueError, TypeError) as error:
            raise Breach(f"{self.action} lacks an element, or has a bad one: {error}") from error

    def _authenticate(self, site):
        data = self.data
        if "JWT" in data:
            account = site.accounts.of_token(data["JWT"])[0]
        elif "Account" in data:
            account = self._by_password(site)
        else:
            account = None
        if not account or data.get("AccountId", str(account.id)) != str(account.id):
            raise _Refusal("BadCredentials", "wrong credentials")
        if data["BrandId"] != "1":
            raise Breach(f"the brand of the request is {data['BrandId']!r}")
        if account.disabled:
            raise _Refusal("BrandAccountDisabled", "the account is disabled")
        return account

    def _by_password(self, site):
        if self.data["Client"] != _CLIENT or self.data["EmailAddress"] != self.data["Account"]:
            raise Breach(f"the common data of the request is wrong: {self.data}")
        account = site.accounts.having("login", self.data["Account"])
        if not account:
            raise _Refusal("AccountAbsent", "no such account")
        digest = site.journal.secret(_md5(account.password))
        return account if self.data["Password"] == digest else None


def _subaccount(account, number):
    found = next((each for each in account.subaccounts if each["id"] == int(number)), None)
    if not found:
        raise _Refusal("SubaccountAbsent", f"no subaccount {number}")
    if found["blocked"]:
        raise _Refusal("SubaccountDisabled", f"subaccount {number} is blocked")
    return found


def _get_redirect(site, account, data):
    if data["Version"] != "2":
        raise Breach(f"GetRedirect of version {data['Version']!r}")
    if int(data["Subaccount"]):
        _subaccount(account, data["Subaccount"])
    registration = site.endpoints["registration"]
    return {
        "Host": registration.address,
        "Port": registration.port,
        "Cipher": account.cipher,
        "AccountId": account.id,
        "BrandId": account.brand,
        "BackupsAllowed": int(account.backups_allowed),
    }


def _list_subaccounts(_site, account, data):
    listed = [
        {
            "id": each["id"],
            "Name": each["name"],
            "Description": each["description"],
            "CurrentStorageSize": each["size_mib"],
            "Expire": each["expire"],
            "LastModifiedTime": each["modified"],
            "Blocked": int(each["blocked"]),
        }
        for each in account.subaccounts
        if data.get("MachineId", each["machine_id"]) == each["machine_id"]
    ]
    return {"Subaccounts": {"Subaccount": listed}}


def _update_subaccounts(_site, account, data):
    update = data["Subaccounts"]["Subaccount"]
    outcome = {"id": update["id"], "Status": "OK", "Description": "updated"}
    try:
        _subaccount(account, update["id"]).update(
            name=update["Name"], description=update["Description"]
        )
    except _Refusal as refusal:
        outcome |= {"Status": refusal.status, "Description": str(refusal)}
    return {"Subaccounts": {"Subaccount": outcome}}


def _update_storage_size(_site, account, data):
    _subaccount(account, data["Subaccount"])["size_mib"] = int(data["CurrentStorageSize"])


def _get_machine_token(_site, account, data):
    _subaccount(account, data["Subaccount"])
    return {"Token": account.token}


def _note_moving(_site, account, data):
    _subaccount(account, data["Subaccount"])


def _quota_exceeding(_site, account, data):
    if "QuotaKind" not in data:
        raise Breach("QuotaExceeding names no kind of quota")
    return {"Instances": {"Instance": [{"id": each} for each in account.exceeded_instances]}}


ACTIONS = {
    "GetRedirect": _get_redirect,
    "CheckAccount": lambda *_: None,
    "GetSubaccountsList": _list_subaccounts,
    "UpdateSubaccounts": _update_subaccounts,
    "UpdateStorageSize": _update_storage_size,
    "GetMachineToken": _get_machine_token,
    "StartMovingToCloud": _note_moving,
    "FinishMovingToCloud": _note_moving,
    "QuotaExceeding": _quota_exceeding,
}
