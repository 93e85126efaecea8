#pragma once

#include <sys/stat.h>

#include <string>

// For files that we look for beside the program, where another user may have left one for us.

namespace Common {

// Whether another user may have made or changed the file: everybody can write it, or it belongs
// neither to us, nor to root, nor to the program's owner. Where everybody can write the program as
// well, as on a disk that shows all files so, its mode says nothing.
bool MayBeAStrangers(const struct stat& file);

// Whether a file's folder is one like /tmp, where anybody can put a file.
bool LiesOpenToAll(const std::string& path);

}  // namespace Common
