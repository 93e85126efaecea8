"""What a scenario may say, and what holds where it says nothing."""

import copy
import os

MIB = 1 << 20
GIB = 1 << 30

ACCOUNT = {
    "login": None,  # <name>@example.com
    "password": "secret",
    "code": None,  # the one-time code; an account that has one needs it to log in
    "registration_token": None,
    "disabled": False,
    "brand": 1,
    "common_name": None,  # <brand>#<name>
    "read_only": False,
    "quota": 2 * GIB,
    "divider": 2,
    "used": 0,  # bytes counted beside those of the files
    "directories": ["1"],
    "files": {},  # "directory/file": a text, or a number of zero bytes
    "backups_allowed": True,
    "subaccounts": [{"id": 1, "name": "first", "machine_id": "machine-1"}],
    "exceeded_instances": [],
}

SUBACCOUNT = {
    "id": 1,
    "name": "",
    "description": "",
    "machine_id": "",
    "size_mib": 0,
    "expire": 2**64 - 1,
    "modified": 1700000000,
    "blocked": False,
}

STORAGE_HOST = {"state": "up", "name": None, "hidden": False, "address": None, "port": 0}

_STANDARD_ACCOUNTS = {
    "alice": {"registration_token": "7F3A+91C2/D04E"},
    "bob": {"password": "two words", "code": "492817"},
}

_TOP = {
    "https_port": 443,
    "accounts": {},
    "account_key": os.environ.get("TARVION_ACCOUNT_KEY") or "signkey09",
    "storage": [{}],
    "extra_hosts": [],
    "certificates": dict.fromkeys(("rest", "data_centre", "registration", "gateway"), "good"),
    "gateway": {
        "tls": "any",
        "capabilities": {
            "punch_hole_tail": True,
            "get_info_file": True,
            "replace_locks_on_open": True,
            "posix_rename": True,
            "dirlistex": True,
            "snapshots": True,
            "proto_v2": "asked",
        },
        "first_sample_size": MIB,
        "typical_sample_size": MIB,
        "read_sample_size": MIB,
        "lease": 60,
        "locked_reads": False,
        "optional_open_feature": True,
        "flat_listing": False,
        "snapshot_lifetime": 24,
        "sync": True,
        "durable_lag": 12_000_000,
        "page_entries": 100,
        "largest_unaligned": 4096,
    },
    "proxy": {
        "program": None,
        "user": None,
        "password": "",
        "name": None,
        "addresses": ["up"],
        "by_name": False,
    },
    "name_servers": "absent",
    "faults": [],
    "seed": 1,
}


def merged(defaults, given):
    """`given` laid over a copy of `defaults`. A key that the defaults lack is a typing error."""
    result = copy.deepcopy(defaults)
    for key, value in given.items():
        if key not in defaults:
            raise ValueError(f"unknown key {key!r}; known: {', '.join(defaults)}")
        is_section = isinstance(defaults[key], dict) and defaults[key]
        result[key] = merged(defaults[key], value) if is_section else value
    return result


def complete(given):
    """The scenario with every default filled in."""
    scenario = merged(_TOP, given)
    scenario["storage"] = [merged(STORAGE_HOST, host) for host in scenario["storage"]]
    accounts = scenario["accounts"]
    scenario["accounts"] = {
        name: merged(ACCOUNT, _STANDARD_ACCOUNTS.get(name, {}) | accounts.get(name, {}))
        for name in _STANDARD_ACCOUNTS | accounts
    }
    return scenario
