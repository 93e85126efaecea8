"""The capability lists of the handshake."""

import collections
import struct

from ..link import Breach

_SENDS_TOKEN = 0x08  # in the client's first byte
_ASKS_FOR_V2, _ALLOWS_V2 = 0x40, 0x80  # in its second
_LONG_LIST = 66
_LONGEST_IDENTITY = 127

_BITS = {
    "punch_hole_tail": 0x0004,
    "get_info_file": 0x0008,
    "replace_locks_on_open": 0x0010,
    "posix_rename": 0x0020,
    "dirlistex": 0x0040,
    "snapshots": 0x4000,
    "proto_v2": 0x8000,
}
_LARGEST_FRAME = 0x400400
_REQUEST_WINDOW = 128

Offer = collections.namedtuple("Offer", "sends_token asks_for_v2 client_id session_id")


def read_offer(request):
    offered = bytes.fromhex(request["capabilities"])
    if request["security_token"] or len(request["identity"]) > _LONGEST_IDENTITY:
        raise Breach("the handshake has a security token, or too long an identity")
    allows_v2 = len(offered) > 1 and offered[1] & _ALLOWS_V2
    if len(offered) not in ((_LONG_LIST,) if allows_v2 else (0, 1, 2)):
        raise Breach(f"the capability list {offered.hex()} has a wrong length")
    if allows_v2:
        client_id, connection_id, reserved = offered[2:18], offered[34:50], offered[55:]
        if not any(client_id) or not any(connection_id) or any(reserved):
            raise Breach(f"the capability list {offered.hex()} lacks an id, or fills its reserve")
    sends_token = bool(offered and offered[0] & _SENDS_TOKEN)
    asks_for_v2 = bool(allows_v2 and offered[1] & _ASKS_FOR_V2)
    return Offer(sends_token, asks_for_v2, offered[2:18].hex(), offered[18:34].hex())


def answer(capabilities, ids):
    """`ids` has the "instance_id" and "session_id" of version 2, in hexadecimal digits."""
    granted = struct.pack("<H", sum(bit for name, bit in _BITS.items() if capabilities[name]))
    if capabilities["proto_v2"]:
        for name in ("instance_id", "session_id"):
            granted += bytes.fromhex(ids[name])
        granted += struct.pack("<IB", _LARGEST_FRAME, _REQUEST_WINDOW)
    version = {"identity": "stand-in gateway", "major": 1, "minor": 2, "build": 3}
    return version | {"capabilities": granted.hex(), "redirect_port": 0, "redirect": ""}
