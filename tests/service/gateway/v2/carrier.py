"""One link of a session. A single thread reads and writes it, since TLS allows no two."""

import collections
import contextlib
import os

from ...connection import ENDINGS
from ...link import Breach, Hangup
from . import frames, messages
from .call import Call

_LOOK_SECONDS = 0.05
_SYSINFO = 61
_NONSENSE = b"\xa5" * 64


class Carrier:
    def __init__(self, connection, session, view, capabilities):
        self.connection = connection
        self.site = connection.site
        self.session = session
        self.view = view
        self.capabilities = capabilities
        self._link = connection.link
        self._alarm = os.eventfd(0, os.EFD_NONBLOCK)
        self._received = 0  # frames
        self._sent = 0
        self._owes_heartbeat = False
        self._next_to_acknowledge = 0
        self._unacknowledged = collections.deque()  # (number on the link, `Outgoing`)
        self._hindrance = None
        self._deaf_until = None  # the gate of a fault

    def wake(self):
        os.eventfd_write(self._alarm, 1)

    def abort(self):
        self._link.abort()

    def serve(self):
        self.session.attach(self)
        try:
            self._carry()
        except Hangup as hangup:
            if hangup.how == "forget":
                self.site.sessions.end([self.session])
            raise
        finally:
            self.session.detach(self)
            os.close(self._alarm)

    def _carry(self):
        with contextlib.ExitStack() as self._cleanup:
            while True:
                with contextlib.suppress(BlockingIOError):
                    os.eventfd_read(self._alarm)
                self._send_heartbeat()
                while outgoing := self.session.take_outgoing(self):
                    self._send(outgoing)
                if self._deaf_until and not self._deaf_until.is_set():
                    self._link.wait(seconds=_LOOK_SECONDS)
                elif self._link.wait_for_input(self._alarm, _LOOK_SECONDS):
                    self._receive(frames.read(self._link, self._received))
                else:
                    self.session.check_gap()

    def _receive(self, frame):
        self._count_frame("received", frame)
        if self._received == 0:
            self.site.sessions.end_others_of_client(self.session)
        self._received += 1
        if frame.magic == frames.LINK_PRIVATE:
            self._take_heartbeat(frames.acknowledged_by(frame))
            return
        self._next_to_acknowledge, self._owes_heartbeat = self._received, True
        if self.session.is_duplicate(frame.seq, self):
            self.site.journal.count("gateway.duplicates")
        elif frame.magic == frames.REQUEST:
            self._take_request(Call(self, frame, *messages.decode(frame)))
        else:
            self._take_service_message(frame)

    def _take_heartbeat(self, first_missing):
        if first_missing > self._sent:
            raise Breach(f"{first_missing} frames are acknowledged, and {self._sent} were sent")
        while self._unacknowledged and self._unacknowledged[0][0] < first_missing:
            self.session.acknowledged(self._unacknowledged.popleft()[1])

    def _take_service_message(self, frame):
        journal = self.site.journal
        if frame.fn_id == frames.NOP and not frame.head:
            self.session.has_dropped_requests = True
            journal.count("gateway.nops")
        elif frame.fn_id == frames.SET_ERROR:
            facts = frames.parse_error(frame)
            journal.end_request(journal.begin_request(self.connection.record, "set_error", facts))
        else:
            raise Breach(f"{frame} is no service message that a client has reason to send")
        self.session.admit(frame.seq, self)

    def _take_request(self, call):
        effects, ending = call.effects, call.effects.get("do")
        if ending in ENDINGS and "after_bytes" not in effects:
            call.give_up(ending)
            raise Hangup(ending)
        if ending == "stop_after":
            self.site.switchboard.stop_listening()
        if ending == "stop_reading":
            self._deaf_until = call.exchange.gate
        if effects.get("ask"):
            self.session.send(frames.Frame(frames.REQUEST, 0, _SYSINFO, b"\0\0\0\1\0"))
        if not self.session.admit(call.seq, self, call):
            call.give_up("duplicate")
        elif effects.get("ack") == "lost":
            self._link.wait(call.carried_out)
            raise Hangup("drop")
        elif effects.get("after_bytes") == 0:
            self._cut_before_answer(call, ending or "drop")
        elif not self._hindrance and effects.keys() & {"after_bytes", "rate", "pieces"}:
            self._hindrance = effects
            self._cleanup.enter_context(self._link.hindered(effects))

    def _cut_before_answer(self, call, ending):
        self._send_heartbeat()
        self._link.wait(call.carried_out)
        call.record["cut"] = ending
        if ending == "drop":
            self._link.linger()
        raise Hangup(ending)

    def _send_heartbeat(self):
        if self._owes_heartbeat:
            self._owes_heartbeat = False
            self._write(frames.heartbeat(self._next_to_acknowledge, self.session.next_seq))

    def _send(self, outgoing):
        effects, outgoing.effects = outgoing.effects, {}
        if "raw" in effects or effects.get("do") == "garble":
            self._link.write(bytes.fromhex(effects.get("raw", _NONSENSE.hex())))
        else:
            self._unacknowledged.append((self._sent, outgoing))
            self._write(outgoing.frame, effects.get("frame"))
        if effects.keys() & {"raw", "frame"} or effects.get("do") == "garble":
            self._link.linger()  # nobody can tell what the client will make of it
            raise Hangup()
        if effects.get("do") == "stop_after":
            self._link.linger()
            raise Hangup("stop")

    def _write(self, frame, changes=None):
        self._count_frame("sent", frame)
        self._link.write(frames.encode(frame, self._sent, changes))
        self._link.write(frame.data or b"")
        self._sent += 1

    def _count_frame(self, direction, frame):
        size = frames.HEADER_BYTES + len(frame.head) + len(frame.data or b"")
        self.site.journal.count(f"gateway.frame_bytes_{direction}", size)
