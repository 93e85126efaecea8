#include "platform/extended_attributes.h"

#include <linux/limits.h>
#include <sys/xattr.h>

#include <cerrno>

#include "platform/access_lists.h"
#include "platform/held_entry.h"

namespace Platform {
namespace {

constexpr std::string_view kUserSpace = "user.";

static_assert(kMaxAttributeSize == XATTR_SIZE_MAX);

bool IsKeptInUserSpace(std::string_view name) {
  return name.starts_with("com.apple.") && name != kExtendedAclName;
}

std::string HostName(const std::string& name) {
  return IsKeptInUserSpace(name) ? std::string(kUserSpace) + name : name;
}

std::string_view PortableName(std::string_view host_name) {
  if (!host_name.starts_with(kUserSpace)) return host_name;
  const std::string_view name = host_name.substr(kUserSpace.size());
  return IsKeptInUserSpace(name) ? name : host_name;
}

// What is only held refuses the first call, but its path leads to it.
template <class ByDescriptor, class ByPath, class... Arguments>
ssize_t Ask(ByDescriptor by_descriptor, ByPath by_path, int fd, Arguments... arguments) {
  const ssize_t result = by_descriptor(fd, arguments...);
  if (result >= 0 || errno != EBADF) return result;
  return by_path(PathOfHeld(fd).c_str(), arguments...);
}

// `get` gets the buffer and its size.
template <class Get>
int ReadValue(std::string& value, Get get) {
  value.resize(kMaxAttributeSize);
  const ssize_t size = get(value.data(), value.size());
  value.resize(size < 0 ? 0 : size);
  return size < 0 ? -1 : 0;
}

}  // namespace

int ListAttributes(int fd, std::vector<std::string>& names) {
  std::string list(XATTR_LIST_MAX, '\0');
  const ssize_t size = Ask(flistxattr, listxattr, fd, list.data(), list.size());
  if (size < 0) return -1;
  names.clear();
  for (ssize_t start = 0; start < size;) {
    const std::string_view host_name = list.c_str() + start;
    names.emplace_back(PortableName(host_name));
    start += std::ssize(host_name) + 1;
  }
  return 0;
}

int GetAttribute(int fd, const std::string& name, std::string& value) {
  return ReadValue(value, [&](char* buffer, size_t size) {
    return Ask(fgetxattr, getxattr, fd, HostName(name).c_str(), buffer, size);
  });
}

int GetAttribute(const char* path, const std::string& name, std::string& value) {
  return ReadValue(value, [&](char* buffer, size_t size) {
    return lgetxattr(path, HostName(name).c_str(), buffer, size);
  });
}

bool IsMissingAttribute(int number) { return number == ENODATA; }

int SetAttribute(int fd, const std::string& name, std::string_view value) {
  return static_cast<int>(Ask(fsetxattr, setxattr, fd, HostName(name).c_str(), value.data(),
                              value.size(), /*flags=*/0));
}

int SetAttribute(const char* path, const std::string& name, std::string_view value) {
  return lsetxattr(path, HostName(name).c_str(), value.data(), value.size(), 0);
}

int RemoveAttribute(int fd, const std::string& name) {
  return static_cast<int>(Ask(fremovexattr, removexattr, fd, HostName(name).c_str()));
}

int RemoveAttribute(const char* path, const std::string& name) {
  return lremovexattr(path, HostName(name).c_str());
}

bool IsBoundToOwnerAndMode(std::string_view name) {
  return name == "security.capability" || name == kAccessListName || name == kDefaultListName;
}

}  // namespace Platform
