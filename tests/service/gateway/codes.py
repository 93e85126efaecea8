"""The gateway's error codes. Version 2 sends the runtime's negative numbers in their place."""

import contextlib
import errno

NOT_FOUND = 0x00980028
INVALID_REQUEST = 0x0098005C
QUOTA_EXCEEDED = 0x0098005D
READ_ONLY = 0x0098006A
LOCKED = 0x00980410
WRONG_LOCK = 0x00980411
ALREADY_EXISTS = 0x0098041A
NOT_PERMITTED = 0x00988070
NOT_SUPPORTED = 0x00988072
WRONG_PATH = 0x00988075
ZEROS = -27  # these two exist in version 2 only
SESSION_LOST = -60

# GATEWAY, RESOURCE_LIMIT and UNAVAILABLE: the same request may succeed a moment later.
PASSING = {-9, -33, -40}

_RUNTIME_NUMBERS = {
    NOT_FOUND: -8,
    INVALID_REQUEST: -30,
    QUOTA_EXCEEDED: -300,
    READ_ONLY: -36,
    LOCKED: -22,
    WRONG_LOCK: -21,
    ALREADY_EXISTS: -70,
    NOT_PERMITTED: -37,
    NOT_SUPPORTED: -38,
    WRONG_PATH: -30,
}


class Refusal(Exception):
    """A well-formed request that is answered with an error code."""

    def __init__(self, code):
        super().__init__(f"{code:#010x}")
        self.code = code


def from_scenario(value):
    """JSON has no hexadecimal numbers, so a scenario may give a code as the text "0x…"."""
    return int(value, 0) if isinstance(value, str) else value


def runtime_number(code):
    """Any other number is sent as it is."""
    return _RUNTIME_NUMBERS.get(code, code)


@contextlib.contextmanager
def refusing_bad_paths():
    try:
        yield
    except OSError as error:
        if error.errno not in (errno.ENAMETOOLONG, errno.ENOTDIR, errno.EEXIST):
            raise
        raise Refusal(WRONG_PATH) from error
