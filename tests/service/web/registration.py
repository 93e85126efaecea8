"""The registration server: XML-RPC, read and written by Python's own library."""

import base64

from ..authority import OpensslError, der_of
from ..link import Breach
from ..tls import subject_of
from .http import Response

_UNKNOWN_USER = 83
PARAMETER_COUNTS = {"GetDatacenterAddress": 1, "CreateAccountCertificates": 2}
_CERTIFICATES = 2


def _xmlrpc():
    import xmlrpc.client  # slow to load, and most tests never come here

    return xmlrpc.client


class Call:
    """One call, read and checked for its form."""

    def __init__(self, request):
        self.issued = []  # the paths of the certificates, for the log
        request.require_content_type("text/xml")
        try:
            self._parameters, self.method = _xmlrpc().loads(request.body, use_builtin_types=True)
        except Exception as error:  # the library has no one type for a malformed call
            raise Breach(f"no XML-RPC call: {error!r}") from error
        types = [type(parameter) for parameter in self._parameters]
        if self.method not in PARAMETER_COUNTS or types != [bytes] * PARAMETER_COUNTS[self.method]:
            raise Breach(f"there is no method {self.method} with the parameters {types}")

    def handle(self, site, effects):
        text = _xmlrpc().dumps(self._outcome(site, effects), methodresponse=True)
        return Response(200, text, "text/xml")

    def _outcome(self, site, effects):
        fault = _xmlrpc().Fault
        changes = effects.get("answer", {})
        if "code" in effects:
            return fault(effects["code"], changes.get("faultString", "as the scenario wants it"))
        account = site.accounts.having("cipher", base64.b64encode(self._parameters[0]).decode())
        if not account:
            return fault(_UNKNOWN_USER, "unknown token")
        if "result" in changes:
            return (changes["result"],)
        if self.method == "GetDatacenterAddress":
            return (site.endpoints["data_centre"].address,)
        count = effects.get("certificates", _CERTIFICATES)
        kinds = effects.get("certificate", "good")
        kinds = kinds if isinstance(kinds, list) else [kinds] * count
        return ([self._certify(site, account, kind) for kind in kinds],)

    def _certify(self, site, account, kind):
        if kind == "garbage":
            return b"no certificate"
        try:
            path = site.tls.client_certificate(self._parameters[1], subject_of(account), kind)
        except OpensslError as error:
            raise Breach(f"a bad certificate request: {error}") from error
        self.issued.append(str(path))
        return der_of(path)
