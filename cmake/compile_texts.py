"""Makes the header of TEXT_ identifiers and the message file from the one list of texts.

usage: compile_texts.py LIST HEADER MESSAGE_FILE

The list's syntax is described at its top, the message file in docs/message-file.md.
"""

import itertools
import json
import re
import struct
import sys
from pathlib import Path

VERIFIER = 1660
FIRST_SLOT = 8
SLOT_SIZE = 4
ENTRY = re.compile(r'(TEXT_[A-Z0-9_]+)(?:@(\d+))?\s+(".*")')


def parse(listing):
    """Returns {name: (identifier, text)}; raises ValueError naming the first bad line."""
    texts, fixed = {}, {}
    for number, line in enumerate(listing.splitlines(), 1):
        if not line.strip() or line.startswith("#"):
            continue
        try:
            add_entry(line.strip(), texts, fixed)
        except ValueError as problem:
            raise ValueError(f"line {number}: {problem}") from None
    free = (slot for slot in itertools.count(FIRST_SLOT, SLOT_SIZE) if slot not in fixed.values())
    return {name: (fixed.get(name) or next(free), text) for name, text in texts.items()}


def add_entry(line, texts, fixed):
    match = ENTRY.fullmatch(line)
    if not match:
        raise ValueError('expected TEXT_NAME "text"')
    name, identifier, text = match.groups()
    if name in texts:
        raise ValueError(f"{name} is there twice")
    texts[name] = json.loads(text)
    if identifier:
        slot = int(identifier)
        if slot < FIRST_SLOT or slot % SLOT_SIZE or slot in fixed.values():
            raise ValueError(f"{slot} is not a free slot")
        fixed[name] = slot


def slots_end(entries):
    return max((slot for slot, _ in entries.values()), default=FIRST_SLOT) + SLOT_SIZE


def message_file(entries):
    texts = dict(entries.values())
    table_end = slots_end(entries)
    table, body = b"", b"\0\0"  # The slots between identifiers share this empty text.
    for slot in range(FIRST_SLOT, table_end, SLOT_SIZE):
        start = table_end
        if slot in texts:
            start += len(body)
            body += (texts[slot] + "\0").encode("utf-16-le")
        table += struct.pack("<I", start - slot)
    return struct.pack("<II", table_end + len(body), VERIFIER) + table + body


def header(entries):
    lines = ["// Made from resources/texts.txt.", "#pragma once", ""]
    lines += ['#include "trelvik/core/text_id.h"', ""]
    lines += [
        f"inline constexpr TextFromMessageFile {name}{{{identifier}}};"
        for name, (identifier, _) in entries.items()
    ]
    lines += ["", "// Every identifier lies below this offset."]
    lines += [f"inline constexpr uint32_t kTextSlotsEnd = {slots_end(entries)};"]
    return "\n".join(lines) + "\n"


def write_if_changed(path, content):
    """Rewording a text leaves the header alone, so that nothing is compiled again."""
    if not path.exists() or path.read_bytes() != content:
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(content)


def main():
    listing, header_path, messages_path = map(Path, sys.argv[1:])
    try:
        entries = parse(listing.read_text(encoding="utf-8"))
    except ValueError as problem:
        sys.exit(f"{listing}: {problem}")
    write_if_changed(header_path, header(entries).encode())
    write_if_changed(messages_path, message_file(entries))


if __name__ == "__main__":
    main()
