"""The requests whose data travels in samples: append, truncate and read."""

import contextlib
import os
import struct

from ..link import Breach, Hangup
from . import codes, messages
from .codes import Refusal
from .upload import Upload

_LAST = 0x80000000
_ZERO = 0x40000000
_LENGTH = 0x3FFFFFFF


def _append(call):
    with _upload(call) as upload:
        sizes = {key: call.settings[key] for key in ("first_sample_size", "typical_sample_size")}
        call.record["offset"] = upload.start
        told = call.answer(sizes | {"offset": upload.start, "upload_limit": upload.room})
        _receive_samples(call, upload, told["first_sample_size"], told["typical_sample_size"])
    _acknowledge(call, upload.code, upload.position - upload.start)


def _truncate(call):
    store, path = call.locate()
    with _upload(call) as upload:
        call.answer({"size": call.settings["typical_sample_size"], "upload_limit": upload.room})
        if (header := messages.read_integer(call.link, "u32")) != _LAST | _ZERO:
            raise Breach(f"a truncation ends with the sample {header:#010x}")
        store.truncate(path)
    _acknowledge(call, 0, 0)


def _upload(call):
    call.require_writable()
    store, path = call.locate()
    store.require_write_lock(path, call.fields["lock_id"])
    return contextlib.closing(Upload(call, store, path))


def _receive_samples(call, upload, size, typical_size):
    while True:
        header = messages.read_integer(call.link, "u32")
        length, agreed = header & _LENGTH, min(size, _LENGTH)
        if length > agreed or (length < agreed and not header & _LAST):
            raise Breach(f"the sample {header:#010x} where {agreed} bytes were agreed")
        call.count("samples_received", 1)
        call.record["last_header"] = header
        if header & _ZERO:
            upload.add_zeros(length)
        else:
            upload.receive(length)
        if header & _LAST:
            return
        size = typical_size


def _acknowledge(call, code, size):
    effects = call.effects
    if call.link.has_input():
        raise Breach("more was sent before the last sample was acknowledged")
    if "ack_delay" in effects:
        call.link.wait(seconds=effects["ack_delay"])
    if effects.get("ack") == "withheld":
        call.connection.hold(call.exchange)
    code = codes.from_scenario(effects.get("ack_code", code))
    # An append of which a part was thrown away is never acknowledged as a success.
    if effects.get("ack") == "lost" or ("keep" in effects and not code):
        raise Hangup("drop")
    call.record["ack"] = code
    if not code:
        call.count("bytes_acknowledged", size)
    call.link.write(struct.pack("<I", code))


def _read(call):
    store, path = call.locate()
    offset, length = call.fields["offset"], call.fields["length"]
    if offset + length >= 2**64:
        raise Breach(f"a read of {length} bytes at {offset} wraps")
    refusal = call.settings["locked_reads"]
    if refusal and not store.has_lock_of(path, call.client_id):
        raise Refusal(codes.WRONG_LOCK if refusal is True else codes.from_scenario(refusal))
    with open(store.open_descriptor(path, os.O_RDONLY), "rb", buffering=0) as file:
        told = call.answer({"sample_size": call.settings["read_sample_size"]})
        left_in_file = max(0, os.fstat(file.fileno()).st_size - offset)
        length = min(length, left_in_file, call.effects.get("keep", length))
        if length:
            file.seek(offset)
        _send_samples(call, file, length, call.effects.get("sample_size", told["sample_size"]))
    call.record["ack"] = codes.from_scenario(call.effects.get("ack_code", 0))
    call.link.write(struct.pack("<I", call.record["ack"]))


def _send_samples(call, file, length, sample_size):
    sample = memoryview(bytearray(4 + min(length, sample_size)))
    last_bit = 0 if call.effects.get("unterminated") else _LAST
    while True:
        size = file.readinto(sample[4 : 4 + length])
        length = length - size if size else 0
        payload = sample[4 : 4 + size]
        is_zero = not any(payload[:16]) and payload.tobytes() == bytes(size)
        header = size | (_ZERO if is_zero else 0) | (0 if length else last_bit)
        struct.pack_into("<I", sample, 0, header)
        call.count("bytes_read", size)
        call.link.write(sample[: 4 if is_zero else 4 + size])
        if not length:
            return


BY_NAME = {"append": _append, "truncate": _truncate, "read": _read}
