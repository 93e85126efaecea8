#pragma once

// Paths on which other users may have laid links, to have us work elsewhere.

#include <sys/stat.h>

#include <string>

#include "platform/held_entry.h"
#include "platform/other_users.h"

namespace Platform {

// Holds the folder at a path, one folder after the other; none, with errno set, when that fails.
// Links are followed, but for root only those of its own: another user could have it work anywhere.
// So he could have anybody who follows his link in a folder that all may write to, such as /tmp.
// These are the error EACCES.
//
// Where others may write, a link of root's need not lie where root has made it. It leads root
// only into a folder of the user who owns the one that it lies in, and nowhere where all may
// write.
UniqueFd HoldTrustedFolder(const std::string& path);

// Whether another user may have put the entry into a folder that all may write to, such as /tmp, to
// catch whoever follows or overwrites it. The host itself refuses both there, but it only sees
// paths that are followed by itself, and files that are opened to be created.
bool MayBeTrap(int folder, const struct stat& entry);

// Whether anybody but us and root may add, rename and remove the entries of a folder.
bool OthersMayChange(const struct stat& folder);

}  // namespace Platform
