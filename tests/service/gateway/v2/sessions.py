"""Sessions: every request runs once and in the order of its number, whichever link brings it, and
every answer is sent until a link has acknowledged it."""

import collections
import itertools
import os
import threading
import time

from ...link import Breach

_GAP_SECONDS = 5


class Outgoing:
    """A frame of ours, and the faults that hit it the first time it is sent."""

    def __init__(self, frame, answers, effects):
        self.frame = frame
        self.answers = answers  # the number of the request
        self.effects = effects
        self.carrier = None


class Session:
    """Safe to use from every thread."""

    def __init__(self, client_id):
        self.id = os.urandom(16).hex()
        self.client_id = client_id
        self.ended = threading.Event()
        self.next_seq = 0  # the lowest number that has not arrived
        self.has_dropped_requests = False  # a nop came in the place of one
        self._mutex = threading.RLock()
        self._carriers = []
        self._alone_since = time.monotonic()
        self._early = {}  # calls behind a gap, by number; None for a service message
        self._gap_since = None
        self._arrived_on = {}  # by number, until the answer is acknowledged
        self._lanes = {}
        self._outgoing = []
        self._own_seqs = itertools.count()
        self._handles = {}
        self._handle_numbers = itertools.count(1)

    # Links

    def attach(self, carrier):
        with self._mutex:
            self._carriers.append(carrier)
            self._gap_since = self._gap_since and time.monotonic()
            if self.ended.is_set():
                carrier.abort()

    def detach(self, carrier):
        with self._mutex:
            self._carriers.remove(carrier)
            self._alone_since = time.monotonic()
            for each in self._outgoing:
                if each.carrier is carrier:
                    each.carrier = None
            self._wake_carriers()

    def seconds_without_link(self):
        return 0 if self._carriers else time.monotonic() - self._alone_since

    def end(self):
        with self._mutex:
            self.ended.set()
            handles, self._handles = self._handles, {}
            for carrier in self._carriers:
                carrier.abort()
        for handle in handles.values():
            handle.abandon()

    # What comes in

    def is_duplicate(self, seq, carrier):
        """A number that comes again says that its sender has given the older links up."""
        with self._mutex:
            if seq >= self.next_seq and seq not in self._early:
                return False
            tied = {each.carrier for each in self._outgoing if each.answers == seq}
            for other in self._carriers:
                if other is not carrier and other in (*tied, self._arrived_on.get(seq)):
                    other.abort()
            return True

    def admit(self, seq, carrier, call=None):
        """Whether the number was new; two links can bring it at once."""
        idle_lanes = []
        with self._mutex:
            if self.is_duplicate(seq, carrier) or self.ended.is_set():
                return False
            self._early[seq] = call
            if call:
                self._arrived_on[seq] = carrier
            while self.next_seq in self._early:
                ready = self._early.pop(self.next_seq)
                self.next_seq += 1
                self._gap_since = None
                if ready and self._enqueue(ready):
                    idle_lanes.append((ready.lane(), ready.effects))
            if self._early and not self._gap_since:
                self._gap_since = time.monotonic()
        # Only a fault makes a call wait, and a thread for each would cost more than most calls.
        for lane, effects in idle_lanes:
            if effects or len(idle_lanes) > 1:
                threading.Thread(target=self._run_lane, args=(lane,), daemon=True).start()
            else:
                self._run_lane(lane)
        return True

    def check_gap(self):
        with self._mutex:
            if self._gap_since and time.monotonic() - self._gap_since > _GAP_SECONDS:
                raise Breach(f"number {self.next_seq} never came, but {min(self._early)} did")

    def _enqueue(self, call):
        """Calls of one lane run one after the other. Tells whether the lane was idle."""
        if (number := call.fields.get("h")) is not None:
            if number not in self._handles:
                raise Breach(f"{call.message.name} of handle {number}, which this session lacks")
            call.handle = self._handles[number]
            if call.ends_handle():
                del self._handles[number]
        was_idle = call.lane() not in self._lanes
        self._lanes.setdefault(call.lane(), collections.deque()).append(call)
        return was_idle

    def _run_lane(self, lane):
        while True:
            with self._mutex:
                if not self._lanes[lane]:
                    del self._lanes[lane]
                    return
                call = self._lanes[lane].popleft()
            call.run()

    def add_handle(self, handle):
        with self._mutex:
            number = next(self._handle_numbers)
            if not self.ended.is_set():
                self._handles[number] = handle
                return number
        handle.abandon()
        return number

    # What goes out

    def send(self, frame, answers=None, effects=None):
        """Gives the frame its number, and leaves it to the link that its request came on."""
        with self._mutex:
            numbered = frame._replace(seq=next(self._own_seqs))
            self._outgoing.append(Outgoing(numbered, answers, effects or {}))
            self._wake_carriers()

    def take_outgoing(self, carrier):
        with self._mutex:
            others = [each for each in self._carriers if each is not carrier]
            for each in self._outgoing:
                if not each.carrier and self._arrived_on.get(each.answers) not in others:
                    each.carrier = carrier
                    return each
            return None

    def acknowledged(self, outgoing):
        with self._mutex:
            self._outgoing.remove(outgoing)
            self._arrived_on.pop(outgoing.answers, None)

    def _wake_carriers(self):
        for carrier in self._carriers:
            carrier.wake()


class Sessions:
    """What the gateway keeps of version 2 beside its files. Safe to use from every thread."""

    def __init__(self, site):
        self.instance_id = os.urandom(16).hex()
        self.writers = {}  # by their tokens, which outlive the sessions
        self.generations = itertools.count(1)  # of all writers, so that none passes for another
        self.snapshot_lifetimes = {}
        self.proxy_sessions = set()
        self._site = site
        self._mutex = threading.Lock()
        self._by_id = {}

    def find_or_begin(self, client_id, session_id):
        with self._mutex:
            session = self._by_id.get(session_id)
            if not session or session.ended.is_set() or session.client_id != client_id:
                session = Session(client_id)
                self._by_id[session.id] = session
                self._site.journal.count("gateway.sessions")
            return session

    def end_others_of_client(self, session):
        """A client has one session; it shows which by sending a frame in it."""
        sessions = self._all()
        if session in sessions:
            self.end(each for each in sessions[: sessions.index(session)]
                     if each.client_id == session.client_id)

    def end_expired(self):
        lease = self._site.settings["gateway"]["lease"]
        self.end(each for each in self._all() if each.seconds_without_link() > lease)

    def close(self):
        self.end(self._all())

    def end(self, sessions):
        for session in sessions:
            session.end()
            with self._mutex:
                self._by_id.pop(session.id, None)

    def _all(self):
        with self._mutex:
            return list(self._by_id.values())
