#pragma once

#include <string>

#include "trelvik/file/posix/open_folder.h"

// The folders that this process has made as root where other users may rename them. A restore gives
// such a folder to its owner with all that was put into it meanwhile. Any other folder of root's
// may be a private one, which somebody has given the name of the one that is restored.

// Called right after `path` was made: it is `name` in `holder`.
void RememberMadeFolder(const std::string& path, const OpenFolder& holder, const std::string& name);

// Whether the open folder is the one that was made under this path. It is forgotten, since it gets
// another owner now.
bool TakeMadeFolder(const std::string& path, int folder);
