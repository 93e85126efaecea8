"""Sends a small tree through all commands of archive_bench, from the loop and from a plain thread."""

import fcntl
import os
import random
import resource
import shutil
import signal
import subprocess
import tempfile
import time
import unittest
from pathlib import Path

from bench.archive.trees import describe

PROGRAM = Path(os.environ["TRELVIK_BUILD"]) / "bin/archive_bench"
FORGER = PROGRAM.with_name("archive_forger")
LOOP, THREAD = [], ["--plain-thread"]
MIB = 1 << 20


def noise(size):
    return random.Random(size).randbytes(size)


def plant(tree):
    (tree / "a/empty folder").mkdir(parents=True)
    (tree / "A").mkdir()
    for name in ["a/b", "A/b", "a.b", "ab", "a\\b", "end\\", "line\nend", os.fsdecode(b"\xff\xc3")]:
        (tree / name).write_bytes(os.fsencode(name))
    for size in [0, 65536, 2 * MIB - 1, 2 * MIB, 9 * MIB + 1]:
        (tree / f"a/{size}").write_bytes(noise(size))
    for number in range(300):
        (tree / f"A/{number}").write_bytes(noise(number))
    (tree / "link").symlink_to("a")
    (tree / "dangling").symlink_to("no\\where")
    if os.geteuid() == 0:
        os.chown(tree / "ab", 12, 34)
        os.chown(tree / "link", 56, 78, follow_symlinks=False)
    (tree / "ab").chmod(0o4751)
    for name in ["ab", "a", "link"]:
        os.utime(tree / name, ns=(1, 1_234_567_890_123_456_789), follow_symlinks=False)


def change(tree):
    os.truncate(tree / f"a/{9 * MIB + 1}", 3 * MIB)
    os.truncate(tree / "a/65536", 0)
    (tree / "a/0").write_bytes(b"grown")
    (tree / "a\\b").unlink()
    shutil.rmtree(tree / "A")
    (tree / "A").write_bytes(b"was a folder")
    (tree / "a.b").unlink()
    (tree / "a.b").mkdir()
    (tree / "link").unlink()
    (tree / "link").mkdir()
    (tree / "link/b").write_bytes(b"was reached through a link")
    (tree / "a/b").unlink()
    (tree / "a/b").symlink_to("0")


class Commands(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.tree, self.archive = self.folder / "tree", self.folder / "archive"
        self.environment = {k: v for k, v in os.environ.items() if k != "ARCHIVE_PASSWORD"}
        plant(self.tree)

    def bench(self, way, command, *operands, status=0, **options):
        """Gives the output, or after a failure the complaint."""
        done = subprocess.run([PROGRAM, *way, command, self.archive, *operands], text=True,
                              errors="replace", capture_output=True, env=self.environment,
                              **options)
        self.assertEqual(done.returncode, status, done.stderr)
        return done.stderr if status else done.stdout

    def forge(self, *words):
        subprocess.run([FORGER, self.archive, *words], env=self.environment, check=True)

    def restored(self, way, *slice_id):
        out = Path(tempfile.mkdtemp(dir=self.folder))
        self.bench(way, "restore", out, *slice_id)
        return describe(out)

    def assert_no_restore(self, way, *slice_id):
        self.bench(way, "restore", tempfile.mkdtemp(dir=self.folder), *slice_id, status=1)

    def round_trips(self, writer, reader):
        first = describe(self.tree)
        self.assertEqual(self.bench(writer, "backup", self.tree), "slice 1\n")
        change(self.tree)
        self.assertEqual(self.bench(writer, "backup", self.tree), "slice 2\n")
        self.bench(reader, "validate")
        self.assertEqual(self.restored(reader, "1"), first)
        self.assertEqual(self.restored(reader), describe(self.tree))

        self.bench(reader, "remove", "1")
        self.assertLess((self.archive / "bench").stat().st_blocks * 512, 10 * MIB)
        self.bench(writer, "validate")
        self.assertEqual(self.restored(writer), describe(self.tree))
        for missing in ["0", "1", "3", "2x"]:
            self.assert_no_restore(reader, missing)
            self.bench(writer, "remove", missing, status=1)

    def test_a_thread_reads_what_the_loop_wrote(self):
        self.round_trips(LOOP, THREAD)

    def test_the_loop_reads_what_a_thread_encrypted(self):
        self.environment["ARCHIVE_PASSWORD"] = "right"
        self.round_trips(THREAD, LOOP)
        self.environment["ARCHIVE_PASSWORD"] = "wrong"
        self.assert_no_restore(LOOP)
        del self.environment["ARCHIVE_PASSWORD"]
        self.assert_no_restore(LOOP)
        self.bench(LOOP, "backup", self.tree, status=1)

    def interrupted_backup(self, interrupt):
        """Calls `interrupt` in the midst of a file without an end; gives the backup's status."""
        size = (self.archive / "bench").stat().st_size
        with open(self.tree / "huge", "wb") as huge:
            huge.write(os.urandom(16 * MIB))
            huge.truncate(1 << 40)
        with subprocess.Popen([PROGRAM, "backup", self.archive, self.tree],
                              env=self.environment) as backup:
            try:
                while backup.poll() is None and (self.archive / "bench").stat().st_size < size + MIB:
                    time.sleep(0.01)
                interrupt(backup)
                return backup.wait(timeout=120)
            finally:
                backup.kill()
                (self.tree / "huge").unlink()

    def test_a_killed_backup_leaves_the_last_slice(self):
        first = describe(self.tree)
        self.bench(LOOP, "backup", self.tree)
        self.assertEqual(self.interrupted_backup(lambda backup: backup.kill()), -signal.SIGKILL)
        self.assertEqual(self.restored(LOOP), first)
        self.bench(THREAD, "backup", self.tree)
        self.assertEqual(self.restored(LOOP), describe(self.tree))

    def test_a_file_that_changes_while_it_is_read_is_a_failure(self):
        self.bench(LOOP, "backup", self.tree)
        self.assertEqual(self.interrupted_backup(lambda _: os.truncate(self.tree / "huge", 0)), 1)

    def test_a_leased_file_is_named_and_stays_as_it_was_in_the_last_slice(self):
        signal.signal(signal.SIGIO, signal.SIG_IGN)  # It comes when somebody waits for the lease.
        small, large = "a.b", f"a/{9 * MIB + 1}"
        expected = describe(self.tree)
        expected.pop(f"./{small}")
        for way, name in [(LOOP, small), (THREAD, large)]:
            with self.subTest(name), open(self.tree / name, "r+b") as leased:
                leased.write(b"changed")
                leased.flush()
                fcntl.fcntl(leased, fcntl.F_SETLEASE, fcntl.F_WRLCK)
                complaint = self.bench(way, "backup", self.tree, status=1, timeout=30)
                self.assertEqual(complaint.count("cannot"), 1)
                self.assertIn(f"cannot store {name}: ", complaint)
            restored = self.restored(way)
            restored.pop(f"./{small}", None)
            self.assertEqual(restored, expected)

    def test_only_a_folder_of_ones_own_is_restored_into(self):
        if os.geteuid() != 0:
            self.skipTest("needs a second user")
        self.bench(LOOP, "backup", self.tree)
        out = tempfile.mkdtemp(dir=self.folder)
        os.chown(out, 65534, 65534)
        self.assertIn("another user", self.bench(LOOP, "restore", out, status=1))
        self.assertEqual(os.listdir(out), [])

    def test_an_open_slice_is_not_restored_and_goes_with_the_next_backup(self):
        self.archive.mkdir()
        self.forge("open", "file", "stray", "bytes")
        self.assert_no_restore(LOOP)
        for way, open_slice, next_slice in [(LOOP, 1, 2), (THREAD, 3, 4)]:
            self.assertIn("it is unfinished",
                          self.bench(way, "restore", self.folder / "out", str(open_slice), status=1))
            self.assertEqual(self.bench(way, "backup", self.tree), f"slice {next_slice}\n")
            self.assert_no_restore(way, str(open_slice))
            self.forge("open", "file", "stray", "bytes")
            self.assertEqual(self.restored(way), describe(self.tree))
        self.bench(LOOP, "validate")

    def test_nothing_is_restored_outside_the_folder(self):
        outside = self.folder / "outside"
        outside.mkdir()
        self.archive.mkdir()
        for entries in [["file", "../outside/x", "bytes"],
                        ["folder", "..", "", "folder", "../outside", "", "file", "../outside/x", ""],
                        ["file", f"{outside}/x", "bytes"],
                        ["link", "door", outside, "file", "door/x", "bytes"]]:
            with self.subTest(entries):
                self.forge("finished", *entries)
                self.assert_no_restore(THREAD)
                self.assertEqual(os.listdir(outside), [])

        self.bench(LOOP, "backup", self.tree)
        for name, target in [("a", outside), ("ab", outside / "x")]:
            out = Path(tempfile.mkdtemp(dir=self.folder))
            (out / name).symlink_to(target)
            self.bench(LOOP, "restore", out, status=1)
            self.assertEqual(os.listdir(outside), [])

    def test_no_room_is_a_failure_that_loses_nothing(self):
        def limit_files():
            signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
            resource.setrlimit(resource.RLIMIT_FSIZE, (4 * MIB, 4 * MIB))

        next_volume = self.archive / "bench-0001"  # There the archive would go on.
        next_volume.mkdir(parents=True)
        self.bench(LOOP, "backup", self.tree, status=1, preexec_fn=limit_files)
        next_volume.rmdir()
        self.assert_no_restore(LOOP)
        self.bench(LOOP, "backup", self.tree)
        self.bench(LOOP, "restore", self.folder / "out", status=1, preexec_fn=limit_files)
        self.assertEqual(self.restored(LOOP), describe(self.tree))

    def test_damage_and_a_file_in_the_way_are_failures(self):
        self.bench(LOOP, "backup", self.tree)
        self.bench(LOOP, "restore", self.tree, status=1)
        with open(self.archive / "bench", "r+b") as file:
            file.seek(5 * MIB)
            file.write(bytes(8192))
        self.bench(LOOP, "validate", status=1)
        self.assert_no_restore(LOOP)
