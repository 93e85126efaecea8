"""The service's folder, which may hold gigabytes and must go however the process ends."""

import contextlib
import subprocess
import tempfile
from pathlib import Path


@contextlib.contextmanager
def folder():
    """A new folder, and a watchman who removes it if this process is killed.

    The watchman waits for the end of a pipe that only we hold. In a session of his own, he is
    spared by a signal to our process group.
    """
    directory = tempfile.TemporaryDirectory(prefix="stand-in-")
    watchman = subprocess.Popen(
        ["sh", "-c", 'read -r _; rm -rf -- "$1"', "stand-in watchman", directory.name],
        stdin=subprocess.PIPE,
        start_new_session=True,
    )
    with watchman, directory:
        yield Path(directory.name)
