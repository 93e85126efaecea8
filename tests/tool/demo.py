"""What ./run shows without options: python3 -m tests.tool.demo PROGRAM LOG_FOLDER"""

import signal
import subprocess
import sys
from pathlib import Path

from tests.service import Service

from . import litter

INTRODUCTION = """\
This is a whole verification against a stand-in of the cloud service, which runs on this machine:
login, the account's servers, a new client certificate, and a speed test that writes and reads
1 GiB. The password is typed for you. For a real service, see ./run --help.

$ trelvik {arguments}
"""


def verify(service, program, log_folder):
    """Returns the tool's exit status, as a shell would give it."""
    description = service.describe()
    account = description["accounts"]["alice"]
    arguments = [f"-u={account['login']}", f"-h={description['rest']['host']}"]
    print(INTRODUCTION.format(arguments=" ".join(arguments)), flush=True)
    tool = subprocess.Popen(
        [service.copy_program(program), *arguments],  # the copy trusts the stand-in
        stdin=subprocess.PIPE,
        text=True,
        cwd=log_folder,
        env=service.environment(),
    )
    try:
        tool.communicate(account["password"] + "\n")
    finally:
        tool.kill()
        tool.wait()
        litter.clear_away(log_folder, tool.pid)
    return tool.returncode if tool.returncode >= 0 else 128 - tool.returncode


def end_in_good_order(number, _frame):
    # An impatient second Ctrl-C must not cut the clearing up short.
    signal.signal(number, signal.SIG_IGN)
    print("\nStopped.", file=sys.stderr)
    sys.exit(128 + number)


def main():
    program, log_folder = (Path(argument).resolve() for argument in sys.argv[1:])
    for number in (signal.SIGHUP, signal.SIGINT, signal.SIGTERM):
        signal.signal(number, end_in_good_order)
    log_folder.mkdir(exist_ok=True)
    for log in log_folder.glob("cvt_*"):
        log.unlink()
    with Service() as service:
        status = verify(service, program, log_folder)
    print(f"\nThe tool ended with status {status}. Its logs are in {log_folder}.")
    return status


if __name__ == "__main__":
    sys.exit(main())
