"""What `cmake --install` delivers works away from the tree, wherever the prefix is moved."""

import os
import re
import shutil
import subprocess
import tempfile
import time
import unittest
import urllib.request
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from tests.service import Service

ROOT = Path(__file__).parents[2]
BUILD = Path(os.environ["TRELVIK_BUILD"])
COMPILER = os.environ["TRELVIK_COMPILER"]
SANITIZE = os.environ["TRELVIK_SANITIZE"]
# What users of the libraries may build with.
WARNINGS = "-Wall", "-Wextra", "-Werror"


def contents_of(folder):
    return {str(each.relative_to(folder)): each.read_bytes()
            for each in folder.rglob("*") if each.is_file()}


def run(*command, **options):
    done = subprocess.run(command, capture_output=True, text=True, check=False, **options)
    if done.returncode:
        raise AssertionError(f"{command}: {done.returncode}\n{done.stdout}{done.stderr}")
    return done.stdout


class Installed(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        run("cmake", "--install", BUILD, "--prefix", cls.folder / "first")
        cls.prefix = (cls.folder / "first").rename(cls.folder / "moved")

    def test_the_program_runs_on_its_own_libraries_and_is_hardened(self):
        program = self.prefix / "bin/trelvik"
        self.assertIn("-v2", run(program, "--help", cwd=self.folder))
        self.assertNotIn(str(BUILD), run("ldd", program))
        libraries = sorted(self.prefix.glob("lib*/**/lib*.so.1"))
        self.assertEqual(len(libraries), 5)
        for file in program, *libraries:
            self.assertIn("BIND_NOW", run("readelf", "--dynamic", file), file)
            if not SANITIZE:
                self.assertIn("__stack_chk_fail", run("nm", "--dynamic", file), file)
        if not SANITIZE:
            self.assertRegex(run("nm", "--dynamic", program), r"printf_chk@")

    def test_nothing_that_is_built_looks_for_libraries_in_the_current_folder(self):
        files = [file for file in (BUILD / "bin").iterdir() if file.suffix != ".dat"]
        files += BUILD.glob("lib*/**/lib*.so")
        paths = re.findall(r"(?:RPATH|RUNPATH).*\[(.*)\]", run("readelf", "--dynamic", *files))
        self.assertGreater(len(paths), 5)
        for path in ":".join(paths).split(":"):
            self.assertRegex(path, r"^(/|\$ORIGIN)")

    @unittest.skipIf(SANITIZE, "the sanitizers add destructors of their own")
    def test_no_library_destroys_anything_while_the_event_loop_goes_on_at_exit(self):
        for file in self.prefix.glob("lib*/**/lib*.so.1"):
            self.assertNotIn(" __cxa_atexit", run("nm", "--dynamic", file), file)

    def test_every_exported_function_stands_in_an_installed_header(self):
        headers = (self.prefix / "include/trelvik").glob("*/*.h")
        words = set(re.findall(r"\w+", "".join(header.read_text() for header in headers)))
        for file in self.prefix.glob("lib*/**/lib*.so.1"):
            symbols = run("nm", "--dynamic", "--defined-only", "--demangle", file)
            functions = re.findall(r" T (.*?)\(", symbols)
            self.assertTrue(functions, file)
            for name in functions:
                # Common::Error is the program's; programs that answer the protocol use its codecs.
                if not name.startswith(("Common::Error::", "orvel_onwire_", "msr_conn::")):
                    self.assertTrue(words.intersection(re.findall(r"\w+", name)), f"{file} {name}")

    def test_each_header_compiles_alone(self):
        include = self.prefix / "include/trelvik"
        check = [COMPILER, "-std=c++20", "-fsyntax-only", *WARNINGS, f"-I{include}", "-xc++"]
        with ThreadPoolExecutor(4) as pool:
            headers = include.glob("*/*.h")
            self.assertTrue(
                list(pool.map(lambda each: run(*check, "-include", each, os.devnull), headers)))

    def build_example(self, name, sources=ROOT / "examples"):
        build = self.folder / sources.name
        flags = " ".join(WARNINGS) + (f" -fsanitize={SANITIZE}" if SANITIZE else "")
        run("cmake", "-S", sources, "-B", build, "-GNinja",
            f"-DCMAKE_PREFIX_PATH={self.prefix}", f"-DCMAKE_CXX_COMPILER={COMPILER}",
            f"-DCMAKE_CXX_FLAGS={flags}")
        run("cmake", "--build", build, "--target", name)
        return build / name

    def archive(self, what, folder, *store, password="right"):
        return run(self.folder / "examples/archive", what, folder, *store,
                   env=os.environ | {"ARCHIVE_PASSWORD": password})

    def back_up_and_restore(self, *store):
        files = self.folder / f"files of {len(store)}"
        names = "notes", "photos/back\\slash", "photos/empty", "deleted"
        contents = dict(zip(names, (b"text", os.urandom(3_000_000), b"", b"old")))
        for name, content in contents.items():
            (files / name).parent.mkdir(parents=True, exist_ok=True)
            (files / name).write_bytes(content)
        self.archive("backup", files, *store)
        (files / "deleted").unlink()
        (files / "notes").chmod(0o640)
        os.utime(files / "photos/back\\slash", (1, 1))
        self.archive("backup", files, *store)
        self.archive("verify", files, *store)
        self.archive("prune", files, *store)

        restored = self.folder / f"restored of {len(store)}"
        self.archive("restore", restored, *store)
        self.assertEqual(contents_of(restored), {name: contents[name] for name in names[:3]})
        self.assertEqual((restored / "notes").stat().st_mode & 0o777, 0o640)
        self.assertEqual((restored / "photos/back\\slash").stat().st_mtime, 1)

    def test_the_archive_example(self):
        self.build_example("archive")
        store = self.folder / "store"
        store.mkdir()
        self.back_up_and_restore(store)
        self.assertLess((store / "files.qmrf").stat().st_size, 3_500_000, "bytes were stored twice")
        for password, folder, why in (("wrong", store, "Password"),
                                      ("right", self.folder, "files.qmrf No such file")):
            with self.assertRaisesRegex(AssertionError, why):
                self.archive("verify", self.folder, folder, password=password)
        with self.assertRaisesRegex(AssertionError, "absent: Not a directory"):
            self.archive("backup", self.folder / "absent", store)

    def test_the_archive_example_after_a_crash(self):
        sources = shutil.copytree(ROOT / "examples", self.folder / "sources/impatient")
        code = (sources / "archive.cc").read_text()
        self.assertIn("delay_ms=*/30'000", code)
        (sources / "archive.cc").write_text(code.replace("30'000", "0"))
        program = self.build_example("archive", sources)
        environment = os.environ | {"ARCHIVE_PASSWORD": "right"}
        files, store = self.folder / "files", self.folder / "interrupted"
        store.mkdir()
        (files / "folder").mkdir(parents=True)
        (files / "large").write_text("first")

        def interrupted_backup():
            (files / "large").write_bytes(os.urandom(150_000_000))
            begin = (store / "files.qmrf").stat().st_size
            with subprocess.Popen([program, "backup", files, store], env=environment) as backup:
                while (store / "files.qmrf").stat().st_size < begin + 60_000_000:
                    self.assertIsNone(backup.poll())
                    time.sleep(0.001)
                backup.kill()

        for text in map(str, range(11)):
            (files / "folder/small").write_text(text)
            run(program, "backup", files, store, env=environment)
        # What is behind the link is stored under its own name alone.
        (files / "folder").rename(files / "moved")
        (files / "folder").symlink_to("moved")
        (files / "moved/small").write_text("changed")

        interrupted_backup()
        run(program, "prune", files, store, env=environment)
        interrupted_backup()
        (files / "large").chmod(0)
        no_rights = "setpriv", "--bounding-set=-dac_override,-dac_read_search"
        with self.assertRaisesRegex(AssertionError, "large: Permission denied"):
            run(*(() if os.geteuid() else no_rights), program, "backup", files, store,
                env=environment)
        run(program, "restore", self.folder / "last", store, env=environment)
        self.assertEqual(contents_of(self.folder / "last"),
                         {"large": b"first", "moved/small": b"changed"})

    def test_the_archive_example_on_the_service(self):
        self.build_example("archive")
        with Service({"https_port": 0}) as service:
            where = service.describe()
            gateway = where["gateway"]["host_port"], service.client_certificate()["pem"]
            self.back_up_and_restore(*gateway, where["authority"])
            with self.assertRaisesRegex(AssertionError, "certificate could not be verified"):
                self.archive("verify", self.folder, *gateway, service.stranger_authority())

    def test_the_storage_client_example(self):
        with Service({"https_port": 0}) as service:
            where = service.describe()
            said = run(self.build_example("storage_client"), where["gateway"]["host_port"],
                       service.client_certificate()["pem"], where["authority"])
        self.assertEqual(said, "Hello, storage.\ngreeting: 15 bytes\n")

    def test_the_metrics_example(self):
        pipes = {"stdin": subprocess.PIPE, "stdout": subprocess.PIPE, "text": True}
        direct = urllib.request.build_opener(urllib.request.ProxyHandler({}))
        with subprocess.Popen([self.build_example("metrics")], **pipes) as program:
            url = program.stdout.readline().strip()
            print("one\ntwo", file=program.stdin, flush=True)
            deadline = time.monotonic() + 30
            while b'lines_total{kind="text"} 2' not in direct.open(url).read():
                self.assertLess(time.monotonic(), deadline)
                time.sleep(0.01)
        self.assertEqual(program.returncode, 0)

    def test_the_installed_manuals_lead_to_installed_files(self):
        pages = list(self.prefix.glob("share/doc/*/docs/*.md"))
        links = {page.parent / link for page in pages
                 for link in re.findall(r"\]\(([^):#]+)[)#]", page.read_text())}
        self.assertGreater(len(links), len(pages) // 2)
        self.assertEqual([link for link in links if not link.exists()], [])

    def test_the_manuals_quote_the_examples(self):
        for page in "archives", "storage-client", "metrics":
            text = (ROOT / f"docs/{page}.md").read_text()
            example = (ROOT / re.search(r"examples/\w+\.cc", text)[0]).read_text()
            for quoted in re.findall(r"```cpp\n(.*?)```", text, re.DOTALL):
                self.assertIn(" ".join(quoted.split()), " ".join(example.split()), page)
