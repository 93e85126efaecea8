"""The requests of version 2, and the encoding of their fields.

A layout is a text of "field:type" words. The types: u8, u16, u32, u64 (big-endian); zero (a u16
that must be 0); id (16 bytes, which we hold as hexadecimal digits); raw (bytes that are encoded
already); str. A str is a u16 length in its place, and its bytes, NUL last, follow behind all the
fields. What has no fixed layout is read by the message's `tail`.
"""

import collections

from ...link import Breach

_INTEGER_BYTES = {"u8": 1, "u16": 2, "u32": 4, "u64": 8, "zero": 2}
_ID_BYTES = 16
_DIGEST_BYTES = 32


class _Reader:
    def __init__(self, data):
        self._data = data
        self._position = 0

    def left(self):
        return len(self._data) - self._position

    def take(self, size):
        if size > self.left():
            raise Breach(f"the message {self._data[:200].hex()} is too short")
        self._position += size
        return self._data[self._position - size : self._position]

    def integer(self, kind):
        return int.from_bytes(self.take(_INTEGER_BYTES[kind]), "big")

    def text(self, length):
        data = self.take(length)
        if data.find(0) != length - 1 or not length:
            raise Breach(f"the text {data[:200]} does not end with its first NUL")
        return data[:-1].decode(errors="surrogateescape")

    def fields(self, layout):
        values, texts = {}, []
        for name, kind in _fields(layout):
            if kind == "id":
                values[name] = self.take(_ID_BYTES).hex()
            else:
                values[name] = self.integer("u16" if kind == "str" else kind)
            if kind == "zero" and values[name]:
                raise Breach(f"{name} is {values[name]:#x} and must be 0")
            if kind == "str":
                texts.append(name)
        return values | {name: self.text(values[name]) for name in texts}

    def rows(self, layout, count):
        return [list(self.fields(layout).values()) for _ in range(count)]


def _ranges(reader, fields):
    return {"ranges": reader.rows("offset:u64 length:u64", fields["count"])}


def _digest(reader, fields):
    if not fields["flags"] & 1:
        return {}
    if reader.integer("u16") != _DIGEST_BYTES:
        raise Breach("a certificate's digest has 32 bytes")
    return {"cert_digest": reader.take(_DIGEST_BYTES).hex()}


def _sources(reader, fields):
    pairs = reader.rows("a:str b:str", fields["pairs"])
    return {"pairs": pairs, "triples": reader.rows("a:str b:str c:str", fields["triples"])}


def _metrics(reader, fields):
    entries = []
    for _ in range(fields["count"]):
        number, count = reader.integer("u16"), reader.integer("u16")
        entries.append({"id": number, "values": [reader.integer("u64") for _ in range(count)]})
    return {"entries": entries}


def _long_text(reader, _fields):
    return {"text": reader.text(reader.integer("u32"))}


def _proxy_entries(reader, _fields):
    entries = []
    while reader.left():
        entries.append(reader.fields("kind:u32 name:str value:u64"))
    return {"entries": entries}


def _inner_head(reader, _fields):
    return {"inner_head": reader.take(reader.left()).hex()}


# A fault that names the request `like` of version 1 hits this one too.
Message = collections.namedtuple(
    "Message", "name request answer tail like", defaults=("", None, None)
)

_PATH = "flags:u16 path:str"
_PLAIN_PATH = "flags:zero path:str"
_WRITER = "h:u64 wgen:u64"
_WRITE = f"{_WRITER} offset:u64 size:u32 flags:zero clvl:u8"
_DURABLE = "last_sync_offset:u64"
_STAT = "ondisk_size:u64 mtime_ns:u64"
_OPENED = f"h:u64 rgen:u64 wgen:u64 wtoken:id size:u64 {_STAT}"
_SLAVE = "flags:zero path:str slave_addr:str slave_id:str"
_ACCOUNT = "account_name:str flags:zero"
STAT_FIGURES = "lso mtime_ns l0 l1 pull0 pull1 pull2 op0 op1 op2 rp0 rp1 x0 x1 x2 x3".split()

BY_ID = {
    10: Message("open_read", _PLAIN_PATH, f"h:u64 rgen:u64 size:u64 {_STAT}", like="open"),
    11: Message("open_write", _PATH, _OPENED, like="open"),
    12: Message(
        "claim_write_opened",
        f"flags:zero {_DURABLE} wtoken:id path:str",
        f"h:u64 rgen:u64 wgen:u64 {_DURABLE} {_STAT}",
    ),
    13: Message("close", "h:u64", like="unlock"),
    20: Message("pread", "h:u64 offset:u64 size:u32 flags:zero", like="read"),
    21: Message("pwrite", _WRITE, _DURABLE, like="append"),
    22: Message("pwrite_zeroes", _WRITE, _DURABLE, like="append"),
    24: Message("punch_holes", f"{_WRITER} count:u16", tail=_ranges),
    25: Message("sync", f"{_WRITER} offset:u64 flags:u16", _DURABLE, like="append"),
    26: Message("advance_rgen", _WRITER, "rgen:u64"),
    27: Message("get_snapshots", "h:u64 flags:zero", "lifetime_hr:u32 count:u16 entries:raw"),
    28: Message("read_punch_holes_jrnl", "h:u64 pos:u64 reserved:u32 flags:zero", "entries:raw"),
    30: Message("dirlist", "flags:u16 prefix:str cont:str", "flags:u8 count:u16 entries:raw"),
    31: Message("get_info_file", "path:str", "state:str", like="file_state"),
    32: Message(
        "get_file_stat",
        _PATH,
        "flags:u8 " + " ".join(f"{name}:u64" for name in STAT_FIGURES),
        like="stat",
    ),
    33: Message("delete", _PATH, like="unlink"),
    34: Message("rename", "flags:zero old_path:str new_path:str"),
    35: Message("get_space_usage", _PLAIN_PATH, "space_usage:u64", like="space_usage"),
    40: Message("account_auth_set", "trust_type:u32 flags:u16 account:str auth:str", tail=_digest),
    41: Message("get_trust_secret", "trust_type:u32 account_name:str", "secret:str"),
    42: Message("account_pull_configure_src", "flags:u16 account_name:str dst_dc_uid:str"),
    43: Message(
        "account_pull_configure_dst",
        "flags:u16 account_name:str src_dc_uid:str src_host:str src_account_name:str fifth:str",
    ),
    45: Message("file_pull_start", _PATH, "file_state:str"),
    46: Message("account_get_immutability", _ACCOUNT, "snapshot_lifetime_hr:u32"),
    47: Message("account_set_immutability", f"{_ACCOUNT} snapshot_lifetime_hr:u32"),
    48: Message("account_delete", _ACCOUNT),
    49: Message(
        "account_pull_configure_dst_multisource",
        "account_name:str flags:u16 pairs:u16 triples:u16",
        tail=_sources,
    ),
    50: Message("enable_replication", _SLAVE),
    51: Message("disable_replication", _PATH),
    52: Message("detach_replica", _PLAIN_PATH),
    53: Message("open_replica", f"master_fsize:u64 {_PATH} master_id:str file_uid:str", _OPENED),
    54: Message("pread_hash", "offset:u64 h:u64 size:u32 flags:u16", "hash:raw"),
    55: Message("switch_to_slave", f"{_PLAIN_PATH} master_id:str"),
    56: Message("join_to_slave", _SLAVE),
    57: Message("replica_advance_offset", "h:u64 offset:u64 flags:u16"),
    60: Message("report_metrics", "op:u32 count:u16", tail=_metrics),
    61: Message("sysinfo", "", tail=_long_text),
    100: Message("proxy_session_open", "id:id features:u64 reserved:u64", tail=_proxy_entries),
    101: Message("proxy_session_close", "id:id flags:zero"),
    102: Message("proxy_pass", "id:id flags:zero fn_id:u16", "inner_head:raw", tail=_inner_head),
    110: Message("rp_account_prepare", "flags:u16 name:str rp_dc_uid:str"),
    111: Message("rp_account_import", "flags:zero name:str upstream_dc_uid:str"),
    112: Message("rp_account_move", "flags:zero name:str src_dc_uid:str dst_dc_uid:str"),
    113: Message("rp_cluster_space_usage", "", "used_space:u64 free_space:u64"),
}
# The client's refusal of something that we have sent is logged like a request.
NAMES = {"set_error", *(message.name for message in BY_ID.values())}


def decode(frame):
    """The message of a request frame, and its fields."""
    message = BY_ID.get(frame.fn_id)
    if not message:
        raise Breach(f"unknown function id {frame.fn_id}")
    reader = _Reader(frame.head)
    fields = reader.fields(message.request)
    if message.tail:
        fields |= message.tail(reader, fields)
    if reader.left():
        raise Breach(f"{message.name} has {reader.left()} bytes too many")
    data_size = None if frame.data is None else len(frame.data)
    wanted = {"pwrite": fields.get("size"), "proxy_pass": data_size}.get(message.name)
    if data_size != wanted:
        raise Breach(f"{message.name} has an aligned part of {data_size} bytes, not {wanted}")
    return message, fields


def encode(layout, values):
    fixed, texts = [], []
    for name, kind in _fields(layout):
        value = values[name]
        if kind == "str":
            texts.append(value.encode(errors="surrogateescape") + b"\0")
            kind, value = "u16", len(texts[-1])
        if kind in _INTEGER_BYTES:
            value = value.to_bytes(_INTEGER_BYTES[kind], "big")
        fixed.append(bytes.fromhex(value) if isinstance(value, str) else value)
    return b"".join(fixed + texts)


def _fields(layout):
    return [word.split(":") for word in layout.split()]
