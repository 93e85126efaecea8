import base64
import hashlib
import json
import ssl
import struct
import subprocess
import unittest
import xmlrpc.client
from xml.etree import ElementTree

from tests.service import Service

from . import gateway_client as wire

ALICE = ("-u", "alice@example.com:secret")
AGENT = ("-A", "Self check/30119 (en;)")
XML = ("-H", "Content-Type: text/xml")
HOSTS = "/api/1/users/self/hosts"
RPC = "/api/1/rpc"
REDIRECT = {
    "Account": "alice@example.com",
    "BrandId": "1",
    "Client": "KWD11 Agent",
    "EmailAddress": "alice@example.com",
    "Password": "5ebe2294ecd0e0f08eab7690d2a6ee69",
    "Subaccount": "0",
    "Version": "2",
}
REDIRECT_SIGNATURE = "cd970879550dcfb6451aa206e77f55de"
CANNOT_CONNECT, PARTIAL_ANSWER, EMPTY_ANSWER, CUT_OFF = 7, 18, 52, 56  # of curl


class WebTest(unittest.TestCase):
    def start(self, **scenario):
        scenario |= {"https_port": 0, "account_key": "signkey09"}
        self.service = self.enterContext(Service(scenario))
        self.description = self.service.describe()

    def curl(self, server, path, *options):
        """The HTTP status, or curl's exit status. The answer is left in `head` and `body`."""
        command = ["curl", "-si", "--noproxy", "", "-x", "", "--suppress-connect-headers"]
        command += ["--cacert", self.description["authority"], "-H", "Origin: https://web.example"]
        command += [*options, self.description[server]["url"] + path]
        result = subprocess.run(command, capture_output=True, text=True, check=False)
        self.head, _, self.body = result.stdout.partition("\n\n")
        if result.returncode == CUT_OFF:  # As a newer one also calls the two before it.
            return PARTIAL_ANSWER if self.head else EMPTY_ANSWER
        return result.returncode or int(self.head.split()[1])

    def cookie(self):
        lines = [line for line in self.head.splitlines() if line.startswith("Set-Cookie: ")]
        return "-H", "Cookie: " + "".join(line.split(" ", 1)[1] + ";" for line in lines)

    def post_json(self, path, document, *options):
        return self.curl("data_centre", path, "--json", json.dumps(document), *options)

    def account_request(self, action, data, signature=None):
        signed = "#".join(["signkey09", action, *data.values()])
        body = '<?xml version="1.0" encoding="UTF-8"?>\n<!DOCTYPE RequestRPC>\n'
        body += f'<RequestRPC version="2.0">\n<Action>{action}</Action>\n'
        body += f"<Sign>{signature or hashlib.md5(signed.encode()).hexdigest()}</Sign>\n<Data>"
        body += "".join(
            f"<{tag}>{text.replace('&', '&amp;')}</{tag}>\n" for tag, text in data.items()
        )
        body += "</Data>\n</RequestRPC>\n"
        self.curl("rest", RPC, *AGENT, *XML, "--data-binary", body)
        return ElementTree.fromstring(self.body)

    def register(self, cipher, key_path):
        command = ["openssl", "req", "-new", "-subj", "/", "-newkey", "rsa:2048", "-noenc"]
        command += ["-keyout", key_path, "-outform", "DER"]
        request = subprocess.run(command, capture_output=True, check=True).stdout
        context = ssl.create_default_context(cafile=self.description["authority"])
        url = self.description["registration"]["url"]
        with xmlrpc.client.ServerProxy(url, context=context, use_builtin_types=True) as server:
            return server.CreateAccountCertificates(base64.b64decode(cipher), request)

    def test_login_with_a_second_factor(self):
        self.start()
        self.assertEqual(self.curl("rest", "/api/1/accounts/?login=bob%40example.com"), 200)
        self.assertEqual(
            json.loads(self.body)["server_url"], self.description["data_centre"]["url"]
        )
        self.assertEqual(
            self.curl("data_centre", "/api/1/login/", "-u", "bob@example.com:two words"), 401
        )
        self.assertEqual(json.loads(self.body)["error"]["code"], 1037)
        self.post_json("/api/1/login", {"username": "bob@example.com", "password": "two words"})
        first = self.cookie()
        self.assertEqual(self.curl("data_centre", HOSTS, "-XPOST", *first), 401)
        self.post_json("/api/2/totp/verify", {"code": "000000"}, *first)
        self.assertEqual(json.loads(self.body), {"valid": False})
        second = self.cookie()
        self.assertEqual(self.post_json("/api/2/totp/verify", {"code": "492817"}, *first), 401)
        self.post_json("/api/2/totp/verify", {"code": "492817"}, *second)
        self.assertEqual(self.curl("data_centre", HOSTS, "-XPOST", *self.cookie()), 200)
        self.assertEqual(
            [host["name"] for host in json.loads(self.body)], ["storage", "registration"]
        )

    def test_passwords_and_tokens(self):
        self.start(accounts={"carol": {"disabled": True}})
        form = ("-d", "grant_type=urn:ietf:params:oauth:grant-type:jwt-bearer")
        assertion = "assertion=" + self.description["accounts"]["alice"]["registration_token"]
        self.assertEqual(self.curl("data_centre", "/api/2/idp/token", *form, "-d", assertion), 401)
        self.curl("data_centre", "/api/2/idp/token", *form, "--data-urlencode", assertion)
        token = json.loads(self.body)["access_token"]
        self.assertIn(token, self.service.secrets())
        for status, options in [
            (200, ALICE),
            (200, ("--oauth2-bearer", token)),
            (401, ("--oauth2-bearer", token[:-6] + "AAAAAA")),
            (401, ("--oauth2-bearer", token + "=")),
            (401, ("-u", "alice@example.com:wrong")),
            (401, ()),
            (423, ("-u", "carol@example.com:secret")),
            (423, ("--oauth2-bearer", self.description["accounts"]["carol"]["token"])),
        ]:
            self.assertEqual(self.curl("data_centre", HOSTS, "-XPOST", *options), status, options)

    def test_an_issued_certificate_stores_reads_and_deletes_a_file(self):
        self.start()
        answer = self.account_request("GetRedirect", REDIRECT, REDIRECT_SIGNATURE)
        self.assertEqual(
            int(answer.findtext("Data/Port")), self.description["registration"]["port"]
        )
        pem = self.service.folder / "issued.pem"
        first, second = self.register(answer.findtext("Data/Cipher"), pem)
        self.assertNotEqual(first, second)
        pem.write_text(ssl.DER_cert_to_PEM_cert(first) + pem.read_text())

        client = wire.Client(self.description, pem)
        self.addCleanup(client.close)
        subject = {
            "commonName": "1#alice",
            "pseudonym": "@2048,2",
            "emailAddress": "alice@example.com",
        }
        self.assertEqual(self.service.connections(server="gateway")[0]["subject"], subject)
        locked = client.open("file")
        client.append(locked, b"a backup")
        client.ask_to_read("file", (2, 6))
        self.assertEqual(client.take_samples(), b"backup")
        client.call(wire.UNLOCK, locked)
        client.call(wire.UNLINK, wire.file_name("file") + struct.pack("<Q", 0))
        self.assertEqual(client.names("1::"), [])

    def test_refusals_of_account_and_registration_server(self):
        self.start(accounts={"odd": {"login": "a&b"}})
        for status, action, changes, signature in [
            ("OK", "CheckAccount", {"Account": "a&b", "EmailAddress": "a&b"}, None),
            ("BadRequest", "GetRedirect", {}, "0" * 32),
            ("BadCredentials", "GetRedirect", {"Password": "0" * 32}, None),
            ("AccountAbsent", "GetRedirect", {"Account": "x", "EmailAddress": "x"}, None),
            ("SubaccountAbsent", "GetMachineToken", {"Subaccount": "9"}, None),
        ]:
            answer = self.account_request(action, REDIRECT | changes, signature)
            self.assertEqual(answer.findtext("Status"), status)
        with self.assertRaises(xmlrpc.client.Fault) as caught:
            self.register("AAAA", self.service.folder / "unused.key")
        self.assertEqual(caught.exception.faultCode, 83)

    def test_breaches(self):
        self.start()
        for words, request in [
            ("without a Host", ("rest", "/", "-H", "Host:")),
            ("no GET /api/1/login on", ("data_centre", "/api/1/login", *ALICE)),
            ("no POST /api/1/rpc on", ("data_centre", RPC, "-XPOST")),
            ("User-Agent 'curl", ("rest", RPC, *XML, "-d", "x")),
            ("lacks its envelope", ("rest", RPC, *AGENT, *XML, "-d", "<RequestRPC/>")),
            ("two cookie headers", ("data_centre", HOSTS, *("-H", "Cookie: a=b") * 2)),
            ("no XML-RPC call", ("registration", "/", *XML, "-d", "x")),
        ]:
            self.assertEqual(self.curl(*request), EMPTY_ANSWER, words)
            self.assertIn(words, "".join(self.service.take_breaches()))

    def test_a_changed_account(self):
        self.start()
        self.service.change_account(password="changed", subaccounts=[{"id": 5}])
        self.assertIn("changed", self.service.secrets())
        data = REDIRECT | {"Password": hashlib.md5(b"changed").hexdigest()}
        answer = self.account_request("GetSubaccountsList", data)
        self.assertEqual(answer.findtext("Data/Subaccounts/Subaccount/id"), "5")
        self.assertRaises(ValueError, self.service.change_account, files={"1/a": 1})

    def test_faults(self):
        self.start()
        for fault, status, visible in [
            ({"status": 503}, 503, ""),
            ({"answer": {"port": "high", "name": None}}, 200, '"port": "high"}'),
            ({"lower_case_headers": True, "pieces": 50}, 200, "content-length"),
            ({"do": "garble"}, 200, "neither JSON nor XML"),
            ({"do": "drop"}, EMPTY_ANSWER, ""),
            ({"after_bytes": 100}, PARTIAL_ANSWER, ""),
            ({"do": "stop_after"}, 200, ""),
            ({}, CANNOT_CONNECT, ""),
        ]:
            self.service.set_faults([fault])
            self.assertEqual(self.curl("data_centre", HOSTS, "-XPOST", *ALICE), status, fault)
            self.assertIn(visible, self.head + self.body)

    def test_both_proxies_ask_for_credentials(self):
        for program in None, "tinyproxy":
            self.start(proxy={"program": program, "user": "u", "password": "p"})
            proxy = self.description["proxy"]
            self.assertEqual(self.curl("rest", "/", "-x", proxy["url"]), 200)
            self.curl("rest", "/", "-x", proxy["host_port"])
            self.assertEqual(self.service.counter("rest.connections"), 1)

    def test_the_proxy_stalls_only_what_it_is_told_to(self):
        self.start(faults=[{"server": "proxy", "request": "registration", "do": "silence"}])
        proxy = ("-x", self.description["proxy"]["url"])
        self.assertEqual(self.curl("rest", "/", *proxy), 200)
        self.assertEqual(self.curl("registration", "/", "-m", "0.5", *proxy), 28)

    def test_the_proxy_and_the_service_stop_apart(self):
        self.start(faults=[{"server": "proxy", "nth": 2, "do": "stop"}])
        proxy = ("-x", self.description["proxy"]["url"])
        self.assertEqual(self.curl("rest", "/", *proxy), 200)
        self.assertEqual(self.curl("rest", "/", *proxy), EMPTY_ANSWER)
        self.assertEqual(self.curl("rest", "/", *proxy), CANNOT_CONNECT)
        self.assertEqual(self.curl("rest", "/"), 200)
