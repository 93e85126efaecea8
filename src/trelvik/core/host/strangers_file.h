#pragma once

#include <string>

namespace Common {

// Whether another user may have chosen what `path` gives us to read. He may if everybody can write
// the file, or if it, or a link that `path` leads over, belongs neither to root, nor to us, nor to
// the program's owner. Where everybody can write the program itself, no file counts as a
// stranger's.
//
// Made for files that we look for in the program's folder, where others may be able to leave one.
bool MayBeAStrangers(const std::string& path, int opened_file);

// The same before the file is opened. False for one that is not there.
bool MayBeAStrangers(const std::string& path);

}  // namespace Common
