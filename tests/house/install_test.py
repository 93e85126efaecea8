"""What `cmake --install` delivers works away from the tree, wherever the prefix is moved."""

import os
import subprocess
import tempfile
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

BUILD = Path(os.environ["TRELVIK_BUILD"])
COMPILER = os.environ["TRELVIK_COMPILER"]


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

    def test_each_header_compiles_alone(self):
        include = self.prefix / "include/trelvik"
        check = [COMPILER, "-std=c++20", "-fsyntax-only", "-xc++", f"-I{include}"]
        with ThreadPoolExecutor(4) as pool:
            self.assertTrue(list(pool.map(lambda each: run(*check, each), include.glob("*/*.h"))))
