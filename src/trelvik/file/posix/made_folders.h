#pragma once

#include <string>

// The folders that this process has made as root where other users may rename them. A restore gives
// such a folder to its owner with all that was put into it meanwhile. Any other folder of root's
// may be a private one, which somebody has given the name of the one that is restored.

// Called right after `path` was made.
void RememberMadeFolder(const std::string& path);

// Whether the open folder is the one that was made under this path. It is forgotten, since it gets
// another owner now.
bool TakeMadeFolder(const std::string& path, int folder);
