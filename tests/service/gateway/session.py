"""One connection to the gateway: the order of its requests, and the envelopes around them."""

from ..link import Breach, Hangup
from . import codes, handshake, messages, operations, streams, views
from .codes import Refusal
from .v2.carrier import Carrier

_FIXED_INVOKE_IDS = {"handshake": 0, "install_jwt": 1}
_NONSENSE = b"\xa5" * 64


class Call:
    """One request, as the function that carries it out sees it."""

    def __init__(self, session, message, fields, exchange):
        self.connection = session.connection
        self.link = session.connection.link
        self.view = session.view
        self.client_id = session.client_id
        self.capabilities = session.capabilities
        self.settings = session.connection.site.settings["gateway"]
        self.message = message
        self.fields = fields
        self.exchange = exchange
        self.effects = exchange.effects
        self.record = exchange.record

    def locate(self, prefix=""):
        """The store and the path of the file that the request names."""
        store, path = self.view.locate(self.fields[f"{prefix}name"], self.fields[f"{prefix}suffix"])
        self.record[f"{prefix}path"] = path
        return store, path

    def require_writable(self):
        if self.view.read_only:
            raise Refusal(codes.READ_ONLY)

    def count(self, name, amount):
        self.connection.site.journal.count_for(self.record, name, amount)

    def answer(self, values=None, code=0):
        """Sends the answer as the faults have changed it, and returns the values that it holds."""
        values = {"invoke_id": self.fields.get("invoke_id"), "code": code, **(values or {})}
        values |= self.effects.get("answer", {})
        layout = "code:u32" if self.message.is_stream else "code:u32 invoke_id:u64"
        data = messages.encode(layout if code else f"{layout} {self.message.answer}", values)
        self.record["code"] = code
        self.record["answer"] = {key: value for key, value in values.items() if key != "entries"}
        if "raw" in self.effects or self.effects.get("do") == "garble":
            self.link.write(bytes.fromhex(self.effects.get("raw", _NONSENSE.hex())))
            self.link.linger()  # nobody can tell what the client will make of it
            raise Hangup()
        self.link.write(data)
        return values


class Session:
    def __init__(self, connection):
        self.connection = connection
        self.view = None
        self.capabilities = None
        self.client_id = None
        self._expected = "handshake"  # the only request that may come next, if there is one
        self._invoke_ids = set()
        self._reading = None  # the file of a read that had another request right behind it
        self._has_failed = False
        self._v2_session = None

    def serve(self):
        while True:
            message, fields = self._read_request()
            with self.connection.request(message.name, fields) as exchange:
                call = Call(self, message, fields, exchange)
                self._check_order(call)
                self._carry_out(call)
            if self.view and self.capabilities["proto_v2"]:
                Carrier(self.connection, self._v2_session, self.view, self.capabilities).serve()
                return

    def _read_request(self):
        link = self.connection.link
        function_id = messages.read_integer(link, "u64")
        message = messages.BY_ID.get(function_id)
        if not message:
            raise Breach(f"unknown function id {function_id:#018x}")
        envelope = "" if message.is_stream else "invoke_id:u64"
        return message, messages.read_fields(link, f"{envelope} {message.request}")

    def _check_order(self, call):
        name = call.message.name
        if name != self._expected and (self._expected or name in _FIXED_INVOKE_IDS):
            raise Breach(f"{name} in place of {self._expected or 'an ordinary request'}")
        if self._has_failed and name != "read":  # reads may have been on their way
            raise Breach(f"{name} on a connection that has seen an error")
        if call.message.capability and not self.capabilities[call.message.capability]:
            raise Breach(f"{name} needs the capability {call.message.capability}")
        if not call.message.is_stream:
            self._check_invoke_id(name, call.fields["invoke_id"])
        if name != "handshake":
            self._check_one_at_a_time(call)

    def _check_invoke_id(self, name, invoke_id):
        if name in _FIXED_INVOKE_IDS:
            is_right = invoke_id == _FIXED_INVOKE_IDS[name]
        else:
            is_right = invoke_id != 0 and invoke_id not in self._invoke_ids
            self._invoke_ids.add(invoke_id)
        if not is_right:
            raise Breach(f"{name} has the wrong or used invoke id {invoke_id}")

    def _check_one_at_a_time(self, call):
        """Only reads of one file may follow each other without waiting for the answers."""
        name = call.message.name
        file = (call.fields["name"], call.fields["suffix"]) if name == "read" else None
        if self._reading and file != self._reading:
            raise Breach(f"{name} was sent before the read of another file was answered")
        is_followed = call.link.has_input()
        if is_followed and not file:
            raise Breach(f"more was sent before {name} was answered")
        if self._reading:
            call.record["pipelined"] = True
        self._reading = file if is_followed else None

    def _carry_out(self, call):
        try:
            if "code" in call.effects:
                raise Refusal(codes.from_scenario(call.effects["code"]))
            with codes.refusing_bad_paths():
                self._dispatch(call)
        except Refusal as refusal:
            call.answer(code=refusal.code)
        self._has_failed |= bool(call.record["code"] or call.record.get("ack"))
        if self._has_failed and self._expected:
            self.connection.link.linger()
            raise Hangup()

    def _dispatch(self, call):
        name = call.message.name
        if name == "handshake":
            call.answer(self._handshake(call))
        elif name == "install_jwt":
            self._admit(views.of_token(self.connection.site.accounts, call.fields["token"]))
            call.answer()
        elif call.message.is_stream:
            streams.BY_NAME[name](call)
        else:
            call.answer(operations.BY_NAME[name](call))

    def _handshake(self, call):
        self.capabilities = dict(call.settings["capabilities"])
        subject = self.connection.record.get("subject")
        offer = handshake.read_offer(call.fields)
        self.client_id = offer.client_id
        if offer.sends_token:
            self._expected = "install_jwt"
        elif subject:
            accounts = self.connection.site.accounts
            self._admit(views.of_certificate(accounts, subject, call.settings))
        else:
            raise Refusal(codes.NOT_PERMITTED)
        if self.capabilities["proto_v2"] == "asked":
            self.capabilities["proto_v2"] = offer.asks_for_v2
        ids = {}
        if self.capabilities["proto_v2"]:
            sessions = self.connection.site.sessions
            self._v2_session = sessions.find_or_begin(offer.client_id, offer.session_id)
            ids = {"instance_id": sessions.instance_id, "session_id": self._v2_session.id}
        call.record |= {"session": ids.get("session_id")}
        return handshake.answer(self.capabilities, ids | call.effects.get("answer", {}))

    def _admit(self, view):
        self.view = view
        self._expected = None
        if isinstance(view, views.TokenView):
            self.capabilities["dirlistex"] = True  # whoever takes tokens has it


def serve(connection):
    Session(connection).serve()
