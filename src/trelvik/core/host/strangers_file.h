#pragma once

#include <string>

namespace Common {

// Whether another user may have chosen what `path` gives us to read. He may if everybody can write
// the file, or if it, or a link that `path` leads over, belongs neither to root, nor to us, nor to
// the program's owner.
//
// He may also if one of these lies in a folder that everybody can write, or that is a stranger's:
// he can bring a file there that is not his. Only the program itself and its resource module, the
// `.dat` beside it, count wherever they lie.
//
// Whoever can replace the program anyway is no stranger: nothing in its folder is refused for that
// folder's sake unless it is sticky, and nothing at all where everybody can write the program.
//
// Made for files that we look for in the program's folder, where others may be able to leave one.
bool MayBeAStrangers(const std::string& path, int opened_file);

// The same before the file is opened. False for one that is not there.
bool MayBeAStrangers(const std::string& path);

}  // namespace Common
