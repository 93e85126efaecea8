#pragma once

#include <memory>

#include "trelvik/file/dir.h"

// The door to the local file system: the directory that was current at the first call of this
// function in the process, or "/" when there was none. Absolute names are taken as they are.
//
// A local directory object is only a path. OpenDir does not touch the disk; the first operation on
// the new object tells whether the folder exists. ".." is resolved in the text of a name. FullPath
// ends with "/". New files get the mode 0644 and new folders 0755, less the umask.
//
// The special folders:
//   application_support   "/Library/Application Support", or kApplicationSupportVariable's value
//   home, profile         $HOME
//   temporary             "/tmp"
//   logs                  "/var/log"
std::unique_ptr<rio_dir> OpenOSFiles();

// The environment variable with which tests put an absolute path of their own in the place of the
// machine's application support folder.
inline constexpr char kApplicationSupportVariable[] = "TARVION_APPLICATION_SUPPORT_DIR";
