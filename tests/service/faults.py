"""The faults of a scenario: which requests each one hits, and the gate behind which they wait."""

import random
import threading

from . import names

_SELECTORS = {"server", "request", "address", "nth", "times"}
_EFFECTS = {
    *("do", "after_bytes", "delay", "hold", "rate", "pieces", "code", "answer", "raw"),
    *("status", "body", "headers", "lower_case_headers", "certificates", "certificate"),
    *("ack", "ack_delay", "ack_code", "keep", "sample_size", "unterminated", "endless"),
    *("frame", "payload", "ask"),
}
_CHOICES = {
    "do": {"drop", "reset", "silence", "garble", "stop", "stop_after", "forget", "stop_reading"},
    "ack": {"lost", "withheld"},
}
_RANDOM_EFFECTS = ("after_bytes", "keep")


class _Rule:
    def __init__(self, fault):
        for key, value in fault.items():
            if key not in _SELECTORS | _EFFECTS:
                raise ValueError(f"unknown key {key!r} in the fault {fault}")
            if key in _CHOICES and value not in _CHOICES[key]:
                raise ValueError(f"{key!r} is one of {sorted(_CHOICES[key])}, not {value!r}")
        requests = names.requests_of(fault.get("server"))
        if "request" in fault:
            names.require("request", fault["request"], requests | {"connect"})
        self.effects = {key: value for key, value in fault.items() if key in _EFFECTS}
        self._wanted = {key: fault[key] for key in ("server", "request", "address") if key in fault}
        self._first = fault.get("nth", 1)
        self._times = fault.get("times", 1 if "nth" in fault else float("inf"))
        self._seen = 0

    def hits(self, event):
        """Counts the event if it is of the kind the rule selects; true if it is its turn."""
        if "connect" in event["request"] and "request" not in self._wanted:
            return False
        if "proxy" in event["server"] and "server" not in self._wanted:
            return False
        if any(value not in event[key] for key, value in self._wanted.items()):
            return False
        self._seen += 1
        return self._first <= self._seen < self._first + self._times

    def holds(self):
        effect = self.effects.get
        return effect("hold") or effect("ack") == "withheld" or effect("do") == "stop_reading"


class Faults:
    """The faults in force. Safe to use from every thread."""

    def __init__(self, faults, seed):
        self._lock = threading.Lock()
        self._random = random.Random(seed)
        self._gate = threading.Event()
        self.replace(faults)

    def replace(self, faults):
        rules = [_Rule(fault) for fault in faults]
        with self._lock:
            self._rules = rules

    def add(self, fault):
        rule = _Rule(fault)
        with self._lock:
            self._rules.append(rule)

    def release(self):
        """Lets everything go that is held, and forgets the faults that would hold more."""
        with self._lock:
            self._rules = [rule for rule in self._rules if not rule.holds()]
            self._gate.set()
            self._gate = threading.Event()

    def draw(self, server, request_names, address):
        """The effects on this request, and the event that the next `release` sets."""
        event = {"server": {server}, "request": request_names, "address": {address}}
        effects = {}
        with self._lock:
            for rule in self._rules:
                if rule.hits(event):
                    effects |= rule.effects
            for key in _RANDOM_EFFECTS:
                if isinstance(effects.get(key), (list, tuple)):
                    effects[key] = self._random.randint(*effects[key])
            return effects, self._gate
