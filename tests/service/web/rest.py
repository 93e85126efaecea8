"""The REST API: finding the data centre, logging in there, and the list of hosts."""

import collections
import json
import os
import re
import urllib.parse

from ..link import Breach
from .http import Response, with_changes

_GRANT_TYPE = "urn:ietf:params:oauth:grant-type:jwt-bearer"
_UNAUTHORIZED = 1001
_SECOND_FACTOR_NEEDED = 1037

Login = collections.namedtuple("Login", "account is_complete")


class _Refusal(Exception):
    def __init__(self, status, code, message):
        super().__init__(message)
        self.response = Response(status, {"error": {"code": code, "message": message}})


def handle(function, request, site, effects):
    if not request.headers.get("origin", "").startswith("https://"):
        raise Breach(f"{request.path} is asked for without an https origin")
    try:
        response = function(site, request)
    except _Refusal as refusal:
        response = refusal.response
    changes = effects.get("answer", {})
    if isinstance(response.body, list):
        response.body = [with_changes(each, changes) for each in response.body]
    else:
        response.body = with_changes(response.body, changes)
    return response


def _accounts(site, request):
    if "login" not in request.query:
        raise Breach("the data centre is asked for without a login")
    if not site.accounts.having("login", request.query["login"]):
        raise _Refusal(404, 404, "no such account")
    return Response(body={"server_url": site.url("data_centre")})


def _token(site, request):
    request.require_content_type("application/x-www-form-urlencoded")
    form = urllib.parse.parse_qs(request.body.decode(errors="replace"), keep_blank_values=True)
    if form.keys() != {"grant_type", "assertion"} or form["grant_type"] != [_GRANT_TYPE]:
        raise Breach(f"the token request has the form {form}")
    account = site.accounts.having("registration_token", form["assertion"][0])
    if not account:
        raise _Refusal(401, "invalid_grant", "the registration token is not valid")
    _require_enabled(account)
    return Response(body={"token_type": "bearer", "access_token": account.token})


def _login_check(site, request):
    account = _by_basic_credentials(site, request)
    return Response(body={"id": account.id}, headers=_new_cookie(site, Login(account, True)))


def _login(site, request):
    account = _by_password(site, *_json_texts(request, "username", "password"))
    login = Login(account, is_complete=not account.code)
    return Response(body={"id": account.id}, headers=_new_cookie(site, login))


def _verify(site, request):
    (code,) = _json_texts(request, "code")
    account = site.cookies.pop(_valid_cookie(site, request)).account
    login = Login(account, is_complete=code == account.code)
    return Response(body={"valid": login.is_complete}, headers=_new_cookie(site, login))


def _hosts(site, request):
    if request.body:
        raise Breach("the host list is asked for with a body")
    scheme, _, token = request.headers.get("authorization", "").partition(" ")
    if scheme == "Bearer":
        if not (account := site.accounts.of_token(token)[0]):
            raise _Refusal(401, _UNAUTHORIZED, "the token is not valid")
    elif "cookie" in request.headers:
        account, is_complete = site.cookies[_valid_cookie(site, request)]
        if not is_complete:
            raise _Refusal(401, _SECOND_FACTOR_NEEDED, "the one-time code is missing")
    else:
        account = _by_basic_credentials(site, request)
    _require_enabled(account)
    return Response(body=site.hosts())


def _require_enabled(account):
    if account.disabled:
        raise _Refusal(423, 423, "the account is disabled")


def _by_password(site, login, password):
    account = site.accounts.having("login", login)
    if not account or password != account.password:
        raise _Refusal(401, _UNAUTHORIZED, "wrong login or password")
    _require_enabled(account)
    return account


def _by_basic_credentials(site, request):
    account = _by_password(site, *request.basic_credentials())
    if account.code:
        raise _Refusal(401, _SECOND_FACTOR_NEEDED, "a one-time code is needed")
    return account


def _new_cookie(site, login):
    value = site.journal.secret(os.urandom(16).hex())
    site.cookies[value] = login
    # The second cookie is a load balancer's: a client must not lose the first over it.
    return [("Set-Cookie", f"session={value}; Path=/; Secure; HttpOnly"), ("Set-Cookie", "route=a")]


def _valid_cookie(site, request):
    values = re.findall(r"(?:^|;)\s*session=([^;]*)", request.headers.get("cookie", ""))
    if len(values) != 1 or values[0] not in site.cookies:
        raise _Refusal(401, _UNAUTHORIZED, "not the newest cookie of a login")
    return values[0]


def _json_texts(request, *names):
    request.require_content_type("application/json")
    try:
        document = json.loads(request.body.decode())
        texts = [document[name] for name in names]
    except (ValueError, KeyError, TypeError) as error:
        raise Breach(f"{request.path} needs a JSON object with {names}: {error!r}") from error
    if not all(isinstance(text, str) for text in texts):
        raise Breach(f"{request.path} needs {names} as strings")
    return texts


ROUTES = {
    ("rest", "GET", "/api/1/accounts/"): ("accounts", _accounts),
    ("data_centre", "POST", "/api/2/idp/token"): ("token", _token),
    ("data_centre", "GET", "/api/1/login/"): ("login_check", _login_check),
    ("data_centre", "POST", "/api/1/login"): ("login", _login),
    ("data_centre", "POST", "/api/2/totp/verify"): ("verify", _verify),
    ("data_centre", "POST", "/api/1/users/self/hosts"): ("hosts", _hosts),
}
