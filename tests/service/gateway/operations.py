"""The short requests. Each function takes a `session.Call` and returns its answer's values."""

import time

from ..link import Breach
from . import codes, messages, store as stores, views
from .codes import Refusal

_CREATE, _TRUNCATE, _REPLACE_LOCKS, _OPTIONAL_FEATURE = 0x01, 0x02, 0x08, 0x10
_OPEN_FLAGS = _CREATE | _TRUNCATE | _REPLACE_LOCKS | _OPTIONAL_FEATURE
_TAIL_BYTES = 0x14000000
_LONGEST_LISTING_PREFIX = 255
_LONGEST_USAGE_PREFIX = 7
_WHOLE_FILE = 2**64 - 1


def _lock_level(call):
    level = call.fields["lock_level"]
    if level > stores.ALONE:
        raise Breach(f"there is no lock level {level}")
    if level != stores.READ:
        call.require_writable()
    return level


def _open(call):
    flags, level = call.fields["flags"], _lock_level(call)
    if flags & ~_OPEN_FLAGS or call.fields["lock_id"]:
        raise Breach(f"open with unknown flags in {flags:#x}, or with a lock id")
    if flags & _TRUNCATE and level != stores.ALONE:
        raise Breach(f"a truncating open asks for lock level {level}")
    if flags & _REPLACE_LOCKS and not call.capabilities["replace_locks_on_open"]:
        raise Breach("open replaces locks without the capability")
    if flags & _OPTIONAL_FEATURE and not call.settings["optional_open_feature"]:
        raise Refusal(codes.NOT_SUPPORTED)
    if flags & _CREATE:
        call.require_writable()
    store, path = call.locate()
    lock_id = store.open(
        path, level, flags & _CREATE, flags & _REPLACE_LOCKS, client=call.client_id
    )
    if flags & _TRUNCATE:
        store.truncate(path)
    return store.stat(path) | {"lock_id": lock_id}


def _lock(call):
    store, path = call.locate()
    store.renew(path, call.fields["lock_id"], _lock_level(call))
    return {"lock_id": call.fields["lock_id"]}


def _unlock(call):
    store, path = call.locate()
    store.unlock(path, call.fields["lock_id"])


def _punch_holes(call):
    store, path = call.locate()
    bounds = call.fields["bounds"]
    ranges = list(zip(bounds[::2], bounds[1::2]))
    if len(bounds) % 2 or any(start > end for start, end in ranges):
        raise Breach("punch_holes with an odd count, or a range that ends before it starts")
    store.require_write_lock(path, call.fields["lock_id"])
    size = store.stat(path)["size"]
    if not call.view.has_proxy_handles:
        if store.level_of(path, call.fields["lock_id"]) != stores.ALONE:
            raise Breach("punch_holes without lock level 2")
    if not call.capabilities["punch_hole_tail"] and max(bounds, default=0) + _TAIL_BYTES >= size:
        raise Refusal(codes.NOT_SUPPORTED)
    # A client may count bytes that it has not sent yet; there is nothing to free of those.
    store.punch_holes(path, [(min(start, size), min(end, size)) for start, end in ranges])


def _list_for_ever(call, layout):
    file = {"name": "n" * 250, "type": stores.FILE, "mtime_us": 0, "size": 0, "ondisk_size": 0}
    entries = messages.encode(layout, file) * 4096
    call.answer({"count": 2**31 - 1, "entries": entries})
    while True:
        call.link.write(entries)


def _dirlist(call):
    layout = messages.TYPED_ENTRY if call.message.capability else messages.PLAIN_ENTRY
    if call.effects.get("endless"):
        _list_for_ever(call, layout)
    listing = call.view.listing(views.within(_LONGEST_LISTING_PREFIX, call.fields["prefix"]))
    changes = call.effects.get("answer", {})
    call.record["typed"] = bool(call.message.capability)
    entries = [{"name": name} | file | changes for name, file in listing.items()]
    encoded = b"".join(messages.encode(layout, entry) for entry in entries)
    return {"count": len(entries), "entries": encoded}


def _stat(call):
    store, path = call.locate()
    call.record["typed"] = bool(call.message.capability)
    return store.stat(path)


def _space_usage(call):
    prefix = views.within(_LONGEST_USAGE_PREFIX, call.fields["prefix"])
    account = call.view.account
    limit = 0 if call.view.read_only else account.quota
    limits = {"hard_limit": limit, "soft_limit": int(limit / account.divider)}
    return limits | {"current": call.view.usage(prefix), "spare": 7}


def _file_state(call):
    store, path = call.locate()
    return {"state": f"{path}: {store.stat(path)['size']} bytes"}


def _unlink(call):
    call.require_writable()
    store, path = call.locate()
    store.unlink(path, call.fields["lock_id"])


def _rename(call):
    call.require_writable()
    (store, path), (target_store, target) = call.locate(), call.locate("new_")
    if store is not target_store or path == target:
        raise Refusal(codes.INVALID_REQUEST)
    store.rename(path, target, call.fields["lock_id"], call.capabilities["posix_rename"])


def _create_snapshot(call):
    store, path = call.locate()
    store.require_write_lock(path, call.fields["lock_id"])
    size = store.stat(path)["size"]
    if call.fields["offset"] not in (size, _WHOLE_FILE):
        raise Breach(f"a snapshot at {call.fields['offset']} of a file of {size} bytes")
    store.state(path).snapshots.append((time.time_ns() // 1000, size))


def _get_snapshots(call):
    store, path = call.locate()
    store.level_of(path, call.fields["lock_id"])
    snapshots = [{"time": when, "size": size} for when, size in store.state(path).snapshots]
    return {
        "lifetime_hr": call.settings["snapshot_lifetime"],
        "count": len(snapshots),
        "entries": b"".join(messages.encode("time:u64 size:u64", each) for each in snapshots),
    }


def _renounce_ownership(call):
    store, path = call.locate()
    store.stat(path)


BY_NAME = {
    "open": _open,
    "lock": _lock,
    "unlock": _unlock,
    "punch_holes": _punch_holes,
    "dirlist": _dirlist,
    "stat": _stat,
    "space_usage": _space_usage,
    "file_state": _file_state,
    "unlink": _unlink,
    "rename": _rename,
    "create_snapshot": _create_snapshot,
    "get_snapshots": _get_snapshots,
    "renounce_ownership": _renounce_ownership,
}
