"""What `cmake --install` delivers, for the tests of it and of the examples."""

import os
import subprocess
import tempfile
import unittest
from pathlib import Path

ROOT = Path(__file__).parents[2]
BUILD = Path(os.environ["TRELVIK_BUILD"])
COMPILER = os.environ["TRELVIK_COMPILER"]
SANITIZE = os.environ["TRELVIK_SANITIZE"]
# What users of the libraries may build with.
WARNINGS = "-Wall", "-Wextra", "-Werror"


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

    @classmethod
    def build_example(cls, name, sources=ROOT / "examples"):
        build = cls.folder / sources.name
        flags = " ".join(WARNINGS) + (f" -fsanitize={SANITIZE}" if SANITIZE else "")
        run("cmake", "-S", sources, "-B", build, "-GNinja",
            f"-DCMAKE_PREFIX_PATH={cls.prefix}", f"-DCMAKE_CXX_COMPILER={COMPILER}",
            f"-DCMAKE_CXX_FLAGS={flags}")
        run("cmake", "--build", build, "--target", name)
        return build / name
