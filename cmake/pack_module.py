"""Packs a resource module: a zip archive of the given files and the certificate bundle."""

import argparse
import zipfile
from pathlib import Path


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("module", type=Path)
    parser.add_argument("--files", type=Path, nargs="+", required=True)
    parser.add_argument("--authorities", type=Path, nargs="+", required=True)
    arguments = parser.parse_args()

    members = {path.name: path.read_bytes() for path in arguments.files}
    members["cert_bundle.pem"] = b"".join(
        path.read_bytes().rstrip() + b"\n" for path in arguments.authorities
    )
    with zipfile.ZipFile(arguments.module, "w") as module:
        for name, content in members.items():
            # A bare ZipInfo carries no time, so equal sources give an equal module.
            module.writestr(zipfile.ZipInfo(name), content, zipfile.ZIP_DEFLATED)


if __name__ == "__main__":
    main()
