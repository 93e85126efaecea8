"""The frames of a link: a header of 64 bytes, then the payload. All numbers are big-endian."""

import collections
import struct

from ...link import Breach

REQUEST, SERVICE, LINK_PRIVATE = 0x46505046, 0x53564300, 0x5356434C
NOP, SET_RESPONSE, SET_ERROR = 1, 2, 3
LARGEST_PAYLOAD = 0x400400
HEADER_BYTES = 64

_HEADER = struct.Struct(">II6s32sHHIHI4s")
_ALIGNED = 1
_LONGEST_HEAD = 32767
_TTL_US = 600_000_000

# `data` is the aligned part of the payload, if it has one, and `head` all before it.
Frame = collections.namedtuple("Frame", "magic seq fn_id head data", defaults=(b"", None))


def read(link, lseq):
    """The next frame, which must be the link's number `lseq`."""
    header = _HEADER.unpack(link.read(HEADER_BYTES))
    magic, its_lseq, seq, reserved, fn_id, flags, size, align_offset, _, more_reserved = header
    head_size = align_offset if flags else size
    if magic not in (REQUEST, SERVICE, LINK_PRIVATE) or any(reserved + more_reserved):
        raise Breach(f"the header {header} has a wrong magic, or fills its reserve")
    if its_lseq != lseq:
        raise Breach(f"frame {lseq} of the link says that it is {its_lseq}")
    if flags not in (0, _ALIGNED) or align_offset > (min(size, _LONGEST_HEAD) if flags else 0):
        raise Breach(f"the header {header} has wrong flags, or a wrong aligned part")
    if size > LARGEST_PAYLOAD:
        raise Breach(f"a frame of {size} bytes")
    head = link.read(head_size)
    data = link.read_buffer(size - head_size) if flags else None
    return Frame(magic, int.from_bytes(seq, "big"), fn_id, head, data)


def encode(frame, lseq, changes=None):
    """The frame's bytes up to its aligned part. A fault may change the fields of the header."""
    is_aligned = frame.data is not None
    fields = {
        "magic": frame.magic,
        "lseq": lseq,
        "seq": frame.seq,
        "fn_id": frame.fn_id,
        "flags": _ALIGNED if is_aligned else 0,
        "size": len(frame.head) + len(frame.data or b""),
        "align_offset": len(frame.head) if is_aligned else 0,
    }
    magic, lseq, seq, *rest = (fields | (changes or {})).values()
    return _HEADER.pack(magic, lseq, seq.to_bytes(6, "big"), b"", *rest, _TTL_US, b"") + frame.head


def heartbeat(next_lseq, next_seq):
    return Frame(LINK_PRIVATE, 0, 0, struct.pack(">IQ", next_lseq, next_seq))


def acknowledged_by(frame):
    """The number of the first frame of the link that a heartbeat does not acknowledge."""
    if frame.seq or frame.fn_id or len(frame.head) != 12 or frame.data is not None:
        raise Breach(f"{frame} is no heartbeat")
    return int.from_bytes(frame.head[:4], "big")


def reply_prefix(seq, microseconds):
    return struct.pack(">5Q", seq, 0, 0, 0, microseconds)


def error_body(number, text):
    text = text.encode() + b"\0"
    return struct.pack(">iH", number, len(text)) + text


def parse_error(frame):
    """The number of the message that a `set_error` refuses, and the error."""
    if len(frame.head) > 46:
        seq, number, length = struct.unpack_from(">Q32xiH", frame.head)
        if len(frame.head) == 46 + length and frame.head[-1] == 0 and number < 0:
            return {"refused": seq, "error": number}
    raise Breach(f"the set_error {frame.head.hex()} is malformed")
