"""The order of the rooms is the architecture: no include may go past a room's link line."""

import os
import re
import unittest
from pathlib import Path

SOURCES = Path(__file__).parents[2] / "src"
# libplinth defines the type identity of Common::Error, so it sees that corner of core.
EXCEPTIONS = {"plinth": ["core"]}


def read_rooms():
    """Yields (name, folder, used rooms) from the ground up, as trelvik_room recorded them."""
    for line in Path(os.environ["TRELVIK_BUILD"], "rooms.txt").read_text().splitlines():
        if line:
            name, folder, *uses = line.split()
            yield name, folder, uses


def includes(folder):
    """Yields (file, included path) for a room's sources, its tests aside."""
    for path in (SOURCES / folder).rglob("*"):
        is_test = path.stem.endswith("_test") or "testing" in path.relative_to(SOURCES).parts
        if path.suffix in (".h", ".cc") and not is_test:
            for included in re.findall(r'^#include "(.*)"', path.read_text(), re.MULTILINE):
                yield path.relative_to(SOURCES), included


class Layers(unittest.TestCase):
    def test_rooms_use_only_rooms_below_them(self):
        below = set()
        for name, _, uses in read_rooms():
            self.assertLessEqual(set(uses), below, name)
            below.add(name)

    def test_includes_follow_the_link_lines(self):
        folders = {name: folder + "/" for name, folder, _ in read_rooms()}
        strays = []
        for name, folder, uses in read_rooms():
            allowed = tuple(folders[room] for room in [name, *uses, *EXCEPTIONS.get(name, [])])
            strays += [
                f"{path} includes {included}"
                for path, included in includes(folder)
                if not included.startswith(allowed)
            ]
        self.assertEqual(strays, [])
