"""`examples/archive` as people run it: every night, whatever has happened since the last one."""

import itertools
import os
import shutil
import stat
import subprocess
import tempfile
import time
import zlib
from pathlib import Path

from tests.house.installed import ROOT, Installed, run
from tests.service import Service

MB = 1_000_000


def contents_of(folder):
    return {str(each.relative_to(folder)): each.read_bytes()
            for each in folder.rglob("*") if each.is_file()}


def tree_of(folder):
    """All that a backup keeps, and of the folder itself too."""
    tree = {}
    for path in folder, *folder.rglob("*"):
        status = path.lstat()
        if stat.S_ISFIFO(status.st_mode):
            continue
        content = (os.readlink(path) if path.is_symlink() else
                   zlib.crc32(path.read_bytes()) if path.is_file() else None)
        tree[str(path.relative_to(folder))] = (stat.filemode(status.st_mode), status.st_uid,
                                               status.st_gid, status.st_mtime_ns // 1000, content)
    return tree


class ArchiveExample(Installed):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        sources = shutil.copytree(ROOT / "examples", cls.folder / "sources/impatient")
        # So that little has to be written before a crash leaves some of it.
        (patient,) = (each for each in (sources / "archive").glob("*.cc")
                      if "30'000" in each.read_text())
        patient.write_text(patient.read_text().replace("30'000", "0"))
        cls.program = cls.build_example("archive", sources)

    def setUp(self):
        self.home = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.files, self.store = self.home / "files", self.home / "store"
        self.files.mkdir()
        self.store.mkdir()
        self.archive_file = self.store / "files.qmrf"

    def archive(self, what, folder=None, *store, before=(), **environment):
        return run(*before, self.program, what, self.files if folder is None else folder,
                   *(store or [self.store]),
                   env=os.environ | {"ARCHIVE_PASSWORD": "right"} | environment)

    def restored(self, *store, **environment):
        folder = Path(tempfile.mkdtemp(dir=self.home)) / "restored"
        self.archive("restore", folder, *store, **environment)
        return folder

    def back_up_and_after(self, size, meanwhile):
        begin = self.archive_file.stat().st_size if self.archive_file.exists() else 0
        with subprocess.Popen([self.program, "backup", self.files, self.store], text=True,
                              env=os.environ | {"ARCHIVE_PASSWORD": "right"},
                              stderr=subprocess.PIPE) as backup:
            while not self.archive_file.exists() or self.archive_file.stat().st_size < begin + size:
                self.assertIsNone(backup.poll())
                time.sleep(0.001)
            meanwhile(backup)
            said = backup.stderr.read()
        return backup.returncode, said

    def kill_backup_after(self, size):
        self.back_up_and_after(size, subprocess.Popen.kill)

    def service(self, **scenario):
        service = self.enterContext(Service({"https_port": 0} | scenario))
        where = service.describe()
        return service, (where["gateway"]["host_port"], service.client_certificate()["pem"],
                         where["authority"])

    def back_up_and_restore(self, *store):
        (self.files / "photos").mkdir()
        for name, content in (("notes", b"text"), ("photos/back\\slash", os.urandom(3 * MB)),
                              ("photos/empty", b""), ("deleted", b"old")):
            (self.files / name).write_bytes(content)
        self.archive("backup", None, *store)
        (self.files / "deleted").unlink()
        (self.files / "notes").chmod(0o640)
        os.utime(self.files / "photos/back\\slash", (1, 1))
        self.archive("backup", None, *store)
        self.archive("verify", None, *store)
        self.archive("prune", None, *store)

        self.assertEqual(tree_of(self.restored(*store)), tree_of(self.files))

    def test_in_a_folder(self):
        self.back_up_and_restore()
        self.assertLess(self.archive_file.stat().st_size, 3.5 * MB, "bytes were stored twice")
        with self.assertRaisesRegex(AssertionError, "ARCHIVE_PASSWORD is wrong"):
            self.archive("verify", ARCHIVE_PASSWORD="wrong")
        with self.assertRaisesRegex(AssertionError, "files.qmrf No such file"):
            self.archive("verify", None, self.home)
        with self.assertRaisesRegex(AssertionError, "absent: No such file"):
            self.archive("backup", self.home / "absent")
        with self.assertRaisesRegex(AssertionError, "No such file"):
            self.archive("backup", "", before=("timeout", "9"))  # Else it might be the whole disk.
        for number in "0", "99", "1x", str((1 << 32) + 1):
            with self.assertRaises(AssertionError, msg=number):
                self.archive("restore", self.home / "absent", ARCHIVE_BACKUP=number)
            self.assertFalse((self.home / "absent").exists(), number)

    def test_on_the_service(self):
        service, store = self.service()
        self.back_up_and_restore(*store)
        with self.assertRaisesRegex(AssertionError, "certificate could not be verified"):
            self.archive("verify", None, *store[:2], service.stranger_authority())

    def test_each_night_comes_back_as_it_was(self):
        def git(folder, *arguments):
            return run("git", "-c", "user.name=me", "-c", "user.email=me", "-C", folder, *arguments,
                       env=os.environ | {"GIT_CONFIG_GLOBAL": os.devnull})

        def file(path):
            path.write_text(path.name)

        def folder(path):
            path.mkdir()
            (path / "inside").write_text(path.name)

        def link(path):
            path.symlink_to("../shared")  # Which also has something inside.

        folder(project := self.files / "project")
        git(project, "init", "--quiet")
        git(project, "add", "inside")
        git(project, "commit", "--quiet", "--message=first")
        git(project, "gc", "--quiet")  # This leaves folders empty that git needs.
        folder(shared := self.files / "shared")
        folder(shared / "folder")
        shared.chmod(0o2770)
        folder(closed := self.files / "closed")
        closed.chmod(0o500)
        (self.files / "nowhere").symlink_to("absent")
        (self.files / "elsewhere").symlink_to(self.store)
        file(program := self.files / "program")
        with open(sparse := self.files / "sparse", "wb") as disk_image:
            disk_image.write(b"data")
            disk_image.truncate(100 * MB)
        if os.geteuid() == 0:
            for path in program, project / "inside", shared, closed, self.files / "nowhere":
                os.chown(path, 1234, 5678, follow_symlinks=False)
        program.chmod(0o4755)

        nights = []
        pairs = list(itertools.permutations((file, folder, link, os.mkfifo), 2))
        for night in range(2):
            for pair in pairs:
                alone = self.files / " to ".join(kind.__name__ for kind in pair)
                if night:
                    (alone / "it").rename(self.home / alone.name)
                else:
                    alone.mkdir()
                pair[night](alone / "it")
            self.archive("backup")
            nights.append(tree_of(self.files))
            if os.geteuid() != 0:  # It would be somebody else's program that runs as him.
                nights[night]["program"] = "-rwxr-xr-x", *nights[night]["program"][1:]

        for backup, night in zip(self.archive("list").splitlines(), nights, strict=True):
            restored = self.restored(ARCHIVE_BACKUP=backup.split()[0])
            self.assertEqual(tree_of(restored), night)
            self.assertLess((restored / sparse.name).stat().st_blocks, 1000)
            git(restored / "project", "fsck")
            self.assertEqual(git(restored / "project", "status", "--porcelain"), "")

    def test_a_file_that_was_half_stored_and_cannot_be_read_now_keeps_its_last_version(self):
        (self.files / "folder").mkdir()
        (self.files / "large").write_text("first")
        for text in map(str, range(11)):
            (self.files / "folder/small").write_text(text)
            self.archive("backup")
        # What is behind the link is stored under its own name alone.
        (self.files / "folder").rename(self.files / "moved")
        (self.files / "folder").symlink_to("moved")
        (self.files / "moved/small").write_text("changed")

        for _ in range(2):
            (self.files / "large").write_bytes(os.urandom(60 * MB))
            self.kill_backup_after(30 * MB)
            self.archive("prune")  # The first time it removes the half backup, which is in the way.
        (self.files / "large").chmod(0)
        no_rights = "setpriv", "--bounding-set=-dac_override,-dac_read_search"
        with self.assertRaisesRegex(AssertionError, "large: Permission denied"):
            self.archive("backup", before=() if os.geteuid() else no_rights)
        self.assertEqual(contents_of(self.restored()),
                         {"large": b"first", "moved/small": b"changed"})

    def test_a_file_may_go_during_the_backup_and_the_folder_may_move_but_not_be_emptied(self):
        def delete_one(_):
            (self.files / "short-lived").unlink()

        def replace(_):
            self.files.rename(self.home / "moved")
            self.files.mkdir()
            (self.files / "other").write_text("text")

        def empty(_):  # So a share looks whose server has lost the disk.
            for file in self.files.iterdir():
                file.unlink()

        for go_away, code, folder in ((delete_one, 0, self.files), (replace, 0, self.home / "moved"),
                                      (empty, 1, None)):
            (self.files / "large").write_bytes(os.urandom(60 * MB))
            (self.files / "short-lived").write_text("text")
            self.assertEqual(self.back_up_and_after(20 * MB, go_away)[0], code)
            if folder:
                stored = contents_of(folder)
            self.assertEqual(contents_of(self.restored()), stored)

    def test_a_folder_that_is_open_may_get_another_place(self):
        folder, moved, later = (self.files / name for name in ("folder", "moved", "later"))

        def rename(_):
            folder.rename(moved)

        def replace(_):
            folder.rename(moved)
            folder.mkdir()
            (folder / "other").write_text("text")

        def rename_a_later_one(_):
            later.rename(moved)

        def move_out_of_a_later_one(_):
            (later / "small").rename(self.files / "small")

        def unmount(_):
            subprocess.run(["umount", "--lazy", "--quiet", folder], check=False)

        self.addCleanup(unmount, None)
        for go_away in rename, replace, rename_a_later_one, move_out_of_a_later_one, unmount:
            shutil.rmtree(moved, ignore_errors=True)
            for each in folder, later:
                each.mkdir(exist_ok=True)
            if go_away == unmount and subprocess.run(["mount", "-t", "tmpfs", "none", folder],
                                                     check=False).returncode != 0:
                self.skipTest("needs the right to mount a disk")
            (folder / "large").write_bytes(os.urandom(60 * MB))
            (folder / "small").write_text("text")
            for name in "small", "other":
                (later / name).write_text("text")
            stored = contents_of(self.files)
            code, said = self.back_up_and_after(20 * MB, go_away)
            missed = int(go_away == rename_a_later_one)
            self.assertEqual((code, said.count(str(later))), (missed, missed), said)
            self.assertEqual(contents_of(self.restored()), stored)

    def test_a_large_file_is_stored_in_three_tries(self):
        large = os.urandom(90 * MB)
        (self.files / "large").write_bytes(large)
        self.kill_backup_after(40 * MB)
        self.kill_backup_after(30 * MB)
        self.archive("backup")
        self.assertLess(self.archive_file.stat().st_size, 110 * MB, "a try began anew")
        # Then it changes, and becomes shorter.
        for content in large, b"new" + large[3:50 * MB + 1], b"short", b"":
            (self.files / "large").write_bytes(content)
            self.archive("backup")
            run("diff", "-r", self.files, self.restored())

    def test_zeros_that_a_power_cut_leaves_do_no_harm(self):
        (self.files / "small").write_text("text")
        self.archive("backup")
        (self.files / "large").write_bytes(os.urandom(30 * MB))
        self.kill_backup_after(20 * MB)
        # As a journal does that knows the file's size and has not got its last bytes.
        os.truncate(self.archive_file, self.archive_file.stat().st_size // 4096 * 4096 + (4 << 20))
        self.archive("backup")
        self.assertEqual([each.name for each in self.store.iterdir()], ["files.qmrf"])
        run("diff", "-r", self.files, self.restored())

    def test_half_more_room_than_ten_backups_need_is_enough(self):
        _, store = self.service(accounts={"alice": {"quota": 15 << 20}})
        for _ in range(24):
            (self.files / "changing").write_bytes(os.urandom(1 << 20))
            self.archive("backup", None, *store)
            self.archive("prune", None, *store)
        run("diff", "-r", self.files, self.restored(*store))
        # Ten backups with this do not fit, and it would stay in them for ever.
        (self.files / "changing").write_bytes(os.urandom(8 << 20))
        with self.assertRaisesRegex(AssertionError, "quota is exceeded.*prune-to-last"):
            self.archive("backup", None, *store)
        self.archive("prune-to-last", None, *store)
        self.archive("backup", None, *store)
        run("diff", "-r", self.files, self.restored(*store))

    def test_the_files_of_another_computer_stay(self):
        for number in range(10):
            (self.files / f"mine {number}").write_text("text")
        self.archive("backup")
        other = self.home / "other"
        other.mkdir()
        for name in "mine 0", *(f"theirs {number}" for number in range(10)):
            (other / name).write_text("text")
        for _ in range(2):
            with self.assertRaisesRegex(AssertionError,
                                        "(?s) 9 of .* 10 files.*ARCHIVE_NAME.*backup-anyway"):
                self.archive("backup", other)
        self.archive("backup", other, ARCHIVE_NAME="other")
        run("diff", "-r", self.files, self.restored())
        run("diff", "-r", other, self.restored(ARCHIVE_NAME="other"))
        self.archive("backup-anyway", other)
        run("diff", "-r", other, self.restored())

    def test_a_folder_may_have_new_names_every_night_but_not_be_empty(self):
        for night in range(3):
            dump = self.files / f"{night}/dump"
            dump.parent.mkdir()
            dump.write_text("text")
            self.archive("backup")
            run("diff", "-r", self.files, self.restored())
            dump.rename(self.home / "dump")
            with self.assertRaisesRegex(AssertionError, "(?s) 1 of .* 1 files.*mounted"):
                self.archive("backup")  # The folders are there, as those that disks are mounted on.
            dump.parent.rmdir()
        self.archive("backup-anyway")
        self.archive("backup")

    def test_what_the_very_first_backup_has_stored_is_restored(self):
        (self.files / "a").write_text("text")
        (self.files / "b").write_bytes(os.urandom(90 * MB))
        self.kill_backup_after(60 * MB)
        (backup,) = self.archive("list").splitlines()
        self.assertIn("unfinished", backup)
        for choice in {}, {"ARCHIVE_BACKUP": backup.split()[0]}:
            with self.assertRaisesRegex(AssertionError, "finished"):
                self.restored(**choice)
            (restored,) = self.home.glob("*/restored")
            self.assertEqual(contents_of(restored), {"a": b"text"})
            shutil.rmtree(restored)

    def test_a_restore_goes_on_after_a_damaged_file_but_not_without_its_storage(self):
        for number in range(10):
            (self.files / f"file {number}").write_bytes(os.urandom(MB))
        self.archive("backup")
        with open(self.archive_file, "r+b") as archive:
            archive.seek(5 * MB + MB // 2)
            archive.write(bytes(100))
        with self.assertRaisesRegex(AssertionError, "file 5: Data is corrupted"):
            self.restored()
        self.assertEqual(len(list(self.home.glob("*/restored/*"))), 9)

        service, store = self.service(gateway={"capabilities": {"proto_v2": "always"}})
        self.archive("backup", None, *store)
        before = service.counter("gateway.pread")
        self.restored(*store)
        reads = service.counter("gateway.pread") - before
        locked = -22
        service.add_fault({"request": "read", "nth": reads - 2, "times": 1000, "code": locked})
        with self.assertRaisesRegex(AssertionError, "locked\nNo later file was restored") as failure:
            self.restored(*store)
        self.assertEqual(str(failure.exception).count("/file "), 1)
