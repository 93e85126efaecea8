#pragma once

// Extended attributes under the names that they have on macOS. This host wants a name space in
// front of each name, so it keeps "com.apple.…" as "user.com.apple.…"; other names are its own.
//
// A path's links are not followed. A descriptor is that of an open file, or holds an entry
// (held_entry.h). Results are 0, or -1 with errno set.

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace Platform {

// The longest value that the host stores, the resource fork included.
inline constexpr size_t kMaxAttributeSize = 65536;

// The name under which the extended access list of macOS travels. It is no attribute, and this host
// has no such lists: its own are in access_lists.h.
inline constexpr std::string_view kExtendedAclName = "com.apple.system.Security";

// Each reads in one call, so its result is true for one moment however the file changes.
int ListAttributes(int fd, std::vector<std::string>& names);
int GetAttribute(int fd, const std::string& name, std::string& value);
int GetAttribute(const char* path, const std::string& name, std::string& value);

// Whether the errno says that the file has no attribute of that name.
bool IsMissingAttribute(int number);

int SetAttribute(int fd, const std::string& name, std::string_view value);
int SetAttribute(const char* path, const std::string& name, std::string_view value);
int RemoveAttribute(int fd, const std::string& name);
int RemoveAttribute(const char* path, const std::string& name);

// Whether an attribute must be set last: a change of the owner would remove it, or it may take away
// the right to set others.
bool IsBoundToOwnerAndMode(std::string_view name);

}  // namespace Platform
