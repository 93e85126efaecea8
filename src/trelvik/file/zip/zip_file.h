#pragma once

#include <memory>

#include "trelvik/file/dir.h"

// Presents a zip archive as a read-only directory (docs/zip-archives.md). Returns null when the
// archive is damaged or cannot be read, and then tells why in `failure`, if that is given.
//
// The directory is flat: an entry's name is its whole path in the archive. Look-ups ignore the case
// of a to z and take "\" for "/"; a name that is not there is the error "end of file".
//
// OpenI also returns an entry that cannot be read, with the reason as the entry's last error.
// Entries read forward only. The checksum is compared by the first Read after the last byte, so
// read until nothing comes. Entries keep the archive open; each may be read on a thread of its own.
std::unique_ptr<si_dir> OpenZipFile(std::unique_ptr<ri_file> archive,
                                    Common::Error* failure = nullptr);
