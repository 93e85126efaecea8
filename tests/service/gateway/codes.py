"""The gateway's error codes."""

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


class Refusal(Exception):
    """A well-formed request that is answered with an error code."""

    def __init__(self, code):
        super().__init__(f"{code:#010x}")
        self.code = code


def from_scenario(value):
    """JSON has no hexadecimal numbers, so a scenario may give a code as the text "0x…"."""
    return int(value, 0) if isinstance(value, str) else value
