"""The messages that a client sends, and the encoding of their fields.

A layout is a text of "field:type" words. The types: u8, u16, u32, u64 (little-endian); str (u32
length, then UTF-8); hex (the same for bytes, which we hold as hexadecimal digits); u64s (u32
count, then that many u64); raw (bytes that the sender has encoded already).
"""

import collections
import struct

from ..link import Breach

_INTEGER_BYTES = {"u8": 1, "u16": 2, "u32": 4, "u64": 8}
_LONGEST_STRING = 65536
_LONGEST_LIST = 2 * 16384

Message = collections.namedtuple(
    "Message", "name request answer is_stream capability", defaults=("", False, None)
)

_FILE = "name:str suffix:str"
_LOCKED_FILE = f"{_FILE} lock_id:u64"
_VERSION = "major:u32 minor:u32 build:u32"
_STAT = "mtime_us:u64 size:u64 ondisk_size:u64"

BY_ID = {
    0x848129F9E6D41225: Message(
        "handshake",
        f"security_token:str identity:str {_VERSION} capabilities:hex",
        f"identity:str {_VERSION} capabilities:hex redirect_port:u16 redirect:str",
    ),
    0x48A404A9AB0AF025: Message("install_jwt", "token:str"),
    0x56525704DD904E10: Message(
        "open", f"{_FILE} flags:u8 lock_id:u64 lock_level:u8", f"lock_id:u64 {_STAT}"
    ),
    0x75197F49275C44B9: Message("lock", f"{_LOCKED_FILE} lock_level:u8", "lock_id:u64"),
    0xAE9DD83CB44E4ACA: Message("unlock", _LOCKED_FILE),
    0xCD4348AA14506957: Message(
        "read", f"{_FILE} offset:u64 length:u64", "sample_size:u32", is_stream=True
    ),
    0xB39BE649352837A0: Message(
        "append",
        _LOCKED_FILE,
        "typical_sample_size:u32 first_sample_size:u32 offset:u64 upload_limit:u64",
        is_stream=True,
    ),
    0x3F77F91A127042A4: Message(
        "truncate", _LOCKED_FILE, "size:u32 upload_limit:u64", is_stream=True
    ),
    0x9829A4998973610A: Message("punch_holes", f"{_LOCKED_FILE} bounds:u64s"),
    0x47FA157DF7D1CCB7: Message("dirlist", "prefix:str", "count:u32 entries:raw"),
    0x7B88C836046C5142: Message(
        "dirlist", "prefix:str", "count:u32 entries:raw", capability="dirlistex"
    ),
    0x03C0619BE3F3C540: Message("stat", _FILE, _STAT),
    0xD0127DD63C02F3B7: Message("stat", _FILE, f"{_STAT} type:u8", capability="snapshots"),
    0xF498EAF781FDE6EC: Message(
        "space_usage",
        "prefix:str",
        "hard_limit:u64 soft_limit:u64 current:u64 spare:u64 spare:u64 spare:u64",
    ),
    0x9F73956602FB78D1: Message("file_state", _FILE, "state:str", capability="get_info_file"),
    0xA164C38B156B6F33: Message("unlink", _LOCKED_FILE),
    0x06E3BC0C13FB4D1A: Message(
        "rename", "name:str new_name:str suffix:str new_suffix:str lock_id:u64"
    ),
    0x0A1D10FEFF9CB4B6: Message(
        "create_snapshot", f"{_LOCKED_FILE} offset:u64", capability="snapshots"
    ),
    0x1638F513DA1AE77E: Message(
        "get_snapshots",
        _LOCKED_FILE,
        "lifetime_hr:u32 count:u16 entries:raw",
        capability="snapshots",
    ),
    0xA1BD0D7C1D60923F: Message("renounce_ownership", _FILE),
}

PLAIN_ENTRY = f"name:str {_STAT}"
TYPED_ENTRY = f"name:str type:u8 {_STAT}"


def read_integer(link, kind):
    return int.from_bytes(link.read(_INTEGER_BYTES[kind]), "little")


def read_fields(link, layout):
    return {name: _read_field(link, name, kind) for name, kind in _fields(layout)}


def encode(layout, values):
    return b"".join(_encode_field(kind, values[name]) for name, kind in _fields(layout))


def _fields(layout):
    return [word.split(":") for word in layout.split()]


def _read_field(link, name, kind):
    if kind in _INTEGER_BYTES:
        return read_integer(link, kind)
    count = read_integer(link, "u32")
    if count > (_LONGEST_LIST if kind == "u64s" else _LONGEST_STRING):
        raise Breach(f"{name} has the length {count}")
    if kind == "u64s":
        return list(struct.unpack(f"<{count}Q", link.read(8 * count)))
    data = link.read(count)
    if kind == "hex":
        return data.hex()
    if 0 in data:
        raise Breach(f"{name} holds a NUL: {data}")
    return data.decode(errors="surrogateescape")


def _encode_field(kind, value):
    if kind in _INTEGER_BYTES:
        return value.to_bytes(_INTEGER_BYTES[kind], "little")
    if kind == "raw":
        return value
    data = bytes.fromhex(value) if kind == "hex" else value.encode(errors="surrogateescape")
    return struct.pack("<I", len(data)) + data
