"""Runs a stand-in of the cloud service until it is told to end or its parent goes."""

import argparse
import json
import os
import signal
import sys
from pathlib import Path

from . import Service, control, namespace

_ENDING_SIGNALS = {signal.SIGTERM, signal.SIGINT, signal.SIGHUP}
_PARENT_CHECK_SECONDS = 0.2
_NO_NAMESPACE_STATUS = 77


def _parse_arguments():
    parser = argparse.ArgumentParser(prog="python3 -m tests.service", description=__doc__)
    parser.add_argument("scenario", nargs="?", default="{}", help="JSON, or a file that holds it")
    parser.add_argument("--json", action="store_true", help="describe it in one line of JSON")
    parser.add_argument(
        "--tell",
        nargs="+",
        metavar="WORD",
        help="SOCKET COMMAND [JSON]: give a running service a command and print the result",
    )
    parser.add_argument(
        "--isolate",
        nargs=argparse.REMAINDER,
        help="COMMAND...: start no service, but run the command in a network of its own",
    )
    return parser.parse_args()


def _print_for_people(description):
    print("The stand-in service is running. End it with Ctrl-C or SIGTERM.\n")
    for server in ("rest", "data_centre", "registration", "proxy"):
        print(f"  {server:14}{description[server]['url']}")
    for host in description["storage"]:
        print(f"  {'storage':14}{host['host_port']}")
    for path in ("authority", "log", "control"):
        print(f"  {path:14}{description[path]}")
    for account in description["accounts"].values():
        keys = ("password", "code", "registration_token")
        secrets = ", ".join(f"{key} {account[key]!r}" for key in keys if account[key])
        print(f"  {'account':14}{account['login']}: {secrets}")
    if namespace.is_entered():
        print("\nIt has a network of its own. To get there:")
        as_user = " -U --preserve-credentials" if os.getuid() else ""
        print(f"  nsenter -t {os.getpid()} -n -m -w{as_user}")


def _serve(scenario, as_json):
    parent = os.getppid()
    signal.pthread_sigmask(signal.SIG_BLOCK, _ENDING_SIGNALS)
    service = Service(scenario)
    try:
        description = service.describe() | {"control": control.listen(service)}
        if as_json:
            print(json.dumps(description))
        else:
            _print_for_people(description)
        sys.stdout.flush()
        while os.getppid() == parent:
            if signal.sigtimedwait(_ENDING_SIGNALS, _PARENT_CHECK_SECONDS):
                break
    finally:
        service.close()
    breaches = service.take_breaches()
    for breach in breaches:
        print("breach of protocol:", breach, file=sys.stdout if as_json else sys.stderr)
    return 1 if breaches else 0


def _tell(path, command, arguments="{}"):
    print(json.dumps(control.tell(path, command, json.loads(arguments)), indent=2))


def main():
    arguments = _parse_arguments()
    if arguments.isolate:
        if not namespace.enter():
            raise namespace.Unavailable("--isolate")
        signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # Python ignores it, and so would the command
        os.execvp(arguments.isolate[0], arguments.isolate)
    if arguments.tell:
        return _tell(*arguments.tell)
    is_text = arguments.scenario.lstrip().startswith("{")
    text = arguments.scenario if is_text else Path(arguments.scenario).read_text(encoding="utf-8")
    return _serve(json.loads(text), arguments.json)


if __name__ == "__main__":
    try:
        sys.exit(main())
    except namespace.Unavailable as error:
        print(error, file=sys.stderr)
        sys.exit(_NO_NAMESPACE_STATUS)
