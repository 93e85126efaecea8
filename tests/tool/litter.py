"""What the program keeps in /tmp while it runs, and leaves there when it is killed."""

import re
import shutil
from pathlib import Path


def temporary_folders(log_folder):
    """Those that the runs in this folder have made, as their log tells."""
    log = log_folder / "cvt_event.log"
    text = log.read_text(errors="replace") if log.exists() else ""
    return [Path(each) for each in re.findall(r"Using certificate bundle location (.*)/", text)]


def of(log_folder, pid):
    paths = [Path(f"/tmp/logging-control-{pid}.socket"), *temporary_folders(log_folder)]
    return [each for each in paths if each.exists()]


def clear_away(log_folder, pid):
    for path in of(log_folder, pid):
        if path.is_dir():
            shutil.rmtree(path, ignore_errors=True)
        else:
            path.unlink(missing_ok=True)
