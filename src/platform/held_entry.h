#pragma once

// Entries of folders, held by a descriptor: whatever others do to an entry's name or to its path,
// the descriptor stays with the entry.
//
// Holding asks for no right to read, waits for no pipe, starts no device and ends no record lock.
// Such a descriptor serves `fstat`, the `…at` calls if it is a folder's, and the functions here, in
// extended_attributes.h and in access_lists.h; all of these take open files too. Results are 0, or
// -1 with errno set.

#include <sys/stat.h>
#include <sys/types.h>

#include <array>
#include <ctime>
#include <string>

#include "platform/unique_fd.h"

namespace Platform {

// The entry `name` of `folder`; a link in its place is held itself. None, with errno set, when that
// fails.
UniqueFd HoldEntry(int folder, const std::string& name);
// The same for a folder; ENOTDIR for all else, a link too.
UniqueFd HoldFolder(int folder, const std::string& name);
// The folder at a path that leads over no link. None where there is one, or the host cannot tell.
UniqueFd HoldFolderWithoutLinks(int folder, const std::string& path);

// The same entry, but opened if it is a folder that may be read: only then can its flags be set.
UniqueFd OpenIfFolder(UniqueFd entry);

// The record, and the text of a link: those of the entry `name` of `folder` or, with an empty name,
// of what the descriptor itself holds. No link is followed.
int StatEntry(int folder, const std::string& name, struct stat& status);
int ReadLink(int folder, const std::string& name, std::string& text);

// Whether a file system is mounted there. The name is as for StatEntry.
bool IsMountPoint(int folder, const std::string& name);

// -1 leaves the user or the group as it is. A link gets the owner itself.
int SetOwner(int entry, uid_t user, gid_t group);
// The access and the modification time, and the mode. ENOTSUP for links.
int SetTimes(int entry, const std::array<timespec, 2>& times);
int SetMode(int entry, mode_t mode);

// The path that leads to what a descriptor holds, for calls that take nothing but paths. It is a
// link that has to be followed.
std::string PathOfHeld(int entry);
// Whether there are such paths: not without /proc, which a rescue system may lack.
bool HasPathsOfHeld();

// Gives an open file that has no name yet, one of O_TMPFILE, a name in a folder. Nothing is
// replaced: EEXIST.
int LinkNameless(int file, int folder, const std::string& name);

// As `renameat` within one folder, but nothing is replaced: EEXIST. Where the file system cannot
// promise that, it replaces.
int RenameToNewName(int folder, const std::string& from, const std::string& to);

}  // namespace Platform
