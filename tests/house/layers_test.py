"""The order of the rooms, and of the folders inside them, is the architecture: no include may go
past what a room's CMakeLists.txt declares."""

import os
import re
import unittest
from dataclasses import dataclass
from pathlib import Path, PurePath

SOURCES = Path(__file__).parents[2] / "src"
# libplinth defines the type identity of Common::Error, so it sees that corner of core.
EXCEPTIONS = {"plinth": ["core"]}
# The wire codecs, and the connection that they work on, are also for programs that pass the
# protocol's messages on, or answer them.
EXPORTED = [
    "liborvel_client/connect/handshake.h",
    "liborvel_client/session/connection.h",
    "liborvel_client/v1/codec.h",
    "liborvel_client/v2/admin/codec.h",
]
TOP = PurePath(".")


@dataclass
class Room:
    name: str
    path: str
    uses: list
    folders: dict  # Each declared folder with those that it names, from the ground up.

    def includes(self):
        """Yields (file, included path) for the room's sources, its tests aside."""
        for path in (SOURCES / self.path).rglob("*"):
            file = path.relative_to(SOURCES)
            is_test = file.stem.endswith("_test") or "testing" in file.parts
            if file.suffix in (".h", ".cc") and not is_test:
                for included in re.findall(r'^#include "(.*)"', path.read_text(), re.MULTILINE):
                    yield file, PurePath(included)

    def folder_of(self, file):
        """The innermost declared folder around a file; for none, the folder that it is in."""
        parents = file.relative_to(self.path).parents
        return next((folder for folder in parents[:-1] if folder in self.folders), parents[0])

    def reach(self, folder):
        """The folders whose headers `folder` may include."""
        around = set(folder.parents) - ({TOP} & self.folders.keys())
        return {folder, *around}.union(*map(self.reach, self.folders.get(folder, [])))


def read_rooms():
    """Yields the rooms from the ground up, as trelvik_room recorded them."""
    for line in Path(os.environ["TRELVIK_BUILD"], "rooms.txt").read_text().split("\n"):
        if line:
            head, *rows = line.split("|")
            name, path, *uses = head.split()
            rows = [[PurePath(word) for word in row.replace(":", " ").split()] for row in rows]
            yield Room(name, path, uses, {row[0]: row[1:] for row in rows})


class Layers(unittest.TestCase):
    maxDiff = None

    def test_rooms_and_folders_use_only_those_below_them(self):
        rooms = {room.name: room.uses for room in read_rooms()}
        for table in [rooms, *(room.folders for room in read_rooms())]:
            below = set()
            for name, uses in table.items():
                self.assertLessEqual(set(uses), below, name)
                below.add(name)

    def test_includes_follow_the_link_lines(self):
        paths = {room.name: room.path for room in read_rooms()}
        strays = []
        for room in read_rooms():
            allowed = [room.name, *room.uses, *EXCEPTIONS.get(room.name, [])]
            strays += [
                f"{file} includes {included}"
                for file, included in room.includes()
                if not any(included.is_relative_to(paths[name]) for name in allowed)
            ]
        self.assertEqual(strays, [])

    def test_includes_follow_the_order_of_the_folders(self):
        strays = []
        for room in filter(lambda room: room.folders, read_rooms()):
            for file, included in room.includes():
                folder = room.folder_of(file)
                if folder != TOP and folder not in room.folders:
                    strays.append(f"{file} lies in no declared folder")
                elif included.is_relative_to(room.path):
                    target = room.folder_of(included)
                    # What a folder's headers declare may be made of the folders inside it.
                    assembles = file.suffix == ".cc" and folder in target.parents
                    if target not in room.reach(folder) and not assembles:
                        strays.append(f"{file} includes {included}")
        self.assertEqual(strays, [])

    def test_of_a_library_only_the_top_folder_is_seen_from_outside(self):
        libraries = [room.path for room in read_rooms() if room.path.startswith("lib")]
        strays = [
            f"{file} includes {included}"
            for room in read_rooms()
            for file, included in room.includes()
            if included.parts[0] in libraries and len(included.parts) > 2
            if included.parts[0] != room.path or (len(file.parts) == 2 and file.suffix == ".h")
        ]
        self.assertEqual(strays, [])

    def test_a_library_exports_only_what_its_top_folder_declares(self):
        strays = [
            str(path.relative_to(SOURCES))
            for path in SOURCES.glob("lib*/*/**/*.*")
            if "TRELVIK_EXPORT" in path.read_text()
        ]
        self.assertEqual(sorted(strays), EXPORTED)
