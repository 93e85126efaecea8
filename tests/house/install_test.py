"""What `cmake --install` delivers works away from the tree, wherever the prefix is moved."""

import os
import re
import subprocess
import time
import unittest
import urllib.request
from concurrent.futures import ThreadPoolExecutor

from tests.house.installed import BUILD, COMPILER, ROOT, SANITIZE, WARNINGS, Installed, run
from tests.service import Service


class Install(Installed):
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
            example = ROOT / re.search(r"\(\.\./(examples/[\w.]+)\)", text)[1]
            sources = sorted(example.glob("*.cc")) or [example]
            code = " ".join(each.read_text() for each in sources)
            for quoted in re.findall(r"```cpp\n(.*?)```", text, re.DOTALL):
                self.assertIn(" ".join(quoted.split()), " ".join(code.split()), page)
