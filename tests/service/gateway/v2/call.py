"""One request, from its arrival to its answer. It belongs to the session, not to a link."""

import threading
import time
import traceback

from ...link import Breach
from .. import codes
from ..codes import Refusal
from . import frames, messages, operations

_POLL_SECONDS = 0.02
_IN_ORDER_OF_HANDLE = {"pwrite", "pwrite_zeroes", "sync", "punch_holes", "advance_rgen", "close"}


class Call:
    def __init__(self, carrier, frame, message, fields):
        self.site = carrier.site
        self.session = carrier.session
        self.view = carrier.view
        self.capabilities = carrier.capabilities
        self.settings = self.site.settings["gateway"]
        self.message = message
        self.fields = fields
        self.seq = frame.seq
        self.data = frame.data
        self.handle = None  # the session looks it up
        self.carried_out = threading.Event()
        facts = fields | {"session": self.session.id, "seq": frame.seq}
        facts["payload_size"] = len(frame.head) + len(frame.data or b"")
        self._connection = carrier.connection
        self.record = self.site.journal.begin_request(self._connection.record, message.name, facts)
        self.exchange = self._connection.draw(self.record, message.name, message.like)
        self.effects = self.exchange.effects

    def lane(self):
        return self.handle if self.message.name in _IN_ORDER_OF_HANDLE else self

    def ends_handle(self):
        """A close does, unless it is refused with an error that passes: then it may come again."""
        refusals = {codes.from_scenario(self.effects.get(key, 0)) for key in ("code", "ack_code")}
        return self.message.name == "close" and not refusals & codes.PASSING

    def count(self, name, amount):
        self.site.journal.count_for(self.record, name, amount)

    def give_up(self, why):
        """The request counts as never received."""
        self.record["cut"] = why
        self.site.journal.end_request(self.record)

    def run(self):
        try:
            self._pause(self.effects.get("delay", 0), self.effects.get("hold"))
            if self.session.ended.is_set():
                self.give_up("forget")
                return
            reply = self._carry_out()
        except Exception as error:  # a fault of the stand-in must fail the test too
            text = error if isinstance(error, Breach) else traceback.format_exc()
            self.site.journal.breach(self._connection.record, str(text))
            reply = self._error(codes.runtime_number(codes.INVALID_REQUEST))
        finally:
            self.data = None
            self.carried_out.set()
        if self.effects.get("ack") == "withheld" or "ack_delay" in self.effects:
            threading.Thread(target=self._answer, args=reply, daemon=True).start()
        else:
            self._answer(*reply)

    def _carry_out(self):
        """The reply's kind, its bytes behind the prefix, and its aligned part."""
        try:
            if "code" in self.effects:
                raise Refusal(codes.from_scenario(self.effects["code"]))
            with codes.refusing_bad_paths():
                values = operations.carry_out(self) or {}
            if "ack_code" in self.effects:
                raise Refusal(codes.from_scenario(self.effects["ack_code"]))
        except Refusal as refusal:
            if self.handle and self.message.name in ("pwrite", "pwrite_zeroes"):
                self.handle.refusal = self.handle.refusal or refusal
            return self._error(codes.runtime_number(refusal.code))
        values |= self.effects.get("answer", {})
        data = values.pop("data", None)
        self.record["code"] = 0
        self.record["answer"] = {k: v for k, v in values.items() if not isinstance(v, bytes)}
        if "body" in self.effects:
            return frames.SET_RESPONSE, bytes.fromhex(self.effects["body"]), None
        return frames.SET_RESPONSE, messages.encode(self.message.answer, values), data

    def _error(self, number):
        self.record["code"] = number
        return frames.SET_ERROR, frames.error_body(number, f"{self.message.name} failed"), None

    def _answer(self, kind, body, data):
        self._pause(self.effects.get("ack_delay", 0), self.effects.get("ack") == "withheld")
        took = time.monotonic() - self.record["start"]
        head = frames.reply_prefix(self.seq, int(took * 1e6)) + body
        if data is not None and len(data) <= self.settings["largest_unaligned"]:
            head, data = head + data, None
        self.record["answer_size"] = len(head) + len(data or b"")
        self.site.journal.end_request(self.record)
        if "payload" in self.effects:
            made_up = bytes.fromhex(self.effects["payload"])
            self.session.send(frames.Frame(frames.SERVICE, 0, kind, made_up))
        self.session.send(frames.Frame(frames.SERVICE, 0, kind, head, data), self.seq, self.effects)

    def _pause(self, seconds, until_released):
        if seconds:
            self.session.ended.wait(seconds)
        if until_released:
            self.site.journal.count("held")
            while not (self.exchange.gate.wait(_POLL_SECONDS) or self.session.ended.is_set()):
                pass
            self.site.journal.count("held", -1)
