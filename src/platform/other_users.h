#pragma once

// The one rule for other users of this machine, which docs/architecture.md explains: whoever may
// write a folder decides what its names lead to. All of it goes by owners and plain mode bits. An
// access list needs no look of its own, since it allows nobody more than the group's bits show.

#include <sys/stat.h>

namespace Platform {

// Whether it is ours or root's. A user namespace that does not know root shows another one, to whom
// "/" belongs too.
bool IsOursOrRoots(uid_t owner);

// Whether only we and root may add, rename and remove the entries of a folder. Then all its names
// are followed as the host does it.
bool OnlyWeMayChange(const struct stat& folder);

// Whether all may write a folder, but rename and remove only what is theirs, as in /tmp.
bool IsOpenToAll(const struct stat& folder);

// Whether a link in `folder` counts that leads to `target`. Our own and root's do. So does another
// user's to something of his own, which he could also put there without a link.
bool MayFollow(const struct stat& folder, const struct stat& link, const struct stat& target);

// The same for a link that nobody has named: it was met on the way in a tree that is backed up or
// restored. Where others may write, root follows none, and we only our own.
bool MayFollowInTree(const struct stat& folder, const struct stat& link);

// Whether we may fill or change what is in `folder` already, for ourselves or for the user whom it
// is for. In a folder like /tmp it may have been laid there for us.
//
// On a share, what root makes may get another owner. So before root is refused, it makes a file in
// the folder to see who owns it, and removes it. Others could not remove theirs there.
//
// After a refusal, errno is EACCES, or says why root could not make that file, as on a full disk.
bool MayTake(int folder, const struct stat& entry, uid_t for_whom);
bool MayTake(int folder, const struct stat& entry);

}  // namespace Platform
