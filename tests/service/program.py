"""A copy of the program that trusts another authority than the built one does."""

import shutil
import zipfile
from pathlib import Path

_BUNDLE = "cert_bundle.pem"


def copy_with_bundle(program, folder, bundle):
    """Copies the program and its resource module into `folder`, and returns the copy's path.

    The copy's module holds the file `bundle` as its certificate bundle; None leaves its own.
    A symbolic link would not do: the program looks for the module beside its real file. It may
    also look for its libraries in ../lib.
    """
    program = Path(program).resolve()
    folder = Path(folder)
    (folder / "lib").symlink_to(program.parents[1] / "lib")
    (folder / "bin").mkdir()
    copy = Path(shutil.copy(program, folder / "bin"))
    with zipfile.ZipFile(f"{program}.dat") as source, zipfile.ZipFile(f"{copy}.dat", "w") as target:
        for member in source.infolist():
            is_replaced = bundle and member.filename == _BUNDLE
            target.writestr(member, bundle.read_bytes() if is_replaced else source.read(member))
    return copy
