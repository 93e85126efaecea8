"""What the requests do. Each function takes a `call.Call` and returns its answer's values; "data"
among them is the aligned part. A request without a function is only logged."""

import hashlib
import os
import time

from ...link import Breach
from .. import codes, store as stores
from ..codes import Refusal
from . import frames, messages
from .handles import ReadHandle, WriteHandle, Writer

_CREATE, _TRUNCATE, _OPTIONAL_FEATURE = 1, 2, 4
_SNAPSHOT = 1
_WITH_METADATA, _WITH_DELETED = 1, 2
_LARGEST_WRITE = 256 << 10
_MOST_RANGES = 16384
_ENDLESS_PAGE = {f"{n:0>30000}": None for n in range(100)}

_BY_NAME = {}


def _operation(function):
    _BY_NAME[function.__name__] = function
    return function


def carry_out(call):
    return _BY_NAME.get(call.message.name, lambda _: None)(call)


def _locate(call, field="path"):
    store, path = call.view.resolve(call.fields[field])
    if not path:
        raise Refusal(codes.WRONG_PATH)
    return store, path


def _locate_to_change(call, field="path"):
    if call.view.read_only:
        raise Refusal(codes.READ_ONLY)
    call.site.sessions.end_expired()
    return _locate(call, field)


def _stat(store, path):
    """Others see of a file only what is durable."""
    file = store.stat(path)
    if file["type"] == stores.FILE and (writer := store.state(path).writer):
        file["size"] = min(file["size"], writer.durable)
    file["ondisk_size"] = min(file["ondisk_size"], file["size"])
    return file | {"mtime_ns": file["mtime_us"] * 1000}


def _check_flags(call, known):
    if call.fields["flags"] & ~known:
        raise Breach(f"{call.message.name} with the flags {call.fields['flags']:#x}")


# Handles


@_operation
def open_read(call):
    store, path = _locate(call)
    handle = ReadHandle(store, path)
    return _stat(store, path) | {"h": call.session.add_handle(handle), "rgen": handle.rgen}


def _new_write_handle(call, writer):
    with writer.mutex:
        handle = WriteHandle(writer, next(call.site.sessions.generations))
        values = _stat(writer.store, writer.path) | {"wgen": handle.wgen, "rgen": writer.state.rgen}
    return values | {"h": call.session.add_handle(handle), "last_sync_offset": values["size"]}


def _open_writer(call, create, truncate):
    writer = Writer(*_locate_to_change(call), create, truncate)
    call.site.sessions.writers[call.site.journal.secret(writer.token)] = writer
    return _new_write_handle(call, writer) | {"wtoken": writer.token}


@_operation
def open_write(call):
    flags = call.fields["flags"]
    _check_flags(call, _CREATE | _TRUNCATE | _OPTIONAL_FEATURE)
    if flags & _OPTIONAL_FEATURE and not call.settings["optional_open_feature"]:
        raise Refusal(codes.NOT_SUPPORTED)
    return _open_writer(call, flags & _CREATE, flags & _TRUNCATE)


@_operation
def open_replica(call):
    _check_flags(call, 3)
    return _open_writer(call, create=True, truncate=False)


@_operation
def claim_write_opened(call):
    writer = call.site.sessions.writers.get(call.fields["wtoken"])
    if not writer or (writer.store, writer.path) != _locate_to_change(call):
        raise Breach(f"{call.fields['path']} is claimed with a token that it never had")
    with writer.mutex:
        writer.take_lock_again()
        if call.fields["last_sync_offset"] > writer.durable:
            raise Breach(f"a claim counts on more than the {writer.durable} durable bytes")
        writer.handle = None
        before = writer.durable
        writer.lose_tail(call.effects.get("keep", 0))
        call.count("bytes_acknowledged", writer.durable - before)
    return _new_write_handle(call, writer)


@_operation
def close(call):
    call.handle.close()


@_operation
def advance_rgen(call):
    with call.handle.writing(call) as writer:
        writer.state.rgen += 1
        return {"rgen": writer.state.rgen}


# Data


def _require_offset(call, is_right, writer):
    if is_right:
        return
    if call.session.has_dropped_requests:  # the missing write may have been one of them
        raise Refusal(codes.INVALID_REQUEST)
    raise Breach(f"{call.message.name} at {call.fields['offset']}, of {writer.written} bytes")


@_operation
def pwrite(call):
    size = call.fields["size"]
    if not 0 < size <= _LARGEST_WRITE or call.fields["clvl"]:
        raise Breach(f"a write of {size} bytes at cache level {call.fields['clvl']}")
    call.count("bytes_received", size)
    with call.handle.writing(call) as writer:
        _require_offset(call, call.fields["offset"] == writer.written, writer)
        writer.append(call, size)
        return {"last_sync_offset": writer.durable}


@_operation
def pwrite_zeroes(call):
    call.count("zero_bytes", call.fields["size"])
    return pwrite(call)


@_operation
def sync(call):
    _check_flags(call, _SNAPSHOT if call.capabilities["snapshots"] else 0)
    with call.handle.writing(call) as writer:
        _require_offset(call, call.fields["offset"] <= writer.written, writer)
        writer.make_durable(call, call.fields["offset"])
        if call.fields["flags"]:
            writer.state.snapshots.append((time.time_ns() // 1000, writer.durable))
        return {"last_sync_offset": writer.durable}


def _read(call):
    offset, size, file = call.fields["offset"], call.fields["size"], call.handle.file
    if size > frames.LARGEST_PAYLOAD - 1024:
        raise Breach(f"a read of {size} bytes")
    call.handle.require_valid()
    if isinstance(file, Writer):  # what is not durable is the client's to remember
        size = max(0, min(size, file.durable - offset))
    return os.pread(file.descriptor, min(size, call.effects.get("keep", size)), min(offset, 2**62))


@_operation
def pread(call):
    data = _read(call)
    if len(data) == call.fields["size"] and not any(data[:16]) and data == bytes(len(data)):
        raise Refusal(codes.ZEROS)
    call.count("bytes_read", len(data))
    return {"data": data}


@_operation
def pread_hash(call):
    return {"hash": hashlib.sha256(_read(call)).hexdigest()}


@_operation
def punch_holes(call):
    ranges = [(offset, offset + length) for offset, length in call.fields["ranges"]]
    if not 0 < len(ranges) <= _MOST_RANGES or any(end >= 2**64 for _, end in ranges):
        raise Breach(f"punch_holes with {len(ranges)} ranges, or with one that wraps")
    with call.handle.writing(call) as writer:
        if any(start < writer.written and end > writer.durable < writer.written
               for start, end in ranges):
            raise Breach("punch_holes in bytes that are not durable, and may be sent again")
        cut = [(min(start, writer.written), min(end, writer.written)) for start, end in ranges]
        writer.store.punch_holes(writer.path, cut)


def _pairs(rows):
    return b"".join(messages.encode("a:u64 b:u64", {"a": a, "b": b}) for a, b in rows)


@_operation
def read_punch_holes_jrnl(call):
    holes = call.handle.file.state.holes
    return {"entries": _pairs((start, end - start) for start, end in holes)[call.fields["pos"] :]}


@_operation
def get_snapshots(call):
    snapshots = call.handle.file.state.snapshots
    lifetime = call.settings["snapshot_lifetime"]
    return {"lifetime_hr": lifetime, "count": len(snapshots), "entries": _pairs(snapshots)}


# Paths


def _entry(call, name, file):
    file = {"type": stores.FILE, "mtime_us": 0, "size": 0, "ondisk_size": 0} | (file or {})
    values = {"name": name, "mtime_ns": file["mtime_us"] * 1000, "deleted": 0} | file
    values |= call.effects.get("answer", {})
    layouts = ["type:u8 name:str"]
    if call.fields["flags"] & _WITH_METADATA:
        layouts.append("mtime_ns:u64 size:u64 ondisk_size:u64")
    if call.fields["flags"] & _WITH_DELETED:
        layouts.append("deleted:u32")
    return b"".join(messages.encode(layout, values) for layout in layouts)


@_operation
def dirlist(call):
    if call.fields["flags"] not in (0, _WITH_METADATA, _WITH_METADATA | _WITH_DELETED):
        raise Breach(f"dirlist with the flags {call.fields['flags']:#x}")
    if call.effects.get("endless"):
        page, cont = _ENDLESS_PAGE, f"{call.seq:020}"
    else:
        listing = call.view.children(call.fields["prefix"])
        names = [name for name in sorted(listing) if name > call.fields["cont"]]
        page = {name: listing[name] for name in names[: call.settings["page_entries"]]}
        cont = max(page) if len(page) < len(names) else None
    cont = call.effects.get("answer", {}).get("cont", cont)
    entries = b"".join(_entry(call, name, file) for name, file in page.items())
    if cont is not None:
        entries += messages.encode("cont:str", {"cont": cont})
    return {"flags": int(cont is not None), "count": len(page), "entries": entries}


@_operation
def get_info_file(call):
    store, path = _locate(call)
    return {"state": f"{path}: {_stat(store, path)['size']} bytes"}


@_operation
def get_file_stat(call):
    file = _stat(*_locate(call))
    figures = {"lso": file["size"], "mtime_ns": file["mtime_ns"], "l0": file["ondisk_size"]}
    return dict.fromkeys(["flags", *messages.STAT_FIGURES], 0) | figures


@_operation
def delete(call):
    store, path = _locate_to_change(call)
    store.unlink(path, None)


@_operation
def rename(call):
    store, path = _locate_to_change(call, "old_path")
    target_store, target = _locate(call, "new_path")
    if store is not target_store or path == target:
        raise Refusal(codes.INVALID_REQUEST)
    store.rename(path, target, None, call.capabilities["posix_rename"])


@_operation
def get_space_usage(call):
    store, path = call.view.resolve(call.fields["path"])
    if not store:
        return {"space_usage": call.view.usage("")}
    store.stat(path)
    return {"space_usage": store.usage(path)}


# Administration


@_operation
def get_trust_secret(call):
    return {"secret": call.site.journal.secret(f"trust-secret-{call.fields['trust_type']}")}


@_operation
def account_set_immutability(call):
    lifetimes = call.site.sessions.snapshot_lifetimes
    lifetimes[call.fields["account_name"]] = call.fields["snapshot_lifetime_hr"]


@_operation
def account_get_immutability(call):
    lifetimes, default = call.site.sessions.snapshot_lifetimes, call.settings["snapshot_lifetime"]
    return {"snapshot_lifetime_hr": lifetimes.get(call.fields["account_name"], default)}


@_operation
def file_pull_start(call):
    return {"file_state": f"{call.fields['path']}: pulling"}


@_operation
def rp_cluster_space_usage(call):
    store = call.view.account.store
    return {"used_space": store.usage(), "free_space": store.room()}


@_operation
def proxy_session_open(call):
    call.site.sessions.proxy_sessions.add(call.fields["id"])


def _open_proxy_sessions(call):
    if call.fields["id"] not in call.site.sessions.proxy_sessions:
        raise Refusal(codes.NOT_FOUND)
    return call.site.sessions.proxy_sessions


@_operation
def proxy_session_close(call):
    _open_proxy_sessions(call).remove(call.fields["id"])


@_operation
def proxy_pass(call):
    """The party behind the session answers with what it was sent."""
    _open_proxy_sessions(call)
    return {"inner_head": call.fields["inner_head"], "data": call.data}
