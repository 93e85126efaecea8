#pragma once

// This host's own access lists. They travel as extended attributes. While an entry has one, the
// group bits of its mode are the list's mask, and may allow more than the owning group may do: to
// keep those bits and lose the list would open the entry to that group.

#include <cstdint>
#include <string_view>

namespace Platform {

inline constexpr char kAccessListName[] = "system.posix_acl_access";
// What the new entries of a folder inherit.
inline constexpr char kDefaultListName[] = "system.posix_acl_default";

// The bits that an entry's mode can keep when it loses this list. Of a list that makes no sense, no
// group bit is among them.
uint32_t ModeBitsWithoutList(std::string_view list);

// Removes both lists of an entry that is no link, and narrows its mode to match. Gives 0, also
// where there are no lists, or -1 with errno set. A descriptor may also hold the entry.
int RemoveAccessLists(const char* path);
int RemoveAccessLists(int fd);

// Gives a file of ours, which nobody else may use yet, the owner, the group, the access list and
// the mode of another, as far as the host lets us. It may always be written by its owner. If it
// cannot have the group, its own group may do what everybody may.
void ShareLike(int file, int model);

}  // namespace Platform
