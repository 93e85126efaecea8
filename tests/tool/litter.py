"""What the program keeps in /tmp while it runs, and leaves there when a signal ends it."""

import re
import shutil
from pathlib import Path


def temporary_folders(log_folder):
    """Those that the runs in this folder have made, as their log tells."""
    log = log_folder / "cvt_event.log"
    text = log.read_text(errors="replace") if log.exists() else ""
    return [Path(each) for each in re.findall(r"Using certificate bundle location (.*)/", text)]


def clear_away(log_folder, pid):
    Path(f"/tmp/logging-control-{pid}.socket").unlink(missing_ok=True)
    for folder in temporary_folders(log_folder):
        shutil.rmtree(folder, ignore_errors=True)
